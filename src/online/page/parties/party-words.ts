/*
 * Turns the state of the Story party and of built parties into the sentences and titles on their
 * cards. The functions keep no state and return plain strings, so the cards can call them at every
 * redraw. The test for a usable Story party and the note that explains it share one minimum, and
 * so have to change together.
 */
import type { TeamSet } from "../../../rules/team-sets.ts";
import { PARTY_SIZE, type Party, SIZES } from "../../../settings/online-setup.ts";
import type { StoryState } from "../../party/story-state.ts";

const FEWEST = Math.min(...SIZES);

export const storyIsUsable = ({ supported, error, members }: StoryState): boolean =>
  supported && !error && members.length >= FEWEST;

/**
 * The first reason that applies wins, so the order matters: an unsupported game or an unreadable
 * save is told before any count of members.
 */
function storyNote({ supported, error, members, leftOut, packsLeftOut, trainer }: StoryState): string {
  if (!supported) return "Update the game from the Play page to battle with your Story party.";
  if (error) return `Your save can't be read: ${error}`;
  // Only when nothing was left out either. A save whose Pokémon all stay home goes on to the next
  // line and reports 0 that can battle.
  if (!members.length && !leftOut && !packsLeftOut)
    return "Play and save the game, and the party you travel with shows here.";
  if (members.length < FEWEST) return `${members.length} Pokémon can battle: you need at least 3.`;
  return `${trainer ? `${trainer}'s team, ` : ""}with their moves, natures and held items, at the room's level.`;
}

/**
 * Each condition yields its sentence or false, and the filter drops the false ones. The first note
 * is always there.
 */
export function storyNotes(story: StoryState, crossplay: boolean): string[] {
  const { leftOut, packsLeftOut, crossLeftOut } = story;
  return [
    storyNote(story),
    leftOut === 1 && "A Shadow Pokémon stays home until purified.",
    leftOut > 1 && `${leftOut} Shadow Pokémon stay home until purified.`,
    packsLeftOut === 1 &&
      "A Pokémon from a Pokémon pack stays home: the other player's game doesn't have them.",
    packsLeftOut > 1 &&
      `${packsLeftOut} Pokémon from Pokémon packs stay home: the other player's game doesn't have them.`,
    crossplay &&
      crossLeftOut.length > 0 &&
      `In a room for both games, these stay home: ${crossLeftOut.join(" ")}`,
  ].filter((note) => note !== false);
}

export function memberTitle(
  { nickname, level, shiny }: StoryState["members"][number],
  species: string,
): string {
  // A nickname equal to the species name in capitals is shown alone: "PIKACHU" stays "PIKACHU",
  // while "SPARKY" becomes "SPARKY (Pikachu)".
  const name =
    nickname && nickname !== species.toUpperCase() ? `${nickname} (${species})` : nickname || species;
  return `${name}, Lv. ${level} in your save${shiny ? ", shiny" : ""}`;
}

export const generationTitle = (generation: number): string =>
  generation >= 6
    ? "A Generation 6 party: it battles only under X and Y battle rules"
    : "A Generation 4 party: it battles only under Diamond and Pearl or X and Y battle rules";

/**
 * Zero means unset, so a single move, item or effort value is enough. Nature and ability don't
 * count.
 */
const isOwnSet = ({ moves, item, evs }: TeamSet): boolean => [...moves, item, ...evs].some(Boolean);

/**
 * Four members give "2 more to battle with this party". A full party with two such sets gives "2
 * of 6 with sets of their own".
 */
export function partySummary({ members, sets }: Party): string {
  if (members.length < PARTY_SIZE) return `${PARTY_SIZE - members.length} more to battle with this party`;
  const own = sets.filter(isOwnSet).length;
  if (own === 0) return "Level-up moves, no items";
  return own === PARTY_SIZE ? "All six with sets of their own" : `${own} of 6 with sets of their own`;
}
