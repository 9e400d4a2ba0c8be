import { backupRoot } from "./backups/backups.ts";
import { currentSaveDirectory, playsSaveSlots, restorableBackups } from "./cards.ts";
import { saveSlots } from "./slots/slot-summary.ts";

/** What the page is told of the chosen game's saves. */
export function savesState() {
  return {
    saveDirectory: currentSaveDirectory(),
    backupDirectory: backupRoot(),
    saveSlots: saveSlots(),
    saveSlotsSupported: playsSaveSlots(),
    backups: restorableBackups(),
  };
}
