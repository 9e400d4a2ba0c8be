/** What the team builder, the editors and trades know of moves, items and species. All by Colosseum's numbers. */
import type { MoveCategory } from "../../generations/data-types.ts";

export type Named = { id: number; name: string };
export type Described = Named & { doc: string };

export type BattleMove = Described & {
  type: string;
  /** 0 for none, 1 where it is worked out in use. */
  power: number;
  /** 0 for a move that never misses. */
  accuracy: number;
  pp: number;
  priority: number;
  category: MoveCategory;
  contact: boolean;
};

/** Only a later generation's item has a `generation`. */
export type HeldItem = Described & { berry: boolean; generation?: number };

/** Slot 2 is the hidden one. */
export type Ability = Described & { slot: number; hidden?: true };

/** A move, and the first way by which it is learned: "Lv. 20", "TM06", "Egg (Gen 3)", "Earlier form". */
export type Learned = readonly [move: number, how: string];

export type SpeciesFacts = {
  /** Its chance out of 256 of being female. */
  gender: number;
  abilities: Ability[];
  learnset: Learned[];
};

export type LaterSpeciesFacts = SpeciesFacts & { name: string; national: number; hidden?: Ability };

export type ByNumber<Entry> = Readonly<Partial<Record<number, Entry>>>;

/** What a party of one generation can have. */
export type Offer<Species = SpeciesFacts> = {
  moves: BattleMove[];
  /** Those with an effect when held, by name. */
  items: HeldItem[];
  species: ByNumber<Species>;
};

export type LaterOffer = Offer<LaterSpeciesFacts> & { generation: number };

export type DiscSpecies = SpeciesFacts & { growthRate: string };

export type DiscOffer = Offer<DiscSpecies> & {
  balls: Described[];
  /** The disc's items that do nothing when held, which a save's Pokémon may still carry. */
  otherItems: Named[];
};

export type BattleData = DiscOffer & { generations: ByNumber<LaterOffer> };

/** A Pokémon as a list to pick from shows it. */
export type ListedPokemon = Named & {
  /** For a form with a row of its own, 10000 plus that row. */
  national: number;
  types: string[];
  abilities: string[];
  stats: number[];
  sprite: string | null;
  spriteShiny: string | null;
};

export type FairyData = {
  moves: BattleMove[];
  /** The game's own moves that become Fairy-type. */
  retyped: number[];
  learnsets: ByNumber<Learned[]>;
};

export type LaterNames = Record<"species" | "moves" | "items", Named[]>;

/** The answer on `battle-data`. */
export type BuilderData = DiscOffer & {
  generations: ByNumber<LaterOffer & { dex: (ListedPokemon & { generation: number })[] }>;
  /** What later generations call theirs, where a disc that has none of them must name a party that does. */
  laterNames: LaterNames | null;
  fairy: FairyData | null;
  /** False for an installed game that makes a built Pokémon from its species alone. */
  gameTakesSets: boolean;
  /** By battle rules, then by move. */
  categories: ByNumber<ByNumber<MoveCategory>>;
};

export const byName = (a: Named, b: Named): number => a.name.localeCompare(b.name);

/** The later generations' offers, the oldest first. */
export const laterOffers = <Later>({ generations }: { generations: ByNumber<Later> }): Later[] =>
  Object.values(generations).filter((offer) => offer !== undefined);
