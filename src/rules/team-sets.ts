import { listOf, oneOf, recordOf, textOf, wholeWithin } from "./values.ts";
import { type WireMember, wireOf } from "./wire-member.ts";

/**
 * A built party's Pokémon. Stats are in the game's order: HP, Attack, Defense, Sp. Atk, Sp. Def, Speed;
 * species, moves, items and balls by the game's own numbers.
 */
export type TeamSet = {
  species: number;
  /** Empty for the species' name. */
  nickname: string;
  item: number;
  /** 0 the species' first, 1 its second, 2 its hidden ability. */
  ability: number;
  nature: number;
  gender: "" | "M" | "F";
  shiny: boolean;
  moves: number[];
  evs: number[];
  ivs: number[];
  friendship: number;
  ball: number;
};

export const EV_MAX = 252;
export const EV_TOTAL = 510;
export const IV_MAX = 31;
export const MOST_FRIENDSHIP = 255;
export const LAST_BALL = 12;
export const NICKNAME_LENGTH = 10;
export const MOVE_LAST = 354;
export const HIDDEN_ABILITY = 2;
export const HIDDEN_POWER = 237;
/** The trainer ID that every built Pokémon carries. */
const TRAINER = 0;

export const STATS = ["HP", "Atk", "Def", "SpA", "SpD", "Spe"] as const;
export const STAT_NAMES = ["HP", "Attack", "Defense", "Sp. Atk", "Sp. Def", "Speed"] as const;

/** The Fairy type's moves, which any party can have in a room with that type. */
export const FAIRY_MOVES: readonly number[] = [577, 580, 586, 587, 588, 608, 611];
/** Colosseum's own Shadow Rush and two unnamed moves. */
const NO_PARTYS_MOVES: readonly number[] = [355, 356, 357];

/** Those that have battle rules, and parties of their own; 3 is the game's own. */
export const GENERATIONS = [3, 4, 6, 7] as const;

/** Where each generation's things lie after the game's own. */
export const LATER = [
  { generation: 4, species: [413, 519], lastMove: 470, items: [0x224, 0x289] },
  { generation: 6, species: [520, 791], lastMove: 624, items: [0x28a, 0x2eb] },
  { generation: 7, species: [792, 887], lastMove: 745, items: [0x2ec, 0x30f] },
] as const;

export const generationOf = (value: unknown): number => oneOf<number>(GENERATIONS, value, 3);

const lastMove = (generation: number): number =>
  LATER.findLast((later) => later.generation <= generation)?.lastMove ?? MOVE_LAST;

export function validSpecies(id: unknown, generation = 3): id is number {
  const within = (low: number, high: number): boolean => wholeWithin(id, low, high, 0) !== 0;
  if (within(1, 251) || within(277, 411)) return true;
  return LATER.some((later) => later.generation <= generation && within(later.species[0], later.species[1]));
}

/** Blank in Colosseum, so it comes with the fourth generation. */
const ENIGMA_BERRY = 175;

const inRange = (id: number, [first, last]: readonly [number, number]): boolean => id >= first && id <= last;

/** The generation of party that a species, move or item needs; 3 for the game's own. */
export const speciesGeneration = (id: number): number =>
  LATER.find(({ species }) => inRange(id, species))?.generation ?? 3;

export const moveGeneration = (id: number): number =>
  id <= MOVE_LAST || FAIRY_MOVES.includes(id)
    ? 3
    : (LATER.find((later) => id <= later.lastMove)?.generation ?? 3);

export const itemGeneration = (id: number): number =>
  id === ENIGMA_BERRY ? 4 : (LATER.find(({ items }) => inRange(id, items))?.generation ?? 3);

type Contents = readonly Pick<TeamSet, "species" | "item" | "moves">[];

/** Each Pokémon's, item's and move's. */
export const generationsIn = (sets: Contents): number[] =>
  sets.flatMap(({ species, item, moves }) => [
    speciesGeneration(species),
    itemGeneration(item),
    ...moves.map(moveGeneration),
  ]);

/** The earliest generation of party that can have all of these. */
export const generationNeeded = (sets: Contents): number => Math.max(3, ...generationsIn(sets));

/** The letters both games can show. */
export function nicknameLetter(unit: number): boolean {
  return (
    (unit >= 0x20 && unit <= 0x7e) ||
    (unit >= 0xa0 && unit <= 0x17f) ||
    (unit >= 0x3041 && unit <= 0x30fe) ||
    unit === 0x2640 ||
    unit === 0x2642
  );
}

