/*
 * Turns replay data into the words that the replay pages show, for saved replays and for the one
 * that is playing. A saved replay's line is put together from its time, rules, length and result,
 * with separate texts for a differing version and for why it can't be watched. The playing replay
 * gets a progress line, which tells a seek from an end and an end from ordinary play, and a note
 * on the game's own controls. The functions keep no state and share one date format and the same
 * fallback for a missing name.
 */
import { counted } from "../../../page/counted.ts";
import type { BattleView } from "../../online-state.ts";
import type { ReplaySummary } from "../../replays/replay-file.ts";
import type { ReplaysState } from "../../replays/replays.ts";
import { gameName, joined, termsText } from "../wording.ts";

/**
 * The replay part of the battle view without its null, so code that takes it has to check first
 * that a replay is playing.
 */
export type PlayingReplay = NonNullable<BattleView["replay"]>;
export type Players = readonly (string | null)[] | null;

/**
 * A missing list, a null name and an empty name all become the same word.
 */
const nameOf = (players: Players, side: number): string => players?.[side] || "Trainer";
export const vsText = (players: Players): string => `${nameOf(players, 0)} vs ${nameOf(players, 1)}`;

// One for all rows: making one takes longer than using it.
const whenFormat = new Intl.DateTimeFormat(undefined, {
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
});

function whenText(savedAt: string | null): string {
  // A null passed to Date would mean the start of 1970. NaN makes an invalid date instead, which
  // the next line catches.
  const time = new Date(savedAt ?? Number.NaN);
  // Formatting an invalid date throws a RangeError, so missing or unreadable times give an empty
  // text before it comes to that.
  return Number.isNaN(time.getTime()) ? "" : whenFormat.format(time);
}

/**
 * A set of more than one game is told by its score, and anything else by how the battle ended.
 */
function resultText({ games, set, result, players }: ReplaySummary): string {
  if (set && games.length > 1) {
    // The wins are by side, so 1 and 2 mean that side 1 won, and the text puts the larger first:
    // "won the set 2–1". Equal wins name nobody.
    const [a, b] = set.wins;
    if (a === b) return `Set ${a}–${b}`;
    return `${nameOf(players, a > b ? 0 : 1)} won the set ${Math.max(a, b)}–${Math.min(a, b)}`;
  }
  // The winner is a side, and side 0 is falsy, so a draw has to be tested against null.
  if (result?.reason === "over")
    return result.winner === null ? "A draw" : `${nameOf(players, result.winner)} won`;
  return result?.reason === "left" ? "A player left" : "Saved partway";
}

/**
 * Parts that don't apply come out as false or as an empty text. A set shows its number of games in
 * place of the turns.
 */
export const replayLine = (replay: ReplaySummary): string =>
  joined(
    [
      whenText(replay.savedAt),
      termsText(replay.rules),
      replay.games.length > 1 ? `${replay.games.length} games` : counted(replay.turns, "turn"),
      resultText(replay),
      replay.role === "watcher" && "watched",
      replay.cross ? `from ${gameName(replay.game)}` : replay.game === "xd" && "Pokémon XD",
    ],
    " · ",
  );

/** Empty for a replay that this very build saved. */
export function versionMark({ build, cross, version }: ReplaySummary, list: ReplaysState): string {
  // A cross replay is measured against the other build, as its own build would differ from this
  // one even when nothing is out of date.
  if (build === (cross ? list.crossBuild : list.build)) return "";
  return version ? ` · saved with game ${version}` : " · saved with another version of the game";
}

export function replayProblem(
  { cross, game }: ReplaySummary,
  chosenGame: string,
  supported: boolean,
): string | null {
  // Comes first, because choosing another game wouldn't help while replays can't be watched at
  // all.
  if (!supported) return "Update the game from the Play page to watch replays.";
  return cross || game === chosenGame
    ? null
    : `Saved in Pokémon ${gameName(game)}: choose it on the Play page to watch.`;
}

export const keepingLine = ({ keep, replays }: ReplaysState): string =>
  replays.length
    ? `The last ${keep} are kept. Star one to keep it for good. To share one, send its file.`
    : `Each online battle you play or watch is saved here, the last ${keep} of them. Star one to keep it for good. To share a replay, send its file: Show folder finds it, and Open replay adds one someone sent you. You can drop a replay file on this page too.`;

export function progressText({
  games,
  index,
  turn,
  seekTo,
  restarting,
  ended,
  next,
  paused,
}: PlayingReplay): string {
  const { turns = 0, result = null } = games[index] ?? {};
  // A seek or restart is told before the end, so going back from the last turn reads "Going to
  // turn 3…" and not "The end".
  if (restarting || seekTo > turn) return `Going to turn ${seekTo}…`;
  // The next game is an index, so it is compared with null and not by truth. Indexes count from 0:
  // index 0 with next 1 reads "Game 1 over · game 2 next".
  if (ended && next !== null) return `Game ${index + 1} over · game ${next + 1} next`;
  // A result with a reason other than "over" means the recording stops before the battle was
  // decided.
  if (ended) return !result || result.reason === "over" ? "The end" : "Saved up to here";
  // At turn 0 nothing has been played yet, so just the length is shown.
  return (turn ? `Turn ${turn} of ${turns}` : `${turns} turns`) + (paused ? " · paused" : "");
}

/**
 * The warning comes before the controls, and is there only if the replay was saved by a different
 * build.
 */
export const playerNote = ({ sameBuild, version }: PlayingReplay): string =>
  joined(
    [
      !sameBuild &&
        `Saved with another version of the game${version ? ` (${version})` : ""}: if this version plays the battle differently, the replay stops there.`,
      "In the game: Start pauses, left and right go back or on a turn, and up and down change the speed.",
    ],
    " ",
  );
