import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { renameRetrying } from "../build/rename.ts";
import { inside } from "../integrations/portable.ts";
import { renameOver, writeWhole } from "../main/atomic-file.ts";
import { CARD_FILES } from "../saves/card-files.ts";
import { type BackupResult, backupRoot, backupSaves } from "./backups.ts";
import { type Computer, slotDirectory } from "./card-folders.ts";
import { restoreBackup } from "./restore.ts";

const XD = CARD_FILES.xd.name;
const PACKS = "pokemon-packs.json";

/**
 * Moves an XD save off Colosseum's card, where early versions of the game kept both, onto XD's own; the game
 * does the same when it starts. Null when there is nothing to move.
 */
export function moveSharedXdSave(
  backups: string = backupRoot(),
  computer?: Computer,
): { from: string; to: string; backup: string | null } | null {
  const from = slotDirectory("colosseum", 1, computer);
  const to = slotDirectory("xd", 1, computer);
  const save = `${XD}.dat`;
  if (!existsSync(join(from, save)) || existsSync(join(to, save))) return null;
  const backup = backupSaves(from, backups, "before-moving-xd-save");
  mkdirSync(to, { recursive: true });
  // Copied, as Colosseum's save may rely on it too.
  if (existsSync(join(from, PACKS))) writeWhole(join(to, PACKS), readFileSync(join(from, PACKS)));
  // The `.dat` goes last: the game finds a save by it, and so does the next try of a move cut short.
  for (const name of [`${XD}.stat`, save]) {
    if (existsSync(join(from, name))) renameOver(join(from, name), join(to, name));
  }
  return { from, to, backup: "empty" in backup ? null : backup.directory };
}

const BUILD_FOLDERS = ["build", "build-64", "build-mac", "build32"];

/** Whether a card lies in a folder that a cleanup of the checkout removes. */
export const cleanupWouldRemoveSaves = (checkout: string, card: string): boolean =>
  BUILD_FOLDERS.some((name) => inside(resolve(checkout, name), resolve(card)));

/** Moves a build folder aside and puts a memory card that was inside it back in its old place. */
export async function moveBuildKeepingSaves(
  build: string,
  destination: string,
  card: string,
  backups: string = backupRoot(),
): Promise<BackupResult | null> {
  const from = resolve(build);
  const to = resolve(destination);
  const backup = inside(from, resolve(card)) ? backupSaves(card, backups, "before-tools-change") : null;
  await renameRetrying(from, to);
  if (!backup || "empty" in backup) return backup;
  try {
    restoreBackup(backup.id, card, backups);
  } catch (error) {
    if (existsSync(from)) await renameRetrying(from, `${from}.restore-failed-${randomUUID()}`);
    await renameRetrying(to, from);
    throw error;
  }
  return backup;
}
