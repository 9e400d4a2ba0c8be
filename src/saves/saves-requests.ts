/*
 * Answers the page's requests to switch, delete, back up, restore, import and export memory card
 * saves. Work that changes or copies saves goes through `exclusive` as a named task, while
 * choosing, deleting and restoring first refuse if a task or the game is running. Deleting and
 * restoring also ask the player, then check again, because the answer may come much later. Values
 * from the page arrive as `unknown` and are matched against the current slots or backups before
 * use. Inside the task, `leaveSave` wraps a change of slot and `replaceSave` wraps a restore onto
 * the card.
 */
import type { Answers, Cancelled, Sender } from "../main/bridge.ts";
import { openFolder } from "../main/desktop.ts";
import { confirmed } from "../main/dialogs.ts";
import { log } from "../main/logs/log.ts";
import { activeGame } from "../main/preferences.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import type { Game, GameId } from "../settings/games.ts";
import type { SaveBackup } from "./backups/backup-list.ts";
import { backupReason, localTime } from "./backups/backup-words.ts";
import { backupFolder, backupRoot, trainerIn } from "./backups/backups.ts";
import { type Restored, restoreBackup } from "./backups/restore.ts";
import { slotDirectory } from "./card-folders.ts";
import { leaveSave, replaceSave } from "./card-lock.ts";
import { makeSaveBackup, playsSaveSlots, slotInUse } from "./cards.ts";
import { exportGciSave, importDolphinSave } from "./dolphin/dolphin-tasks.ts";
import { forgetLaterGift } from "./given-jirachi.ts";
import { isRunning } from "./presence.ts";
import type { SlotChange, savesChannels } from "./saves-channels.ts";
import { savesState } from "./saves-state.ts";
import { comesBackToColosseum } from "./slots/shared-xd-save.ts";
import { replacedWords, slotSummary } from "./slots/slot-summary.ts";
import { deleteSlot, listSlots, newSlot, type Slot, useSlot } from "./slots/slots.ts";

/**
 * Throws the given sentence when any task holds a slot or this game runs. It only looks and
 * reserves nothing, so call it again after each wait for the player.
 */
function refuseInUse(game: GameId, sentence: string): void {
  if (busy() || isRunning(game)) throw refusedForNow(sentence);
}

const SLOTS_IN_USE = "Close the game first: it chooses its saves itself while it runs.";
const CARD_IN_USE = "Stop the running game or task before restoring saves.";

/**
 * Finds the slot by strict equality, so the text "2" doesn't match slot 2, and a save deleted
 * since the page was drawn ends in the error.
 */
function listedSlot(game: GameId, slot: unknown): Slot {
  const found = listSlots(game).find((entry) => entry.slot === slot);
  if (!found) throw new Error("That save is no longer there.");
  return found;
}

async function changeSlot(sender: Sender, action: unknown, wanted: unknown): Promise<SlotChange | Cancelled> {
  const { id: game, name } = activeGame();
  refuseInUse(game, SLOTS_IN_USE);
  // Stands before the switch, so it holds for deleting and choosing as well as for a new save.
  if (!playsSaveSlots(game))
    throw new Error("Update the game from the Play page to keep more than one save.");
  switch (action) {
    case "new": {
      // Includes the slots of deleted saves whose backups are still listed, which the list of
      // slots alone would miss. A slot with three listed backups appears three times.
      const withBackups = savesState().backups.map((backup) => backup.slot);
      const slot = await exclusive("other", "Start a new save", () =>
        leaveSave(game, () => newSlot(game, withBackups)),
      );
      log(
        `The next New Game in ${name} starts a new save (save ${slot}). Your other saves stay as they are.`,
      );
      return { slot };
    }
    case "use": {
      const { slot } = listedSlot(game, wanted);
      await exclusive("other", "Choose save", () => leaveSave(game, () => useSlot(slot, game)));
      log(`${name} plays save ${slot} from now on.`);
      return { slot };
    }
    case "delete":
      return deleteOnceConfirmed(sender, activeGame(), wanted);
    default:
      throw new Error("Unknown save action.");
  }
}

