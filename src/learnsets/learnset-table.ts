/** Species and moves are in the game's numbers. */
export type LearnsetTable = {
  /** Whether the species could know the move, also from an earlier form or an earlier generation. */
  learns(species: number, move: unknown): boolean;
  /** Whether the table has a row for the species. */
  has(species: number): boolean;
  /** Whether the species has a hidden ability that the game has under the table's rules. */
  hasHidden(species: number): boolean;
};

/** A byte for each move number, 1 where the species could know it. */
type MoveFlags = Uint8Array;

const NO_MOVES: MoveFlags = new Uint8Array();

/** "0" to "9" are the codes 48 to 57, "a" to "z" 97 to 122. */
const digit = (code: number): number => code - (code < 97 ? 48 : 87);

const moveAt = (packed: string, at: number): number =>
  digit(packed.charCodeAt(at)) * 36 + digit(packed.charCodeAt(at + 1));

function unpack(packed: string): MoveFlags {
  const moves = new Uint8Array(moveAt(packed, packed.length - 2) + 1);
  for (let at = 0; at < packed.length; at += 2) moves[moveAt(packed, at)] = 1;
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
 * `rows` has a line for each species: its number, a blank, and its moves, ascending, as two base-36 digits each.
 * `hidden` has runs of species, such as "1-10 12". Nothing is unpacked before it is asked about.
 */
export function learnsetTable(rows: string, hidden = ""): LearnsetTable {
  let packed: Map<number, string> | undefined;
  let hiddenRuns: number[][] | undefined;
  const unpacked = new Map<number, MoveFlags>();

  function rowOf(species: number): string | undefined {
    packed ??= indexRows(rows);
    return packed.get(species);
  }

  function movesOf(species: number): MoveFlags {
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
    learns: (species, move) => typeof move === "number" && movesOf(species)[move] === 1,
    has: (species) => rowOf(species) !== undefined,
    hasHidden(species) {
      hiddenRuns ??= readRuns(hidden);
      return (
        Number.isInteger(species) && hiddenRuns.some((run) => species >= run[0]! && species <= run.at(-1)!)
      );
    },
  };
}
