import { join } from "node:path";
import { electronProgram } from "./electron.mjs";
import { FOR_WINDOW, installPrograms, ROOT, run, runTool } from "./setup.mjs";

/**
 * Opens a built launcher: in Electron, else in the installed browser; where there is no display it opens
 * unseen and leaves a picture.
 * @param {{ app?: string, args?: readonly string[], env?: NodeJS.ProcessEnv }} [opening]
 */
export async function launch({ app = join(ROOT, "dist"), args = [], env = process.env } = {}) {
  const hasDisplay = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  // LAUNCHER_SHELL=browser takes the installed browser even where Electron is at hand.
  const electron =
    hasDisplay && process.env.LAUNCHER_SHELL !== "browser" ? await electronProgram() : undefined;
  if (electron) {
    const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
    return run(electron, [...asRoot, app, ...args], { env });
  }
  await installPrograms(FOR_WINDOW);
  return hasDisplay
    ? run(process.execPath, [join(ROOT, ".cache/shell/run.cjs"), app, ...args], { env })
    : runTool("tools/picture.ts", [app, ...args], { env });
}
