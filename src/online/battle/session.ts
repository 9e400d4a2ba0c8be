import { EventEmitter } from "node:events";
import { NO_ANSWER } from "../../main/room-server/address.ts";
import type { RoomRules } from "../../rules/formats.ts";
import { type AnyRecord, listOf, textOf } from "../../rules/values.ts";
import { PROTOCOL } from "../rooms/builds.ts";
import { type PendingAnswer, pendingAnswer } from "../rooms/pending-answer.ts";
import { shortText } from "../rooms/room-rows.ts";
import { LEFT, RoomSocket } from "../rooms/room-socket.ts";
import { type Announcement, type Pair, type Side, winsOf } from "./battle-start.ts";
import { createBridge } from "./bridge.ts";
import { createDressing, type Dress } from "./dressing.ts";
import { configLine, type Features, rulesLines, startLines, WATCHING } from "./game-lines.ts";

/** One launcher's time in one room: what a player's and a spectator's have in common. */

export type GameEnd = {
  reason: "over" | "left" | "dropped" | "desync" | "closed" | "room-closed";
  winner?: Side | null;
  stalled?: boolean;
  timeUp?: boolean;
  /** For a spectator: who left. */
  side?: Side | null;
};

export type SetEnd = { wins: Pair<number>; reason: string | null };

export type SessionEvents = {
  preview: [Announcement];
  start: [Announcement];
  peer: [state: "lost" | "back", side: Side | null];
  end: [GameEnd];
  set: [SetEnd];
  watchers: [count: number];
  /** What a replay is made of: each start as the room sent it, and both players' lines. */
  "record-start": [message: AnyRecord];
  "record-line": [game: number, side: Side, line: string];
  "end-session": [];
};

export type SessionOptions = {
  features: Features;
  dress?: Dress;
  /** The room's rules as far as they are known before it tells them. */
  rules: RoomRules;
  comingBack?: typeof COMING_BACK;
};

/** How the room knows this player's game and launcher. */
export type Versions = { build: string; version: string; launcher: string };

/** The room server holds a dropped player's place for 45 seconds. */
const COMING_BACK = { every: 2000, for: 40_000 };
/** Far more than any battle has; a stranger who sends more is no longer heard. */
export const MOST_LINES = 10_000;
/** The room's close after a refusal. */
const TURNED_AWAY = 4409;
export const NO_LONGER_OPEN = "That room is no longer open.";

const REFUSED = new Map([
  [
    "version",
    "That room is on another build of the game. Both players need the very same one: the room list on the Online page says who needs to update.",
  ],
  [
    "launcher",
    "That room's player has a launcher that battles another way. Both players need the same launcher version: the room list on the Online page says who needs to update.",
  ],
  ["full", "That battle has already started."],
  ["crowded", "That battle has as many watching as it can take."],
  ["party", "The room server didn't accept your party."],
  ["rules", "Your party can't play by that room's rules."],
]);

function refusal({ reason, problems }: AnyRecord): Error {
  const sentence = REFUSED.get(textOf(reason)) ?? "The room turned you away.";
  const told = listOf(problems)
    .slice(0, 30)
    .map((problem) => shortText(problem, 300));
  return new Error([sentence, ...told.filter(Boolean)].join(" "));
}

export const readSet = ({ wins, reason }: AnyRecord): SetEnd => ({
  wins: winsOf(wins),
  reason: shortText(reason) || null,
});

export abstract class Session extends EventEmitter<SessionEvents> {
  code: string | null = null;
  side: Side | null = null;
  start: Announcement | null = null;
  /** The game of the set that `start` is for, from 1. */
  game = 0;
  /** No game comes after this one. */
  over = false;
  closing = false;

  protected readonly features: Features;
  protected readonly room = new RoomSocket({
    onMessage: (message) => this.hear(message),
    onClose: (code) => this.onRoomClosed(code),
  });
  protected readonly bridge = createBridge({
    onLine: (line) => this.closing || this.onGameLine(line),
    onClose: () => this.onGameClosed(),
  });
  protected readonly dressing;
  protected rules: RoomRules;
  /** The game that the game's process plays; 0 for a host's that waits in the stadium. */
  protected running: number | null = null;
  /** The process closes in order to be started again. */
  protected restart = false;
  protected ended = false;
  /** Lines for the current game that came before its process started. */
  protected pending: string[] = [];
  protected awaited: PendingAnswer<AnyRecord> | null = null;

  private readonly comingBack;
  private giveUp: NodeJS.Timeout | null = null;
  private nextTry: NodeJS.Timeout | undefined;
  private triedAt = Number.NEGATIVE_INFINITY;
  private wake = (): void => {};

