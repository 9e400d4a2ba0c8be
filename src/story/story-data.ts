/** One disc's story as the Story editor knows it. Species, moves and items have that game's own numbers. */
import type { LevelMove } from "../generations/data-types.ts";
import type { GameId } from "../settings/games.ts";

export const TEAM = 6;
export const EV_MAX = 255;

export const GENDERS: readonly string[] = ["Male", "Female", "Genderless"];

export const STORY_GROUP = "Story";
export const UNUSED_GROUP = "Unused";
/** XD's decks by their kind; Colosseum's one table counts as deck 0. */
export const DECK = { story: 1, mountain: 2, colosseum: 6 } as const;

/** Null stands for the game's random choice. */
export type Member = {
  species: number;
  level: number;
  item: number;
  moves: number[];
  ability: number | null;
  nature: number | null;
  gender: number | null;
  ivs: number[] | null;
  evs: number[];
  /** Finds a pack's Pokémon again when the packs are numbered anew. */
  pack?: string;
  shadow?: number;
  /** An edit makes it a Shadow Pokémon, on one of the game's spare Shadow ids. */
  addShadow?: true;
  /** XD's. */
  shadowMoves?: number[];
};

/** `shared`: more than one place of its XD deck names the row. */
export type DiscMember = Member & { row: number; shared?: boolean };

export type Trainer = {
  /** "t142" in Colosseum, deck and row ("1:57") in XD. */
  key: string;
  deck: number;
  index: number;
  /** Colosseum: the row of its first Pokémon. */
  first: number;
  className: string;
  name: string;
  group: string;
  team: (DiscMember | null)[];
  /** 0 for none. */
  model: number;
  /** Colosseum: the other trainers whose team is the same rows. */
  sharedWith: string[];
};

/** `fixed` says why the game relies on its species. */
export type ShadowPokemon = { id: number; rows: number[]; member: DiscMember; fixed: string | null };

export type Shop = { id: number; kind: number; items: number[]; name: string; locked: boolean };

export type Species = {
  id: number;
  name: string;
  abilities: string[];
  learnset: LevelMove[];
  sprite: string | null;
};
export type DiscSpecies = Species & { nameId: number; national: number };
export type Move = { id: number; name: string; shadow: boolean; power: number; target: number };
export type Prices = { price: number; coupons: number };
export type Item = Prices & { id: number; name: string };

/** One battle, or with a second key also the one that follows once its Shadow Pokémon is snagged. */
export type Stage = { keys: string[]; with: string[] };
export type Card = { key: string; name: string; className: string; stages: Stage[] };
export type Room = { key: string; name: string; cards: Card[] };
export type Area = { key: string; name: string; rooms: Room[]; other?: true };

export type DiscStory = {
  game: GameId;
  species: DiscSpecies[];
  moves: Move[];
  items: Item[];
  abilityNames: Record<number, string>;
  trainers: Trainer[];
  places: Area[];
  shadows: Record<number, ShadowPokemon>;
  shops: Shop[];
  /** XD: how many Pokémon rows each deck has. */
  decks: Record<number, { count: number }>;
  /** The rows that an edit may replace, by `rowKey`. */
  raw: Map<string, Uint8Array>;
  trainerModels: ({ file: string } | null)[];
};

/** Where the game lists the Shadow Pokémon. */
export const shadowList = (game: GameId): string => (game === "xd" ? "Shadow Monitor" : "Snag List");

export const rowKey = (deck: number, row: number): string => `${deck}:${row}`;

/** `available`: the installed game gets it with the player's settings as they are. */
export type LaterSpecies = Species & {
  generation: number | null;
  pack: string | null;
  setKey: number;
  available: boolean;
};
export type LaterMove = { id: number; name: string; available: boolean };
export type ItemGroup = "gen4" | "gen6" | "mega" | "z" | "gen7";
export type LaterItem = Item & { group: ItemGroup; available: boolean };
/** `off`: a hidden ability that is kept for when the mechanic is on. */
export type AbilityChoice = { slot: number; name: string; doc?: string; hidden?: true; off?: true };

export type CompetitiveSets = {
  era: number;
  /** Move, level, move, level…, most used first. */
  species: Record<number, number[]>;
  attack: number[];
  partner: number[];
};

/** What an edit may add to the disc's own. */
export type Later = {
  species: LaterSpecies[];
  moves: LaterMove[];
  items: LaterItem[];
  shadows: { ok: boolean; pool: number };
  prices: { ok: boolean };
  hidden: { ok: boolean; on: boolean };
  abilities: Record<number, AbilityChoice[]>;
  /** The lists couldn't be made, so nothing is refused for missing from them. */
  partial: boolean;
  /** XD gets none of them without Colosseum's disc, which isn't there. */
  needsDisc?: boolean;
  /** The packs' Pokémon that are there, but have a fault. */
  faulty?: string[];
  sets?: CompetitiveSets;
};

export type StoryData = DiscStory & { later: Later };

/** What the page is given. */
export type StoryView = Omit<StoryData, "raw" | "trainerModels">;
