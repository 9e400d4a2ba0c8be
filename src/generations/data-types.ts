/** The form of the data files. Everything in them is in the series' own numbers, never the game's. */

/** Keyed by a number, or by a name as the files spell it. */
export type Table<Entry> = Readonly<Record<string, Entry>>;

/** First and last, both included. */
export type NumberRange = readonly [first: number, last: number];

export type LevelMove = readonly [level: number, move: number];

/** In the order of a species row. */
export const STAT_KEYS = ["hp", "attack", "defense", "spAttack", "spDefense", "speed"] as const;
export type Stats = Readonly<Record<(typeof STAT_KEYS)[number], number>>;

/** In the order of the games' growth numbers. */
export const GROWTH_RATES = ["mediumFast", "erratic", "fluctuating", "mediumSlow", "fast", "slow"] as const;
export type GrowthRate = (typeof GROWTH_RATES)[number];

export type Evolution = Readonly<{
  into: number;
  level?: number;
  gender?: "male" | "female";
  partyType?: string;
  item?: string;
  heldItem?: string;
  /** True, or the item it holds while traded. */
  trade?: true | string;
  friendship?: true;
  knowsType?: string;
  knowsMove?: number;
  withPokemon?: number;
  place?: string;
  /** One of the third generation's own ways, which the game's Pokémon already have. */
  other?: string;
  time?: "day" | "night";
}>;

export type SpeciesEntry = Readonly<{
  name: string;
  /** For a form: its base's National number and name, and its models' folder. */
  formOf?: number;
  gameName?: string;
  folder?: string;
  types: readonly string[];
  stats: Stats;
  abilities: readonly string[];
  hidden?: string;
  /** How many in 100 are female. */
  gender: number | "genderless";
  /** Metres and kilograms. */
  height: number;
  weight: number;
  catchRate: number;
  baseExp: number;
  evYield: Stats;
  baseFriendship: number;
  growthRate: GrowthRate;
  evolutions: readonly Evolution[];
  /** In the games' order; level 0 is a move learnt on evolving. */
  levelUp: readonly LevelMove[];
  tm: readonly number[];
  tutor: readonly number[];
}>;

export type MoveCategory = "Physical" | "Special" | "Status";

export type MoveFlag =
  | "contact"
  | "protect"
  | "reflectable"
  | "snatch"
  | "mirror"
  | "kingsRock"
  | "metronome"
  | "mimic"
  | "assist"
  | "sleepTalk"
  | "sound"
  | "hm";

export type MoveEntry = Readonly<
  {
    name: string;
    type: string;
    category: MoveCategory;
    /** 1 where it is worked out as the move is used. */
    power: number;
    /** 0 for a move that never misses. */
    accuracy: number;
    pp: number;
    priority: number;
    /** The fourth generation's names for whom it aims at and for what it does. */
    range: string;
    effect: string;
    effectChance: number;
    description: string;
  } & Record<MoveFlag, boolean>
>;

/** How the game plays a move it lacks. */
export type MoveWay = Readonly<{
  /** The game's move whose row it starts from: animation, messages and, unless replaced, effect. */
  as: string;
  /** The game's move whose effect it plays instead. */
  effectAs?: string;
  /** An effect by number: the game's own, or from 214 up the port's. */
  effect?: number;
  target?: number;
  power?: number;
  /** For names of more than 12 letters. */
  name?: string;
  exact?: boolean;
  note?: string;
}>;

/** How the game plays what a generation has and it lacks; written by hand. */
export type ColosseumFile = Readonly<{
  inherits?: number;
  /** Null for a move that nothing in the game comes close to. */
  moves: Table<MoveWay | null>;
  oldMoves: Table<Readonly<{ effect: number; note: string }>>;
  /** The game's ability that stands in where the rules don't play the later one. */
  abilities: Table<string>;
  /** The level that stands in for an item; 0 for no evolution. */
  evolutionItems: Table<number>;
  evolutionPlaces: Table<number | Readonly<{ item?: string; heldItem?: string }>>;
}>;

export type GenerationFile = Readonly<{
  generation: number;
  name: string;
  newSpecies: NumberRange;
  forms?: NumberRange;
  /** The forms that are this file's own, where the rest of `forms` repeats the sixth's. */
  gen7Forms?: NumberRange;
  newMoves: NumberRange;
  newAbilities: NumberRange;
  mechanics: Table<boolean> | readonly string[];
  species: Table<SpeciesEntry>;
  moves: Table<MoveEntry>;
  abilities: Table<Readonly<{ name: string; description: string }>>;
}>;

export type Generation = GenerationFile & Readonly<{ colosseum: ColosseumFile }>;

/**
 * The ways to a move beside levelling up, in the order in which they are listed. `earlier` has those that only a
 * generation taught which no file before this one tells of.
 */
export const MOVE_LISTS = ["tm", "tutor", "egg", "event", "sketch", "earlier"] as const;
type MoveLists = Readonly<Partial<Record<(typeof MOVE_LISTS)[number], readonly number[]>>>;
export type Learnset = MoveLists & Readonly<{ levelUp?: readonly LevelMove[] }>;

export type FairyFile = Readonly<{
  type: string;
  /** The types of the Pokémon and moves that generation 6 retyped. */
  species: Table<readonly string[]>;
  moves: Table<string>;
  newMoves: Table<MoveEntry>;
  levelUp: Table<readonly LevelMove[]>;
  learnsets: Table<MoveLists>;
}>;

export type Fairy = FairyFile & Readonly<{ colosseum: Pick<ColosseumFile, "moves"> }>;

/** Items go by the game's numbers. */
type LaterItem = Readonly<{
  id: number;
  name: string;
  doc: string;
  berry?: true;
  generation?: number;
}>;
export type ItemsFile = Readonly<{ generation: number; inherits?: number; items: readonly LaterItem[] }>;

/** From a DS save to the game: Hoenn Pokémon, items and letters. */
export type TransferFile = Readonly<{ species: Table<number>; items: Table<number>; text: Table<string> }>;

/** By era and species key: move, level, move, level…, most used first. */
export type TrainerSets = Readonly<Record<"colosseum" | "xd", Table<Table<readonly number[]>>>>;
