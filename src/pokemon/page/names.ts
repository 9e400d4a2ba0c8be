/** What the page calls Pokémon, moves and items, and how it pictures a Pokémon. Numbers stand in for what isn't known. */
import { html, type TemplateResult } from "lit-html";
import { gameName } from "../../generations/numbering.ts";
import { teko } from "../../page/bridge.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import type { DiscEntry } from "../../pokedex/entries.ts";
import { GAMES, type GameId } from "../../settings/games.ts";
import {
  type BattleMove,
  type BuilderData,
  laterOffers,
  type Named,
  type SpeciesFacts,
} from "../../teams/battle-data/shapes.ts";
import type { LaterSpecies } from "../import/view.ts";

type DexEntry = LaterSpecies & Partial<Pick<DiscEntry, "sprite" | "spriteShiny">>;
type Pictured = { species: number; shiny?: boolean; egg?: boolean };

export const gameLabel = (game: GameId): string => GAMES[game].shortName;

// By the chosen game's species numbers.
let dex = new Map<number, DexEntry>();
let unlisted: Readonly<Record<number, LaterSpecies>> = {};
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
export function knowLater(species: Readonly<Record<number, LaterSpecies>>): void {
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

/** A size that grows with the page's type in a large window. */
const sized = (pixels: number): string => `--sprite: ${pixels / 16}rem`;

export const picture = (pokemon: Pictured, pixels: number): TemplateResult =>
  html`<span class="pictured" .style=${sized(pixels)}>${sprite({ src: spriteOf(pokemon) })}</span>`;

/** In a frame of its first type's colour. */
export const framedPicture = (pokemon: Pictured, pixels: number): TemplateResult =>
  html`<span class="pictured framed" data-type=${typeOf(pokemon)} .style=${sized(pixels)}
    >${sprite({ src: spriteOf(pokemon), marks: { shiny: pokemon.shiny } })}</span
  >`;

/** For `data-type`. */
export const typeOf = ({ species }: Pictured): string =>
  dexEntry(species)?.types[0]?.toLowerCase() ?? "normal";

/** By Colosseum's numbers. */
export const battleNames = {
  moves: new Map<number, BattleMove>(),
  items: new Map<number, Named & { doc?: string }>(),
  species: new Map<number, SpeciesFacts>(),
};

function keepBattleNames(data: BuilderData): void {
  const later = laterOffers(data);
  for (const item of data.otherItems) battleNames.items.set(item.id, item);
  // Of two with one number the last stays, which is the oldest.
  for (const { moves, items } of [data, ...later].reverse()) {
    for (const move of moves) battleNames.moves.set(move.id, move);
    for (const item of items) battleNames.items.set(item.id, item);
  }
  // The disc's records lack the abilities that later generations gave its Pokémon: those come after its own.
  battleNames.species.clear();
  for (const { species } of [data, ...later.toReversed()]) {
    for (const [id, facts] of Object.entries(species)) {
      if (!facts) continue;
      const known = battleNames.species.get(Number(id)) ?? { ...facts, abilities: [] };
      const abilities = [...known.abilities, ...facts.abilities];
      battleNames.species.set(Number(id), { ...known, abilities });
    }
  }
}

let battleNamesRead: Promise<void> | null = null;

/** Asks once, and again only after a failure. Never fails. */
export function tradeNames(): Promise<void> {
  battleNamesRead ??= teko.battleData().then(keepBattleNames, forgetBattleNames);
  return battleNamesRead;
}

/** The battle data comes from Colosseum's disc, which may have been chosen since. */
export function forgetBattleNames(): void {
  battleNamesRead = null;
}
