import { spawn, spawnSync } from "node:child_process";
import { chmodSync, closeSync, copyFileSync, fsyncSync, openSync, renameSync, rmSync } from "node:fs";
import { isAbsolute } from "node:path";
import { afterQuit } from "../../main/launcher.ts";

/**
 * Installs a new AppImage over the one the player started, under its name, so that shortcuts keep working.
 * The updater's own step deletes the old file first, and leaves no launcher at all when it then fails.
 */

const EXECUTABLE = 0o755;
/** The new AppImage's start script only puts its own things in order. */
const FIRST_RUN_MS = 10_000;

/** On the drive before it takes the launcher's place, or a power cut could leave an empty file there. */
function makeReady(file: string): void {
  chmodSync(file, EXECUTABLE);
  const handle = openSync(file, "r");
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

export function replaceAppImage(downloaded: string, appImage: string, move = renameSync): void {
  makeReady(downloaded);
  try {
    move(downloaded, appImage);
    return;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
  }
  const beside = `${appImage}.update`;
  try {
    copyFileSync(downloaded, beside);
    makeReady(beside);
    move(beside, appImage);
  } catch (error) {
    rmSync(beside, { force: true });
    throw error;
  }
  rmSync(downloaded, { force: true });
}

export function installAppImage(downloaded: string | null, restart: boolean): void {
  const appImage = process.env.APPIMAGE ?? "";
  if (!downloaded || !isAbsolute(appImage) || appImage.includes("\0")) {
    throw new Error("There is no AppImage to update.");
  }
  replaceAppImage(downloaded, appImage);
  const env = { ...process.env, APPIMAGE_SILENT_INSTALL: "true" };
  if (!restart) {
    // The AppImage's start script ends on this variable, before it opens a launcher.
    const alone = { ...env, APPIMAGE_EXIT_AFTER_INSTALL: "true" };
    spawnSync(appImage, { env: alone, stdio: "ignore", timeout: FIRST_RUN_MS, killSignal: "SIGKILL" });
    return;
  }
  // Without the shortcut's options the new one wouldn't open in Steam's Game Mode, and would take it for a faulty one.
  const kept = process.argv.filter((word) => /^--(no-sandbox$|ozone-platform=|game=)/.test(word));
  // The window's storage holds the update to go on with.
  afterQuit(() =>
    spawn(appImage, kept, { env, detached: true, stdio: "ignore" })
      .on("error", () => {})
      .unref(),
  );
}
