import type { AnyRecord } from "../../rules/values.ts";
import { type BattleStart, type Pair, readStart, type Side } from "../battle/battle-start.ts";
import type { GameEnd, SetEnd } from "../battle/session.ts";
import { PROTOCOL } from "../rooms/builds.ts";
import {
  FORMAT,
  type GameResult,
  isPlayerLine,
  KIND,
  type LineEntry,
  MAX_BYTES,
  MAX_GAMES,
  MAX_LINES,
  type Origin,
  turnsOf,
} from "./replay-file.ts";

type Entry = { game: number; start: BattleStart; lines: LineEntry[]; result: GameResult | null };

/** Characters of JSON of a start whose other fields come along too. */
const LARGEST_START = 32 * 1024;
/** What the starts leave of a file, at three bytes a character. */
const ROOM_FOR_LINES = MAX_BYTES - (MAX_GAMES + 1) * LARGEST_START * 3;
/** The brackets, side, quotes and commas around a line. */
const AROUND_LINE = 7;

/** Makes a replay of what a room's session hears, within the limits that its reader has. */
export class Recorder {
  readonly savedAt = new Date().toISOString();
  /** Chosen at the first save, and kept for all later ones. */
  file: string | null = null;
  private readonly games = new Map<number, Entry>();
  private set: { wins: Pair<number> } | null = null;
  private lineBytes = 0;

  constructor(private readonly origin: Origin) {}

  start(message: AnyRecord): void {
    // The key and the side are this player's own.
    const { type: _type, key: _key, side: _side, ...told } = message;
    const checked = readStart(told);
    if (this.games.has(checked.game) || this.games.size >= MAX_GAMES) return;
    const start = structuredClone({
      ...(JSON.stringify(told).length < LARGEST_START / 2 && told),
      ...checked,
    });
    this.games.set(start.game, { game: start.game, start, lines: [], result: null });
  }

  line(game: number, side: Side, text: string): void {
    const lines = this.games.get(game)?.lines;
    if (!lines || lines.length >= MAX_LINES || this.lineBytes > ROOM_FOR_LINES || !isPlayerLine(text)) return;
    this.lineBytes += text.length + AROUND_LINE;
    lines.push([side, text]);
  }

  end(game: number, { reason, winner = null }: GameEnd): void {
    const entry = this.games.get(game);
    if (entry) entry.result ??= { reason, winner };
  }

  finishSet({ wins }: SetEnd): void {
    this.set = { wins };
  }

  /** The file's content; null while no game has had a turn. */
  replay() {
    const games = [...this.games.values()]
      .filter(({ lines }) => turnsOf(lines) > 0)
      .sort((a, b) => a.game - b.game);
    if (!games[0]) return null;
    const { players, rules, bestOf } = games[0].start;
    const { game, cross, build, version, launcher, role } = this.origin;
    return {
      ...{ format: FORMAT, kind: KIND, savedAt: this.savedAt, kept: false },
      ...{ game, cross, build, version, launcher, role, protocol: PROTOCOL },
      ...{ players: players.map(({ name }) => name), rules, bestOf, set: this.set, games },
    };
  }
}
