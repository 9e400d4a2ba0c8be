import { createHash } from "node:crypto";
import { existsSync, readlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { dataFolderTrouble } from "./files/data-folder-trouble.ts";
import { attempt } from "./files/files.ts";

/**
 * Whether no other launcher runs on this data folder; one that does comes forward. A folder that takes no files holds
 * no lock either: the lock then lies in the system's temporary folder, and the launcher opens to say what is wrong.
 */
export function isOnlyLauncher(): boolean {
  if (app.requestSingleInstanceLock()) return true;
  const folder = app.getPath("userData");
  if (!dataFolderTrouble || isHeld(folder)) return false;
  const name = createHash("sha256").update(folder).digest("hex").slice(0, 16);
  app.setPath("userData", join(tmpdir(), `quarn-launcher-${name}`));
  const isOnly = app.requestSingleInstanceLock();
  app.setPath("userData", folder);
  return isOnly;
}

/** Whether a launcher that opened while the folder still took files holds its lock. */
function isHeld(folder: string): boolean {
  if (process.platform === "win32") return existsSync(join(folder, "lockfile"));
  // A link that leads to no file: its text is the computer's name and the process.
  const holder = attempt(() => readlinkSync(join(folder, "SingletonLock"))) ?? "";
  const pid = Number(/-(\d+)$/.exec(holder)?.[1]);
  return pid > 0 && attempt(() => process.kill(pid, 0)) === true;
}