/** What a Mac copies may have its accents as letters of their own. */
export function cleanNickname(value: unknown): string {
  const letters = [...textOf(value).normalize("NFC").replace(/\s+/g, " ").trim()].filter((letter) =>
    nicknameLetter(letter.charCodeAt(0)),
  );
  return letters.join("").slice(0, NICKNAME_LENGTH).trim();
}

const six = (value: unknown) => Array.from({ length: 6 }, (_, index) => listOf(value)[index]);

/** The earlier stats keep their EVs; the last ones are cut to what is left. */
export function cleanEvs(evs: unknown): number[] {
  let left = EV_TOTAL;
  return six(evs).map((value) => {
    const taken = Math.min(wholeWithin(value, 0, EV_MAX, 0), left);
    left -= taken;
    return taken;
  });
}

function cleanMoves(moves: unknown, generation: number): number[] {
  const last = lastMove(generation);
  const known = listOf(moves).filter(
    (move): move is number => wholeWithin(move, 1, last, 0) !== 0 || FAIRY_MOVES.includes(move as number),
  );
  return [...new Set(known)].filter((move) => !NO_PARTYS_MOVES.includes(move)).slice(0, 4);
}

export const defaultSet = (species: number): TeamSet => ({
  species,
  nickname: "",
  item: 0,
  ability: 0,
  nature: 0,
  gender: "",
  shiny: false,
  moves: [],
  evs: [0, 0, 0, 0, 0, 0],
  ivs: [IV_MAX, IV_MAX, IV_MAX, IV_MAX, IV_MAX, IV_MAX],
  friendship: MOST_FRIENDSHIP,
  ball: 4,
});

/** A set as the game accepts it in a party of this generation; one saved for another species starts over. */
export function normalizeSet(input: unknown, species: number, generation = 3): TeamSet {
  const saved = recordOf(input);
  if (saved.species !== species) return defaultSet(species);
  return {
    species,
    nickname: cleanNickname(saved.nickname),
    item: wholeWithin(saved.item, 0, 0xffff, 0),
    ability: wholeWithin(saved.ability, 0, generation >= 6 ? HIDDEN_ABILITY : 1, 0),
    nature: wholeWithin(saved.nature, 0, 24, 0),
    gender: oneOf(["M", "F"], saved.gender, ""),
    shiny: saved.shiny === true,
    moves: cleanMoves(saved.moves, generation),
    evs: cleanEvs(saved.evs),
    ivs: six(saved.ivs).map((value) => wholeWithin(value, 0, IV_MAX, IV_MAX)),
    friendship: wholeWithin(saved.friendship, 0, MOST_FRIENDSHIP, MOST_FRIENDSHIP),
    ball: wholeWithin(saved.ball, 1, LAST_BALL, 4),
  };
}

/** Swaps two moves as the games' summary does; one moved past the last goes last. */
export function reorderMoves(moves: readonly number[], from: number, to: number): number[] {
  const result = [...moves];
  const moved = moves[from];
  if (moved === undefined || !Number.isInteger(to) || to < 0) return result;
  const other = moves[to];
  if (other === undefined) return [...result.toSpliced(from, 1), moved];
  return result.with(from, other).with(to, moved);
}

const words = (text: string): readonly string[] => text.split(" ");

export const NATURES = words(
  "Hardy Lonely Brave Adamant Naughty Bold Docile Relaxed Impish Lax Timid Hasty Serious Jolly Naive " +
    "Modest Mild Quiet Bashful Rash Calm Gentle Sassy Careful Quirky",
);

/** Natures and Hidden Power count Speed before the special stats. */
const SPEED_FOURTH = [0, 1, 2, 5, 3, 4] as const;

/** The stats a nature raises and lowers, or null for a neutral one. */
export function natureEffect(nature: number): { up: number; down: number } | null {
  const up = SPEED_FOURTH[1 + Math.floor(nature / 5)];
  const down = SPEED_FOURTH[1 + (nature % 5)];
  return up && down && up !== down ? { up, down } : null;
}

export function natureLabel(nature: number): string {
  const effect = natureEffect(nature);
  const name = NATURES[nature] ?? "Hardy";
  return effect ? `${name} (+${STATS[effect.up]}, −${STATS[effect.down]})` : name;
}

/** The gender ratios, a species' chance out of 256 of being female, that leave no choice. */
export const GENDER = { male: 0, female: 254, none: 255 } as const;

