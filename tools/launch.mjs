import { join } from "node:path";
import { SHELL } from "../shell/built.mjs";
import { hasDisplay } from "../shell/display.mjs";
import { electronProgram } from "./electron.mjs";
import { FOR_WINDOW, installPrograms, ROOT, run, runTool } from "./setup.mjs";

/** How Electron ends (SIGTRAP) where the system keeps its sandbox from programs that aren't installed. */
const NO_SANDBOX = 133;

/**
 * Opens a built launcher: in Electron, else in the installed browser; where there is no display it opens
 * unseen and leaves a picture.
 * @param {{ app?: string, args?: readonly string[], env?: NodeJS.ProcessEnv }} [opening]
 */
export async function launch({ app = join(ROOT, "dist"), args = [], env = process.env } = {}) {
  // LAUNCHER_SHELL=browser takes the installed browser even where Electron is at hand.
  const electron =
    hasDisplay() && process.env.LAUNCHER_SHELL !== "browser" ? await electronProgram() : undefined;
  if (electron) {
    const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
    const code = await run(electron, [...asRoot, app, ...args], { env });
    if (code !== NO_SANDBOX) return code;
    console.log("This system doesn't let Electron start, so the launcher opens in the installed browser.");
  }
  await installPrograms(FOR_WINDOW);
  return hasDisplay()
    ? run(process.execPath, [SHELL, app, ...args], { env })
    : runTool("tools/picture.ts", [app, ...args], { env });
}
