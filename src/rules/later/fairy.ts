/** What the Fairy type changes beside bringing its moves. */
import { loadFairy } from "../../generations/data-files.ts";
import type { LevelMove } from "../../generations/data-types.ts";
import { colosseumMove, FAIRY_TYPE, nameKey } from "../../generations/numbering.ts";
import { ALL_LEVEL_MOVES, type GameTables, ownRows } from "./game-tables.ts";

/** The game's own Pokémon and moves that get other types, by the types' indexes. */
export type FairyTypes = {
  /** How many types the game then has. */
  count: number;
  /** A Pokémon of one type has it twice. */
  species: { id: number; types: [number, number] }[];
  moves: { id: number; type: number }[];
};

export const tablesWithFairy = <Tables extends GameTables>(tables: Tables): Tables => ({
  ...tables,
  types: [...tables.types.slice(0, FAIRY_TYPE), nameKey(loadFairy().type)],
});

export function fairyTypes(tables: GameTables): FairyTypes {
  const fairy = loadFairy();
  const indexOf = (type: string) => tables.types.indexOf(nameKey(type));
  const species = ownRows(tables).flatMap(({ id, national }): FairyTypes["species"] => {
    const types = fairy.species[national]?.map(indexOf);
    if (!types) return [];
    if (types.includes(-1)) throw new Error(`fairy.json: a type of #${national} the game hasn't`);
    return [{ id, types: [types[0]!, types.at(-1)!] }];
  });
  const moves = Object.entries(fairy.moves).map(([number, type]) => ({
    id: colosseumMove(Number(number)),
    type: indexOf(type),
  }));
  return { count: FAIRY_TYPE + 1, species, moves };
}

/** A level-up list with the Fairy moves of that National number. Where it gets too long, the last others go. */
export function withFairyMoves(levelUp: readonly LevelMove[], national: number): readonly LevelMove[] {
  const learnt = loadFairy().levelUp[national];
  if (!learnt) return levelUp;
  const added = learnt
    .map(([level, move]): LevelMove => [level, colosseumMove(move)])
    .filter(([, move]) => !levelUp.some(([, known]) => known === move));
  const all = [...levelUp, ...added].sort((a, b) => a[0] - b[0]);
  while (all.length > ALL_LEVEL_MOVES)
    all.splice(
      all.findLastIndex((pair) => !added.includes(pair)),
      1,
    );
  return all;
}

/** A pure Fairy type is Normal again, as Clefairy was. */
export function withoutFairy(types: readonly string[]): readonly string[] {
  const others = types.filter((type) => type !== "Fairy");
  return others.length ? others : ["Normal"];
}
