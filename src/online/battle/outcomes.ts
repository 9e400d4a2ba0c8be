/*
 * Turns the end of a game or a set into the sentence to show, once as a player reads it ("You
 * won") and once as an onlooker does, by the players' names. The functions keep no state and send
 * nothing: the caller passes the result, the side or names, and a game number where the sentence
 * should name the game. A null outcome means that there is nothing to say.
 */
import type { Side } from "./battle-start.ts";
import type { GameEnd, SetEnd } from "./session.ts";

/** The sentences that say how a battle or a set ended. */

export type Outcome = { message: string; won?: boolean; draw?: boolean };

/**
 * Indexed by side. The list, or a single name in it, may be missing.
 */
type Names = readonly (string | null)[] | null;

const DROPPED = "The connection to the room was lost.";

/** `game` is the game's number where the sentence names it, here and below. A set's `last` game promises no next one. */
const what = (game: number | null): string => (game ? `game ${game}` : "the battle");
const drawn = (game: number | null): string => `${game ? `Game ${game}` : "The battle"} ended in a draw.`;
/**
 * `||` lets an empty name fall back as well as a missing one. Side 0 is the host and side 1 the
 * challenger.
 */
const nameOf = (names: Names, side: Side): string => names?.[side] || (side ? "The challenger" : "The host");

/**
 * Only a game that was played to its end carries `won` and `draw`; the other reasons give a bare
 * message. Without a game number `last` is true, so a single battle never mentions a next game.
 * Winner 0 seen from side 1 in game 2, with `last` false, gives "You lost game 2." and then the
 * promise of the next one.
 */
export function battleOutcome(
  result: GameEnd,
  side: Side | null,
  game: number | null,
  last = game === null,
): Outcome | null {
  if (result.reason === "left") return { message: "The other player left the battle." };
  if (result.reason === "dropped") return { message: DROPPED };
  if (result.reason === "desync")
    return {
      message: "The battle stopped: the two games no longer agreed. This is a bug, please report it.",
    };
  if (result.reason !== "over") return null;

  // Compared with null because winner 0 is a real side. The draw is settled first, so that a null
  // winner can't match a null side and count as a win.
  const draw = (result.winner ?? null) === null;
  const won = !draw && result.winner === side;
  const plain = draw ? drawn(game) : won ? `You won ${what(game)}!` : `You lost ${what(game)}.`;
  // A stall is told only to the winner, and then takes the place of the time-up words too.
  const sentence =
    won && result.stalled
      ? `You won ${what(game)}: the other player's game stopped choosing.`
      : `${result.timeUp ? "Time ran out. " : ""}${plain}`;
  const next = last ? "" : " The next game starts once both games have seen the end.";
  return { message: sentence + next, won, draw };
}

/**
 * Both versions are named only when the other one is known and differs; otherwise the player's own
 * is enough. A battle version of null or 0 is left out.
 */
export function desyncVersions(
  own: { version: string; battle: number | null },
  theirs: string | null,
): string {
  const mine = `game ${own.version || "unknown"}${own.battle ? `, battle version ${own.battle}` : ""}`;
  return theirs && theirs !== own.version
    ? `Include the versions: you have ${mine}, and they have game ${theirs}.`
    : `Include your version: ${mine}.`;
}

/**
 * `wins` is ordered by side, so side 1 swaps it to put its own count first: [0, 2] reads "2–0"
 * there. A null side reads it as the host would.
 */
export function setOutcome({ wins, reason }: SetEnd, side: Side | null): Outcome {
  if (reason === "disagree")
    return {
      message: "The set stopped: the two games saw different results. This is a bug, please report it.",
    };
  const [mine, theirs] = side === 1 ? [wins[1], wins[0]] : wins;
  const score = `${mine}–${theirs}`;
  if (mine === theirs) return { message: `The set ended ${score}.`, won: false, draw: true };
  const won = mine > theirs;
  return { message: won ? `You won the set ${score}!` : `You lost the set ${score}.`, won, draw: false };
}

/** For those who only look on: spectators and replays. */
export const whoWon = (winner: Side | null, names: Names, game: number | null): string =>
  winner === null ? drawn(game) : `${nameOf(names, winner)} won ${what(game)}.`;

/**
 * The table is built whole before one entry is picked, so each sentence must be computable for any
 * reason, also with no winner or side. A new reason needs an entry here.
 */
export function watchedOutcome(result: GameEnd, names: Names, game: number | null): string | null {
  const side = result.side ?? null;
  return {
    over: whoWon(result.winner ?? null, names, game),
    left: `${side === null ? "A player" : nameOf(names, side)} left the battle.`,
    "room-closed": "That room closed before its battle began.",
    desync:
      "Watching stopped: this game no longer agreed with the players' games. This is a bug, please report it.",
    dropped: DROPPED,
    closed: null,
  }[result.reason];
}

export function watchedSetOutcome({ wins, reason }: SetEnd, names: Names): string {
  if (reason === "disagree") return "The set stopped: the two players' games saw different results.";
  // The higher count comes first because the sentence names the winner: [1, 2] gives "The
  // challenger won the set 2–1." when no names are known.
  const score = `${Math.max(...wins)}–${Math.min(...wins)}`;
  if (wins[0] === wins[1]) return `The set ended ${score}.`;
  return `${nameOf(names, wins[0] > wins[1] ? 0 : 1)} won the set ${score}.`;
}
