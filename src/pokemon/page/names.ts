/** What the page calls the games, and how it frames a Pokémon's picture. */
import { html, type TemplateResult } from "lit-html";
import { dexEntry, type Pictured, spriteOf } from "../../page/dex.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { GAMES, type GameId } from "../../settings/games.ts";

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
