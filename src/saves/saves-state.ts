import { basename, dirname } from "node:path";
import { backupsOf } from "./backups/backup-list.ts";
import { backupRoot } from "./backups/backups.ts";
import { slotName } from "./card-folders.ts";
import { currentSaveDirectory, playsSaveSlots } from "./cards.ts";
import { saveSlots } from "./slots/slot-summary.ts";

/** What the page is told of the chosen game's saves. */
export function savesState() {
  const saveDirectory = currentSaveDirectory();
  const slots = saveSlots();
  const saveSlotsSupported = playsSaveSlots();
  const cards = dirname(saveDirectory);
  const listed = new Set(slots.map(({ slot }) => slotName(slot)));
  const isDeleted = (card: string): boolean =>
    saveSlotsSupported && !listed.has(basename(card)) && dirname(card) === cards;
  return {
    saveDirectory,
    backupDirectory: backupRoot(),
    saveSlots: slots,
    saveSlotsSupported,
    // A deleted save can't be chosen to see its own, so its last one is always there to bring it back.
    backups: backupsOf((card) =>
      card === saveDirectory ? Number.POSITIVE_INFINITY : Number(isDeleted(card)),
    ),
  };
}
