/** The Story editor's sentences that are put together from what it shows. */
import { counted } from "../../page/counted.ts";
import { movedText } from "../edit-rules.ts";
import type { Member } from "../story-data.ts";
import type { EditorState, GameVersions, ShownVersion } from "../versions/editor-state.ts";
import type { RoomEntry } from "./catalogue.ts";

/** The version that the game gets while the page shows the disc as it is. */
export const playedUnseen = ({ versions, active }: GameVersions, version: ShownVersion | null) =>
  version ? undefined : versions.find(({ id }) => id === active);

/**
 * The checks go from what matters most to the details: a game that can't take edits outranks
 * everything, then comes a version that is played while the disc is shown, then the disc itself,
 * and only then the counts of the shown version.
 */
export function baseStatus(state: EditorState, version: ShownVersion | null): string {
  const { takesEdits, active } = state;
  if (!takesEdits)
    return "This version of the game can't play story edits yet. Update the game (Play page) to play with them.";
  const unseen = playedUnseen(state, version);
  if (unseen) return `You play with "${unseen.name}".`;
  if (!version) {
    return "Change any trainer's Pokémon or any shop to start a version of your own. The game plays as the disc has it until then.";
  }
  // A version without a summary counts as zero everywhere. Prices are named only when some
  // changed, while the other three counts stand there even at 0.
  const { trainers = 0, shadows = 0, shops = 0, prices = 0 } = version.summary ?? {};
  const counts = [
    counted(trainers, "trainer"),
    `${shadows} Shadow Pokémon`,
    counted(shops, "shop"),
    ...(prices ? [counted(prices, "price")] : []),
  ];
  // Used only when the shown version isn't the active one: either another is, or none is.
  const otherwise = active
    ? "You play with another version."
    : "You play without edits: turn on Play with this version to use it.";
  const played =
    active === version.id
      ? "You play with this version, except in online co-op, which plays the disc as it is."
      : otherwise;
  const moved = version.moved ? ` ${movedText(version.moved)}` : "";
  return `${counts.join(", ")} changed. ${played}${moved}`;
}

/**
 * Deck numbers as they occur in `teams.decks`, each with the name that the note gives it.
 */
const OTHER_DECKS = [
  [2, "Mt. Battle"],
  [6, "the Quarn Colosseum"],
] as const;

/**
 * The two early returns cover the states in which the run's teams can't be shown, and both say
 * that the disc's are shown instead.
 */
function yourRunNote({ teams, game }: EditorState): string {
  if (teams.state === "update")
    return "Update the game (Play page) to see your run's teams here. These are the disc's.";
  if (teams.state !== "ok") {
    return "Open your save in the game once, then come back: the game shows your run's teams here when it loads your save. These are the disc's until then.";
  }
  const when = teams.when
    ? ` on ${new Date(teams.when).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" })}`
    : "";
  // Asked for XD alone. If `teams.decks` has 2 but not 6, the note says "the Quarn Colosseum shows
  // the disc's teams."; with both lacking, the names are joined and the verb becomes "show".
  const lacking = OTHER_DECKS.filter(([deck]) => game === "xd" && !teams.decks.includes(deck)).map(
    ([, name]) => name,
  );
  const decks = lacking.length
    ? `${lacking.join(" and ")} ${lacking.length > 1 ? "show" : "shows"} the disc's teams. `
    : "";
  return `Your run: each trainer's Pokémon as your game had them${when}, from your run, Difficulty and any version you played with. Marked ones differ from the disc. ${decks}To change one, switch to the disc's teams.`;
}

/** Keeps the disc's teams from being taken for the game's; empty while they are. */
export function runNote(state: EditorState, showing: "disc" | "run"): string {
  // Either of the two makes the game's teams differ from the disc's. With neither there is nothing
  // to explain, whichever side is shown.
  const { randomized, difficulty } = state.teams;
  if (!randomized && !difficulty) return "";
  if (showing === "run") return yourRunNote(state);
  // The wording for one cause alone. It is also worked out when both hold, but then the pair below
  // replaces it.
  const alone = randomized
    ? ["Your save is a randomized run", "as your run made them"]
    : ["Difficulty is on", "as Difficulty makes them"];
  const [cause, rest] =
    randomized && difficulty
      ? ["Your save is a randomized run and Difficulty is on", "as your run and Difficulty make them"]
      : alone;
  return `${cause}, so trainers in your game don't have the Pokémon shown here: these are the teams as they are on the disc. A Pokémon you change or add here takes that place in your game; all the others stay ${rest}.`;
}

/**
 * An area with a single name for itself and its room is not named twice.
 */
export const placeText = ({ area, room }: RoomEntry): string =>
  area.name === room.name ? room.name : `${area.name} › ${room.name}`;

export function levelsText(team: readonly (Member | null)[]): string {
  const levels = team.flatMap((member) => member?.level ?? []);
  // Without levels these are Infinity and -Infinity, so the check for an empty team has to come
  // before they are put into text. Levels 12, 15 and 13 give "Lv. 12–15".
  const [lowest, highest] = [Math.min(...levels), Math.max(...levels)];
  if (!levels.length) return "";
  return lowest === highest ? `Lv. ${lowest}` : `Lv. ${lowest}–${highest}`;
}

/**
 * Needs at least one name, and the trainer card calls it only when `sharedWith` has some.
 */
export function sharedText(sharedWith: readonly string[]): string {
  // Trainers of the same name are named once, so two of them alone read as one name with "has".
  const names = [...new Set(sharedWith)];
  // Five names give the first three and "2 more trainers". With three or fewer, the last name is
  // split off to stand after "and", and a single name leaves `listed` empty.
  const [listed, last] =
    names.length > 3
      ? [names.slice(0, 3), `${names.length - 3} more trainers`]
      : [names.slice(0, -1), names.at(-1)];
  const who = listed.length ? `${listed.join(", ")} and ${last} have` : `${last} has`;
  return `${who} this same team on the disc, so a change here shows in their battles too.`;
}

/**
 * A tens digit of 1 always takes "th": 11 and 112 do, while 21 gets "st". Last digits without an
 * ending of their own, 0 and 4 to 9, fall through to "th" as well.
 */
export const ordinal = (n: number): string =>
  `${n}${(Math.floor(n / 10) % 10 !== 1 && ["", "st", "nd", "rd"][n % 10]) || "th"}`;
