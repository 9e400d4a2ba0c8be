/** What the pages call the Pokémon of the chosen game's save, and their pictures. Numbers stand in for what isn't known. */
import { gameName } from "../generations/numbering.ts";
import type { GameId } from "../settings/games.ts";
import { teko } from "./bridge.ts";
import { current } from "./record.ts";

type DexEntry = {
  name: string;
  types: string[];
  stats: number[];
  sprite?: string | null;
  spriteShiny?: string | null;
};
export type Pictured = { species: number; shiny?: boolean; egg?: boolean };

type Pokedex = Awaited<ReturnType<typeof teko.pokedex>>;
type Asked = { under?: string; list: Promise<Pokedex>; names?: Promise<void>; isKnown?: boolean };

// By the chosen game's species numbers.
let dex = new Map<number, DexEntry>();
let unlisted: Readonly<Record<number, DexEntry>> = {};
let dexGame: GameId | null = null;
let asked: Asked | null = null;

function askOnce(): Asked {
  const under = current()?.pokedexKey;
  if (asked && asked.under === under) return asked;
  const own: Asked = { under, list: teko.pokedex() };
  own.list.catch(() => asked === own && forgetDex());
  asked = own;
  return own;
}

/** The chosen game's list, asked for once while nothing changes that it is made of, and again after a failure. */
export const pokedexList = (): Promise<Pokedex> => askOnce().list;

/** Has the names and pictures of a game's Pokémon known. Never fails. */
export function readDex(game: GameId): Promise<void> {
  // The other game numbers the later species apart.
  if (dexGame !== game) {
    dex = new Map();
    unlisted = {};
    if (dexGame) forgetDex();
  }
  dexGame = game;
  const own = askOnce();
  own.names ??= own.list.then(
    ({ packs, species }) => {
      own.isKnown = true;
      if (asked !== own) return;
      dex = new Map(packs.map((entry) => [entry.speciesId, entry]));
      for (const entry of species) dex.set(entry.id, entry);
    },
    () => {},
  );
  return own.names;
}

/** What is known stays until the next reading has come. */
export function forgetDex(): void {
  asked = null;
}

export const isReadingDex = (): boolean => Boolean(asked?.names && !asked.isKnown);

/** For species that the list lacks while their generation is off. */
export function knowLater(species: Readonly<Record<number, DexEntry>>): void {
  unlisted = { ...unlisted, ...species };
}

/** Whether the chosen game lacks a species with these settings and packs. Not before its list is read. */
export const isAway = (species: number): boolean => dex.size > 0 && !dex.has(species);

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
