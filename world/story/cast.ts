/** Who the world's stories are made of. The people are our own; the Shadow Pokémon are those of its saves. */
import type { GameId } from "../../src/settings/games.ts";

/**
 * Numbers must stand exactly one space apart. A list broken over several literals needs the space
 * at the end of each but the last, or the numbers at the break would run together.
 */
const numbers = (text: string): number[] => text.split(" ").map(Number);

/** XD's reader finds the table by class 17's name. */
export const CLASSES = (
  "-,WANDERER,COURIER,PROSPECTOR,MECHANIC,DUNE RIDER,SCHOLAR,STREET ARTIST,DIVER,HERBALIST,ACE PUPIL,BRAWLER,STARGAZER," +
  "INNKEEPER,SCOUT,SMUGGLER,OLD HAND,CIPHER PEON,CIPHER ADMIN,ZONE KEEPER,CHAMPION,CLIMBER,TINKERER,LOOKOUT"
).split(",");
/**
 * Indices into CLASSES, to be kept in step with it. script.ts rolls ordinary people from 1 to
 * `lastCommon` and hands out the other four on purpose.
 */
export const CLASS = { lastCommon: 16, peon: 17, admin: 18, keeper: 19, champion: 20 };

/**
 * There are 25 starts and 17 ends. These lengths share no factor, nor does 7 with 25 or 5 with 17,
 * so a pair comes back only after 25 * 17 = 425 numbers. Number 4 takes start 28 % 25 = 3 and end
 * 20 % 17 = 3: "Dorick". Changing the length of either list can bring repeats much sooner.
 */
const STARTS =
  "Al Bran Cal Dor El Fen Gar Hal Is Jor Kes Lun Mar Nev Os Per Quil Ros Sar Tam Ul Ver Wyn Yar Zel".split(
    " ",
  );
const ENDS = "a o ia ick en ett is wen ic ora an ith ley us ine ard elle".split(" ");
/** Another for each number below 425. */
export const personName = (number: number): string =>
  STARTS[(number * 7) % STARTS.length]! + ENDS[(number * 5) % ENDS.length]!;

/**
 * script.ts gives people models from 1 to this, and story.disc.ts builds as many looks and table
 * rows. Its smaller table has 68 rows with row 0 left empty, so this can be 67 at most.
 */
export const MODELS = 24;

/** National numbers, from Shadow id 1 on. Colosseum has the first four families, so that its Pokédex opens in colour. */
const SHADOWS = {
  colosseum: numbers(
    "296 153 156 159 164 180 188 195 200 218 162 193 1 4 7 307 10 333 185 237 244 166 245 207 234 221 215 190 198 205 " +
      "168 210 329 243 192 225 214 227 241 359 229 357 376 248 0 0 0 0 0 0 0 0 0 0 235 217 213 0 0 0 0 0 0 0 0 0 176",
  ),
  xd: numbers(
    "216 37 363 343 179 316 273 167 322 318 315 301 299 228 296 355 280 303 361 204 220 177 285 52 21 88 86 337 100 335 58 46 " +
      "90 15 17 12 114 20 49 70 24 57 97 55 302 82 85 83 334 115 354 126 127 219 78 107 106 108 123 113 338 121 125 277 143 62 " +
      "122 51 310 373 105 131 249 145 146 144 128 112 103 149 175 261 165",
  ),
};
/**
 * The id is the place in the list plus one, so a zero keeps an id free without giving a Shadow
 * Pokémon. In Colosseum's list 248 has id 44 and, after ten zeros, 235 has id 55. Removing the
 * zeros would renumber whatever follows them.
 */
export const shadowsOf = (game: GameId) =>
  SHADOWS[game].flatMap((national, i) => (national ? { id: i + 1, national } : []));

