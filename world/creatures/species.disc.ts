/** The species table, and the main program's table of their models. */
import type { GameId } from "../../src/settings/games.ts";
import { type Block, block } from "../bytes.ts";
import type { OnDisc } from "../discs/disc-part.ts";
import { crySound, modelEntry, spriteEntry } from "./disc-names.ts";
import {
  allAbilities,
  capitals,
  inLines,
  NAME_IDS,
  type Species,
  speciesIn,
  speciesOf,
  TYPES,
} from "./facts/facts.ts";

/**
 * Sizes and offsets are in bytes. Evolutions and level-up moves are placed from stats, so they
 * shift with it: the first evolution lies at 0x84 + 0x18 = 0x9c in Colosseum and at 0x8e + 0x18 =
 * 0xa6 in XD.
 */
const LAYOUT = {
  colosseum: {
    rows: 413,
    table: 0x121a04,
    size: 0x11c,
    experience: 6,
    eggMoves: 0x74,
    stats: 0x84,
    models: 0x80370bd0,
    model: 12,
  },
  xd: {
    rows: 415,
    table: 0x280f8,
    size: 0x124,
    experience: 4,
    eggMoves: 0x7e,
    stats: 0x8e,
    models: 0x8040d0a8,
    model: 8,
  },
};
const XD_SPECIES_COUNT = 0xa63ac;
const XD_MODEL_COUNT = 0x804e84f8;
/** Eevee's ways by day and by night are XD's by friendship with a Sun Shard and a Moon Shard. */
const XD_SHARDS: Record<number, number> = { 2: 516, 3: 517 };
const WITH_ITEM_IN_BAG = 16;

function measures({ height, weight }: Species, game: GameId): number[] {
  if (game === "xd") return [height, weight];
  // Tenths of a metre become feet times 100 plus inches. Rounding comes before the split so that
  // the inches stay below 12: a height of 3 gives 11.8, then 12, and so 100; a height of 7 gives
  // 28 and so 204.
  const inches = Math.round(height * 3.937);
  return [Math.floor(inches / 12) * 100 + (inches % 12), Math.round(weight * 2.20462)];
}

export function speciesRow(species: Species, game: GameId): Block {
  const { size, experience, eggMoves, stats } = LAYOUT[game];
  const { id, national, types } = species;
  // A species of one type has it written twice, as its first and its last.
  const row = block(size)
    .u8(0, species.growth, species.catchRate, species.gender)
    .u16(
      experience,
      species.experience,
      species.friendship,
      ...measures(species, game),
      crySound(species, game),
    )
    .u16(0x12, national)
    .u32(0x18, NAME_IDS.species + id)
    .u32(0x2c, id)
    .u8(0x30, TYPES.indexOf(types[0]!), TYPES.indexOf(types.at(-1)!), ...species.abilities)
    .u8(0x34, ...species.machines)
    .u16(eggMoves, ...species.eggMoves)
    .u16(stats, ...species.stats, ...species.effort);
  // There are 30 bytes between the first evolution and the level-up moves, at six bytes each, so a
  // sixth evolution would be overwritten by the loop below.
  for (const [i, { kind, condition, into }] of species.evolutions.entries()) {
    // In XD kinds 2 and 3 become kind 16 with the shard's item as their condition; in Colosseum
    // they keep their own kind and condition.
    const shard = game === "xd" && XD_SHARDS[kind];
    const at = stats + 0x18 + i * 6;
    row.u8(at, shard ? WITH_ITEM_IN_BAG : kind).u16(at + 2, shard || condition, speciesOf(into).id);
  }
  for (const [i, { level, move }] of species.levelUp.slice(0, 20).entries())
    row.u8(stats + 0x36 + i * 4, level).u16(stats + 0x38 + i * 4, move);
  // These words are Colosseum's alone, and the second ends its row exactly: 0x118 + 4 is the size,
  // 0x11c.
  return game === "xd" ? row : row.u32(0x110, spriteEntry(id, false)).u32(0x118, spriteEntry(id, true));
}

export const onDisc: OnDisc = (game) => {
  const { rows: count, table, size, models, model } = LAYOUT[game];
  const [rows, modelRows] = [block(count * size), block(count * model)];
  // Rows are placed by id, not by order, so ids may have gaps but must stay below the row count.
  for (const species of speciesIn(game)) {
    rows.put(species.id * size, speciesRow(species, game).bytes);
    modelRows.u32(species.id * model, 1000 + species.id, modelEntry(species.id));
  }
  const xd = game === "xd";
  return {
    places: [[table, rows.bytes]],
    counts: xd ? [[XD_SPECIES_COUNT, count]] : [],
    program: [
      [models, modelRows.bytes],
      ...(xd ? [[XD_MODEL_COUNT, block(4).u32(0, count).bytes] as const] : []),
    ],
    messages: [
      ...speciesIn(game).map(({ id, name }) => [NAME_IDS.species + id, capitals(name)] as const),
      ...allAbilities().flatMap(({ id, name, text }) => [
        [NAME_IDS.ability + id, capitals(name)] as const,
        [NAME_IDS.abilityText + id, inLines(text)] as const,
      ]),
      // Right behind the last ability's name the games' next texts begin.
      ...Array.from({ length: 100 }, (_, i) => [NAME_IDS.ability + 78 + i, "PRESS START"] as const),
    ],
  };
};
