/*
 * Plays a parsed replay in the game: its lines go out through a port in one batch, and the lines
 * that come back move `now`. What should start next waits in `pending`, set by `seek` or by the
 * end of a game in a set. `attachGame` opens the port, and `again` comes before each run of the
 * game: it waits for the old run's last words and turns `pending` into a new one. Until then
 * `now.index` still names the old game.
 */
import { EventEmitter } from "node:events";
import type { RoomRules } from "../../rules/formats.ts";
import type { Side } from "../battle/battle-start.ts";
import { createDressing, type Dress } from "../battle/dressing.ts";
import {
  configLine,
  type Features,
  rulesLines,
  startLines,
  WATCHING,
  winnerOf,
} from "../battle/game-lines.ts";
import { createGamePort } from "../battle/game-port.ts";
import { whoWon } from "../battle/outcomes.ts";
import { type GameSummary, gameSummary, type Replay, type ReplayGame } from "./replay-file.ts";
import { NORMAL_SPEED, SPEEDS } from "./speeds.ts";

/**
 * A replay plays as a spectator's game does, with every line there at once. A battle can't go backwards, so
 * going back starts the game again and plays fast to the turn.
 */

type Ending = { reason: "over"; winner: Side | null } | { reason: "desync"; turn: number };
export type ReplayEnd = Ending & { game: number };

export type ReplayProgress = {
  /** Which of `games` plays. */
  index: number;
  games: GameSummary[];
  turn: number;
  /** The turn that the game is hurrying to, or 0. */
  seekTo: number;
  speed: number;
  paused: boolean;
  running: boolean;
  ended: boolean;
  /** A seek waits for the game to close. */
  restarting: boolean;
  /** The set's next game, while it waits for this one to close. */
  next: number | null;
};

type ReplayEvents = { start: [game: number]; progress: []; end: [ReplayEnd]; "end-session": [] };

export class ReplaySession extends EventEmitter<ReplayEvents> {
  closing = false;
  private readonly now = {
    index: 0,
    turn: 0,
    seekTo: 0,
    speed: NORMAL_SPEED,
    paused: false,
    running: false,
    ended: false,
  };
  /** What the game starts with next. */
  private pending: { index: number; seek: number; next: boolean } | null = { index: 0, seek: 0, next: false };
  private readonly gamePort = createGamePort((line) => this.onGameLine(line));
  private readonly features: Features;
  private readonly dressing;

  constructor(
    private readonly replay: Replay,
    { features, dress }: { features: Features; dress?: Dress },
  ) {
    super();
    this.features = features;
    this.dressing = createDressing(dress);
  }

  /**
   * The index can't miss: `seek` and `finish` put only existing games into `pending`, and `games`
   * has at least one.
   */
  private get game(): ReplayGame {
    return this.replay.games[this.now.index]!;
  }

  get looks(): readonly string[] {
    return this.dressing.looksOf(this.game.start).folders;
  }

  get battleRules(): RoomRules {
    return this.game.start.rules;
  }

  /**
   * `restarting` and `next` both come from `pending` and never hold together: a seek leaves its
   * `next` false, the end of a game in a set makes it true.
   */
  progress(): ReplayProgress {
    const { pending, now } = this;
    return {
      ...now,
      games: this.replay.games.map(gameSummary),
      restarting: now.running && pending?.next === false,
      next: pending?.next ? pending.index : null,
    };
  }

  attachGame(): Promise<number> {
    return this.gamePort.listen();
  }

  /** Whether the game that was prepared last is still to play, after all that it had to say. */
  async needsGame(): Promise<boolean> {
    // Waiting comes first, as a late `end` from the game can still set `ended` or `pending` and
    // change the answer.
    await this.gamePort.lastWords();
    return !this.closing && !this.pending && !this.now.ended;
  }

  async again(): Promise<boolean> {
    await this.gamePort.lastWords();
    this.now.running = false;
    // Dressing takes time, and a seek meanwhile puts another object into `pending`. The identity
    // check then goes round again for the newer wish, so the game doesn't start with the older
    // one.
    while (this.pending && !this.closing) {
      const due = this.pending;
      await this.dressing.dress(this.replay.games[due.index]!.start);
      if (this.pending !== due || this.closing) continue;
      this.prepareGame(due);
      return true;
    }
    return false;
  }

