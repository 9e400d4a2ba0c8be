import { existsSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { readWhenFree, renameOver } from "../../main/files/busy-files.ts";
import { attempt, namesIn } from "../../main/files/files.ts";
import { ids } from "../../settings/games.ts";
import { backupRoot, backupSaves } from "../backups/backups.ts";
import { neededBy } from "../belongings.ts";
import { type Computer, slotDirectory } from "../card-folders.ts";
import { CARD_FILES } from "../files/card-files.ts";
import { isSideFile } from "../model/side-data.ts";
import { refuseOnOpenCard } from "../presence.ts";

/** Early versions of the game kept both games' saves on Colosseum's card. Together they fill it up. */

const XD_SAVE = `${CARD_FILES.xd.name}.dat`;

/** Colosseum's card, while it holds an XD save that XD's own card lacks. */
export function sharedXdCard(computer?: Computer): string | null {
  const shared = slotDirectory("colosseum", 1, computer);
  const own = slotDirectory("xd", 1, computer);
  return existsSync(join(shared, XD_SAVE)) && !existsSync(join(own, XD_SAVE)) ? shared : null;
}

/**
 * Whether a backup's file goes onto a card of Colosseum's. One of the shared card has an XD save too, which comes back
 * only while XD has no first save: else it would take a later one's place, or fill up Colosseum's card for good.
 */
export function comesBackToColosseum(name: string): boolean {
  const hasXdSave = ids().some((game) => existsSync(join(slotDirectory(game), XD_SAVE)));
  return !hasXdSave || !name.startsWith(CARD_FILES.xd.name);
}

/**
 * Moves an XD save off Colosseum's card onto XD's own, as the game itself does when it starts. Null when there
 * is nothing to move.
 */
export function moveSharedXdSave(
  backups: string = backupRoot(),
  computer?: Computer,
): { from: string; to: string; backup: string | null } | null {
  const from = sharedXdCard(computer);
  if (!from) return null;
  // An early version that still runs goes on saving there.
  refuseOnOpenCard("xd");
  const to = slotDirectory("xd", 1, computer);
  const backup = backupSaves(from, backups, "before-moving-xd-save");
  mkdirSync(to, { recursive: true });
  // Copied: Colosseum's save may rely on the packs too, and until it has moved XD's needs its side files here.
  const needed = neededBy("xd", namesIn(from));
  for (const name of needed) writeWhole(join(to, name), readWhenFree(join(from, name)));
  // The `.dat` goes last: the game finds a save by it, and so does the next try of a move cut short.
  for (const name of [`${CARD_FILES.xd.name}.stat`, XD_SAVE]) {
    if (existsSync(join(from, name))) renameOver(join(from, name), join(to, name));
  }
  for (const name of needed) if (isSideFile("xd", name)) attempt(() => rmSync(join(from, name)));
  return { from, to, backup: "empty" in backup ? null : backup.directory };
}
