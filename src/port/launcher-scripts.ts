import { existsSync } from "node:fs";
import { join } from "node:path";
import { shippedFile } from "../main/folders.ts";

let copy: string | null = null;

/**
 * Makes a copy of the scripts the first place to look. The portable launcher needs one: its own files lie
 * in a temporary folder that a second start of its program deletes.
 */
export function useLauncherScripts(folder: string | null): void {
  copy = folder;
}

/** The path of one of the scripts shipped with the launcher. */
export function launcherScript(name: string): string {
  const copied = copy && join(copy, name);
  return copied && existsSync(copied) ? copied : shippedFile("scripts", name);
}
