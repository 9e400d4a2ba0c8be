/** What Colosseum itself plays, from the tables of its disc. */
import { s8, s16, u8, u16, u32, view } from "../../formats/bytes.ts";
import { dataSection } from "../../formats/disc/common-rel.ts";
import { withDisc } from "../../formats/disc/disc.ts";
import { entries } from "../../formats/disc/fsys.ts";
import { ABILITY_MESSAGES } from "../../formats/disc/game-tables.ts";
import { dolOffset } from "../../formats/disc/main-program.ts";
import { displayName, readMessages } from "../../formats/disc/messages.ts";
import { readSpeciesTable, type SpeciesRow } from "../../formats/disc/species-table.ts";
import { loadLearnsets } from "../../generations/data-files.ts";
import { numbersIn } from "../../generations/lookups.ts";
import { COLOSSEUM_RULES, FAIRY_TYPE, TYPE_NAMES } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import type { Steps } from "../../main/tasks/give-way.ts";
import { ROW } from "../../packs/rows/row-layout.ts";
import { MACHINE_COUNT, MOVES, machineMoves } from "../../packs/tables.ts";
import { rowAbilities, rowLevelUp } from "../../rules/later/game-tables.ts";
import { FLAGS, MV } from "../../rules/later/move-rows.ts";
import { category, MOVE_LAST } from "../../rules/team-sets.ts";
import { atLevel, EARLIER_FORM, generationMoves, learnsetOf, WAYS } from "./learning.ts";
import {
  type Ability,
  type BattleMove,
  byName,
  type Described,
  type DiscOffer,
  type Learned,
  type SpeciesFacts,
} from "./offers.ts";

const TEXT_LIMIT = 400;
const MOVE_DOC = 0x2c;
const ABILITY_DOCS = 3300;
const EGG_MOVES = { at: 0x74, count: 8 };
const BAG_TEXT = { file: "pocket_menu.fsys", entry: 0x2e90a00 };
/** In the running game. */
const ITEM_SLOTS = { address: 0x803681e8, count: 0x200 };
const ITEMS = { address: 0x80363ce8, size: 0x28, kind: 0x00, effect: 0x0a, name: 0x10, doc: 0x14 };
const KIND = { ball: 1, item: 2, berry: 3 };
const TM_COUNT = 50;

type Messages = ReadonlyMap<number, string>;

