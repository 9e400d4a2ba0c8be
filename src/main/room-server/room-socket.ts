import { setTimeout as sleep } from "node:timers/promises";
import type { WebSocket } from "ws";
import { shortText } from "../../rules/short-text.ts";
import { recordIn } from "../../rules/strangers-json.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import { stayAwake } from "../awake.ts";
import { openRoomSocket, REPLY_WAIT } from "./socket.ts";

/** Bytes that may wait for a room that reads slowly, or not at all. */
const MOST_UNSENT = 8 * 1024 * 1024;
/** Pings without an answer that end the connection of who can't come back: the network may only stand still. */
const MOST_UNANSWERED = 6;
/** A socket's close when nobody closed it. */
export const CUT = 1006;
/** A room's close once it is gone. A server that has started again may not even open its door. */
export const GONE = 4404;
/** Tries in a row that find no room before it counts as gone: a proxy that starts again knows none for a moment. */
const TRIES_TO_MISS = 3;
/** What opening fails with when the player gave up meanwhile. */
export const LEFT = "You left the room.";

/** Milliseconds between pings, between tries to come back, and for all tries: a battle holds a lost place for 45 s. */
export const PATIENCE = { ping: 10_000, retry: 2000, comeBack: 40_000 };
export type Patience = typeof PATIENCE;

/** By which a launcher comes back in, and how it greets the room there. The path may hold the player's key. */
export type WayBack = { path: string; hello?: object };

/** For a player whose place the room keeps by a key. */
export function wayByKey(
  rooms: "rooms" | "trades",
  { hosts, code, key }: { hosts: boolean; code: string | null; key: string },
): WayBack {
  const own = `key=${encodeURIComponent(key)}`;
  return { path: hosts ? `/v1/${rooms}/new?code=${code}&${own}` : `/v1/${rooms}/${code}/join?${own}` };
}

type Listeners = {
  /** Named in each greeting. */
  protocol: number;
  onMessage(message: AnyRecord): void;
  onBytes?(bytes: Buffer): void;
  /** Closed for good: no way led back, or none in time. Not after `close`. */
  onClose(code: number, reason: string): void;
  /** Asked when the connection is lost or seems so, and before each try. Null: there is nothing to come back to. */
  wayBack?(code: number): WayBack | null;
  /** "back" is told once the room has let this launcher in again. */
  onConnection?(state: "lost" | "back"): void;
  /** The type of the message that lets a launcher in. Without it any but a refusal does. */
  admission?: string;
  patience?: Partial<Patience>;
};

type Answer = { types: string[]; resolve(message: AnyRecord): void; reject(error: Error): void };

/** A launcher's connection to a room: messages in and out, kept alive, made again when it is lost. */
export class RoomSocket {
  closed = false;
  private readonly patience: Patience;
  private socket: WebSocket | null = null;
  private pings: NodeJS.Timeout | undefined;
  private mayRest: (() => void) | undefined;
  /** The loss that lasts until the room speaks again. */
  private away: { until: number } | null = null;
  private rested = Promise.resolve();
  private awaited: Answer | null = null;

  constructor(private readonly listeners: Listeners) {
    this.patience = { ...PATIENCE, ...listeners.patience };
  }

  get isOpen(): boolean {
    return this.socket !== null && this.socket.readyState === this.socket.OPEN;
  }

  /** Also while `onClose` is told that no try led back. */
  get isAway(): boolean {
    return this.away !== null;
  }

  private get isClogged(): boolean {
    return this.socket !== null && this.socket.bufferedAmount > MOST_UNSENT;
  }

