/** The tables of `src/learnsets`: every move a species could know, as the team builder offers them. */
import { load } from "../../src/generations/data-files.ts";
import { type FairyFile, type Learnset, MOVE_LISTS, type Table } from "../../src/generations/data-types.ts";
import { parentsIn, withEarlierForms } from "../../src/generations/lookups.ts";
import { colosseumMove, gameSpecies, OWN_LAST } from "../../src/generations/numbering.ts";
import { contentsOf, LEARNSET_GENERATIONS, type LearnsetGeneration } from "./learnset-files.ts";

/** Moves by species, both in the series' own numbers. */
type Moves = Map<number, number[]>;

/**
 * The Set drops duplicates. The compare function keeps the order numeric, since a plain sort
 * compares as text: 10, 9, 9 becomes 9, 10.
 */
const ascending = (numbers: Iterable<number>): number[] => [...new Set(numbers)].sort((a, b) => a - b);

/**
 * A species without a learnset gives an empty list. Level-up entries are pairs of which only the
 * move is kept, and a move learnt in two ways stays twice until `ascending` merges it.
 */
const movesIn = (learnset: Learnset = {}): number[] => [
  ...(learnset.levelUp ?? []).map(([, move]) => move),
  ...MOVE_LISTS.flatMap((list) => learnset[list] ?? []),
];

/**
 * Joins each species' moves with those of its earlier forms and writes one line per species,
 * sorted by its converted number. `own` itself stays unmerged, so the caller can carry it on.
 */
function packedRows(own: Moves, parents: ReadonlyMap<number, number>): string {
  const rows = [...own.keys()]
    .map((number) => ({
      id: gameSpecies(number),
      moves: ascending(withEarlierForms(parents, number).flatMap((stage) => own.get(stage) ?? [])),
    }))
    .filter(({ moves }) => moves.length)
    .sort((a, b) => a.id - b.id);
  // Codes stand side by side without a separator, so each has to fill exactly two base-36 digits:
  // a converted number of 35 becomes "0z", 36 becomes "10", and nothing above 1295 would fit.
  const pack = (move: number) => colosseumMove(move).toString(36).padStart(2, "0");
  return rows.map(({ id, moves }) => `${id} ${moves.map(pack).join("")}\n`).join("");
}

/** The species whose hidden ability the generation's rules play, and which is none of their usual ones. */
function hiddenIn(generation: number): number[] {
  const { species, abilities } = load(generation);
  const played = new Set(Object.values(abilities).map(({ name }) => name));
  const having = Object.entries(species).filter(
    ([, { hidden, abilities: usual }]) => hidden && played.has(hidden) && !usual.includes(hidden),
  );
  return ascending(having.map(([number]) => gameSpecies(Number(number))));
}

/** "1-10 12 15-91" */
function asRuns(numbers: readonly number[]): string {
  // Firsts and lasts pair up by index, which needs ascending numbers without duplicates: 1, 2, 3,
  // 5 has firsts 1, 5 and lasts 3, 5, giving "1-3 5".
  const firsts = numbers.filter((number) => !numbers.includes(number - 1));
  const lasts = numbers.filter((number) => !numbers.includes(number + 1));
  return firsts
    .map((first, index) => (first === lasts[index] ? first : `${first}-${lasts[index]}`))
    .join(" ");
}

function moduleText(name: string, rows: string, hidden?: readonly number[]): string {
  // An empty list still counts as given and writes an empty second argument; only undefined leaves
  // it out.
  const table = hidden ? `learnsetTable(ROWS, "${asRuns(hidden)}")` : "learnsetTable(ROWS)";
  return [
    "// Made by `npm run data`.",
    'import { learnsetTable } from "../learnset-table.ts";\n',
    `const ROWS = \`\n${rows}\`;\n`,
    `export const ${name}Learnsets = /* @__PURE__ */ ${table};\n`,
  ].join("\n");
}

/** The text of each table's module, by its name. */
export function makeTables(
  learnsets: Readonly<Record<LearnsetGeneration, Table<Learnset>>>,
  fairy: Pick<FairyFile, "levelUp" | "learnsets">,
): Record<string, string> {
  const modules: Record<string, string> = {};
  // Holds the previous generation's filtered moves, so the loop depends on the order of
  // LEARNSET_GENERATIONS.
  let before: Moves = new Map();
  for (const generation of LEARNSET_GENERATIONS) {
    const { numbers, moves } = contentsOf(generation);
    // Generation 3 reads the data of 4.
    const data = load(Math.max(generation, 4));
    const playable = new Set(moves.filter((move) => data.colosseum.moves[data.moves[move]!.name] !== null));
    const own: Moves = new Map();
    for (const number of numbers) {
      const all = [...movesIn(learnsets[generation][number]), ...(before.get(number) ?? [])];
      own.set(
        number,
        all.filter((move) => playable.has(move)),
      );
    }
    // The third generation knows nothing of the fourth's baby Pokémon.
    const parents = new Map(
      [...parentsIn(data)].filter(([, parent]) => generation > 3 || parent <= OWN_LAST),
    );
    const hidden = generation >= 6 ? hiddenIn(generation) : undefined;
    modules[`gen${generation}`] = moduleText(`gen${generation}`, packedRows(own, parents), hidden);
    before = own;
  }
  // `levelUp` comes after the spread, so it replaces any the learnset brings.
  const fairyMoves = (number: number) =>
    movesIn({ ...fairy.learnsets[number], levelUp: fairy.levelUp[number] });
  const own: Moves = new Map(contentsOf(4).numbers.map((number) => [number, fairyMoves(number)]));
  return { ...modules, fairy: moduleText("fairy", packedRows(own, parentsIn(load(6)))) };
}
