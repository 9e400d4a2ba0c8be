/** What the games themselves play, from the tables of either's disc. All by Colosseum's numbers. */
import { s8, u8, u16, u32 } from "../../formats/bytes.ts";
import { dataSection } from "../../formats/disc/common-rel.ts";
import { withDisc } from "../../formats/disc/disc.ts";
import { entries } from "../../formats/disc/fsys.ts";
import { ABILITY_MESSAGES, isXd, MESSAGES, TABLES } from "../../formats/disc/game-tables.ts";
import { displayName, readMessages } from "../../formats/disc/messages.ts";
import { ITEM_TEXTS, itemRows, MOVE_TEXTS, moveRows } from "../../formats/disc/named-rows.ts";
import { readSpeciesTable, type SpeciesRow } from "../../formats/disc/species-table.ts";
import { loadLearnsets } from "../../generations/data-files.ts";
import { GROWTH_RATES } from "../../generations/data-types.ts";
import { numbersIn } from "../../generations/lookups.ts";
import {
  COLOSSEUM_RULES,
  FAIRY_TYPE,
  FIRST_LATER_ROW,
  speciesToColosseum,
  TYPE_NAMES,
} from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import type { Steps } from "../../main/tasks/give-way.ts";
import { ROW } from "../../packs/rows/row-layout.ts";
import { MACHINE_COUNT, machineMoves } from "../../packs/tables.ts";
import { rowAbilities, rowLevelUp, XD_LEVEL_UP } from "../../rules/later/game-tables.ts";
import { FLAGS, MV } from "../../rules/later/move-rows.ts";
import { category, MOVE_LAST } from "../../rules/team-sets.ts";
import { atLevel, EARLIER_FORM, generationMoves, learnsetOf, WAYS } from "./learning.ts";
import {
  type Ability,
  type BattleMove,
  byName,
  type Described,
  type DiscOffer,
  type DiscSpecies,
  type Learned,
} from "./offers.ts";

const TEXT_LIMIT = 400;
const ABILITY_DOCS = 3300;
const EGG_MOVES = { at: 0x74, count: 8 };
const BAG_TEXT = { file: "pocket_menu.fsys", entry: 0x2e90a00 };
const ITEM = { kind: 0x00, effect: 0x0a };
/** Later ones are key items. */
const LAST_ITEM = 0x1ff;
const KIND = { ball: 1, item: 2, berry: 3 };
const TM_COUNT = 50;

type Messages = ReadonlyMap<number, string>;

/** common_rel's data section, the main program, and the archive with the bag's text. */
type OfferFiles = { xd: boolean; data: Uint8Array; dol: Uint8Array; bag: Uint8Array | null };

