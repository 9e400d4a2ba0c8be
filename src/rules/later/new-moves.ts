/** The game has no room for later moves, so each is played from the row of one of its own. */
import { load, loadFairy, loadMoveAi } from "../../generations/data-files.ts";
import type { Generation, MoveCategory, MoveEntry, MoveWay } from "../../generations/data-types.ts";
import { numbersIn } from "../../generations/lookups.ts";
import { colosseumMove } from "../../generations/numbering.ts";
import { type GameTables, gameMove } from "./game-tables.ts";
import { chanceFor, effectOf, learnMoveTable, MV, setEffect, writeMove } from "./move-rows.ts";

export type NewMove = {
  id: number;
  number: number;
  /** As the game shows it. */
  name: string;
  description: string;
  row: Uint8Array;
  category: MoveCategory;
  /** The game's move whose trainer AI it has; 0 for that of the move it starts from. */
  ai: number;
};

const NAME_LENGTH = 12;
/** What the trainer AI reads of a row: the drawback mark, and the three kinds of move it takes it for. */
const AI_BYTES = [0x13, 0x34, 0x35, 0x36];

/** Gives a row the trainer AI that the table names for the move, and that move's number. */
function moveAi(tables: GameTables, number: number, row: Uint8Array): number {
  const name = loadMoveAi()[number];
  const ai = name ? gameMove(tables, name) : 0;
  if (ai) for (const at of AI_BYTES) row[at] = tables.moveRows[ai]![at]!;
  return ai;
}

function newMove(
  tables: GameTables,
  made: { number: number; move: MoveEntry; way: MoveWay; row: Uint8Array },
): NewMove {
  const { number, move, way, row } = made;
  const name = (way.name ?? move.name.toUpperCase()).slice(0, NAME_LENGTH);
  const { description, category } = move;
  return {
    id: colosseumMove(number),
    number,
    name,
    description,
    row,
    category,
    ai: moveAi(tables, number, row),
  };
}

function fail(message: string): never {
  throw new Error(message);
}

/** A generation's new moves that the game can play, in the order of their numbers. */
export function newMoves(tables: GameTables, data: Generation): NewMove[] {
  const ranges = learnMoveTable(tables, data);
  return numbersIn(data.newMoves).flatMap((number) => {
    const move = data.moves[number];
    if (!move) return [];
    const which = `generation ${data.generation}: ${move.name}`;
    const way = data.colosseum.moves[move.name];
    if (way === undefined) fail(`${which} isn't in gen${data.generation}-colosseum.json`);
    if (way === null) return [];

    const start = gameMove(tables, way.as) || fail(`${which} plays as "${way.as}", which Colosseum hasn't`);
    const effectMove = way.effectAs
      ? gameMove(tables, way.effectAs) ||
        fail(`${which} plays the effect of "${way.effectAs}", which Colosseum hasn't`)
      : start;
    const effectRow = tables.moveRows[effectMove]!;
    const sameEffect = way.effect === undefined && data.moves[effectMove]?.effect === move.effect;
    const chance =
      way.effectAs && !move.effectChance ? effectRow[MV.chance] : chanceFor(move, effectRow, sameEffect);

    const row = writeMove(tables.moveRows[start]!, move, { ranges, tables, power: way.power, chance });
    setEffect(row, way.effect ?? effectOf(effectRow));
    if (way.target !== undefined) row[MV.target] = way.target;
    return [newMove(tables, { number, move, way, row })];
  });
}

/** The Fairy type's new moves; the tables must have the type (`tablesWithFairy`). */
export function fairyMoves(tables: GameTables): NewMove[] {
  const fairy = loadFairy();
  const ranges = learnMoveTable(tables, load(4));
  const rowOf = (name: string) =>
    tables.moveRows[gameMove(tables, name) || fail(`fairy-colosseum.json: the game has no move "${name}"`)]!;
  return Object.entries(fairy.newMoves).map(([number, move]) => {
    const way = fairy.colosseum.moves[move.name] ?? fail(`${move.name} isn't in fairy-colosseum.json`);
    const start = rowOf(way.as);
    const effectRow = rowOf(way.effectAs ?? way.as);
    const row = writeMove(start, move, { ranges, tables, chance: move.effectChance || effectRow[MV.chance] });
    setEffect(row, way.effect ?? effectOf(effectRow));
    return newMove(tables, { number: Number(number), move, way, row });
  });
}
