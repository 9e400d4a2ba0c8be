import type { GameId } from "../../settings/games.ts";
import type { PokemonIdentity, PokemonPlace } from "../pokemon/identity.ts";

/** One Pokémon of a save, in its game's own numbers. */
export type ModelPokemon = PokemonIdentity &
  PokemonPlace & {
    /** Its identity as one text: `keyOf`. */
    key: string;
    nickname: string;
    level: number;
    hp: number;
    maxHp: number;
    friendship: number;
    item: number;
    egg: boolean;
    shiny: boolean;
    edited: boolean;
    /** A Shadow Pokémon that isn't purified yet. */
    shadow: boolean;
    /** Stays after it is purified. From 0x100 on it is a received-Shadow entry's. */
    shadowId: number;
    /** The story's Shadow id that it has or travels as; 0 for none. */
    storyId: number;
    /** A Shadow Pokémon whose record says snagged; in Colosseum every one. */
    snagged: boolean;
    /** How much of a Colosseum Shadow's heart gauge is still closed, 0 to 100. */
    heartPercent: number | null;
    /** It came by Shadowtrade. */
    traded: boolean;
    /** The save has another that is the very same. */
    copied: boolean;
  };

type ModelBox = { name: string; pokemon: (ModelPokemon | null)[] };

/** One save as the page and the trades see it. */
export type SaveModel = {
  game: GameId;
  trainer: string;
  trainerId: number;
  party: (ModelPokemon | null)[];
  boxes: ModelBox[];
  saveCount: number;
  source: "card" | "live";
};

export const pokemonAt = ({ party, boxes }: SaveModel, { area, box, slot }: PokemonPlace) =>
  (area === "party" ? party[slot] : boxes[box]?.pokemon[slot]) ?? null;

export type Picked = PokemonPlace & { key?: string };

/** The Pokémon that the player saw at a place, wherever it lies by now; without its key whichever lies there. */
export const pickedIn = (model: SaveModel, picked: Picked): ModelPokemon | null =>
  picked.key ? (everyPokemon(model).find(({ key }) => key === picked.key) ?? null) : pokemonAt(model, picked);

type Stored<Pokemon> = { party: (Pokemon | null)[]; boxes: { pokemon: (Pokemon | null)[] }[] };

export const isFull = ({ party, boxes }: Stored<object>): boolean =>
  !party.includes(null) && boxes.every(({ pokemon }) => !pokemon.includes(null));

/** The party's Pokémon, then each box's. */
export const everyPokemon = <Pokemon extends object>({ party, boxes }: Stored<Pokemon>): Pokemon[] =>
  [...party, ...boxes.flatMap(({ pokemon }) => pokemon)].filter((pokemon) => pokemon !== null);
