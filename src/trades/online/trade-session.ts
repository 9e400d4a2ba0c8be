import { EventEmitter } from "node:events";
import type { WebSocket } from "ws";
import { attempt } from "../../main/files/files.ts";
import { sleep } from "../../main/retry.ts";
import { REPLY_WAIT } from "../../main/room-server/socket.ts";
import { formatRoomCode, parseRoomCode } from "../../rules/room-code.ts";
import { type AnyRecord, recordOf, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { nameFrom } from "../exchange.ts";
import type { TradeRole } from "./online-view.ts";
import { roomStateFrom, type TradeRoomState, type WirePokemon } from "./room-state.ts";

const TRADE_PROTOCOL = 1;
const PING_EVERY = 30_000;
const RECONNECT_EVERY = 2000;
const RECONNECT_FOR = 5 * 60 * 1000;
const ROOM_GONE = [4400, 4404];

const REFUSED = new Map([
  [
    "launcher",
    "That trade room's player has another version of the launcher. Both players need the newest one.",
  ],
  ["game", "That trade room can't take this game."],
]);

/** Gives the open socket paused, as `openRoomSocket` does. */
export type OpenSocket = (path: string) => Promise<WebSocket>;
export type CloseReason = "host-left" | "gone" | "dropped";
type Hello = { name: string; game: GameId; launcher: string };

type Events = {
  room: [];
  state: [TradeRoomState];
  refused: [reason: string];
  "room-error": [reason: string];
  connection: ["lost" | "back"];
  closed: [CloseReason];
};

/** One player's connection to a trade room. When it drops, it comes back into the room by the player's key. */
export class TradeSession extends EventEmitter<Events> {
  role: TradeRole = "host";
  code: string | null = null;
  /** Opens the room to whoever has it, so neither it nor an address with it is ever logged. */
  key: string | null = null;
  /** The last one received. */
  state: TradeRoomState | null = null;
  private readonly openSocket: OpenSocket;
  private readonly hello: Hello;
  private socket: WebSocket | null = null;
  private closing = false;
  private keepAlive: NodeJS.Timeout | undefined;

  constructor(openSocket: OpenSocket, hello: Hello) {
    super();
    this.openSocket = openSocket;
    this.hello = hello;
  }

  get displayCode(): string | null {
    return this.code && formatRoomCode(this.code);
  }

  async host(): Promise<void> {
    await this.enter(await this.openSocket("/v1/trades/new"));
  }

  async join(typed: string): Promise<void> {
    this.role = "joiner";
    this.code = parseRoomCode(typed);
    if (!this.code) throw new Error("That isn't a trade code: it has six letters and numbers.");
    const socket = await this.openSocket(`/v1/trades/${this.code}/join`).catch(() => {
      throw new Error("No trade room has that code, or it's full. Check the code with the other player.");
    });
    await this.enter(socket);
  }

  offer(pokemon: WirePokemon | null): void {
    this.send({ type: "offer", pokemon });
  }

  verdict(hash: string, reason: string | undefined): void {
    this.send({ type: "verdict", hash, ok: reason === undefined, reason });
  }

  /** For the offers of the state that the player saw: the room refuses when either has changed since. */
  ready({ you, peer }: TradeRoomState): void {
    if (you.offer && peer.offer) this.send({ type: "ready", mine: you.offer.hash, theirs: peer.offer.hash });
  }

  unready(): void {
    this.send({ type: "unready" });
  }

  abort(tradeId: string, reason: string): void {
    this.send({ type: "abort", tradeId, reason });
  }

  leave(): void {
    this.send({ type: "leave" });
    this.close();
  }

  close(): void {
    this.closing = true;
    clearInterval(this.keepAlive);
    this.socket?.close(1000, "Done");
    this.socket = null;
  }

  /** Without a socket a message is lost; the room's next state says what holds. */
  private send(message: object): void {
    attempt(() => this.socket?.send(JSON.stringify(message)));
  }

  /** Settles with the room's first state. */
  private enter(socket: WebSocket): Promise<void> {
    return new Promise((resolve, reject) => {
      const end = (failure?: string): void => {
        clearTimeout(late);
        this.off("state", entered).off("refused", refused);
        if (failure) reject(new Error(failure));
        else resolve();
      };
      const entered = () => end();
      const refused = (reason: string) => end(REFUSED.get(reason) ?? "The trade room turned you away.");
      const late = setTimeout(end, REPLY_WAIT, "The trade server didn't answer.");
      this.on("state", entered).on("refused", refused);
      if (!this.adopt(socket)) end("The trade room has closed.");
    });
  }

  /** False for a socket that opened too late to be wanted. */
  private adopt(socket: WebSocket): boolean {
    socket.on("message", (data) => {
      if (this.socket === socket) this.hear(recordOf(attempt(() => JSON.parse(String(data)))));
    });
    socket.on("close", (code) => {
      if (this.socket === socket) this.lost(code);
    });
    socket.resume();
    this.socket = socket;
    clearInterval(this.keepAlive);
    this.keepAlive = setInterval(() => attempt(() => this.socket?.send("ping")), PING_EVERY).unref();
    if (this.closing) this.close();
    return !this.closing;
  }

  private hear(message: AnyRecord): void {
    const { type, code, key, reason } = message;
    if (type === "room") {
      // The code goes into addresses.
      this.code = parseRoomCode(code) ?? this.code;
      this.key = textOf(key) || this.key;
      this.emit("room");
      this.send({ type: "hello", ...this.hello, protocol: TRADE_PROTOCOL });
    } else if (type === "state") {
      this.state = roomStateFrom(message);
      this.emit("state", this.state);
    } else if (type === "refused") this.emit("refused", textOf(reason));
    else if (type === "error") this.emit("room-error", nameFrom(reason));
    else if (type === "closed") this.end("host-left");
  }

  private end(reason: CloseReason): void {
    this.close();
    this.emit("closed", reason);
  }

  private lost(code: number): void {
    this.socket = null;
    if (ROOM_GONE.includes(code)) this.end("gone");
    else void this.reconnect();
  }

  private async reconnect(): Promise<void> {
    this.emit("connection", "lost");
    const until = performance.now() + RECONNECT_FOR;
    while (!this.closing && this.key && performance.now() < until) {
      const socket = await this.openSocket(this.rejoinPath(this.key)).catch(() => null);
      if (socket) {
        if (this.adopt(socket)) this.emit("connection", "back");
        return;
      }
      await sleep(RECONNECT_EVERY);
    }
    if (!this.closing) this.end("dropped");
  }

  private rejoinPath(key: string): string {
    const own = `key=${encodeURIComponent(key)}`;
    return this.role === "host"
      ? `/v1/trades/new?code=${this.code}&${own}`
      : `/v1/trades/${this.code}/join?${own}`;
  }
}
