/*
 * Checks how later generations' moves, rules and Fairy moves are laid over the game's own move
 * rows. One shared set of tables is given a few known bytes first, and the moves of generation 7
 * are then built from it once for several tests. Expected values are mostly bytes read back from
 * the resulting rows, so a wrong start row, effect or column shows up as a wrong number.
 */
import { expect, test } from "vitest";
import { ruleTables } from "../../../world/creatures/rule-tables.ts";
import { u16 } from "../../formats/bytes.ts";
import { load } from "../../generations/data-files.ts";
import type { Generation, LevelMove, MoveWay } from "../../generations/data-types.ts";
import { tablesWithFairy, withFairyMoves } from "./fairy.ts";
import { gameMove } from "./game-tables.ts";
import { rules } from "./generation-rules.ts";
import { effectOf, FLAGS, learnMoveTable, MV } from "./move-rows.ts";
import { fairyMoves, newMoves } from "./new-moves.ts";

const tables = ruleTables();
/**
 * `gameMove` gives 0 for an unknown name, so a misspelt one yields row 0 instead of an error.
 */
const rowOf = (name: string) => tables.moveRows[gameMove(tables, name)]!;
// What the world's rows leave at zero and the game's don't.
rowOf("Recover")[0x13] = 7;
rowOf("Recover").set([1, 2, 3], 0x34);
rowOf("Fire Spin")[MV.chance] = 100;
rowOf("Growl")[MV.chance] = 55;
// Words are stored high byte first, so this sets the low byte of the power.
rowOf("Spit Up")[MV.power + 1] = 100;

/**
 * The rows have to be patched before this call, as `writeMove` works on copies.
 */
const seventh = newMoves(tables, load(7));
const made = (name: string) => seventh.find((move) => move.name === name)!;

/**
 * `undefined` removes the Roost entry altogether, while null keeps the key with no way to play it;
 * the two give different results below.
 */
function roostAs(way: MoveWay | null | undefined): Generation {
  const { Roost: _, ...others } = load(4).colosseum.moves;
  return {
    ...load(4),
    colosseum: { ...load(4).colosseum, moves: way === undefined ? others : { ...others, Roost: way } },
  };
}

test("a new move is its start move's row with its own values, effect and AI", () => {
  const { row, ...roost } = made("ROOST");
  expect(roost).toMatchObject({ id: 358, number: 355, category: "Status", ai: 105 });
  expect([row[MV.pp], row[MV.type], row[FLAGS.snatch], effectOf(row)]).toEqual([10, 2, 1, 232]);
  expect(row.slice(0x20, 0x30)).toEqual(rowOf("Recover").slice(0x20, 0x30));
  expect([row[0x13], ...row.slice(0x34, 0x37)]).toEqual([7, 1, 2, 3]);
  const avalanche = made("AVALANCHE").row;
  // A priority of -4 reads back from an unsigned byte as 256 - 4 = 0xfc.
  expect([avalanche[MV.priority], u16(avalanche, MV.power), effectOf(avalanche)]).toEqual([
    0xfc,
    60,
    effectOf(rowOf("Revenge")),
  ]);
  expect(made("DISCHARGE").row[MV.target]).toBe(rowOf("Earthquake")[MV.target]);
  expect([made("HONE CLAWS"), made("PHOTONGEYSER")].map((move) => effectOf(move.row))).toEqual([300, 554]);
});

test("every new move up to the sixth generation's has a trainer AI, and no later one", () => {
  expect(seventh).toHaveLength(321);
  // The comparison with 621 binds first, so this lists moves on either side of the limit: number
  // 600 without an AI, or 700 with one.
  expect(seventh.filter(({ number, ai }) => (ai === 0) !== number > 621).map(({ name }) => name)).toEqual([]);
});

test("a chance that is no roll is that of the effect's row", () => {
  // 100 and 55 are the figures set on Fire Spin and Growl above; 30 is a real roll, which
  // `chanceFor` passes through.
  expect(["MAGMA STORM", "FORCE PALM", "BABYDOLLEYES"].map((name) => made(name).row[MV.chance])).toEqual([
    100, 30, 55,
  ]);
});

