/*
 * Compares a room's versions with this player's and says whether they can battle, or else who has
 * to do what. `compare` asks its questions in a fixed order and the first that fails gives the
 * answer: a game set up, a build for this kind of room, the same game, the same protocol, the same
 * build. Only when builds differ are channels, battle versions and dates looked at, and those only
 * choose the wording. Nothing here keeps state.
 */
import { textOf } from "../../rules/values.ts";
import { battleOf, isCrossBuild } from "./builds.ts";
import { protocolOf, type RoomRow } from "./room-rows.ts";

/** Whether this player can battle in a room, and if not, which side is behind and what helps. */

/** This player's side of the comparison. Without a game set up it has only the launcher's part. */
export type MyVersions = {
  /**
   * Null or empty stops `compare` at its first check, whatever the room is.
   */
  build: string | null;
  /** Null for a game that can't play rooms for both games. */
  crossBuild?: string | null;
  version?: string;
  launcher?: string;
  protocol?: number;
  battle?: number | null;
  /** Which updates have already reached this player. */
  waiting?: { launcher: boolean; game: boolean };
};

export type Fit = {
  ok: boolean;
  /**
   * Null when all fits and when no game is set up.
   */
  part: "game" | "launcher" | null;
  /** "newer": the room's side is ahead. "game": it is for the other game. "channel": Stable against Beta. */
  direction: "newer" | "older" | "game" | "channel" | "other" | null;
  /**
   * Empty when the two can battle.
   */
  short: string;
  /** Only when this player is behind: the sentence without what to do. */
  summary?: string;
  detail: string;
  /** An update that waits for this player would let them in. */
  fix: "updates" | null;
};

type Room = Partial<Pick<RoomRow, "name" | "build" | "version" | "launcher" | "protocol">>;
type Version = { date: number[]; number: number; beta: string | null };

const withoutGame = (version: unknown): string => textOf(version).replace(/^XD\s+/, "");
const shown = (version: unknown): string => withoutGame(version) || "unknown";
/**
 * Whatever lacks the prefix counts as Colosseum, even an empty text, so `compare` first makes sure
 * that both versions are there.
 */
const gameOf = (version: unknown): string => (textOf(version).startsWith("XD ") ? "XD" : "Colosseum");
const isBeta = (version: unknown): boolean => Boolean(parse(version)?.beta);

/**
 * Takes a bare date, a date with a number, with or without "xd" before it, or a Beta with its
 * commit. "2026.11.17.xd2" gives number 2; "2026.11.17.xd" has no digits and doesn't parse.
 */
const VERSION = /^(\d{4})\.(\d{1,2})\.(\d{1,2})(?:-beta\.([0-9a-f]{7,40})(?:\.xd)?|\.(?:xd)?(\d+))?$/;

function parse(version: unknown): Version | null {
  const parts = VERSION.exec(withoutGame(version));
  // A bare date gets number 0, so it comes before the same day's ".1".
  return (
    parts && { date: parts.slice(1, 4).map(Number), number: Number(parts[5] ?? 0), beta: parts[4] ?? null }
  );
}

/** 1 when `a` is the newer, -1 when `b` is, 0 for the same, null when that can't be told. */
export function order(a: unknown, b: unknown): number | null {
  const [first, second] = [parse(a), parse(b)];
  if (!first || !second) return null;
  // Finds the first of year, month and day that differs. 2026.1.7 against 2026.1.8 gives 0, 0, -1,
  // so the result is -1; equal dates find nothing and go on.
  const days = first.date.map((part, place) => part - second.date[place]!).find(Boolean);
  if (days) return Math.sign(days);
  // Commits have no order: on the same day two Betas are either the same or can't be told apart by
  // age.
  if (first.beta || second.beta) return first.beta === second.beta ? 0 : null;
  return Math.sign(first.number - second.number);
}

function withBattle(version: unknown, build: unknown): string {
  const battle = battleOf(build);
  return shown(version) + (battle === null ? "" : `, battle version ${battle}`);
}

const misfit = (direction: Fit["direction"], short: string, detail: string): Fit => ({
  ok: false,
  part: "game",
  direction,
  short,
  detail,
  fix: null,
});

/**
 * The fix is set only when an update that helps is already waiting. A game's update doesn't count
 * for a launcher that is behind.
 */
function behind(part: "game" | "launcher", summary: string, { waiting }: MyVersions): Fit {
  // A launcher's update brings its own game.
  const ready = waiting?.launcher || (part === "game" && waiting?.game);
  const advice = ready
    ? "Your update is ready: press Update to join, or Update ready in the top bar."
    : "No update has reached you yet: press ↻ beside the update message at the bottom of the window to check now.";
  const fit = misfit("newer", `newer ${part}: update to join`, `${summary} ${advice}`);
  return { ...fit, part, summary, fix: ready ? "updates" : null };
}

