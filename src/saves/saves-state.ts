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
    // A deleted save can't be chosen to see its own. Several may have had one slot, each after the last was deleted.
    backups: backupsOf((card, backups) => {
      if (card === saveDirectory) return backups;
      return isDeleted(card) ? backups.filter(({ reason }, i) => i === 0 || reason === "before-delete") : [];
    }),
  };
}