/** The game's capitals, as the rest of the launcher writes. */
export const prose = (text = ""): string =>
  text
    .replaceAll("POKéMON", "Pokémon")
    .replace(/\bSP\./g, "Sp.")
    .replace(/\b[A-Z][A-Z'’]{2,}\b/g, (word) => word[0] + word.slice(1).toLowerCase());

/**
 * An id without a message counts as empty text. Moves, items and abilities whose name comes out
 * empty are left out by their readers.
 */
const nameIn = (messages: Messages, id: number): string => displayName(messages.get(id) ?? "");

function readMoves({ data, xd }: OfferFiles, messages: Messages): BattleMove[] {
  const moves = moveRows(data, xd)
    .filter(({ id }) => id <= MOVE_LAST)
    .map(({ id, row, power }): BattleMove => {
      // Numbers from FAIRY_TYPE up, and those without a name, become "???". The category below is
      // worked out from this type, and a move without power is "Status" whatever its type.
      const type = (u8(row, MV.type) < FAIRY_TYPE && TYPE_NAMES[u8(row, MV.type)]) || "???";
      return {
        id,
        name: nameIn(messages, u32(row, MOVE_TEXTS.name)),
        type,
        power,
        accuracy: u8(row, MV.accuracy),
        pp: u8(row, MV.pp),
        priority: s8(row, MV.priority),
        category: power ? category(type) : "Status",
        contact: u8(row, FLAGS.contact) !== 0,
        doc: prose(messages.get(u32(row, MOVE_TEXTS.doc))),
      };
    })
    .filter(({ name }) => name);
  // A table read from the wrong place would still give rows, so the first one is checked against a
  // known move before the rest is believed.
  if (moves[0]?.name !== "Pound" || moves[0].power !== 40)
    throw new Error("The move data on this disc isn't where it should be.");
  return moves;
}

/** Items do without descriptions when it can't be read. */
function bagText(archive: Uint8Array | null): Messages {
  // No archive, no such entry and a failed read all end in the same empty map.
  const text = attempt(() => {
    const table = archive && entries(archive).find(({ id }) => id === BAG_TEXT.entry);
    return table && readMessages(table.data(), TEXT_LIMIT, [0]);
  });
  return text ?? new Map();
}

/**
 * Sorts the rows into three lists in one pass. An item counts as held if it is of the plain or
 * berry kind and its effect isn't 0; whatever is neither that nor a ball is kept by id and name
 * alone. Balls stay in the table's order, while held items are put in order of name.
 */
function readItems(files: OfferFiles, messages: Messages) {
  const bag = bagText(files.bag);
  const found: Pick<DiscOffer, "items" | "balls" | "otherItems"> = { items: [], balls: [], otherItems: [] };
  for (const { id, row } of itemRows(files, files.xd)) {
    const name = nameIn(messages, u32(row, ITEM_TEXTS.name));
    if (!name || id > LAST_ITEM) continue;
    const kind = u8(row, ITEM.kind);
    const doc = prose(bag.get(u32(row, ITEM_TEXTS.doc)));
    const held = (kind === KIND.item || kind === KIND.berry) && u16(row, ITEM.effect) !== 0;
    if (kind === KIND.ball) found.balls.push({ id, name, doc });
    else if (held) found.items.push({ id, name, doc, berry: kind === KIND.berry });
    else found.otherItems.push({ id, name });
  }
  found.items.sort(byName);
  return found;
}

/** Of a species' two, the second only where it is another. */
export const abilitiesOf = (ids: readonly number[], describe: (id: number) => Described): Ability[] =>
  ids.flatMap((id, slot) => {
    // An id of 0 means no ability. A repeated id is found at its first place, so [9, 9, 31] gives
    // slots 0 and 2. The slot stays the position in the list, not a running count, because slot 2
    // marks the hidden ability.
    const ability = id && ids.indexOf(id) === slot ? describe(id) : null;
    return ability?.name ? [{ slot, ...ability }] : [];
  });

/**
 * Index 0 is TM01, 49 is TM50 and 50 is HM01. The same index finds the machine's move in
 * `machines` and its byte in a species' row, so the three must stay in step.
 */
const MACHINE_NAMES = Array.from({ length: MACHINE_COUNT }, (_, index) =>
  index < TM_COUNT
    ? `TM${String(index + 1).padStart(2, "0")}`
    : `HM${String(index + 1 - TM_COUNT).padStart(2, "0")}`,
);

/** After the levels, which are their own order. */
const FIRST_AFTER_LEVELS = 256;
const WAY_ORDER = [...MACHINE_NAMES, ...Object.values(WAYS), EARLIER_FORM];

/**
 * "Lv. 22" gives 22 and TM06 gives 256 + 5 = 261. Levels stay below 256, so they all come before
 * the machines.
 */
const orderOf = ([, how]: Learned): number =>
  how.startsWith("Lv. ") ? Number(how.slice(4)) : FIRST_AFTER_LEVELS + WAY_ORDER.indexOf(how);

/** The disc's own ways, then those of the generation's other games, which a traded Pokémon may have come by. */
function ownMoves({ row, national }: SpeciesRow, machines: readonly number[], xd: boolean): Learned[] {
  // The shared learnsets say merely that a machine teaches the move; the number comes from this
  // disc. With no machines read, as for XD, or a move that none teaches, the plain way is kept.
  const machineOf = (move: number) => MACHINE_NAMES[machines.indexOf(move)] ?? WAYS.tm;
  const { at, count } = EGG_MOVES;
  // The eight slots hold two bytes each, the last at 0x74 + 7 * 2 = 0x82.
  const eggMoves = xd ? [] : numbersIn([0, count - 1]).map((slot) => u16(row, at + slot * 2));
  const all: Learned[] = [
    ...rowLevelUp(row, xd ? XD_LEVEL_UP : undefined).map(([level, move]): Learned => [move, atLevel(level)]),
    ...machines.flatMap((move, index): Learned[] =>
      u8(row, ROW.machines + index) ? [[move, MACHINE_NAMES[index]!]] : [],
    ),
    ...eggMoves.map((move): Learned => [move, WAYS.egg]),
    ...generationMoves(loadLearnsets(COLOSSEUM_RULES)[national]).map(
      ([move, how]): Learned => [move, how === WAYS.tm ? machineOf(move) : how],
    ),
  ];
  // This drops the 0 of empty slots, and moves beyond those the offer lists.
  return all.filter(([move]) => move >= 1 && move <= MOVE_LAST);
}

/**
 * Goes over the rows twice. A species also learns what its earlier forms do, so the moves of all
 * rows must be gathered before the first learnset is put together. It pauses after each row, so
 * that a caller can let other work in.
 */
function* readSpecies({ data, dol, xd }: OfferFiles, messages: Messages): Steps<DiscOffer["species"]> {
  const rows = readSpeciesTable(data, xd);
  // XD's machines aren't read: what they teach is the generation's, and stands in its learnsets.
  const machines = xd ? [] : machineMoves(dol);
  const own = new Map<number, Learned[]>();
  for (const species of rows) {
    own.set(species.id, ownMoves(species, machines, xd));
    yield;
  }
  // A map keeps the last value set for a key. With the rows reversed, the one that stands first in
  // the table wins if two evolve into the same species.
  const parents = new Map(
    rows
      // XD's Bonsly and Munchlax can't pass anything on to a Generation 3 party.
      .filter(({ id }) => id < FIRST_LATER_ROW)
      .toReversed()
      .flatMap(({ id, evolutions }) => evolutions.map(({ into }) => [into, id] as const)),
  );
  // Names and descriptions lie in two runs of messages, both counted by the ability's id: ability
  // 22 has its description at 3300 + 22 = 3322.
  const describe = (id: number): Described => ({
    id,
    name: nameIn(messages, ABILITY_MESSAGES + id),
    doc: prose(messages.get(ABILITY_DOCS + id)),
  });
  const found: Record<number, DiscSpecies> = {};
  for (const { id, row } of rows) {
    // `own` and `parents` go by the disc's own ids, and so does this lookup. The change to
    // Colosseum's numbers comes only with the key of the result below; mixing the two would give
    // XD's species the wrong moves.
    const learnset = learnsetOf(id, parents, (form) => own.get(form) ?? []);
    found[speciesToColosseum(xd ? "xd" : "colosseum", id)] = {
      gender: u8(row, ROW.gender),
      growthRate: String(GROWTH_RATES[u8(row, ROW.growthRate)]),
      abilities: abilitiesOf(rowAbilities(row), describe),
      learnset: learnset.sort((a, b) => orderOf(a) - orderOf(b)),
    };
    yield;
  }
  return found;
}

/**
 * Takes all the bytes while the disc is open, so that discOffer can work in steps without it. An
 * archive that can't be read costs just the items' descriptions, whereas a failure in the other
 * parts is thrown.
 */
export const readOfferFiles = (rom: string): OfferFiles =>
  withDisc(rom, (disc) => ({
    xd: isXd(disc),
    data: dataSection(entries(disc.file("common.fsys"))),
    dol: disc.dol(),
    bag: attempt(() => disc.file(BAG_TEXT.file)),
  }));

/**
 * Messages come first because the other readers look up their names there. The offer is the
 * generator's return value, not something it yields: a caller has to run it to the end or use
 * `yield*`.
 */
export function* discOffer(files: OfferFiles): Steps<DiscOffer> {
  const messages = readMessages(files.data, TEXT_LIMIT, files.xd ? [TABLES.messages] : MESSAGES);
  yield;
  const moves = readMoves(files, messages);
  yield;
  const items = readItems(files, messages);
  yield;
  // The pauses between species pass through to the caller here, and the finished record comes back
  // as the value.
  return { moves, ...items, species: yield* readSpecies(files, messages) };
}