function launcherMisfit(name: string, room: Room, mine: MyVersions): Fit | null {
  const [theirs, ours] = [protocolOf(room.protocol), protocolOf(mine.protocol)];
  // A side without a protocol isn't held back here; the builds still have to match.
  if (theirs === null || ours === null || theirs === ours) return null;
  const versions = `v${room.launcher || "?"}; you have v${mine.launcher || "?"}`;
  if (theirs > ours) return behind("launcher", `${name} has a newer launcher (${versions}).`, mine);
  const detail = `${name} has an older launcher (${versions}). They need to update it before you can battle.`;
  return { ...misfit("older", "older launcher: they need to update", detail), part: "launcher" };
}

function buildMisfit(name: string, room: Room, mine: MyVersions, build: unknown): Fit {
  const [theirs, yours] = [withBattle(room.version, room.build), withBattle(mine.version, build)];
  const [theirBattle, myBattle] = [battleOf(room.build), battleOf(build)];
  const theirBeta = isBeta(room.version);
  // Channels come before age, so that a player on the other channel is told to switch rather than
  // to update.
  if (theirBeta !== isBeta(mine.version)) {
    const changed =
      theirBattle !== null && myBattle !== null ? ", and Beta's battles have changed since" : "";
    return theirBeta
      ? misfit(
          "channel",
          "on Beta: you are on Stable",
          `${name} is on Beta (game ${theirs}) and you're on Stable (${yours})${changed}. To battle, join the Beta under Settings → Launcher, or ask them to open their room from Stable.`,
        )
      : misfit(
          "channel",
          "on Stable: you are on Beta",
          `You're on Beta (game ${yours}) and ${name} is on Stable (${theirs})${changed}. To battle, switch to Stable under Settings → Launcher, or ask them to join the Beta.`,
        );
  }
  // A game that declares a battle version is later than any that doesn't.
  const later =
    theirBattle === null && myBattle === null
      ? (order(room.version, mine.version) ?? 0)
      : (theirBattle ?? -1) - (myBattle ?? -1);
  const versions = `${isCrossBuild(room.build) ? `${gameOf(room.version)} ` : ""}${theirs}; you have ${yours}`;
  // With battle versions 4 and 3 `later` is 1, and with 4 against none it is 4 - (-1) = 5. Dates
  // count only when neither side declares a battle version.
  if (later > 0) return behind("game", `${name} has a newer game (${versions}).`, mine);
  if (later < 0) {
    return misfit(
      "older",
      "older game: they need to update",
      `${name} has an older game (${versions}). They need to update before you can battle: Update ready in their launcher's top bar.`,
    );
  }
  // Reached when neither side is ahead: equal battle versions or equal dates and numbers under
  // different build ids, or versions that `order` can't compare.
  return misfit(
    "other",
    "another build of the game",
    theirBeta
      ? `${name} is on another Beta (${versions}). Both of you need the newest Beta: press ↻ at the bottom of the window to check for it.`
      : `${name} has another build of the game (${versions}): one of you builds from a custom game source. Both players need the very same build.`,
  );
}

export function compare(room: Room, mine: MyVersions): Fit {
  if (!mine.build)
    return misfit(null, "set up your game to join", "Set up the game on the Play page to battle online.");
  const name = room.name || "That player";
  const cross = isCrossBuild(room.build);
  // A room for both games has ids of its own, so it must never be held against the single game's
  // build.
  const build = cross ? mine.crossBuild : mine.build;
  if (!build) {
    const summary = `${name}'s room is for Colosseum and XD players together, which needs a newer game than yours (${shown(mine.version)}).`;
    return behind("game", summary, mine);
  }
  const game = gameOf(room.version);
  // Skipped when either version is missing, as the game can't be told then.
  if (!cross && room.version && mine.version && game !== gameOf(mine.version)) {
    return misfit(
      "game",
      `for ${game} players only`,
      `${name}'s room is for ${game} players only. Ask them to tick Colosseum and XD players can join when they open their room.`,
    );
  }
  // Comes before the build check, because equal builds don't make up for different protocols.
  const launcher = launcherMisfit(name, room, mine);
  if (launcher) return launcher;
  // The build id alone decides. Versions may differ under one battle version, and the detail then
  // says that they battle the same.
  if (room.build !== build) return buildMisfit(name, room, mine, build);
  const detail =
    room.version && room.version !== mine.version
      ? `Game ${shown(room.version)}, which battles the same as yours (${withBattle(mine.version, build)}).`
      : `Same game as yours (${shown(mine.version)}).`;
  return { ok: true, part: null, direction: null, short: "", detail, fix: null };
}