test("a Fairy move keeps its start move's type until the game has the Fairy type", () => {
  expect(made("MOONBLAST").row[MV.type]).toBe(14);
  const moves = fairyMoves(tablesWithFairy(tables));
  expect(moves.map(({ id, row }) => [id, row[MV.type]])).toEqual(
    [577, 580, 586, 587, 588, 608, 611].map((id) => [id, 18]),
  );
  expect([effectOf(moves[1]!.row), moves[6]!.row[MV.chance]]).toEqual([261, 55]);
});

test("the game's bytes are learnt by vote, and a tie goes to the smaller", () => {
  const { 1: pound, 129: swift } = load(4).moves;
  // Each row is filled with one byte, so the target and accuracy columns vote alike.
  const moveRows = [0, 9, 4, 7, 4, 9].map((byte) => new Uint8Array(0x38).fill(byte));
  const learn = (moves: Generation["moves"]) =>
    learnMoveTable({ ...tables, moveRows }, { ...load(4), moves });
  // Rows 1 and 2 vote 9 and 4, a tie that 4 wins. Pound can miss, so nothing votes for `neverMiss`
  // and it is 0.
  expect(learn({ 1: pound!, 2: pound! })).toEqual({ targets: new Map([[pound!.range, 4]]), neverMiss: 0 });
  expect(learn({ 1: swift!, 2: swift!, 5: swift! }).neverMiss).toBe(9);
});

test("a hand-written entry can leave a move out or set its power and target, and a faulty one is named", () => {
  expect(newMoves(tables, roostAs(null))[0]?.name).toBe("GRAVITY");
  const { row } = newMoves(tables, roostAs({ as: "Solar Beam", power: 300, target: 6 }))[0]!;
  expect([u16(row, MV.power), row[MV.target], effectOf(row)]).toEqual([300, 6, effectOf(rowOf("SolarBeam"))]);
  for (const [way, message] of [
    [undefined, "isn't in gen4-colosseum.json"],
    [{ as: "Shadow Rush" }, `plays as "Shadow Rush", which Colosseum hasn't`],
    [{ as: "Rest", effectAs: "Nap" }, `plays the effect of "Nap", which Colosseum hasn't`],
  ] as const) {
    expect(() => newMoves(tables, roostAs(way))).toThrow(`generation 4: Roost ${message}`);
  }
});

test("a generation's rules change the game's own moves and abilities, and leave what is the same", () => {
  const { changed, species, categories } = rules(tables, load(4), [], []);
  const changedRow = (name: string) => changed.find(({ id }) => id === gameMove(tables, name))?.row;
  expect([effectOf(changedRow("Waterfall")!), changedRow("Waterfall")?.[MV.chance]]).toEqual([31, 20]);
  expect(u16(changedRow("Leaf Blade")!, MV.power)).toBe(90);
  // Spit Up may be missing from `changed` when its row comes out the same, hence the fallback to
  // its own row.
  expect(u16(changedRow("Spit Up") ?? rowOf("Spit Up"), MV.power)).toBe(100);
  expect(changedRow("Pound")).toBeUndefined();
  expect([categories.length, categories[7], categories[14], categories[52]]).toEqual([355, 1, 0, 2]);
  expect(species.filter(({ id }) => [1, 16, 104, 212, 406].includes(id))).toEqual([
    { id: 16, abilities: [51, 124] },
    { id: 212, abilities: [68, 101] },
  ]);
});

test("Fairy moves go in after a level's others, once, and a full list loses its last other move", () => {
  const own: LevelMove[] = [
    [1, 1],
    [50, 2],
  ];
  // Without Fairy moves to add, the very same array comes back.
  expect(withFairyMoves(own, 1)).toBe(own);
  expect(withFairyMoves(own, 35)).toEqual([
    [1, 1],
    [1, 577],
    [46, 588],
    [50, 2],
  ]);
  expect(withFairyMoves([[9, 577]], 35)).toEqual([
    [9, 577],
    [46, 588],
  ]);
  const full = Array.from({ length: 60 }, (_, index): LevelMove => [index + 1, index + 1]);
  // The 61st entry forces one out. [99, 588] is last but was just added, so [60, 60] goes.
  expect(withFairyMoves(full, 488)).toEqual([...full.slice(0, 59), [99, 588]]);
});