/** The game's capitals, as the rest of the launcher writes. */
export const prose = (text = ""): string =>
  text
    .replaceAll("POKéMON", "Pokémon")
    .replace(/\bSP\./g, "Sp.")
    .replace(/\b[A-Z][A-Z'’]{2,}\b/g, (word) => word[0] + word.slice(1).toLowerCase());

const nameIn = (messages: Messages, id: number): string => displayName(messages.get(id) ?? "");

function readMoves(data: Uint8Array, messages: Messages): BattleMove[] {
  const moves = numbersIn([1, MOVE_LAST])
    .map((id): BattleMove => {
      const row = view(data, MOVES.offset + id * MOVES.size, MOVES.size);
      const type = (u8(row, MV.type) < FAIRY_TYPE && TYPE_NAMES[u8(row, MV.type)]) || "???";
      const power = s16(row, MV.power);
      return {
        id,
        name: nameIn(messages, u32(row, MOVES.name)),
        type,
        power,
        accuracy: u8(row, MV.accuracy),
        pp: u8(row, MV.pp),
        priority: s8(row, MV.priority),
        category: power ? category(type) : "Status",
        contact: u8(row, FLAGS.contact) !== 0,
        doc: prose(messages.get(u32(row, MOVE_DOC))),
      };
    })
    .filter(({ name }) => name);
  if (moves[0]?.name !== "Pound" || moves[0].power !== 40)
    throw new Error("The move data on this disc isn't where it should be.");
  return moves;
}

/** Items do without descriptions when it can't be read. */
function bagText(archive: Uint8Array | null): Messages {
  const text = attempt(() => {
    const table = archive && entries(archive).find(({ id }) => id === BAG_TEXT.entry);
    return table && readMessages(table.data(), TEXT_LIMIT, [0]);
  });
  return text ?? new Map();
}

function readItems(dol: Uint8Array, messages: Messages, bag: Messages) {
  const [slots, rows] = [dolOffset(dol, ITEM_SLOTS.address), dolOffset(dol, ITEMS.address)];
  const found: Pick<DiscOffer, "items" | "balls" | "otherItems"> = { items: [], balls: [], otherItems: [] };
  for (let id = 1; id < ITEM_SLOTS.count; id++) {
    const slot = u16(dol, slots + id * 2);
    if (!slot) continue;
    const row = view(dol, rows + slot * ITEMS.size, ITEMS.size);
    const name = nameIn(messages, u32(row, ITEMS.name));
    if (!name) continue;
    const kind = u8(row, ITEMS.kind);
    const doc = prose(bag.get(u32(row, ITEMS.doc)));
    const held = (kind === KIND.item || kind === KIND.berry) && u16(row, ITEMS.effect) !== 0;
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
    const ability = id && ids.indexOf(id) === slot ? describe(id) : null;
    return ability?.name ? [{ slot, ...ability }] : [];
  });

const MACHINE_NAMES = Array.from({ length: MACHINE_COUNT }, (_, index) =>
  index < TM_COUNT
    ? `TM${String(index + 1).padStart(2, "0")}`
    : `HM${String(index + 1 - TM_COUNT).padStart(2, "0")}`,
);

/** After the levels, which are their own order. */
const FIRST_AFTER_LEVELS = 256;
const WAY_ORDER = [...MACHINE_NAMES, ...Object.values(WAYS), EARLIER_FORM];

const orderOf = ([, how]: Learned): number =>
  how.startsWith("Lv. ") ? Number(how.slice(4)) : FIRST_AFTER_LEVELS + WAY_ORDER.indexOf(how);

/** The disc's own ways, then those of the generation's other games, which a traded Pokémon may have come by. */
function ownMoves({ row, national }: SpeciesRow, machines: readonly number[]): Learned[] {
  const machineOf = (move: number) => MACHINE_NAMES[machines.indexOf(move)] ?? WAYS.tm;
  const eggMoves = numbersIn([0, EGG_MOVES.count - 1]).map((slot) => u16(row, EGG_MOVES.at + slot * 2));
  const all: Learned[] = [
    ...rowLevelUp(row).map(([level, move]): Learned => [move, atLevel(level)]),
    ...machines.flatMap((move, index): Learned[] =>
      u8(row, ROW.machines + index) ? [[move, MACHINE_NAMES[index]!]] : [],
    ),
    ...eggMoves.map((move): Learned => [move, WAYS.egg]),
    ...generationMoves(loadLearnsets(COLOSSEUM_RULES)[national]).map(
      ([move, how]): Learned => [move, how === WAYS.tm ? machineOf(move) : how],
    ),
  ];
  return all.filter(([move]) => move >= 1 && move <= MOVE_LAST);
}

function* readSpecies(
  data: Uint8Array,
  messages: Messages,
  machines: readonly number[],
): Steps<DiscOffer["species"]> {
  const rows = readSpeciesTable(data, false);
  const own = new Map<number, Learned[]>();
  for (const species of rows) {
    own.set(species.id, ownMoves(species, machines));
    yield;
  }
  const parents = new Map(
    rows.toReversed().flatMap(({ id, evolutions }) => evolutions.map(({ into }) => [into, id] as const)),
  );
  const describe = (id: number): Described => ({
    id,
    name: nameIn(messages, ABILITY_MESSAGES + id),
    doc: prose(messages.get(ABILITY_DOCS + id)),
  });
  const found: Record<number, SpeciesFacts> = {};
  for (const { id, row } of rows) {
    const learnset = learnsetOf(id, parents, (form) => own.get(form) ?? []);
    found[id] = {
      gender: u8(row, ROW.gender),
      abilities: abilitiesOf(rowAbilities(row), describe),
      learnset: learnset.sort((a, b) => orderOf(a) - orderOf(b)),
    };
    yield;
  }
  return found;
}

/** common_rel's data section, the main program, and the archive with the bag's text. */
type OfferFiles = { data: Uint8Array; dol: Uint8Array; bag: Uint8Array | null };

export const readOfferFiles = (rom: string): OfferFiles =>
  withDisc(rom, (disc) => ({
    data: dataSection(entries(disc.file("common.fsys"))),
    dol: disc.dol(),
    bag: attempt(() => disc.file(BAG_TEXT.file)),
  }));

export function* discOffer({ data, dol, bag }: OfferFiles): Steps<DiscOffer> {
  const messages = readMessages(data, TEXT_LIMIT);
  yield;
  const moves = readMoves(data, messages);
  yield;
  const items = readItems(dol, messages, bagText(bag));
  yield;
  return { moves, ...items, species: yield* readSpecies(data, messages, machineMoves(dol)) };
}
