/**
 * The numberings of Pokémon, moves and abilities. A "number" is the series' own: a National Pokédex number, 10000 plus
 * its row for a form with stats of its own, a move's or ability's number in the later games. An "id" is the game's,
 * in Colosseum's numbering, where everything later stands after the game's own so that saves keep their meaning.
 */

/** Colosseum's own battle rules and level-up moves. */
export const COLOSSEUM_RULES = 3;

/** The game's types by their index. */
export const TYPE_NAMES: readonly string[] = [
  "Normal",
  "Fighting",
  "Flying",
  "Poison",
  "Ground",
  "Rock",
  "Bug",
  "Ghost",
  "Steel",
  "???",
  "Fire",
  "Water",
  "Grass",
  "Electric",
  "Psychic",
  "Ice",
  "Dragon",
  "Dark",
  "Fairy",
];
/** The last of them, which the game has only with generation 6's types. */
export const FAIRY_TYPE = 18;

export const FIRST_NEW_MOVE = 355;
/** The game's own 355 to 357 are Shadow Rush and two moves without names. */
const MOVE_OFFSET = 3;

/** The last National number of the game's own Pokémon. */
export const OWN_LAST = 386;
/** The row after the game's own 413. */
export const FIRST_LATER_ROW = 413;
const SPECIES_OFFSET = 26;
export const FIRST_GEN7 = 722;
const SPECIES_OFFSET_7 = 70;
export const FIRST_FORM = 10000;
const FIRST_FORM_ROW = 748;
const FIRST_GEN7_FORM_ROW = 878;
const LAST_LATER_ROW = 887;
/** Rows from here on belong to packs. */
export const FIRST_PACK_ROW = 1100;

/** Stench to Shell Armor have the same numbers in every game. */
export const SAME_ABILITIES = 75;
/** The game has Air Lock at 77, so Tangled Feet, the later games' 77, goes after the fourth generation's last. */
const TANGLED_FEET = { number: 77, id: 124 };

const LAST_JOHTO = 251;
const FIRST_HOENN_ROW = 277;
/** The Hoenn Pokémon's National numbers, in the order of their rows. */
const HOENN: readonly number[] = [
  252, 253, 254, 255, 256, 257, 258, 259, 260, 261, 262, 263, 264, 265, 266, 267, 268, 269, 270, 271, 272,
  273, 274, 275, 290, 291, 292, 276, 277, 285, 286, 327, 278, 279, 283, 284, 320, 321, 300, 301, 352, 343,
  344, 299, 324, 302, 339, 340, 370, 341, 342, 349, 350, 318, 319, 328, 329, 330, 296, 297, 309, 310, 322,
  323, 363, 364, 365, 331, 332, 361, 362, 337, 338, 298, 325, 326, 311, 312, 303, 307, 308, 333, 334, 360,
  355, 356, 315, 287, 288, 289, 316, 317, 357, 293, 294, 295, 366, 367, 368, 359, 353, 354, 336, 335, 369,
  304, 305, 306, 351, 313, 314, 345, 346, 347, 348, 280, 281, 282, 371, 372, 373, 374, 375, 376, 377, 378,
  379, 382, 383, 384, 380, 381, 385, 386, 358,
];

/** The first National number of each generation, from the first on. */
const GENERATION_STARTS = [1, 152, 252, 387, 494, 650, FIRST_GEN7];

export const colosseumMove = (number: number): number =>
  number < FIRST_NEW_MOVE ? number : number + MOVE_OFFSET;

/** A move's own number; the game's three own moves keep theirs. */
export const moveNumber = (id: number): number => (id < FIRST_NEW_MOVE + MOVE_OFFSET ? id : id - MOVE_OFFSET);

/** The row of a later Pokémon or form (from 387 on); `gameSpecies` takes the game's own too. */
export function speciesId(number: number): number {
  if (number >= FIRST_FORM) return number - FIRST_FORM;
  return number + (number >= FIRST_GEN7 ? SPECIES_OFFSET_7 : SPECIES_OFFSET);
}

/** The rows that packs' Pokémon get: the game's empty ones, and those past the later generations'. */
export const isPackSpecies = (id: number): boolean => (id >= 252 && id <= 276) || id >= FIRST_PACK_ROW;

export const isGenerationSpecies = (id: number): boolean => id >= FIRST_LATER_ROW && id < FIRST_PACK_ROW;

/** The number of a later row; 0 for the game's own and the packs'. */
export function numberOfSpecies(id: number): number {
  if (!isGenerationSpecies(id)) return 0;
  if (id < FIRST_FORM_ROW) return id - SPECIES_OFFSET;
  const seventh = id >= FIRST_GEN7 + SPECIES_OFFSET_7 && id < FIRST_GEN7_FORM_ROW;
  return seventh ? id - SPECIES_OFFSET_7 : id + FIRST_FORM;
}

