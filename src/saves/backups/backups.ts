import { createHash, randomBytes } from "node:crypto";
import { mkdirSync, rmSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { writeNew } from "../../main/files/atomic-file.ts";
import { readWhenFree } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";
import { writeTrouble } from "../../main/files/write-trouble.ts";
import { root } from "../../main/portable.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { ids } from "../../settings/games.ts";
import { cardFiles, isWorthBackup } from "../belongings.ts";
import { type Computer, HERE, homeFolder } from "../card-folders.ts";
import { cardFileName } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";

/** Copies of memory cards, each verified, made before anything changes a card. None is ever removed. */

/** The backups made without being asked for, with the words the log has for them. */
export const AUTOMATIC_BACKUPS = {
  "before-play": "before playing",
  "after-play": "after playing",
  "before-port-update": "before the update",
  "before-cleanup": "before cleanup",
} as const;

export type BackupReason =
  | keyof typeof AUTOMATIC_BACKUPS
  | "manual"
  | "before-restore"
  | "before-dolphin-import"
  | "before-tools-change"
  | "before-moving-xd-save"
  | "before-edit"
  | "before-delete"
  | "before-import"
  | "before-randomizer-apply"
  | "before-shadowtrade"
  | "before-trade";

export type Backup = { id: string; directory: string; count: number };
type NothingToBackUp = { empty: true; message: string };
export type BackupResult = Backup | NothingToBackUp;

type Manifest = {
  version: 1;
  reason: string;
  createdAt: string;
  /** The card folder that was backed up. */
  source: string;
  /** By whom the player tells saves apart that had one card in turn; empty for one that can't be read. */
  trainer: string;
  files: { name: string; hash: string }[];
};

export const backupRoot = (computer: Computer = HERE): string => {
  const portable = root(computer.env, computer.platform);
  return portable ? join(portable, "Save Backups") : join(homeFolder(computer), "Teko Launcher Backups");
};

export const digestOf = (data: Uint8Array): string => createHash("sha256").update(data).digest("hex");

const newId = (): string =>
  `${new Date().toISOString().replace(/[:.]/g, "-")}-${randomBytes(3).toString("hex")}`;

/** How many backups this launcher has made, by which a list of them knows that it is an old one. */
export let backupsMade = 0;

/** Copies a card into a backup of its own. The manifest comes last: without one a folder is no backup. */
export function backupSaves(
  card: string,
  backups: string = backupRoot(),
  reason: BackupReason = "manual",
): BackupResult {
  const names = cardFiles(card);
  if (!isWorthBackup(names)) {
    const message = "Nothing to back up yet: the game makes its memory card the first time it saves.";
    return { empty: true, message };
  }
  const id = newId();
  const directory = join(backups, id);
  try {
    mkdirSync(join(directory, "files"), { recursive: true, mode: 0o700 });
    const files = names.map((name) => ({ name, hash: copyVerified(card, join(directory, "files"), name) }));
    const createdAt = new Date().toISOString();
    const manifest: Manifest = {
      version: 1,
      reason,
      createdAt,
      source: card,
      trainer: trainerIn(directory),
      files,
    };
    writeNew(join(directory, "manifest.json"), JSON.stringify(manifest, null, 2), 0o600);
    backupsMade++;
  } catch (thrown) {
    const error = asError(thrown);
    // What can't be removed is no backup without its manifest.
    attempt(() => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));
    // The folder that is named is one that the player knows, and not the one that was being written.
    throw error.noReport || error.syscall === "mkdir" ? writeTrouble(error.cause ?? error, directory) : error;
  }
  return { id, directory, count: names.length };
}

/** The trainer of the save in a backup. */
export function trainerIn(backup: string): string {
  for (const game of ids()) {
    const save = attempt(() => loadedSave(game, readWhenFree(join(backup, "files", cardFileName(game)))));
    if (save) return save.trainer;
  }
  return "";
}

/** Copies a file and gives its digest, once the copy reads back the same as the file does now. */
function copyVerified(from: string, to: string, name: string): string {
  const { mtime } = statSync(join(from, name));
  writeNew(join(to, name), readWhenFree(join(from, name)), 0o600);
  // A restored save goes on saying when it was saved.
  attempt(() => utimesSync(join(to, name), mtime, mtime));
  const hash = digestOf(readWhenFree(join(from, name)));
  if (digestOf(readWhenFree(join(to, name))) !== hash)
    throw new Error(`Backup verification failed for ${name}`);
  return hash;
}

/** A backup's folder. Ids come from the page, so no other form gets to be a path. */
export function backupFolder(id: unknown, backups: string = backupRoot()): string {
  if (typeof id !== "string" || !/^[0-9TZ-]+-[0-9a-f]{6}$/.test(id))
    throw new Error("Invalid backup selection.");
  return join(backups, id);
}
