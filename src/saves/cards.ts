import { existsSync } from "node:fs";
import { join } from "node:path";
import { log } from "../main/logs/log.ts";
import { activeGame, config } from "../main/preferences.ts";
import { givingWay } from "../main/tasks/give-way.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";
import { programEnded, slots } from "../main/tasks/task-slots.ts";
import { allFields } from "../settings/game-fields.ts";
import { type GameId, ids } from "../settings/games.ts";
import {
  AUTOMATIC_BACKUPS,
  type BackupReason,
  type BackupResult,
  backupRoot,
  backupSaves,
} from "./backups/backups.ts";
import { activeSlot, slotDirectory } from "./card-folders.ts";
import { isRunning } from "./presence.ts";
import { moveSharedXdSave, sharedXdCard } from "./slots/shared-xd-save.ts";
import { listSlots } from "./slots/slots.ts";

/** The memory cards of the games as the player has them set up, the chosen game's by default. */

const chosen = (): GameId => activeGame().id;

/** The installed game's own code; null while its folder isn't there, as on a drive that is away. */
function gameCode(game: GameId): string | null {
  const code = join(allFields(config)[game]?.repo ?? "", "host");
  return existsSync(code) ? code : null;
}

/** Whether the installed game keeps several saves; one that doesn't always plays slot 1. */
export function playsSaveSlots(game: GameId = chosen()): boolean {
  const code = gameCode(game);
  return code !== null && existsSync(join(code, "saveslots.c"));
}

export const slotInUse = (game: GameId): number =>
  playsSaveSlots(game) || !gameCode(game) ? activeSlot(game) : 1;

export const cardDirectory = (game: GameId = chosen()): string => slotDirectory(game, slotInUse(game));

/** A move that failed waits for the next backup: each try makes one, and every refresh of the page would try. */
let moveFailed = false;

/** Moves an XD save off the card both games once shared, while neither runs. */
function moveXdSave(): void {
  if (moveFailed || slots.active || ids().some(isRunning)) return;
  try {
    const moved = moveSharedXdSave();
    if (!moved) return;
    const to = moved.backup ? ` to ${moved.backup}` : "";
    log(`Moved the XD save to XD's own memory card, ${moved.to}. The shared card was backed up first${to}.`);
  } catch (error) {
    moveFailed = true;
    log(`Could not move the XD save to XD's own memory card: ${(error as Error).message}`);
  }
}

/** The card in use. */
export function currentSaveDirectory(game: GameId = chosen()): string {
  if (game === "xd") moveXdSave();
  return cardDirectory(game);
}

const isAutomatic = (reason: BackupReason): reason is keyof typeof AUTOMATIC_BACKUPS =>
  reason in AUTOMATIC_BACKUPS;

function cardsWithSaves(game: GameId, inUse: string): string[] {
  const own = listSlots(game).filter(({ directory, save }) => save || directory === inUse);
  // The game moves its save by itself when it starts, also where the launcher couldn't.
  const shared = game === "xd" ? sharedXdCard() : null;
  return [...own.map(({ directory }) => directory), ...(shared ? [shared] : [])];
}

/** Backs up every save of a game, since a New Game may overwrite any; gives the backup of the card in use. */
export async function makeSaveBackup(
  reason: BackupReason,
  game: GameId = chosen(),
): Promise<BackupResult | { skipped: true }> {
  if (slots.active) throw refusedForNow("Stop the running game or task before backing up saves.");
  if (isAutomatic(reason) && config.settings.autoBackups === false) {
    log(`Saves not backed up ${AUTOMATIC_BACKUPS[reason]}: automatic backups are off under Saves.`);
    return { skipped: true };
  }
  moveFailed = false;
  const inUse = currentSaveDirectory(game);
  let result: BackupResult = { empty: true, message: "No memory card files to back up yet." };
  const giveWay = givingWay();
  for (const directory of cardsWithSaves(game, inUse)) {
    await giveWay();
    // The game that ended may be an earlier launcher's, and the player busy with the next task.
    await programEnded();
    const backup = backupSaves(directory, backupRoot(), reason);
    log(
      "empty" in backup ? backup.message : `Saved ${backup.count} memory card file(s) to ${backup.directory}`,
    );
    if (directory === inUse) result = backup;
  }
  return result;
}
