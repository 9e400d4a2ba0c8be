import { backupsOf } from "./backups/backup-list.ts";
import { backupRoot } from "./backups/backups.ts";
import { currentSaveDirectory, playsSaveSlots } from "./cards.ts";
import { saveSlots } from "./slots/slot-summary.ts";

/** What the page is told of the chosen game's saves. */
export function savesState() {
  const saveDirectory = currentSaveDirectory();
  return {
    saveDirectory,
    backupDirectory: backupRoot(),
    saveSlots: saveSlots(),
    saveSlotsSupported: playsSaveSlots(),
    backups: backupsOf(saveDirectory),
  };
}
