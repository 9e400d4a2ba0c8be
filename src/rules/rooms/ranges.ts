/** Where each generation's Pokémon, moves and items lie in the game's numbers. */
import type { NumberRange } from "../../generations/data-types.ts";
import { FAIRY_MOVES, itemGeneration, LATER, MOVE_LAST } from "../team-sets.ts";

/** A test for whole numbers in any of these ranges. */
export const within =
  (...ranges: readonly NumberRange[]) =>
  (id: number): boolean =>
    Number.isInteger(id) && ranges.some(([first, last]) => id >= first && id <= last);

/** The fifth generation's things count as the sixth's, whose rules bring them. */
const [GEN4, GEN6, GEN7] = LATER;

export const GEN6_MOVES: NumberRange = [GEN4.lastMove + 1, GEN6.lastMove];
/** Among the sixth generation's items: the Mega Stones and orbs. */
const MEGA_ITEMS: NumberRange = [0x2a5, 0x2d5];
/** The last of the sixth generation's items and the first of the seventh's. */
const Z_ITEMS: NumberRange = [0x2d6, 0x2f7];
export const GEN7_HELD_ITEMS: NumberRange = [0x2f8, 0x30f];

export const ownMove = within([1, MOVE_LAST]);
export const fairyMove = (id: number): boolean => FAIRY_MOVES.includes(id);
export const laterSpecies = within(GEN4.species);
export const laterMove = within([358, GEN4.lastMove]);
export const gen5Species = within([GEN6.species[0], 675]);
export const gen6Species = within(GEN6.species);
/** Not the Fairy moves, which go with the Fairy type under any rules. */
export const gen6Move = (id: number): boolean => within(GEN6_MOVES)(id) && !fairyMove(id);
export const gen7Species = within(GEN7.species);
export const gen7Move = within([GEN6.lastMove + 1, GEN7.lastMove]);

/** Of any later generation. */
export const laterItem = (id: number): boolean => Number.isInteger(id) && itemGeneration(id) > 3;
export const gen4Item = (id: number): boolean => laterItem(id) && itemGeneration(id) === 4;
export const gen6Item = within(GEN6.items);
export const gen7Item = within(GEN7.items);
export const megaItem = within(MEGA_ITEMS);
export const zItem = within(Z_ITEMS);

/** The third generation's balls, items and Berries, which both games have alike. */
export const holdable = within(
  [1, 51],
  [63, 71],
  [73, 81],
  [83, 86],
  [93, 98],
  [103, 104],
  [106, 111],
  [133, 174],
  [179, 225],
  [254, 258],
);

export const gen6ItemPlays = (id: number, mechanics: readonly string[]): boolean =>
  mechanics.includes("items") ||
  (megaItem(id) && mechanics.includes("megaEvolution")) ||
  (zItem(id) && mechanics.includes("zMoves"));

export const gen7ItemPlays = (id: number, mechanics: readonly string[]): boolean =>
  mechanics.includes(zItem(id) ? "zMoves" : "gen7Items");
