/*
 * Turns a file's text into a `Replay`, and a `Replay` into the summary and file name that the
 * folder shows. `parse` looks at the kind, the format and the number of games first, then passes
 * the games through `checkedGame`; one bad game refuses the whole file, with a sentence for the
 * player. Turns and faints are counted from the lines, not read. The recorder shares the limits
 * and the line check, so both ends go by the same rules.
 */
import { hero } from "../../heroes/catalogue/catalogue.ts";
import { normalizeColors } from "../../heroes/looks/looks-record.ts";
import type { RoomRules } from "../../rules/formats.ts";
import { recordIn } from "../../rules/strangers-json.ts";
import { isRecord, listOf, oneOf, recordOf, textOf, wholeWithin } from "../../rules/values.ts";
import { PARTY_SIZE } from "../../rules/wire-member.ts";
import type { GameId } from "../../settings/games.ts";
import {
  type BattleStart,
  LAST_SPECIES,
  NAME_LENGTH,
  type Pair,
  type Player,
  readStart,
  type Side,
  sideOf,
  winsOf,
} from "../battle/battle-start.ts";
import { LINE_LENGTH } from "../battle/game-lines.ts";

/**
 * A replay is a battle's start and the players' lines: every roll follows from the seed. The file may come
 * from anyone, so all of it is checked before any of it reaches the game.
 */

export const FORMAT = 1;
export const KIND = "quarn-replay";
export const EXTENSION = ".replay";
export const MAX_BYTES = 4 * 1024 * 1024;
export const MAX_GAMES = 9;
export const MAX_LINES = 4000;

export const NO_REPLAY = "That file isn't a replay.";
const DAMAGED = "That replay is damaged.";

export type LineEntry = [side: Side, line: string];
export type GameResult = { reason: string; winner: Side | null };
export type Faint = { turn: number; side: Side };

export type ReplayGame = {
  game: number;
  start: BattleStart;
  lines: LineEntry[];
  /** Null for a game that had no end. */
  result: GameResult | null;
  turns: number;
  faints: Faint[];
};

/** Who recorded a replay, and with what. */
export type Origin = {
  game: GameId;
  /** In a room for both games: either plays it. */
  cross: boolean;
  build: string;
  version: string;
  launcher: string;
  role: "host" | "joiner" | "watcher";
};

export type Replay = Origin & {
  savedAt: string | null;
  kept: boolean;
  /**
   * Taken from the first game's start, as are `rules` and `bestOf`; what the file says of them at
   * its top is ignored.
   */
  players: string[];
  rules: RoomRules;
  bestOf: number;
  set: { wins: Pair<number> } | null;
  games: [ReplayGame, ...ReplayGame[]];
};

/**
 * A line break must not pass: the session joins its lines with line breaks, and an `act 1` with
 * `quit` on a second line would reach the game as two commands.
 */
export const isPlayerLine = (text: unknown): text is string =>
  typeof text === "string" &&
  text.length <= LINE_LENGTH &&
  /^(act|irekae|pick)( (\d{1,10}|d=[0-9a-f]{8}))+$/.test(text);

/**
 * Both sides act in a turn, so only side 0 is counted: its `act 1`, `act 3` and `act 1` give 3,
 * whatever side 1 does between them.
 */
export const turnsOf = (lines: readonly LineEntry[]): number =>
  lines.filter(([side, line]) => side === 0 && line.startsWith("act ")).length;

/** A side sends in another Pokémon after each faint. */
function faintsOf(lines: readonly LineEntry[]): Faint[] {
  // A faint is dated by the acts of its own side up to then, so the order of the lines matters.
  // One before any act counts as turn 1.
  const acts: Pair<number> = [0, 0];
  return lines.flatMap(([side, line]) => {
    if (line.startsWith("act ")) acts[side]++;
    return line.startsWith("irekae ") ? { turn: Math.max(1, acts[side]), side } : [];
  });
}

function isPlayer(value: unknown): boolean {
  const { name, party } = recordOf(value);
  const species = listOf(party);
  return (
    typeof name === "string" &&
    /^[^\r\n]+$/.test(name) &&
    name.length <= NAME_LENGTH &&
    species.length >= 1 &&
    species.length <= PARTY_SIZE &&
    species.every((id) => wholeWithin(id, 0, LAST_SPECIES, -1) >= 0)
  );
}

/**
 * An unknown hero loses the whole look, while a known one keeps it, with colors normalized for
 * that hero. The player is rebuilt from named fields, so others in the file go no further.
 */
function checkedPlayer({ name, party, members, look: given }: Player): Player {
  const known = hero(given?.hero);
  const look = known && { hero: known.id, colors: normalizeColors(known.id, given?.colors) };
  return { name, party, ...(members && { members }), ...(look && { look }) };
}