async function deleteOnceConfirmed(
  sender: Sender,
  { id: game, name }: Game,
  wanted: unknown,
): Promise<SlotChange | Cancelled> {
  const entry = listedSlot(game, wanted);
  const trainer = slotSummary(entry, game)?.trainer;
  const sure = await confirmed(sender, {
    button: "Delete save",
    message: `Delete save ${entry.slot}${trainer ? ` (${trainer})` : ""}?`,
    detail: "It is backed up first: Restore a backup brings it back.",
  });
  if (!sure) return { cancelled: true };
  // The game may have been started while the question was open.
  refuseInUse(game, SLOTS_IN_USE);
  // Looked up afresh, since the entry found before the question may be gone by now.
  const { slot } = listedSlot(game, wanted);
  const { backup } = await exclusive("other", "Delete save", () =>
    leaveSave(game, () => deleteSlot(slot, game)),
  );
  log(`Deleted ${name} save ${slot}.${backup ? ` Backed up to ${backup}.` : ""}`);
  return { backup };
}

/** A deleted save is chosen again first: a trade that the present one waits for has nothing to do with it. */
async function restoreInPlace(game: GameId, { id, slot }: SaveBackup): Promise<Restored> {
  // Remembered so that a failed restore can return to it. With save 2 in use and a backup of save
  // 3, slot 3 is chosen first; success stays on 3, an error goes back to 2.
  const before = slotInUse(game);
  const choose = (chosen: number) => leaveSave(game, () => useSlot(chosen, game));
  if (slot !== before) await choose(slot);
  try {
    const card = slotDirectory(game, slot);
    // Only Colosseum's backups are filtered, name by name, as their card may also hold an XD save.
    // Other games pass no filter.
    const isWanted = game === "colosseum" ? comesBackToColosseum : undefined;
    const restored = await replaceSave(game, () => restoreBackup(id, card, backupRoot(), isWanted));
    // Runs only once the files are back, so a failed restore leaves this record alone.
    forgetLaterGift(card);
    return restored;
  } catch (error) {
    // The original error is thrown on after the earlier slot is chosen again, so the caller still
    // sees the restore fail.
    if (slot !== before) await choose(before);
    throw error;
  }
}

/** Whose save comes back and from when, and which one it takes the place of. */
function restoreWords(game: GameId, { id, createdAt, reason, trainer, slot }: SaveBackup): string {
  // An empty trainer name counts as missing too, and the backup's own folder is then read for it.
  const whose = trainer || trainerIn(backupFolder(id));
  const lines = [
    whose && `Trainer: ${whose}`,
    `Backed up: ${localTime(createdAt)} (${backupReason(reason)})`,
    replacedWords(game, slot),
  ];
  // Drops lines without a value, so an unknown trainer leaves no blank line in the question.
  return lines.filter(Boolean).join("\n");
}

async function restoreOnceConfirmed(sender: Sender, id: unknown): Promise<Restored | Cancelled> {
  const { id: game } = activeGame();
  refuseInUse(game, CARD_IN_USE);
  // Searches the same list that the page is shown, so a backup left out there can't be restored by
  // its id.
  const backup = savesState().backups.find((listed) => listed.id === id);
  if (!backup) throw new Error("Choose a backup for this memory card.");
  const sure = await confirmed(sender, {
    button: "Restore memory card",
    message: "Restore this backup?",
    detail: `${restoreWords(game, backup)}\n\nWe'll back up your current saves first, then replace matching files.`,
  });
  if (!sure) return { cancelled: true };
  refuseInUse(game, CARD_IN_USE);
  const result = await exclusive("other", "Restore saves", () => restoreInPlace(game, backup));
  log(`Restored ${result.restored} memory card file(s) from ${backup.id}.`);
  return result;
}

/** The Saves tab's requests. */
export const savesRequests = {
  "backup-saves": () => exclusive("other", "Back up saves", () => makeSaveBackup("manual")),
  "open-backups": () => openFolder(backupRoot(), 0o700),
  "save-slot": (sender, action, slot) => changeSlot(sender, action, slot),
  "restore-saves": (sender, id) => restoreOnceConfirmed(sender, id),
  "import-dolphin-save": (sender, files) =>
    exclusive("other", "Import Dolphin save", () => importDolphinSave(sender, files)),
  "export-gci-save": (sender) => exclusive("other", "Export save", () => exportGciSave(sender)),
} satisfies Answers<typeof savesChannels>;
