import { EventEmitter } from "node:events";
import { NO_ANSWER } from "../../main/room-server/address.ts";
import { PATIENCE, type Patience, RoomSocket, type WayBack } from "../../main/room-server/room-socket.ts";
import type { RoomRules } from "../../rules/formats.ts";
import { shortText } from "../../rules/short-text.ts";
import { type AnyRecord, listOf, textOf } from "../../rules/values.ts";
import { PROTOCOL } from "../rooms/builds.ts";
import { type Announcement, type Pair, type Side, winsOf } from "./battle-start.ts";
import { createDressing, type Dress } from "./dressing.ts";
import { configLine, type Features, rulesLines, startLines, WATCHING } from "./game-lines.ts";
import { createGamePort } from "./game-port.ts";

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
  /** This launcher's own connection to the room, and then another player's. */
  own: [state: "lost" | "back"];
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
  patience?: Patience;
};

/** How the room knows this player's game and launcher. */
export type Versions = { build: string; version: string; launcher: string };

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

function refusal({ reason, problems }: AnyRecord): string {
  const sentence = REFUSED.get(textOf(reason)) ?? "The room turned you away.";
  const told = listOf(problems)
    .slice(0, 30)
    .map((problem) => shortText(problem, 300));
  return [sentence, ...told.filter(Boolean)].join(" ");
}

export const readSet = ({ wins, reason }: AnyRecord): SetEnd => ({
  wins: winsOf(wins),
  reason: shortText(reason) || null,
});

/**
 * The one process that the session needs now: a game for the battle's start, or a host's that waits in the stadium. It
 * is due until it starts. With "none" an earlier game may still show its end.
 */
type Process = "none" | "stadium due" | "in the stadium" | "battle due" | "in battle";

export abstract class Session extends EventEmitter<SessionEvents> {
  code: string | null = null;
  side: Side | null = null;
  start: Announcement | null = null;
  /** No game comes after this one. */
  over = false;
  closing = false;

  protected readonly features: Features;
  protected readonly room: RoomSocket;
  protected readonly gamePort = createGamePort((line) => this.onGameLine(line));
  protected readonly dressing;
  protected readonly patience;
  protected rules: RoomRules;
  protected process: Process = "none";
  /** Lines for the current game that came before its process started. */
  protected pending: string[] = [];
  /** What it means that a game closes in the midst of its battle. */
  protected closedEarly: "closed" | "dropped" = "closed";

  private wake = (): void => {};

  constructor({ features, dress, rules, patience = PATIENCE }: SessionOptions) {
    super();
    this.features = features;
    this.rules = rules;
    this.dressing = createDressing(dress);
    this.patience = patience;
    this.room = new RoomSocket({
      protocol: PROTOCOL,
      onMessage: (message) =>
        message.type === "refused" ? this.room.fail(refusal(message)) : this.onMessage(message),
      onClose: (code) => this.onRoomClosed(code),
      wayBack: (code) => (this.over || code === TURNED_AWAY ? null : this.wayBack(code)),
      onConnection: (state) => this.emit("own", state),
      patience,
    });
    for (const event of ["start", "end", "set", "end-session"] as const) this.on(event, () => this.wake());
  }

  protected abstract onMessage(message: AnyRecord): void;
  /** For good. */
  protected abstract onRoomClosed(code: number): void;
  /** Of the game that plays the current battle. */
  protected abstract onBattleLine(verb: string, word: string | undefined, line: string): void;
  protected abstract wayBack(code: number): WayBack | null;

  /** The game of the set that `start` is for, from 1; 0 before the first. */
  get game(): number {
    return this.start?.game ?? 0;
  }

  /** The folders of the looks' HD images, for the game about to start. */
  get looks(): readonly string[] {
    return this.dressing.looksOf(this.start).folders;
  }

  get battleRules(): RoomRules {
    return this.rules;
  }

  /** Gives the port for the game's environment. */
  attachGame(): Promise<number> {
    return this.gamePort.listen();
  }

  /** Whether the game that was prepared last is still to play, after all that it had to say. */
  async needsGame(): Promise<boolean> {
    await this.gamePort.lastWords();
    return !this.closing && (this.process === "in the stadium" || this.process === "in battle");
  }

  /** Asked before each run of the game: waits until one is due and prepares it, or none will be. */
  async again(): Promise<boolean> {
    // Whoever closes a game in the midst of it leaves the room.
    if (await this.needsGame()) this.finish({ reason: this.closedEarly }, true);
    while (!this.closing) {
      const { start, process } = this;
      if (start && process === "battle due") {
        await this.dressing.dress(start);
        if (this.start === start && this.process === process && !this.closing)
          return this.startGame("in battle", this.battleLines(start));
      } else if (this.over) break;
      else
        await new Promise<void>((wake) => {
          this.wake = wake;
        });
    }
    return false;
  }

  close(): void {
    this.closing = true;
    this.room.close();
    this.gamePort.close();
    this.emit("end-session");
  }

  /** Gives the message of one of these types by which the room lets this launcher in. */
  protected async enter(path: string, hello: object, ...answers: string[]): Promise<AnyRecord> {
    await this.room.open(path, hello);
    return this.room.next(answers, NO_ANSWER);
  }

  protected startGame(process: Process, lines: readonly string[]): boolean {
    this.gamePort.reset();
    this.tellGame(...lines);
    this.process = process;
    return true;
  }

  protected beginBattle(start: Announcement, pending: string[] = []): void {
    this.start = start;
    this.rules = start.rules;
    this.process = "battle due";
    this.pending = pending;
    void this.dressing.dress(start);
    this.emit("start", start);
  }

  protected tellGame(...lines: readonly string[]): void {
    for (const line of lines) this.gamePort.send(line);
  }

  /** A line of the current battle, whose game may not have started yet. */
  protected deliver(line: string): void {
    if (this.process === "battle due") this.pending.push(line);
    else this.gamePort.send(line);
  }

  /** No game comes any more, and all that this one had to say is said. */
  protected endRoom(): void {
    this.over = true;
    this.wake();
  }

  protected finish(result: GameEnd, last: boolean): void {
    this.process = "none";
    this.over ||= last;
    this.emit("end", result);
  }

  /** The battle can't go on: the other player has left, or this launcher couldn't come back. */
  protected breakOff(reason: "left" | "dropped"): void {
    this.tellGame("left");
    this.finish({ reason }, true);
  }

  private onGameLine(line: string): void {
    // The rest is a game's that waits in the stadium, or still shows the end of the battle before.
    if (this.closing || this.process !== "in battle") return;
    const [verb = "", word] = line.split(" ", 2);
    this.onBattleLine(verb, word, line);
  }

  private battleLines(start: Announcement): string[] {
    return [
      ...rulesLines(start.rules, this.features, start.gamePicks),
      configLine({ ...start, side: this.side ?? WATCHING }),
      ...startLines(start, this.dressing.looksOf(start).lines),
      ...this.pending.splice(0),
    ];
  }
}
