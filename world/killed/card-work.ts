/*
 * Runs one named change to the memory cards of a home folder. `doCardWork` sets the data folder,
 * then picks the function by name; the helpers at the end derive each path from that same home, so
 * separate homes don't share cards or backups.
 */
import "../alone.ts";
import { join } from "node:path";
import { useFolders } from "../../src/main/folders.ts";
import { listBackups } from "../../src/saves/backups/backup-list.ts";
import { backupSaves } from "../../src/saves/backups/backups.ts";
import { restoreBackup } from "../../src/saves/backups/restore.ts";
import { importGci, readGci } from "../../src/saves/dolphin/dolphin.ts";
import { moveSharedXdSave } from "../../src/saves/slots/shared-xd-save.ts";
import { deleteSlot, useSlot } from "../../src/saves/slots/slots.ts";

/** What the launcher does to memory cards, each in a home made by `cardsHome`. */
export const CARD_WORK = {
  backup: (home: string) => backupSaves(card(home), backups(home)),
  restore: (home: string) => restoreBackup(listBackups(backups(home)).at(-1)?.id, card(home), backups(home)),
  "Dolphin import": (home: string) => importGci(readGci(join(home, "save.gci")), card(home), backups(home)),
  "slot change": (home: string) => useSlot(12, "colosseum", computer(home)),
  deletion: (home: string) => deleteSlot(1, "colosseum", backups(home), computer(home)),
  "move of the shared XD save": (home: string) => moveSharedXdSave(backups(home), computer(home)),
};
export type CardWork = keyof typeof CARD_WORK;

/**
 * The name isn't checked: one that `CARD_WORK` lacks throws a TypeError. The work's result is
 * passed on as it is, so a caller has to await a promise itself.
 */
export function doCardWork(name: string, home: string): unknown {
  useFolders({ data: home });
  return CARD_WORK[name as CardWork](home);
}

const card = (home: string) => join(home, "data", "teko-port", "card-a");
const backups = (home: string) => join(home, "backups");
/**
 * Has to agree with `card`: both put the games' data under `data` in the home.
 */
const computer = (home: string) => ({
  env: { HOME: home, XDG_DATA_HOME: join(home, "data") },
  platform: "linux",
});
