import type { WebSocket } from "ws";
import { stayAwake } from "../../main/awake.ts";
import { openRoomSocket } from "../../main/room-server/socket.ts";
import { shortText } from "../../rules/short-text.ts";
import type { AnyRecord } from "../../rules/values.ts";
import { recordIn } from "./strangers-json.ts";

/** A launcher's socket to a battle or co-op room: messages in and out, kept alive, closed for good. */

const PING_EVERY = 30_000;
/** Bytes that may wait for a room that reads slowly, or not at all. */
const MOST_UNSENT = 8 * 1024 * 1024;
/** What opening fails with when the player gave up meanwhile. */
export const LEFT = "You left the room.";

type Listeners = {
  onMessage(message: AnyRecord): void;
  onBytes?(bytes: Buffer): void;
  /** Not after `close`. */
  onClose(code: number, reason: string): void;
  /** Milliseconds between pings. A room that hasn't answered one by the next is lost. */
  pingEvery?: number;
};

export class RoomSocket {
  closed = false;
  private socket: WebSocket | null = null;
  private pings: NodeJS.Timeout | undefined;
  private mayRest: (() => void) | undefined;

  constructor(private readonly listeners: Listeners) {}

  get isOpen(): boolean {
    return this.socket !== null && this.socket.readyState === this.socket.OPEN;
  }

  private get isClogged(): boolean {
    return this.socket !== null && this.socket.bufferedAmount > MOST_UNSENT;
  }

  async open(path: string): Promise<void> {
    if (this.closed) throw new Error(LEFT);
    const socket = await openRoomSocket(path);
    // One that is still closing would keep its pings going, and the computer awake.
    this.release()?.terminate();
    this.socket = socket;
    let answered = true;
    const hear = (): void => {
      answered = true;
    };
    socket.on("pong", hear).on("message", hear);
    this.mayRest = stayAwake();
    socket.on("message", (data: Buffer, binary) => {
      if (this.socket !== socket) return;
      if (binary) return this.listeners.onBytes?.(data);
      const message = recordIn(data.toString());
      if (typeof message.type === "string") this.listeners.onMessage(message);
    });
    socket.on("close", (code, reason) => {
      if (this.socket !== socket) return;
      this.release();
      this.listeners.onClose(code, shortText(reason.toString(), 200));
    });
    // Wi-Fi that is lost and a laptop that slept close nothing.
    const ping = (): void => {
      if (!answered) socket.terminate();
      answered = false;
      socket.send("ping");
      socket.ping();
    };
    // After a busy spell the answer may lie there unread.
    this.pings = setInterval(() => setImmediate(ping), this.listeners.pingEvery ?? PING_EVERY).unref();
    socket.resume();
    if (!this.closed) return;
    // Left open, it would be a room that nobody is in.
    this.close();
    throw new Error(LEFT);
  }

  /** Dropped while the socket isn't open. A room that has stopped reading counts as a lost connection. */
  send(message: object): void {
    if (this.isClogged) this.socket?.terminate();
    else if (this.isOpen) this.socket?.send(JSON.stringify(message));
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
    this.release()?.close(1000, "Done");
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
