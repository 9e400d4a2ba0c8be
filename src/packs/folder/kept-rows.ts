/**
 * A save knows a pack's Pokémon only by its species row, so a row once given is never given to another, also while
 * its pack is away. Each memory card has its list beside it, which goes with it into backups,
 * and the cards' folder has one that outlives them all.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { attempt, namesIn } from "../../main/files/files.ts";
import { storedRecord } from "../../main/files/stored-record.ts";
import { isRecord, recordOf, wholeWithin } from "../../rules/values.ts";
import { isSave, PACKS_LIST } from "../../saves/belongings.ts";
import { gameCardsDirectory, saveDirectory } from "../../saves/card-folders.ts";
import { slotOfName } from "../../saves/slots/slots.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { FIRST_ID, FIRST_PAST_GAP, LAST_ID } from "../pack-pokemon.ts";

const VERSION = 1;
const LAST_ROW = 0x7fff;

/** From a Pokémon's key to its row. */
export type Rows = Map<string, number>;

const isPackRow = (row: unknown): row is number =>
  Boolean(wholeWithin(row, FIRST_ID, LAST_ID, 0) || wholeWithin(row, FIRST_PAST_GAP, LAST_ROW, 0));

const listOf = (card: string) =>
  storedRecord({
    file: () => join(card, PACKS_LIST),
    name: "The list of the packs' Pokémon in your save",
    accepts: ({ version, rows }) =>
      version === VERSION && isRecord(rows) && Object.values(rows).every(isPackRow),
  });

function rowsOn(card: string): Rows {
  const saved = listOf(card).read();
  if (!saved && existsSync(join(card, PACKS_LIST))) {
    // Rows given afresh would turn the save's Pokémon into others.
    throw new Error(
      `${join(card, PACKS_LIST)} can't be read, and your save knows the packs' Pokémon by it. Restore a backup on the Saves page, or delete that file if the save has none of them.`,
    );
  }
  const rows = recordOf(saved?.rows);
  // Earlier launchers kept a Mac's names as its folders have them. A row that was given twice stays taken.
  const keyOf = (key: string) => (Object.hasOwn(rows, key.normalize("NFC")) ? key : key.normalize("NFC"));
  return new Map(Object.entries(rows).map(([key, row]) => [keyOf(key), Number(row)]));
}

/** The folders that have a list: the cards', and each card's own. */
function listedIn(game: GameId): string[] {
  const folder = gameCardsDirectory(game);
  const cards = namesIn(folder).filter((name) => slotOfName(name));
  return [folder, ...cards.map((name) => join(folder, name))];
}

/** Adds those of `others` whose key and row are both free. */
function joined(rows: Rows, others: Rows): Rows {
  const taken = new Set(rows.values());
  return new Map([...rows, ...[...others].filter(([key, row]) => !rows.has(key) && !taken.has(row))]);
}

/**
 * The rows of the game's active card, with one for each new key. The game can change cards while it runs, so all
 * cards are kept in step wherever they don't contradict each other.
 */
export function rowsFor(game: GameId, keys: readonly string[]): Rows {
  const others = [game, ...ids()].flatMap(listedIn).flatMap((card) => attempt(() => rowsOn(card)) ?? []);
  const rows = others.reduce(joined, rowsOn(saveDirectory(game)));
  const taken = new Set([rows, ...others].flatMap((one) => [...one.values()]));
  let next = FIRST_ID;
  for (const key of keys.filter((one) => !rows.has(one))) {
    while (taken.has(next) || (next > LAST_ID && next < FIRST_PAST_GAP)) next++;
    if (next > LAST_ROW) throw new Error("The game has no room for so many Pokémon.");
    rows.set(key, next++);
  }
  return rows;
}

/** Before any of them may come into a save. Only for whoever holds the card. */
export function keepRows(game: GameId, rows: Rows): void {
  const [folder = "", ...cards] = listedIn(game);
  const active = saveDirectory(game);
  const last = attempt(() => rowsOn(folder));
  for (const card of new Set([active, ...cards])) {
    const own = card === active ? rowsOn(card) : attempt(() => rowsOn(card));
    if (!own) continue;
    // A save that is begun inside the game has the rows of that play, whatever its card had while it was empty.
    const isBegun = namesIn(card).some(isSave);
    write(card, own, isBegun ? joined(own.size || !last ? own : last, rows) : joined(rows, own));
  }
  if (last) write(folder, last, joined(rows, last));
}

function write(place: string, had: Rows, rows: Rows): void {
  if ([...rows].every(([key, row]) => had.get(key) === row)) return;
  listOf(place).write({ version: VERSION, rows: Object.fromEntries(rows) });
}
