import { win32 } from "node:path";

/** A program of Windows itself by its full path, so that no file of that name elsewhere runs instead. */
export const system32 = (program: string, env: NodeJS.ProcessEnv = process.env): string =>
  win32.join(env.SystemRoot || "C:\\Windows", "System32", program);

export const powershell = (): string => system32("WindowsPowerShell\\v1.0\\powershell.exe");
