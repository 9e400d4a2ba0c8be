import { electronProgram } from "./electron.mjs";
import { installPackages, installPrograms, ROOT, run, runTool } from "./setup.mjs";

/** `npm start`: opens the launcher, also on a machine where nothing is installed yet. */

const args = process.argv.slice(2);
const hasDisplay = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;

installPackages();
if (runTool("tools/build.ts") !== 0) process.exit(1);

// LAUNCHER_SHELL=browser takes the installed browser even where Electron is at hand.
const electron = hasDisplay && process.env.LAUNCHER_SHELL !== "browser" ? electronProgram() : undefined;
if (electron) {
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  process.exit(run(electron, [...asRoot, "dist", ...args]));
}

installPrograms();
process.exitCode = hasDisplay
  ? run(process.execPath, [`${ROOT}/.cache/shell/run.cjs`, "dist", ...args])
  : runTool("tools/picture.ts", args);