function checkedStart(value: unknown): BattleStart | null {
  const given = recordOf(value);
  const players = listOf(given.players);
  // These checks come before `readStart`, which mends bad values instead of refusing them:
  // afterwards a wrong seed or party would no longer show.
  if (wholeWithin(given.seed, 0, 0xffffffff, -1) < 0 || players.length !== 2 || !players.every(isPlayer))
    return null;
  const start = readStart(given);
  return { ...start, players: [checkedPlayer(start.players[0]), checkedPlayer(start.players[1])] };
}

/**
 * Gives null for a damaged game. One without a whole number takes its place in the list, counted
 * from 1, so the entry at index 0 becomes game 1.
 */
function checkedGame(value: unknown, place: number): ReplayGame | null {
  const entry = recordOf(value);
  const start = checkedStart(entry.start);
  if (!start || !Array.isArray(entry.lines) || entry.lines.length > MAX_LINES) return null;
  const lines: LineEntry[] = [];
  for (const [given, line] of entry.lines.map(listOf)) {
    const side = sideOf(given);
    if (side === null || !isPlayerLine(line)) return null;
    lines.push([side, line]);
  }
  const { result } = entry;
  return {
    game: Number.isInteger(entry.game) ? Number(entry.game) : place + 1,
    start,
    lines,
    result: isRecord(result)
      ? { reason: textOf(result.reason).slice(0, 20), winner: sideOf(result.winner) }
      : null,
    turns: turnsOf(lines),
    faints: faintsOf(lines),
  };
}

/** The replay in a text, or the sentence why it won't do. */
export function parse(text: string): Replay | { error: string } {
  const file = recordIn(text);
  if (file.kind !== KIND || !Number.isInteger(file.format)) return { error: NO_REPLAY };
  // Asked before the games are looked at, so a newer format with an unfamiliar shape is called
  // newer, not damaged.
  if (Number(file.format) > FORMAT)
    return { error: "That replay was saved by a newer launcher. Update the launcher to watch it." };
  const entries = listOf(file.games);
  if (entries.length === 0 || entries.length > MAX_GAMES)
    return { error: "That replay has no battle in it." };
  // The list isn't empty here, so a missing `first` can only mean a damaged game. Splitting it off
  // also gives `games` its type of at least one.
  const [first, ...later] = entries.map(checkedGame);
  if (!first || !later.every((game) => game !== null)) return { error: DAMAGED };

  const savedAt = textOf(file.savedAt);
  const { wins } = recordOf(file.set);
  return {
    savedAt: Number.isNaN(Date.parse(savedAt)) ? null : savedAt,
    kept: file.kept === true,
    game: file.game === "xd" ? "xd" : "colosseum",
    cross: file.cross === true,
    build: textOf(file.build).slice(0, 64),
    version: textOf(file.version).slice(0, 64),
    launcher: textOf(file.launcher).slice(0, 32),
    role: oneOf(["host", "joiner", "watcher"], file.role, "watcher"),
    players: first.start.players.map(({ name }) => name),
    rules: first.start.rules,
    bestOf: first.start.bestOf,
    set: Array.isArray(wins) ? { wins: winsOf(wins) } : null,
    games: [first, ...later],
  };
}

export type GameSummary = Pick<ReplayGame, "game" | "turns" | "result" | "faints">;

export const gameSummary = ({ game, turns, result, faints }: ReplayGame): GameSummary => ({
  game,
  turns,
  result,
  faints,
});

/**
 * Drops the launcher and the games' starts and lines. `turns` is the sum over the set, and
 * `result` is that of the last game, null when that one had no end.
 */
export const summary = ({ games, launcher: _, ...replay }: Replay) => ({
  ...replay,
  games: games.map(gameSummary),
  turns: games.reduce((sum, { turns }) => sum + turns, 0),
  result: games.at(-1)?.result ?? null,
});
export type ReplaySummary = ReturnType<typeof summary>;

export function fileName({ savedAt, players }: Pick<Replay, "savedAt" | "players">): string {
  const at = new Date(savedAt ?? Date.now());
  const [month, day, ...time] = [
    at.getMonth() + 1,
    at.getDate(),
    at.getHours(),
    at.getMinutes(),
    at.getSeconds(),
  ].map((part) => String(part).padStart(2, "0"));
  // Cleaned for use in a file name: `B/ob` becomes `Bob`, and a name with nothing left becomes
  // `Trainer`.
  const [host, challenger] = [0, 1].map(
    (side) =>
      (players[side] ?? "")
        .replace(/[^\p{L}\p{N} _.-]/gu, "")
        .trim()
        .slice(0, NAME_LENGTH) || "Trainer",
  );
  return `${at.getFullYear()}-${month}-${day} ${time.join("")} ${host} vs ${challenger}${EXTENSION}`;
}
