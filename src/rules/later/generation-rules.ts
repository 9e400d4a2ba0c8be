/** The battle rules as the game is given them. */
import { u16 } from "../../formats/bytes.ts";
import { load } from "../../generations/data-files.ts";
import type { Generation, GenerationFile } from "../../generations/data-types.ts";
import {
  COLOSSEUM_RULES,
  colosseumAbility,
  FIRST_NEW_MOVE,
  nameKey,
  SAME_ABILITIES,
} from "../../generations/numbering.ts";
import { features } from "../mechanics.ts";
import { type GameTables, ownEntries, rowAbilities } from "./game-tables.ts";
import { chanceFor, learnMoveTable, MV, ownMoves, setEffect, writeMove } from "./move-rows.ts";
import type { NewMove } from "./new-moves.ts";
import { abilityNumberIn } from "./species-spec.ts";

export type GenerationRules = {
  generation: number;
  /** The bits of the mechanics that are on. */
  features: number;
  /** Each move's `CATEGORY`, by the game's number. */
  categories: Uint8Array;
  /** The game's own moves that get another row. */
  changed: { id: number; row: Uint8Array }[];
  /** The game's own Pokémon that get other abilities; a second of 0 is none. */
  species: { id: number; abilities: [number, number] }[];
};

const CATEGORY = { Status: 0, Physical: 1, Special: 2 } as const;

function categoriesOf(data: GenerationFile, moves: readonly NewMove[]): Uint8Array {
  const categories = new Uint8Array(Math.max(FIRST_NEW_MOVE, ...moves.map(({ id }) => id + 1)));
  for (let id = 1; id < FIRST_NEW_MOVE; id++) categories[id] = CATEGORY[data.moves[id]?.category ?? "Status"];
  for (const { id, category } of moves) categories[id] = CATEGORY[category];
  return categories;
}

function changedMoves(tables: GameTables, data: Generation): GenerationRules["changed"] {
  const ranges = learnMoveTable(tables, data);
  return ownMoves(tables, data).flatMap(({ id, row: own, move }) => {
    // Where the power is worked out in use, the game does it from its own figure (100 for Spit Up).
    const power = move.power === 1 ? u16(own, MV.power) : move.power;
    const other = data.colosseum.oldMoves[move.name];
    const row = writeMove(own, move, { ranges, tables, power, chance: chanceFor(move, own, !other) });
    if (other) setEffect(row, other.effect);
    return row.some((byte, at) => byte !== own[at]) ? [{ id, row }] : [];
  });
}

function changedAbilities(tables: GameTables, data: Generation): GenerationRules["species"] {
  function idOf(name: string): number {
    const number = abilityNumberIn(data, name);
    const byNumber =
      number >= data.newAbilities[0] ? colosseumAbility(number) : number <= SAME_ABILITIES ? number : 0;
    return tables.abilities.get(nameKey(name)) ?? byNumber;
  }
  return ownEntries(tables, data).flatMap(({ id, row, entry }): GenerationRules["species"] => {
    const [first, second = 0] = entry.abilities.map(idOf).filter(Boolean);
    const own = rowAbilities(row);
    return first && (first !== own[0] || second !== own[1]) ? [{ id, abilities: [first, second] }] : [];
  });
}

export const rules = (
  tables: GameTables,
  data: Generation,
  moves: readonly NewMove[],
  mechanics: readonly string[],
): GenerationRules => ({
  generation: data.generation,
  features: features(mechanics),
  categories: categoriesOf(data, moves),
  changed: changedMoves(tables, data),
  species: changedAbilities(tables, data),
});

/** The game's own rules need telling only when a mechanic of the game's is on. */
export function ownRules(moves: readonly NewMove[], mechanics: readonly string[]): GenerationRules | null {
  const bits = features(mechanics);
  if (!bits) return null;
  return {
    generation: COLOSSEUM_RULES,
    features: bits,
    categories: categoriesOf(load(4), moves),
    changed: [],
    species: [],
  };
}