  constructor({ features, dress, rules, comingBack = COMING_BACK }: SessionOptions) {
    super();
    this.features = features;
    this.rules = rules;
    this.dressing = createDressing(dress);
    this.comingBack = comingBack;
    for (const event of ["start", "set", "end-session"] as const) this.on(event, () => this.wake());
  }

  protected abstract onMessage(message: AnyRecord): void;
  protected abstract onRoomClosed(code: number): void;
  protected abstract onGameLine(line: string): void;
  /** Opens the socket by which this launcher comes back in. */
  protected abstract reconnect(): Promise<void>;

  /** The folders of the looks' HD images, for the game about to start. */
  get looks(): readonly string[] {
    return this.dressing.looksOf(this.start).folders;
  }

  get battleRules(): RoomRules {
    return this.rules;
  }

  /** Gives the port for the game's environment. */
  attachGame(): Promise<number> {
    return this.bridge.listen();
  }

  /** Asked before each run of the game: waits until a game is due and prepares it, or none will be. */
  async again(): Promise<boolean> {
    await this.bridge.lastWords();
    while (!this.closing) {
      const { start } = this;
      if (start && this.running !== this.game && !this.ended) {
        await this.dressing.dress(start);
        if (this.start !== start || this.ended || this.closing) continue;
        this.prepareGame(start);
        return true;
      }
      const closedMidBattle = this.running === this.game && !this.restart && !this.ended;
      if (this.over || closedMidBattle) break;
      await new Promise<void>((wake) => {
        this.wake = wake;
      });
    }
    return false;
  }

  close(): void {
    this.closing = true;
    this.stopComingBack();
    this.awaited?.reject(new Error(LEFT));
    this.room.close();
    this.bridge.close();
    this.emit("end-session");
  }

  /** Says hello to the room; gives the message that the session takes for its answer. */
  protected async enter(path: string, hello: object): Promise<AnyRecord> {
    await this.room.open(path);
    if (this.closing) throw new Error(LEFT);
    this.awaited = pendingAnswer(NO_ANSWER);
    this.sayHello(hello);
    return this.awaited.answer;
  }

  protected sayHello(hello: object): void {
    this.room.send({ type: "hello", protocol: PROTOCOL, ...hello });
  }

  protected beginGame(start: Announcement, pending: string[] = []): void {
    this.start = start;
    this.game = start.game;
    this.rules = start.rules;
    this.ended = false;
    this.pending = pending;
    void this.dressing.dress(start);
    this.emit("start", start);
  }

  protected tellGame(...lines: readonly string[]): void {
    for (const line of lines) this.bridge.send(line);
  }

  /** A line of the current game, whose process may not have started yet. */
  protected deliver(line: string): void {
    if (this.running === this.game) this.bridge.send(line);
    else this.pending.push(line);
  }

  protected finish(result: GameEnd, last: boolean): void {
    if (last) this.over = true;
    this.wake();
    if (this.ended && (!last || result.reason === "over")) return;
    this.ended = true;
    this.emit("end", result);
  }

  /** The connection dropped in a battle. One limit holds for all tries, until the room speaks again. */
  protected comeBack(code: number): void {
    const tryNow = (): void => {
      this.triedAt = performance.now();
      if (!this.over) this.reconnect().catch(() => this.giveUp && this.comeBack(0));
    };
    if (code === TURNED_AWAY) {
      this.stayOut();
      return;
    }
    // The first try comes at once, unless the room has only just let this launcher back in and dropped it.
    const rested = this.giveUp ? 0 : performance.now() - this.triedAt;
    this.giveUp ??= setTimeout(() => this.stayOut(), this.comingBack.for).unref();
    this.nextTry = setTimeout(tryNow, Math.max(0, this.comingBack.every - rested)).unref();
  }

  private stayOut(): void {
    this.stopComingBack();
    this.room.close();
    if (this.over) return;
    this.tellGame("left");
    this.finish({ reason: "dropped" }, true);
  }

  private stopComingBack(): void {
    clearTimeout(this.nextTry);
    if (this.giveUp) clearTimeout(this.giveUp);
    this.giveUp = null;
  }

  private hear(message: AnyRecord): void {
    if (message.type === "refused") this.awaited?.reject(refusal(message));
    else {
      this.stopComingBack();
      this.onMessage(message);
    }
  }

  private prepareGame(start: Announcement): void {
    this.bridge.reset();
    this.tellGame(
      ...rulesLines(start.rules, this.features, start.gamePicks),
      configLine({ ...start, side: this.side ?? WATCHING }),
      ...startLines(start, this.dressing.looksOf(start).lines),
      ...this.pending.splice(0),
    );
    this.running = this.game;
    this.restart = false;
  }

  private onGameClosed(): void {
    if (this.closing || this.restart || this.running !== this.game || this.ended) return;
    this.finish({ reason: "closed" }, true);
  }
}
