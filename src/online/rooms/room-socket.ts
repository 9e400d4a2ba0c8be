import type { WebSocket } from "ws";
import { openRoomSocket } from "../../main/room-server/socket.ts";
import { type AnyRecord, recordOf } from "../../rules/values.ts";
import { shortText } from "./room-rows.ts";

/** A launcher's socket to a battle or co-op room: messages in and out, kept alive, closed for good. */

const PING_EVERY = 30_000;
/** What opening fails with when the player gave up meanwhile. */
export const LEFT = "You left the room.";

type Listeners = {
  onMessage(message: AnyRecord): void;
  onBytes?(bytes: Buffer): void;
  /** Not after `close`. */
  onClose(code: number, reason: string): void;
};

function messageOf(data: Buffer): AnyRecord | null {
  try {
    const message = recordOf(JSON.parse(data.toString()));
    return typeof message.type === "string" ? message : null;
  } catch {
    return null;
  }
}

export class RoomSocket {
  closed = false;
  private socket: WebSocket | null = null;
  private pings: NodeJS.Timeout | undefined;

  constructor(private readonly listeners: Listeners) {}

  get isOpen(): boolean {
    return this.socket !== null && this.socket.readyState === this.socket.OPEN;
  }

  async open(path: string): Promise<void> {
    if (this.closed) throw new Error(LEFT);
    const socket = await openRoomSocket(path);
    this.socket = socket;
    socket.on("message", (data: Buffer, binary) => {
      if (this.socket !== socket) return;
      const message = binary ? null : messageOf(data);
      if (message) this.listeners.onMessage(message);
      else if (binary) this.listeners.onBytes?.(data);
    });
    socket.on("close", (code, reason) => {
      if (this.socket !== socket) return;
      this.release();
      this.listeners.onClose(code, shortText(reason.toString(), 200));
    });
    this.pings = setInterval(() => socket.send("ping"), PING_EVERY).unref();
    socket.resume();
    if (!this.closed) return;
    // Left open, it would be a room that nobody is in.
    this.close();
    throw new Error(LEFT);
  }

  /** Dropped while the socket isn't open. */
  send(message: object): void {
    if (this.isOpen) this.socket?.send(JSON.stringify(message));
  }

  sendBytes(bytes: Buffer): void {
    if (this.isOpen) this.socket?.send(bytes);
  }

  close(): void {
    this.closed = true;
    this.release()?.close(1000, "Done");
  }

  private release(): WebSocket | null {
    const { socket } = this;
    this.socket = null;
    clearInterval(this.pings);
    return socket;
  }
}
