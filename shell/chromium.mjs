/*
 * Finds an installed Chromium-based browser by trying known places in order, and returns the first
 * file that passes an access check, or undefined.
 */
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge"];

const MAC = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];

const WINDOWS = [
  ["Google", "Chrome", "Application", "chrome.exe"],
  ["Chromium", "Application", "chrome.exe"],
  ["Microsoft", "Edge", "Application", "msedge.exe"],
];

/** @param {string} file */
function runs(file) {
  try {
    // On Windows this tests just that the file exists, as Node has no execute check there.
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * The installed browser that the launcher's window can stand on; `CHROMIUM` names another one.
 * @param {NodeJS.Platform} platform
 * @param {NodeJS.ProcessEnv} environment
 * @returns {string | undefined}
 */
export function findChromium(platform = process.platform, environment = process.env) {
  // Taken as it stands, without a test that it runs.
  if (environment.CHROMIUM) return environment.CHROMIUM;
  if (platform === "win32") {
    const roots = [environment.PROGRAMFILES, environment["PROGRAMFILES(X86)"], environment.LOCALAPPDATA];
    // Folders come before names: Edge under the first root wins over Chrome under the second.
    // Unset roots are left out because `join` throws on undefined.
    return roots.flatMap((root) => (root ? WINDOWS.map((parts) => join(root, ...parts)) : [])).find(runs);
  }
  const onPath = (environment.PATH ?? "")
    .split(delimiter)
    .flatMap((folder) => (folder ? NAMES.map((name) => join(folder, name)) : []));
  return (platform === "darwin" ? [...MAC, ...onPath] : onPath).find(runs);
}
