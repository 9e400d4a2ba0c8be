/** What the pages call the Pokémon of the chosen game's save, and their pictures. Numbers stand in for what isn't known. */
import { gameName } from "../generations/numbering.ts";
import type { GameId } from "../settings/games.ts";
import { teko } from "./bridge.ts";

type DexEntry = {
  name: string;
  types: string[];
  stats: number[];
  sprite?: string | null;
  spriteShiny?: string | null;
};
export type Pictured = { species: number; shiny?: boolean; egg?: boolean };

// By the chosen game's species numbers.
let dex = new Map<number, DexEntry>();
let unlisted: Readonly<Record<number, DexEntry>> = {};
let dexGame: GameId | null = null;
let dexRead: Promise<void> | null = null;
let isReading = false;

/** Asks once for a game, and again only after a failure. Never fails. */
export function readDex(game: GameId): Promise<void> {
  if (dexGame === game && dexRead) return dexRead;
  // The other game numbers the later species apart.
  if (dexGame !== game) {
    dex = new Map();
    unlisted = {};
  }
  dexGame = game;
  isReading = true;
  const read: Promise<void> = teko
    .pokedex()
    .catch(() => null)
    .then((list) => {
      if (dexRead !== read) return;
      isReading = false;
      if (!list) return forgetDex();
      dex = new Map();
      for (const entry of list.packs) dex.set(entry.speciesId, entry);
      for (const entry of list.species) dex.set(entry.id, entry);
    });
  dexRead = read;
  return read;
}

/** What is known stays until the next reading has come. */
export function forgetDex(): void {
  dexRead = null;
}

export const isReadingDex = (): boolean => isReading;

/** For species that the list lacks while their generation is off. */
export function knowLater(species: Readonly<Record<number, DexEntry>>): void {
  unlisted = species;
}

export const dexEntry = (species: number): DexEntry | undefined => dex.get(species) ?? unlisted[species];
export const speciesName = (species: number): string => dexEntry(species)?.name ?? `Pokémon #${species}`;
/** Of a species that stands alone, as what a Pokémon evolves into. */
export const evolutionName = (species: number): string => dexEntry(species)?.name ?? `#${species}`;

/** One without a nickname is saved under its species' name, which all its forms share. */
export function shownName({ species, nickname }: { species: number; nickname: string }): string {
  const name = speciesName(species);
  const shared = name.replace(/^Alolan | \(.+\)$/g, "");
  return nickname && nickname !== gameName(shared) ? nickname : name;
}

export function spriteOf({ species, shiny, egg }: Pictured): string | null {
  const entry = dexEntry(species);
  return (shiny && !egg && entry?.spriteShiny) || (entry?.sprite ?? null);
}
