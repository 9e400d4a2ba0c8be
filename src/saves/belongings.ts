import { existsSync, lstatSync, readdirSync, rmSync, statSync, unlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { contentOf, renameOver, whenFree } from "../main/files/busy-files.ts";
import { attempt, isSyncMetadata, namesIn } from "../main/files/files.ts";
import { refused } from "../main/tasks/task-error.ts";
import type { GameId } from "../settings/games.ts";
import { CARD_FILES } from "./files/card-files.ts";
import {
  idOf,
  isSideData,
  isSideFile,
  namedId,
  SIDE_KINDS,
  type SideKind,
  sideFileName,
} from "./model/side-data.ts";

/**
 * All that belongs to a save, and where it goes. Whatever copies, replaces, moves or removes a save asks here.
 *
 * - `save`: the save's own file, its status, the card's index. They are in every backup, and go with the save.
 * - `side`: what the save has no room for, in files that its copies name (docs/formats.md). An exported save goes on
 *   naming them, so one that no copy on the card names any more is removed only when a backup has just been made of it:
 *   at a restore, a trade, an edit. An import finds it there again, or on another card.
 * - `packs`: the numbers that the save knows the packs' Pokémon by. Each card has the list, for its backups; the
 *   folder of the cards has it too, where it outlives every save.
 * - `line`: what the game's list of saves shows of it. It is written anew before each play.
 */
type Belonging = "save" | "side" | "packs" | "line";

export const PACKS_LIST = "pokemon-packs.json";
export const SAVE_LINE = "save-info.txt";

function belongingOf(name: string): Belonging | null {
  if (name === PACKS_LIST) return "packs";
  if (name === SAVE_LINE) return "line";
  if (/\.(boxes2?|shadows)$/.test(name)) return "side";
  return name === "index.txt" || /\.(dat|stat)$/.test(name) ? "save" : null;
}

/** Whether backups have it. */
export function isCardFile(name: string): boolean {
  const kind = belongingOf(name);
  return kind !== null && kind !== "line";
}

/** The files to back up; a card folder with anything unexpected in it fails, lest a part of a save be missed. */
export function cardFiles(folder: string): string[] {
  const found = statSync(folder, { throwIfNoEntry: false });
  if (!found) return [];
  if (!found.isDirectory()) throw refused(`Memory card path is not a folder: ${folder}`);
  const names = readdirSync(folder).filter((name) => !isSyncMetadata(name));
  for (const name of names) {
    // Each is asked about itself: what OneDrive looks after is a link where Windows lists it.
    const entry = lstatSync(join(folder, name));
    if (entry.isSymbolicLink()) throw refused(`Memory card contains a symbolic link: ${name}`);
    if (!entry.isFile()) throw refused(`Memory card contains an unexpected folder: ${name}`);
  }
  return names.filter(isCardFile);
}

/** Without a save there is nothing to bring back: each play lists the packs' Pokémon on every card, also an empty one. */
export const isWorthBackup = (names: readonly string[]): boolean =>
  names.some((name) => belongingOf(name) !== "packs");

/**
 * Whether the game takes a card's file for a save. It knows them by their whole names, and synchronisations leave
 * copies beside them under longer ones.
 */
export function isSave(name: string): boolean {
  const isCopy = Object.values(CARD_FILES).some(
    (own) => name.startsWith(own.name) && name !== `${own.name}.dat`,
  );
  return name.endsWith(".dat") && !isCopy;
}

/** Removes a save that has just been backed up, with all that is its own. */
export function removeSave(card: string): void {
  const names = namesIn(card).filter((name) => belongingOf(name));
  // The `.dat` goes first: without it the game finds no save, rather than half of one.
  for (const name of names.sort((a, b) => Number(b.endsWith(".dat")) - Number(a.endsWith(".dat")))) {
    const list = join(dirname(card), PACKS_LIST);
    if (name === PACKS_LIST && !existsSync(list)) renameOver(join(card, name), list);
    // Windows' virus scanner may still read a file that was just backed up.
    else whenFree(() => unlinkSync(join(card, name)));
  }
}

/** What a game's save needs beside it, of the files on a card that it shares with the other game's. */
export const neededBy = (game: GameId, names: readonly string[]): string[] =>
  names.filter((name) => belongingOf(name) === "packs" || isSideFile(game, name));

export type SideFile = { name: string; kind: SideKind; id: string };

/** The side files that the copies of a save name. */
export function namedBy(game: GameId, copies: readonly Uint8Array[]): SideFile[] {
  const files = copies.flatMap((plain) =>
    SIDE_KINDS.flatMap((kind): SideFile[] => {
      const id = namedId(game, plain, kind);
      return id ? [{ name: sideFileName(game, kind, id), kind, id }] : [];
    }),
  );
  return [...new Map(files.map((file) => [file.name, file])).values()];
}

/** Removes the side files that no copy of the card's save names. Only for whoever has just backed the card up. */
export function removeForgotten(card: string, game: GameId, copies: readonly Uint8Array[]): void {
  // What can't be read may name any of them.
  if (!copies.length) return;
  const named = namedBy(game, copies).map(({ name }) => name);
  const forgotten = namesIn(card).filter((name) => isSideFile(game, name) && !named.includes(name));
  for (const name of forgotten) attempt(() => rmSync(join(card, name)));
}

/** Null for a file that is gone or isn't what its name says; the copy goes on naming it. */
export function readSide(folder: string, game: GameId, kind: SideKind, id: string): Uint8Array | null {
  const data = contentOf(join(folder, sideFileName(game, kind, id)));
  if (!data || idOf(data) !== id || !isSideData(game, kind, data)) return null;
  return new Uint8Array(data.buffer, data.byteOffset, data.length);
}
