/** What a page can say of a later generation's Pokémon while the game doesn't have it. */
import { load } from "./data-files.ts";
import { type SpeciesEntry, STAT_KEYS } from "./data-types.ts";
import { generationOf, numberOf } from "./numbering.ts";

/** The game has each Pokémon and move as the earliest of its data files does. */
export const speciesData = (number: number): SpeciesEntry | undefined =>
  number ? (load(4).species[number] ?? load(6).species[number] ?? load(7).species[number]) : undefined;

export type LaterSpecies = { name: string; types: string[]; stats: number[] };

/** By Colosseum's number; null for the games' own and the packs'. */
export function laterSpeciesOf(species: number): LaterSpecies | null {
  const number = numberOf(species);
  const data = generationOf(number) > 3 ? speciesData(number) : undefined;
  if (!data) return null;
  const { name, gameName = name, types, stats } = data;
  return { name: gameName, types: [...types], stats: STAT_KEYS.map((key) => stats[key]) };
}
