/** What models and cries need of the pack Pokémon of the list that was read last. */
import { PACK_KEY } from "./entries.ts";

export const PACK_MODELS = ["model", "modelShiny", "modelFemale", "modelFemaleShiny"] as const;
export type PackModel = (typeof PACK_MODELS)[number];

export type Registered = {
  /** The National number of the Pokémon it is based on. */
  base: number;
  /** Only a later generation's Pokémon has one of its own. */
  national: number | null;
  files: Partial<Record<PackModel, string>>;
  /** The sound id of the cry the game gives it, and the WAV file that it plays instead. */
  cry: number | null;
  ownCry: string | null;
};

let pokedexPacks: ReadonlyMap<string, Registered> = new Map();
let asked = 0;
let taken = 0;

/** Takes a list's packs by Pokédex key. One that was begun before the list they are from changes nothing. */
export function packRegistration(): (packs: ReadonlyMap<string, Registered>) => void {
  const own = ++asked;
  return (packs) => {
    if (own < taken) return;
    taken = own;
    pokedexPacks = packs;
  };
}

export const isPackKey = (key: string): boolean => key.startsWith(PACK_KEY);
export const registered = (key: string): Registered | undefined => pokedexPacks.get(key);
