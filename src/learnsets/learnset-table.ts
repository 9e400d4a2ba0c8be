/** Species and moves are in the game's numbers. */
export type LearnsetTable = {
  /** Whether the species could know the move, also from an earlier form or an earlier generation. */
  learns(species: number, move: unknown): boolean;
  /** Whether the table has a row for the species. */
  has(species: number): boolean;
  /** Whether the species has a hidden ability that the game has under the table's rules. */
  hasHidden(species: number): boolean;
};

const NO_MOVES: ReadonlySet<unknown> = new Set();

function unpack(packed: string): Set<number> {
  const moves = new Set<number>();
  for (let at = 0; at < packed.length; at += 2) moves.add(Number.parseInt(packed.slice(at, at + 2), 36));
  return moves;
}

function indexRows(rows: string): Map<number, string> {
  const lines = rows.trim().split("\n");
  return new Map(lines.map((line) => [Number.parseInt(line, 10), line.slice(line.indexOf(" ") + 1)]));
}

const readRuns = (runs: string): number[][] =>
  runs
    .split(" ")
    .filter(Boolean)
    .map((run) => run.split("-").map(Number));

/**
 * `rows` has a line for each species: its number, a blank, and its moves as two base-36 digits each. `hidden` has
 * runs of species, such as "1-10 12". Nothing is unpacked before it is asked about.
 */
export function learnsetTable(rows: string, hidden = ""): LearnsetTable {
  let packed: Map<number, string> | undefined;
  let hiddenRuns: number[][] | undefined;
  const unpacked = new Map<number, ReadonlySet<unknown>>();

  function rowOf(species: number): string | undefined {
    packed ??= indexRows(rows);
    return packed.get(species);
  }

  function movesOf(species: number): ReadonlySet<unknown> {
    const known = unpacked.get(species);
    if (known) return known;
    const row = rowOf(species);
    // Strangers choose the numbers asked about, so only true rows are kept.
    if (row === undefined) return NO_MOVES;
    const moves = unpack(row);
    unpacked.set(species, moves);
    return moves;
  }

  return {
    learns: (species, move) => movesOf(species).has(move),
    has: (species) => rowOf(species) !== undefined,
    hasHidden(species) {
      hiddenRuns ??= readRuns(hidden);
      return (
        Number.isInteger(species) && hiddenRuns.some((run) => species >= run[0]! && species <= run.at(-1)!)
      );
    },
  };
}
