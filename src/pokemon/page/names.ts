/** What the page calls moves and items, and how it frames a Pokémon's picture. */
import { html, type TemplateResult } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { dexEntry, type Pictured, spriteOf } from "../../page/dex.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { GAMES, type GameId } from "../../settings/games.ts";
import {
  type BattleMove,
  type BuilderData,
  laterOffers,
  type Named,
  type SpeciesFacts,
} from "../../teams/battle-data/shapes.ts";

export const gameLabel = (game: GameId): string => GAMES[game].shortName;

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
