/** A `pokemon.json` laid over a copy of its base's species row. */
import { copy, dataView, u16 } from "../../formats/bytes.ts";
import { GROWTH_RATES, type LevelMove, STAT_KEYS } from "../../generations/data-types.ts";
import { FIRST_FORM } from "../../generations/numbering.ts";
import { ALL_LEVEL_MOVES } from "../../rules/later/game-tables.ts";
import { GENDER } from "../../rules/team-sets.ts";
import { type BuiltRow, ENTRY_FILE } from "../pack-pokemon.ts";
import { MACHINE_COUNT } from "../tables.ts";
import { evolutionBytes, typeIndex } from "./evolution-bytes.ts";
import { bad, list, record, text, whole, within } from "./fields.ts";
import {
  ALL_EVOLUTIONS,
  INCHES_IN_METRE,
  POUNDS_IN_KILOGRAM,
  putEvolutions,
  putLevelUp,
  ROW,
} from "./row-layout.ts";
import type { Target } from "./target.ts";

/** What the game's font has, and a saved nickname holds. */
const NAME = /^[A-Z0-9ÀÁÂÄÇÈÉÊËÌÍÎÏÑÒÓÔÖÙÚÛÜ .,:!?'’&%/♀♂-]{1,10}$/;
const MOST_TM_MOVES = 1000;
/**
 * Stands in when none of a pack's level moves exists under the settings, so that levelUp never
 * returns an empty list.
 */
const TACKLE: LevelMove = [1, 33];

/**
 * fields and row are two views of the same bytes, so a writer may use either.
 */
type Making = BuiltRow & { fields: DataView; target: Target };
type Writer = (making: Making, value: unknown, field: string) => void;

const byte =
  (at: number, low: number): Writer =>
  ({ fields }, value, field) =>
    fields.setUint8(at, whole(field, value, low, 255));

const word =
  (at: number, low: number, high: number): Writer =>
  ({ fields }, value, field) =>
    fields.setUint16(at, whole(field, value, low, high));

/** Those left out stay the base's. */
const sixStats =
  (at: number, low: number, high: number): Writer =>
  (making, value, field) => {
    const stats = record(field, value, STAT_KEYS);
    for (const [index, key] of STAT_KEYS.entries())
      if (stats[key] !== undefined) word(at + index * 2, low, high)(making, stats[key], `${field}.${key}`);
  };

/**
 * Counts the female share in 256ths: 50 gives 128 - 1 = 127. Rounding alone would turn 0.1 into -1
 * and 99.9 into 255, so the result is held between 1 and GENDER.female - 1.
 */
function genderRatio(value: unknown, field: string): number {
  if (value === "genderless") return GENDER.none;
  // Written as a negation so that NaN is refused too.
  if (typeof value !== "number" || !(value >= 0 && value <= 100))
    bad(field, 'must be "genderless", or how many in 100 are female');
  if (value === 0) return GENDER.male;
  return value === 100
    ? GENDER.female
    : Math.min(GENDER.female - 1, Math.max(1, Math.round(value * 2.56) - 1));
}

/**
 * Moves that the settings don't bring fall out, but only after their levels were checked. The sort
 * is stable, so moves of one level keep the pack's order.
 */
function levelUp({ target }: Making, value: unknown, field: string): LevelMove[] {
  const moves = list(field, value, 1, ALL_LEVEL_MOVES)
    .map((pair, index): LevelMove => {
      const at = `${field}[${index}]`;
      if (!Array.isArray(pair) || pair.length !== 2) bad(at, "must be a pair: [level, move]");
      return [whole(`${at}[0]`, pair[0], 1, 100), target.move(at, pair[1])];
    })
    .filter(([, move]) => move)
    .sort(([a], [b]) => a - b);
  return moves.length ? moves : [TACKLE];
}

/** In the order in which they are written. */
const WRITERS: Readonly<Record<string, Writer>> = {
  name(making, value, field) {
    making.name = text(field, value, Infinity).toUpperCase();
    if (!NAME.test(making.name)) bad(field, "must be 1 to 10 letters of the game's font");
  },
  form(making, value, field) {
    making.form = text(field, value, 24) || null;
  },
  description(making, value, field) {
    making.description = text(field, value, 500);
  },
  // Sets the entry's number and the row's. rowNational runs later and changes the row's alone, so
  // the two may differ.
  national(making, value, field) {
    making.national = whole(field, value, 1, 0xffff);
    making.fields.setUint16(ROW.national, making.national);
  },
  rowNational: word(ROW.national, 1, FIRST_FORM - 1),
  // Types beyond the game's own list are dropped: where it has no Fairy, ["Fairy", "Steel"]
  // becomes Steel twice, and ["Fairy"] alone becomes type 0 twice.
  types({ row, target }, value, field) {
    const [first = 0, second = first] = list(field, value, 1, 2)
      .map((type) => typeIndex(field, type))
      .filter((index) => index < target.tables.types.length);
    row.set([first, second], ROW.types);
  },
  stats: sixStats(ROW.stats, 1, 255),
  evYield: sixStats(ROW.evYield, 0, 3),
  catchRate: byte(ROW.catchRate, 1),
  baseExp: word(ROW.baseExp, 1, 0xffff),
  baseFriendship: word(ROW.baseFriendship, 0, 255),
  growthRate({ row }, value, field) {
    const rate = (GROWTH_RATES as readonly unknown[]).indexOf(value);
    row[ROW.growthRate] = rate < 0 ? bad(field, `must be one of ${GROWTH_RATES.join(", ")}`) : rate;
  },
  gender({ row }, value, field) {
    row[ROW.gender] = genderRatio(value, field);
  },
  // Kept as feet times 100 plus inches: 1.7 m is about 67 inches, or 5 feet 7, so 507.
  height({ fields }, value, field) {
    const inches = Math.max(1, Math.round(within(field, value, 0.01, 100) * INCHES_IN_METRE));
    fields.setUint16(ROW.height, Math.floor(inches / 12) * 100 + (inches % 12));
  },
  // Kept in tenths of a pound: 6 kg is 13.2 lb, so 132. The limit of 2900 kg comes to about 63900,
  // which still fits 16 bits.
  weight({ fields }, value, field) {
    fields.setUint16(
      ROW.weight,
      Math.max(1, Math.round(within(field, value, 0.01, 2900) * POUNDS_IN_KILOGRAM * 10)),
    );
  },
  // One ability leaves the second slot 0, also when both names mean the same one. If the settings
  // bring neither, the base's pair stays.
  abilities({ row, target }, value, field) {
    const [first, second = 0] = new Set(
      list(field, value, 1, 2)
        .map((name) => target.ability(field, name))
        .filter(Boolean),
    );
    if (first) row.set([first, second], ROW.abilities);
  },
  moves(making, value, field) {
    making.more.moves = putLevelUp(making.row, levelUp(making, value, field));
  },
  // Clears the base's machines first, so the list replaces them. A move without a machine is
  // passed over without a failure.
  tmMoves({ row, target }, value, field) {
    row.fill(0, ROW.machines, ROW.machines + MACHINE_COUNT);
    for (const move of list(field, value, 0, MOST_TM_MOVES)) {
      const id = target.move(field, move);
      const machine = id ? target.tables.tmMoves.get(id) : undefined;
      if (machine !== undefined) row[ROW.machines + machine] = 1;
    }
  },
  evolutions({ row, more, target }, value, field) {
    const ways = list(field, value, 0, ALL_EVOLUTIONS).flatMap(
      (way, index) => evolutionBytes(way, target, `${field}[${index}]`) ?? [],
    );
    more.evolutions = putEvolutions(row, ways);
  },
  // Only the voice is taken from the other Pokémon, though startFrom makes its whole row.
  cry({ fields, target }, value, field) {
    fields.setUint16(ROW.voice, u16(startFrom(field, value, target).row, ROW.voice));
  },
};

/**
 * buildRow follows this order and not the file's, so rowNational comes after national whichever
 * the pack writes first.
 */
const IN_ORDER = Object.entries(WRITERS);
const FIELDS = ["base", ...Object.keys(WRITERS)];

function startFrom(field: string, wanted: unknown, target: Target): BuiltRow {
  const origin = target.origin(field, wanted);
  if ("later" in origin) {
    // A later Pokémon is itself built from a description, by recursion. Its National number is
    // then read back from the row, where rowNational may have changed it.
    const later = buildRow(origin.later, target);
    return { ...later, national: u16(later.row, ROW.national), description: "" };
  }
  const { id, national, name, row } = origin.own;
  // The row is a copy, since the writers change it in place and the game's tables must stay as
  // they are.
  return {
    row: copy(row),
    more: { moves: [], evolutions: [] },
    name: name.toUpperCase(),
    national,
    form: null,
    description: "",
    base: { id, national, name },
  };
}

/** Fails with a sentence that names the bad field. */
export function buildRow(given: unknown, target: Target): BuiltRow {
  const json = record(ENTRY_FILE, given, FIELDS);
  if (json.base === undefined) bad("base", "is missing: name the Pokémon that this one starts from");
  const start = startFrom("base", json.base, target);
  const making = { fields: dataView(start.row), target, ...start };
  // A field left out keeps the base's value; null doesn't count as left out and reaches its
  // writer.
  for (const [field, write] of IN_ORDER) if (json[field] !== undefined) write(making, json[field], field);
  const { fields: _fields, target: _target, ...built } = making;
  return built;
}