  seek(turn: number, index = this.now.index): void {
    const { now } = this;
    const game = this.replay.games[index];
    if (this.closing || !game) return;
    // Clamped to the game's length: with 3 turns, 99 gives 3, and a turn that isn't a number gives
    // 0.
    const seekTo = Math.min(Math.max(Math.trunc(turn) || 0, 0), game.turns);
    // A game that was told to quit goes nowhere any more.
    if (index === now.index && now.running && !now.ended && !this.pending && seekTo > now.turn) {
      this.gamePort.send(`seek ${seekTo}`);
    } else {
      // A newer wish replaces an older one. `again` picks it up once the running game has quit.
      this.pending = { index, seek: seekTo, next: false };
      if (now.running) this.gamePort.send("quit");
    }
    this.change({ seekTo, paused: false });
  }

  setSpeed(speed: number): void {
    if (!SPEEDS.includes(speed)) return;
    this.gamePort.send(`speed ${speed}`);
    this.change({ speed });
  }

  setPaused(wanted: boolean): void {
    const paused = wanted && this.now.running && !this.now.ended;
    this.gamePort.send(`pause ${Number(paused)}`);
    this.change({ paused });
  }

  close(): void {
    // An `again` or `needsGame` that is still waiting sees this and answers false.
    this.closing = true;
    this.pending = null;
    this.gamePort.close();
    this.emit("end-session");
  }

  private change(changes: Partial<typeof this.now>): void {
    Object.assign(this.now, changes);
    this.emit("progress");
  }

  private prepareGame({ index, seek }: { index: number; seek: number }): void {
    this.pending = null;
    // Must come before `this.game` is read, which goes by the new index. The speed isn't reset, so
    // it carries over from game to game.
    Object.assign(this.now, { index, turn: 0, seekTo: seek, paused: false, ended: false, running: true });
    const { start, turns, lines, game } = this.game;
    const { speed } = this.now;
    const told = [
      `replay ${turns}`,
      ...rulesLines(start.rules, this.features, start.gamePicks),
      configLine({ side: WATCHING, rules: start.rules }),
      ...startLines(start, this.dressing.looksOf(start).lines),
      ...(seek > 0 ? [`seek ${seek}`] : []),
      ...(speed === NORMAL_SPEED ? [] : [`speed ${speed}`]),
      ...lines.map(([side, line]) => `from ${side} ${line}`),
    ];
    this.gamePort.reset();
    this.gamePort.send(told.join("\n"));
    this.emit("start", game);
    this.emit("progress");
  }

  private onGameLine(line: string): void {
    const [verb, word] = line.split(" ", 2);
    // Without a word this is NaN, which fails the comparisons below, so a bare `turn` or `speed`
    // is ignored.
    const number = Number(word);
    if (verb === "turn" && number >= 0) this.onTurn(number);
    else if (verb === "goto") this.seek(number);
    else if (verb === "speed" && number > 0) this.change({ speed: number });
    else if (verb === "paused") this.change({ paused: word === "1" });
    else if (verb === "desync") this.finish({ reason: "desync", turn: this.now.turn });
    else if (verb === "end") this.finish({ reason: "over", winner: winnerOf(word) });
  }

  private onTurn(turn: number): void {
    // A battle saved before its end ends where its lines do.
    if (turn >= this.game.turns && this.game.result?.reason !== "over") this.gamePort.send("left");
    // While a restart is pending, the old game may still tell its turns, and these must not clear
    // the new target. Otherwise a target of 5 stays at turn 4 and becomes 0 at turn 5.
    const arrived = !this.pending && this.now.seekTo <= turn;
    this.change({ turn, ...(arrived && { seekTo: 0 }) });
  }

  private finish(ending: Ending): void {
    // Only the first ending counts; `ended` stays set until `prepareGame` clears it for the next
    // run.
    if (this.now.ended) return;
    Object.assign(this.now, { ended: true, paused: false });
    const index = this.now.index + 1;
    // A seek made before the end wins over the set's next game. After a desync nothing follows by
    // itself.
    if (ending.reason === "over" && this.replay.games[index]) this.pending ??= { index, seek: 0, next: true };
    this.emit("end", { ...ending, game: this.game.game });
    this.emit("progress");
  }
}

export function replayOutcome(
  end: ReplayEnd,
  { players, games, version }: Replay,
  sameBuild: boolean,
): string {
  // The game's number is passed on only when the replay has more than one game.
  if (end.reason === "over") return whoWon(end.winner, players, games.length > 1 ? end.game : null);
  return sameBuild
    ? `The replay stopped at turn ${end.turn}: the game no longer agreed with it. This is a bug, please report it.`
    : `The replay stopped at turn ${end.turn}: it was saved with another version of the game (${version || "unknown"}), which plays this battle differently.`;
}
