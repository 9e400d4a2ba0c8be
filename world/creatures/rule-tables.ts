/*
 * Builds in memory the species, move, ability and type tables that rule code takes as GameTables,
 * always in Colosseum's form. Species rows come from the same function that fills the disc's
 * table, and names become lowercase keys to ids.
 */
import type { GameTables } from "../../src/rules/later/game-tables.ts";
import { allAbilities, allSpecies, TYPES } from "./facts/facts.ts";
import { moveTable } from "./moves.disc.ts";
import { speciesRow } from "./species.disc.ts";

const MOVE_ROW = 0x38;

/**
 * Of two names that differ only in case, the later id wins.
 */
const byName = (things: readonly { id: number; name: string }[]) =>
  new Map(things.map(({ id, name }) => [name.toLowerCase(), id]));

/** The tables of the world's Colosseum as the later generations take them, without the making of a disc. */
export function ruleTables(): GameTables {
  // Rows are cut by position, so a move's id is its index: id 2 takes bytes 0x70 up to 0xa8.
  const { moves, bytes } = moveTable("colosseum");
  return {
    species: allSpecies()
      .map((species) => ({
        id: species.id,
        national: species.national,
        row: speciesRow(species, "colosseum").bytes,
      }))
      .sort((a, b) => a.id - b.id),
    moves: byName(moves),
    moveRows: Array.from({ length: bytes.length / MOVE_ROW }, (_, id) =>
      bytes.slice(id * MOVE_ROW, (id + 1) * MOVE_ROW),
    ),
    abilities: byName(allAbilities()),
    types: TYPES.map((type) => type.toLowerCase()),
  };
}
