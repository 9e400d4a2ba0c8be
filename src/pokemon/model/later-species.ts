/** What a page can say of a later generation's Pokémon while the game doesn't have it. */
import { STAT_KEYS } from "../../generations/data-types.ts";
import { generationOf, numberOf } from "../../generations/numbering.ts";
import { speciesData } from "../import/entry.ts";

export type LaterSpecies = { name: string; types: string[]; stats: number[] };

/** By Colosseum's number; null for the games' own and the packs'. */
export function laterSpeciesOf(species: number): LaterSpecies | null {
  const number = numberOf(species);
  const data = generationOf(number) > 3 ? speciesData(number) : undefined;
  if (!data) return null;
  const { name, gameName = name, types, stats } = data;
  return { name: gameName, types: [...types], stats: STAT_KEYS.map((key) => stats[key]) };
}
