/** What the page calls the games, and how it frames a Pokémon's picture. */
import { html, type TemplateResult } from "lit-html";
import { speciesToColosseum } from "../../generations/numbering.ts";
import { dexEntry, isAway, type Pictured, spriteOf } from "../../page/dex.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { chosenGame, current } from "../../page/record.ts";
import { speciesGeneration } from "../../rules/team-sets.ts";
import { GAMES, type GameId, withoutTeamDisc } from "../../settings/games.ts";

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

const GENERATION_NAMES: Record<number, string> = { 4: "4", 6: "5 and 6", 7: "7" };

/** What to turn on for a Pokémon that the game doesn't have; null for one that it has. */
export function whyAway({ egg, species }: Pictured): string | null {
  if (egg || !isAway(species)) return null;
  const record = current();
  const { id, shortName } = chosenGame(record);
  const generation = GENERATION_NAMES[speciesGeneration(speciesToColosseum(id, species))];
  if (id !== "colosseum" && !record?.teamDiscReady) return withoutTeamDisc(id, "it");
  return generation
    ? `${shortName} doesn't have it with these settings: turn on Generation ${generation} Pokémon under Settings → Later generations.`
    : `${shortName} doesn't have it without its pack: put that back into the packs folder. If it's there, the Pokédex page says what is wrong with it.`;
}