/** The row of any National or form number. */
export function gameSpecies(number: number): number {
  if (number <= LAST_JOHTO) return number;
  return number <= OWN_LAST ? FIRST_HOENN_ROW + HOENN.indexOf(number) : speciesId(number);
}

/** The National or form number of any row; 0 for the empty rows, the egg and the packs'. */
export function numberOf(id: number): number {
  if (id >= 0 && id <= LAST_JOHTO) return id;
  if (id < FIRST_LATER_ROW) return HOENN[id - FIRST_HOENN_ROW] ?? 0;
  return id <= LAST_LATER_ROW ? numberOfSpecies(id) : 0;
}

/** The generation that a National or form number came in; 0 for none. */
export function generationOf(number: number): number {
  if (number >= FIRST_FORM) return number - FIRST_FORM >= FIRST_GEN7_FORM_ROW ? 7 : 6;
  return GENERATION_STARTS.findLastIndex((first) => number >= first) + 1;
}

/** The game's number of a later ability (from 77 on). */
export function colosseumAbility(number: number): number {
  if (number === TANGLED_FEET.number) return TANGLED_FEET.id;
  return number >= TANGLED_FEET.id ? number + 1 : number;
}

/** A later ability's own number, for the game's numbers above 77. */
export function abilityNumber(id: number): number {
  if (id === TANGLED_FEET.id) return TANGLED_FEET.number;
  return id > TANGLED_FEET.id ? id - 1 : id;
}

/** XD has Bonsly and Munchlax in rows of its own, 413 and 414, so its later rows lie two further on. */
const XD_OWN_ROWS = [464, 472];
/** XD keeps its Shadow moves at 355 to 374. */
const XD_MOVE_OFFSET = 17;

/** A species of a game ("colosseum" or "xd") in Colosseum's numbering. */
export function speciesToColosseum(game: string, id: number): number {
  if (game !== "xd" || id < FIRST_LATER_ROW || id > LAST_LATER_ROW + XD_OWN_ROWS.length) return id;
  return XD_OWN_ROWS[id - FIRST_LATER_ROW] ?? id - XD_OWN_ROWS.length;
}

export function speciesFromColosseum(game: string, id: number): number {
  if (game !== "xd" || id < FIRST_LATER_ROW || id > LAST_LATER_ROW) return id;
  const own = XD_OWN_ROWS.indexOf(id);
  return own < 0 ? id + XD_OWN_ROWS.length : FIRST_LATER_ROW + own;
}

export const moveFromColosseum = (game: string, id: number): number =>
  game === "xd" && id >= FIRST_NEW_MOVE + MOVE_OFFSET ? id + XD_MOVE_OFFSET : id;

/** XD's Shadow moves keep their numbers. */
export const moveToColosseum = (game: string, id: number): number =>
  game === "xd" && id >= FIRST_NEW_MOVE + MOVE_OFFSET + XD_MOVE_OFFSET ? id - XD_MOVE_OFFSET : id;

/** What a move, ability, type or item is looked up by, so that the disc's capitals and the data's names meet. */
export const nameKey = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[\s_]+/g, " ")
    .replaceAll("é", "e")
    .trim();

/** The disc runs some names together ("SOLARBEAM"). */
export const looseName = (name: string): string => nameKey(name).replace(/[ -]/g, "");

/** What a saved Pokémon's nickname holds. */
const NAME_LENGTH = 10;
const SHORT_NAMES = new Map([["Fletchinder", "FLETCHINDR"]]);

/** As the game has a Pokémon's name. */
export const gameName = (name: string): string =>
  SHORT_NAMES.get(name) ?? name.toUpperCase().slice(0, NAME_LENGTH);

/** The first item after Colosseum's own. XD's own key items go on from there, so its later items lie further on. */
export const FIRST_LATER_ITEM = 0x224;
const XD_ITEM_OFFSET = 0x2e;

export const itemFromColosseum = (game: string, id: number): number =>
  game === "xd" && id >= FIRST_LATER_ITEM ? id + XD_ITEM_OFFSET : id;

/** 0 for the key items of XD that Colosseum has no number for. */
export function itemToColosseum(game: string, id: number): number {
  if (game !== "xd" || id < FIRST_LATER_ITEM) return id;
  return id < FIRST_LATER_ITEM + XD_ITEM_OFFSET ? 0 : id - XD_ITEM_OFFSET;
}