export function genders(ratio: number): ("M" | "F")[] {
  if (ratio === GENDER.none) return [];
  if (ratio === GENDER.male) return ["M"];
  return ratio === GENDER.female ? ["F"] : ["M", "F"];
}

export function genderOf(personality: number, ratio: number): TeamSet["gender"] {
  const possible = genders(ratio);
  if (possible.length < 2) return possible[0] ?? "";
  return (personality & 0xff) < ratio ? "F" : "M";
}

const PHYSICAL_TYPES = words("Normal Fighting Flying Poison Ground Rock Bug Ghost Steel ???");

/** The third generation's rule: a move's type decides. */
export const category = (type: string): "Physical" | "Special" =>
  PHYSICAL_TYPES.includes(type) ? "Physical" : "Special";

const SHEDINJA = 303;

export function stats(
  base: readonly number[],
  set: { species: number; nature: number; ivs: readonly number[]; evs: readonly number[] },
  level: number,
): number[] {
  const effect = natureEffect(set.nature);
  return STATS.map((_, stat) => {
    const points = 2 * (base[stat] ?? 0) + (set.ivs[stat] ?? 0) + Math.floor((set.evs[stat] ?? 0) / 4);
    const core = Math.floor((points * level) / 100);
    if (stat === 0) return set.species === SHEDINJA ? 1 : core + level + 10;
    const percent = stat === effect?.up ? 110 : stat === effect?.down ? 90 : 100;
    return Math.floor(((core + 5) * percent) / 100);
  });
}

export const HIDDEN_POWER_TYPES = words(
  "Fighting Flying Poison Ground Rock Bug Ghost Steel Fire Water Grass Electric Psychic Ice Dragon Dark",
);

export function hiddenPower(ivs: readonly number[], battleRules = 3): { type: string; power: number } {
  const sumOfBit = (bit: number): number =>
    SPEED_FOURTH.reduce<number>((sum, stat, place) => sum + ((((ivs[stat] ?? 0) >> bit) & 1) << place), 0);
  return {
    type: HIDDEN_POWER_TYPES[Math.floor((sumOfBit(0) * 15) / 63)]!,
    power: battleRules >= 6 ? 60 : Math.floor((sumOfBit(1) * 40) / 63) + 30,
  };
}

/** The highest IVs that give Hidden Power this type. All of 30 and 31 give it its full power. */
export function hiddenPowerIvs(type: string): number[] | null {
  const total = (ivs: number[]): number => ivs.reduce((sum, iv) => sum + iv);
  let best: number[] | null = null;
  for (let lowered = 0; lowered < 64; lowered++) {
    const ivs = STATS.map((_, stat) => IV_MAX - ((lowered >> stat) & 1));
    if (hiddenPower(ivs).type === type && (!best || total(ivs) > total(best))) best = ivs;
  }
  return best;
}

/** The games' own test. */
export const shinyFor = (trainer: number, personality: number): boolean =>
  (((trainer >>> 16) ^ trainer ^ (personality >>> 16) ^ personality) & 0xffff) < 8;

/** A 32-bit xorshift, seeded with the text's FNV-1a hash. */
function drawsFrom(text: string): () => number {
  let state = 2166136261;
  for (let at = 0; at < text.length; at++) state = Math.imul(state ^ text.charCodeAt(at), 16777619);
  state ||= 0x9e3779b9;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return state >>> 0;
  };
}

const PERSONALITY_TRIES = 200_000;

/** A personality with the set's nature, gender and shininess: the same every time, so is the Pokémon. */
export function personality(set: TeamSet, ratio: number, slot = 0): number {
  const draw = drawsFrom([slot, set.species, set.nature, set.gender, set.shiny, set.nickname].join(":"));
  const wanted = genders(ratio).find((gender) => gender === set.gender);
  for (let tries = 0; tries < PERSONALITY_TRIES; tries++) {
    const low = draw() & 0xffff;
    const second = draw();
    const candidate = (set.shiny ? low ^ (second & 7) : second >>> 16) * 0x10000 + low;
    if (candidate % 25 !== set.nature || shinyFor(TRAINER, candidate) !== set.shiny) continue;
    if (!wanted || genderOf(candidate, ratio) === wanted) return candidate;
  }
  return set.nature;
}

const MOST_PP_UPS = 3;

/** A normalised set as it goes to both players' games. */
export const toWire = (set: TeamSet, ratio: number, slot = 0): WireMember =>
  wireOf({
    ...set,
    rnd: personality(set, ratio, slot),
    trainer: TRAINER,
    moves: set.moves.map((move) => [move, MOST_PP_UPS]),
  });