  async open(path: string, hello?: object): Promise<void> {
    if (this.closed) throw new Error(LEFT);
    // One that is still closing would keep its pings going, and the computer awake. One that was silent for too long
    // could let this launcher in after all, and then be cut off by the next.
    this.release()?.terminate();
    const socket = await openRoomSocket(path);
    this.socket = socket;
    let unanswered = 0;
    const hear = (): void => {
      unanswered = 0;
    };
    socket.on("pong", hear).on("message", hear);
    this.mayRest = stayAwake();
    socket.on("message", (data: Buffer, binary) => {
      if (this.socket !== socket) return;
      if (binary) return this.listeners.onBytes?.(data);
      const message = recordIn(data.toString());
      if (typeof message.type === "string") this.hear(message);
    });
    socket.on("close", (code, reason) => {
      if (this.socket !== socket) return;
      this.release();
      if (!this.listeners.wayBack?.(code)) this.end(code, shortText(reason.toString(), 200));
      else if (!this.away) void this.comeBack();
    });
    // Wi-Fi that is lost and a laptop that slept close nothing.
    const ping = (): void => {
      const seemsLost = unanswered > 0 && (this.isAway || this.listeners.wayBack?.(CUT));
      if (seemsLost || unanswered >= MOST_UNANSWERED) socket.terminate();
      unanswered++;
      socket.send("ping");
      socket.ping();
    };
    // After a busy spell the answer may lie there unread.
    this.pings = setInterval(() => setImmediate(ping), this.patience.ping).unref();
    socket.resume();
    if (this.closed) {
      // Left open, it would be a room that nobody is in.
      this.close();
      throw new Error(LEFT);
    }
    if (hello) this.greet(hello);
  }

  greet(hello: object): void {
    this.send({ type: "hello", protocol: this.listeners.protocol, ...hello });
  }

  /** Waits for the room's first message of these types. `silence` is the sentence when none comes in time. */
  next(types: string[], silence: string): Promise<AnyRecord> {
    const answer = new Promise<AnyRecord>((resolve, reject) => {
      this.awaited = { types, resolve, reject };
    });
    const late = setTimeout(() => this.fail(silence), REPLY_WAIT);
    return answer.finally(() => clearTimeout(late));
  }

  /** The message that is waited for won't come, and why. */
  fail(sentence: string): void {
    this.awaited?.reject(new Error(sentence));
  }

  /** Dropped while the socket isn't open. A room that has stopped reading counts as a lost connection. */
  send(message: object): void {
    if (this.isClogged) this.drop();
    else if (this.isOpen) this.socket?.send(JSON.stringify(message));
  }

  /** Has the connection count as lost. */
  drop(): void {
    this.socket?.terminate();
  }

  /** Dropped like any packet while the way is blocked. */
  sendBytes(bytes: Buffer): void {
    if (this.isOpen && !this.isClogged) this.socket?.send(bytes);
  }

  /** Settles once the room has all that was sent; false when the connection is lost before. */
  async hasAll(): Promise<boolean> {
    const { socket } = this;
    if (!socket || !this.isOpen) return false;
    return new Promise((settle) => {
      socket.once("pong", () => settle(true)).once("close", () => settle(false));
      socket.ping();
    });
  }

  close(): void {
    this.closed = true;
    this.away = null;
    this.release()?.close(1000, "Done");
    this.fail(LEFT);
  }

  private hear(message: AnyRecord): void {
    const { admission } = this.listeners;
    if (this.away && (admission ? message.type === admission : message.type !== "refused")) {
      this.away = null;
      this.listeners.onConnection?.("back");
    }
    if (this.awaited?.types.includes(textOf(message.type))) this.awaited.resolve(message);
    this.listeners.onMessage(message);
  }

  /** One limit holds for all tries, until the room speaks again. */
  private async comeBack(): Promise<void> {
    const away = { until: performance.now() + this.patience.comeBack };
    const lasts = (): boolean => this.away === away && performance.now() < away.until;
    /** A room can open its door and then say nothing: that try has to end, too. */
    let giveUp = 0;
    let missed = 0;
    let code = CUT;
    this.away = away;
    this.listeners.onConnection?.("lost");
    while (lasts()) {
      // Also after a room that let this launcher back in and dropped it at once.
      await this.rested;
      this.rested = sleep(this.patience.retry, undefined, { ref: false });
      const way = this.listeners.wayBack?.(code);
      if (!way) break;
      if (!lasts() || (this.isOpen && performance.now() < giveUp)) continue;
      missed = await this.open(way.path, way.hello).then(
        () => 0,
        ({ status }) => (status === 404 ? missed + 1 : 0),
      );
      code = missed < TRIES_TO_MISS ? CUT : GONE;
      giveUp = performance.now() + this.patience.ping;
    }
    if (this.away === away) this.end(code, "");
  }

  private end(code: number, reason: string): void {
    this.release()?.terminate();
    this.listeners.onClose(code, reason);
    this.away = null;
  }

  private release(): WebSocket | null {
    const { socket } = this;
    this.socket = null;
    clearInterval(this.pings);
    this.mayRest?.();
    this.mayRest = undefined;
    return socket;
  }
}
