import { existsSync, rmdirSync, rmSync, statSync } from "node:fs";
import { join, sep } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { whenFree } from "../../main/files/busy-files.ts";
import { attempt, isThere, namesIn, readText, stateOf } from "../../main/files/files.ts";
import { refused } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import { backupRoot, backupSaves } from "../backups/backups.ts";
import { removeSave, SAVE_LINE } from "../belongings.ts";
import {
  activeSlot,
  type Computer,
  gameCardsDirectory,
  MAX_SLOT,
  slotDirectory,
  slotFile,
  slotName,
} from "../card-folders.ts";
import { BLOCK, CARD_FILES } from "../files/card-files.ts";
import { spoilerFile } from "../stamps/run-stamp.ts";
import { moveSharedXdSave, sharedXdCard } from "./shared-xd-save.ts";

/** A game's saves, each on a memory card of its own, and which of them the game plays next. */

type SlotSave = { savedAt: number; state: string };
export type Slot = { slot: number; directory: string; active: boolean; save: SlotSave | null };

/** The slot of a folder's name, or 0 for any other name. */
export function slotOfName(name: string): number {
  if (name === "card-a") return 1;
  const number = Number(/^card-a-([1-9]\d?)$/.exec(name)?.[1] ?? 0);
  return number >= 2 ? number : 0;
}

function slotSave(directory: string, game: GameId): SlotSave | null {
  try {
    const file = statSync(`${directory}${sep}${CARD_FILES[game].name}.dat`, { throwIfNoEntry: false });
    if (!file?.isFile() || !file.size || file.size % BLOCK) return null;
    return { savedAt: file.mtimeMs, state: stateOf(file) };
  } catch {
    return null;
  }
}

/** The slots that hold a save, and the one in use whether or not it does, by number. */
export function listSlots(game: GameId, computer?: Computer): Slot[] {
  const inUse = activeSlot(game, computer);
  const cards = gameCardsDirectory(game, computer);
  const numbers = new Set([inUse, ...namesIn(cards).map(slotOfName)]);
  numbers.delete(0);
  return [...numbers]
    .sort((a, b) => a - b)
    .map((slot): Slot => {
      const directory = `${cards}${sep}${slotName(slot)}`;
      return { slot, directory, active: slot === inUse, save: slotSave(directory, game) };
    })
    .filter(({ active, save }) => active || save);
}

/** Once another save is played in this one's place: it may be of the same run, with others snagged. */
export const forgetSpoilers = (game: GameId): void =>
  void attempt(() => whenFree(() => rmSync(spoilerFile(game), { force: true })));

/** Has the game play a slot from its next start; the game makes the slot's folder when it first saves there. */
export function useSlot(slot: number, game: GameId, computer?: Computer): string {
  const directory = slotDirectory(game, slot, computer);
  const file = slotFile(game, computer);
  forgetSpoilers(game);
  writeWhole(file, `${slot}\n`, { temporary: `${file}.${process.pid}.new` });
  return directory;
}

/**
 * The lowest slot with nothing in its place, so that a new save starts on a clean card. Those of deleted saves come
 * last: each comes back to its own.
 */
export function freeSlot(game: GameId, deleted: readonly number[] = [], computer?: Computer): number {
  const all = Array.from({ length: MAX_SLOT - 1 }, (_, index) => index + 2);
  const free = all.filter((slot) => !isThere(slotDirectory(game, slot, computer)));
  const slot = free.find((one) => !deleted.includes(one)) ?? free[0];
  if (!slot) throw refused(`There are already ${MAX_SLOT} saves.`);
  return slot;
}

/** Has the next New Game start a new save, and gives its slot. */
export function newSlot(game: GameId, deleted?: readonly number[], computer?: Computer): number {
  const inUse = activeSlot(game, computer);
  const hasSave = slotSave(slotDirectory(game, inUse, computer), game);
  const slot = hasSave ? freeSlot(game, deleted, computer) : inUse;
  useSlot(slot, game, computer);
  return slot;
}

/** Deletes a slot's save, once it is backed up. */
export function deleteSlot(
  slot: number,
  game: GameId,
  backups: string = backupRoot(),
  computer?: Computer,
): { backup: string | null } {
  const directory = slotDirectory(game, slot, computer);
  // XD's save may still lie on Colosseum's first card.
  if (directory === sharedXdCard(computer)) moveSharedXdSave(backups, computer);
  const backup = backupSaves(directory, backups, "before-delete");
  removeSave(directory);
  // Unless something of the player's is still in it.
  if (slot !== 1) attempt(() => rmdirSync(directory));
  if (slot === activeSlot(game, computer)) useSlot(newestSlot(game, computer) ?? 1, game, computer);
  return { backup: "empty" in backup ? null : backup.directory };
}

function newestSlot(game: GameId, computer?: Computer): number | undefined {
  const saves = listSlots(game, computer).filter(({ save }) => save);
  const newest = Math.max(...saves.map(({ save }) => save?.savedAt ?? 0));
  return saves.find(({ save }) => save?.savedAt === newest)?.slot;
}

type SlotInfo = { trainer?: string; detail?: string };

/** One line of the game's list of saves; the game leaves off at 150 letters. */
const infoLine = (value = ""): string =>
  value
    .replace(/[\r\n]+/g, " ")
    .trim()
    .slice(0, 150);

/** Writes what the game shows of a save, when it isn't there already. */
export function writeSlotInfo(directory: string, { trainer, detail }: SlotInfo): void {
  if (!existsSync(directory)) return;
  const file = join(directory, SAVE_LINE);
  const text = `trainer=${infoLine(trainer)}\ndetail=${infoLine(detail)}\n`;
  if (readText(file) === text) return;
  writeWhole(file, text, { temporary: `${file}.${process.pid}.new` });
}