/** In the story's order, with the area's number and how many trainers are met there first. */
export const STORY_PLACES: Record<GameId, [name: string, area: number, trainers: number][]> = {
  colosseum: [
    ["OUTSKIRT STAND", 1, 3],
    ["PHENAC CITY", 2, 9],
    ["MAYOR'S HOUSE", 2, 3],
    ["TRAINING HALL", 2, 5],
    ["PYRITE TOWN", 3, 10],
    ["PYRITE BLDG", 3, 9],
    ["PYRITE CAVE", 3, 11],
    ["AGATE VILLAGE", 4, 5],
    ["SHRINE OF LEAVES", 4, 4],
    ["MT.BTL GATE", 7, 9],
    ["THE UNDER", 5, 10],
    ["UNDER RAILWAY", 5, 4],
    ["CIPHER LAB", 6, 14],
    ["REALGAMTWR", 8, 10],
    ["REALGAMTWR 2F", 8, 8],
    ["SNAGEM HIDEOUT", 10, 12],
  ],
  xd: [
    ["HQ LAB", 1, 4],
    ["GATEON PORT", 2, 7],
    ["AGATE VILLAGE", 3, 6],
    ["MT.BTL", 4, 5],
    ["CIPHER LAB", 5, 16],
    ["PYRITE TOWN", 6, 14],
    ["ROCK", 7, 2],
    ["OASIS", 7, 2],
    ["CAVE", 7, 3],
    ["PHENAC CITY", 8, 18],
    ["REALGAMTWR", 9, 5],
    ["OUTSKIRT STAND", 10, 4],
    ["SNAGEM HIDEOUT", 11, 12],
    ["SALT WORKS", 12, 20],
    ["CINDER ISLE", 13, 32],
  ],
};

/**
 * Item numbers. SHOPS cuts some of these lists by position, so a number put in at the front or the
 * middle changes what several shops sell.
 */
const MART = numbers("13 22 14 15 16 17 18 23");
const BALLS = numbers("4 3 2 6 8 10");
const STRONG = numbers("21 20 19 24");
const BATTLE_ITEMS = numbers("73 74 75 76 77 78 79");
const VITAMINS = numbers("63 64 65 66 67 70");
const HERBS = numbers("30 31 32 33");
const DRINKS = numbers("26 27 28 29");
const MACHINES = numbers("298 302 303 304 305 308 313 321 326");
/**
 * Twelve, so that kind 2 gets the first six, kind 3 the other six and kind 4 all of them.
 */
const PRIZES = numbers("301 312 317 323 179 180 183 186 187 196 198 200");

/** By shop row: 0 a shop, 1 a vending machine, 2 to 4 for Poké Coupons. */
export const SHOPS: Record<GameId, [kind: number, items: number[]][]> = {
  colosseum: [
    [0, MART],
    [0, [4, 3, ...MART.slice(0, 4)]],
    [0, [...BALLS, 21, 24]],
    [0, MART],
    [0, BATTLE_ITEMS],
    [0, [22, 21, 23, 24]],
    [0, [22, 21, 14, 23, 24]],
    [0, [...STRONG, ...MACHINES.slice(0, 5)]],
    [0, HERBS],
    [0, MACHINES],
    [1, DRINKS],
    [2, PRIZES.slice(0, 6)],
    [3, PRIZES.slice(6)],
    [4, PRIZES],
  ],
  xd: [
    [0, [...BALLS, ...MACHINES]],
    [0, [4, 3, ...MART]],
    [0, VITAMINS],
    [0, [4, ...MART]],
    [1, DRINKS],
    [0, MART.slice(0, 5)],
    [0, MART],
    [0, HERBS.slice(0, 2)],
    [0, BALLS],
    [2, PRIZES.slice(0, 6)],
    [3, PRIZES.slice(6)],
    [4, PRIZES],
    [0, [4, 3, ...MART]],
    [0, [3, 21, ...MART]],
    [0, [4, 3, ...BATTLE_ITEMS]],
    [0, [...BALLS, ...STRONG]],
    [0, [13]],
    [0, [13]],
    [0, [13]],
    [0, [2, ...STRONG]],
    [0, HERBS],
  ],
};
