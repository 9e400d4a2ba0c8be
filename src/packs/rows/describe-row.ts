/** A Pokémon of the game as the `pokemon.json` that makes the same row again. */
import { u8, u16 } from "../../formats/bytes.ts";
import { GROWTH_RATES, STAT_KEYS } from "../../generations/data-types.ts";
import { TYPE_NAMES } from "../../generations/numbering.ts";
import { ITEMS } from "../../rules/evolution-ways.ts";
import { rowAbilities, rowLevelUp } from "../../rules/later/game-tables.ts";
import { GENDER } from "../../rules/team-sets.ts";
import type { BuiltRow } from "../pack-pokemon.ts";
import type { PackTables } from "../tables.ts";
import { KINDS } from "./evolution-bytes.ts";
import { INCHES_IN_METRE, POUNDS_IN_KILOGRAM, ROW, rowEvolutions } from "./row-layout.ts";
import type { Target } from "./target.ts";

const hundredths = (value: number): number => Math.round(value * 100) / 100;

function genderOf(ratio: number): number | string {
  if (ratio === GENDER.none) return "genderless";
  if (ratio === GENDER.female) return 100;
  return ratio && hundredths((ratio + 1) / 2.56);
}

function wayOf(kind: number, condition: number): object | undefined {
  const item = ITEMS[condition];
  const ways: Record<number, object | undefined> = {
    [KINDS.friendship]: { friendship: true },
    [KINDS.level]: { level: condition },
    [KINDS.trade]: { trade: true },
    [KINDS.tradeHolding]: item ? { trade: item } : undefined,
    [KINDS.item]: item ? { item } : undefined,
  };
  return ways[kind];
}

/** Nothing when one of them goes a way that a pack can't write: left unsaid, all stay the base's. */
function evolutionsOf(row: Uint8Array, { species }: PackTables): object[] | undefined {
  const ways = rowEvolutions(row).map((bytes) => {
    const into = species.find(({ id }) => id === u16(bytes, 4))?.name;
    const way = wayOf(u8(bytes, 0), u16(bytes, 2));
    return into && way ? { into, ...way } : undefined;
  });
  return ways.every((way) => way !== undefined) ? ways : undefined;
}

/** `base` is its whole name, by which it is found again. */
export function describeRow(base: string, { name, row, more }: BuiltRow, { tables, later }: Target) {
  const sixAt = (at: number) =>
    Object.fromEntries(STAT_KEYS.map((key, index) => [key, u16(row, at + index * 2)]));
  // A later move by its whole name: the game's short one means nothing once the settings don't bring the move.
  const moveName = (id: number) => later().moveName(id) ?? tables.moveNames.get(id) ?? id;
  const height = u16(row, ROW.height);
  return {
    base,
    name,
    description: `A copy of ${base}, to make your own.`,
    types: [...new Set(row.subarray(ROW.types, ROW.types + 2))].map((type) => TYPE_NAMES[type]),
    stats: sixAt(ROW.stats),
    evYield: sixAt(ROW.evYield),
    abilities: [...new Set(rowAbilities(row))].flatMap((id) => tables.abilityNames.get(id) ?? []),
    catchRate: u8(row, ROW.catchRate),
    baseExp: u16(row, ROW.baseExp),
    baseFriendship: u16(row, ROW.baseFriendship),
    growthRate: GROWTH_RATES[u8(row, ROW.growthRate)],
    gender: genderOf(u8(row, ROW.gender)),
    height: hundredths((Math.floor(height / 100) * 12 + (height % 100)) / INCHES_IN_METRE),
    weight: hundredths(u16(row, ROW.weight) / 10 / POUNDS_IN_KILOGRAM),
    moves: [...rowLevelUp(row), ...more.moves].map(([level, move]) => [level, moveName(move)]),
    tmMoves: [...tables.tmMoves]
      .filter(([, index]) => row[ROW.machines + index])
      .map(([move]) => moveName(move)),
    evolutions: evolutionsOf(row, tables),
  };
}
