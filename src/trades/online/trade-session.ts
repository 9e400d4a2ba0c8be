import { EventEmitter } from "node:events";
import { type PendingAnswer, pendingAnswer } from "../../main/room-server/pending-answer.ts";
import { LEFT, RoomSocket, type WayBack } from "../../main/room-server/room-socket.ts";
import { formatRoomCode, parseRoomCode } from "../../rules/room-code.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { nameFrom } from "../exchange.ts";
import type { TradeRole, TradeRoomView } from "./online-view.ts";
import { roomStateFrom, type TradeRoomState, type WirePokemon } from "./room-state.ts";

const TRADE_PROTOCOL = 1;
const COME_BACK_FOR = 5 * 60 * 1000;
const ROOM_GONE = [4400, 4404];

const REFUSED = new Map([
  [
    "launcher",
    "That trade room's player has another version of the launcher. Both players need the newest one.",
  ],
  ["game", "That trade room can't take this game."],
]);

type Hello = { name: string; game: GameId; launcher: string };

/** Ready, for these two offers, or its undoing. */
export type Press = { type: "ready" | "unready"; mine?: string; theirs?: string };

type Said =
  | { type: "offer"; pokemon: WirePokemon | null }
  | { type: "verdict"; hash: string; ok: boolean; reason?: string }
  | Press
  | { type: "abort"; tradeId: string; reason: string }
  | { type: "leave" };

type Events = {
  room: [];
  state: [TradeRoomState];
  "room-error": [reason: string];
  connection: ["lost" | "back"];
  /** By the room, or as no try led back into it. */
  closed: [sentence: string];
};

/** One player's connection to a trade room. When it drops, it comes back into the room by the player's key. */
export class TradeSession extends EventEmitter<Events> {
  role: TradeRole = "host";
  code: string | null = null;
  /** Opens the room to whoever has it, so neither it nor an address with it is ever logged. */
  key: string | null = null;
  /** The last one received. */
  state: TradeRoomState | null = null;
  readonly socket = new RoomSocket({
    onMessage: (message) => this.hear(message),
    onClose: (code) =>
      this.end(
        ROOM_GONE.includes(code)
          ? "The trade room has closed."
          : "The connection to the trade room was lost.",
      ),
    onConnection: (state) => this.emit("connection", state),
    wayBack: (code) => (ROOM_GONE.includes(code) ? null : this.wayBack()),
    patience: { comeBack: COME_BACK_FOR },
  });
  private awaited: PendingAnswer<void> | null = null;

  constructor(private readonly hello: Hello) {
    super();
  }

  get connection(): TradeRoomView["connection"] {
    return this.socket.isAway ? "reconnecting" : "connected";
  }

  get displayCode(): string | null {
    return this.code && formatRoomCode(this.code);
  }

  /** Like `join`, settles with the room's first state. */
  async host(): Promise<void> {
    await this.socket.open("/v1/trades/new");
    await this.firstState();
  }

  async join(typed: string): Promise<void> {
    this.role = "joiner";
    this.code = parseRoomCode(typed);
    if (!this.code) throw new Error("That isn't a trade code: it has six letters and numbers.");
    await this.socket.open(`/v1/trades/${this.code}/join`).catch((error) => {
      if (this.socket.closed) throw error;
      throw new Error("No trade room has that code, or it's full. Check the code with the other player.");
    });
    await this.firstState();
  }

  /** Without a connection it is lost; the room's next state says what holds. */
  say(message: Said): void {
    this.socket.send(message);
  }

  leave(): void {
    this.say({ type: "leave" });
    this.close();
  }

  close(): void {
    this.socket.close();
    this.awaited?.reject(new Error(LEFT));
  }

  private firstState(): Promise<void> {
    this.awaited = pendingAnswer("The trade server didn't answer.");
    return this.awaited.answer;
  }

  private hear(message: AnyRecord): void {
    const { type, code, key, reason } = message;
    if (type === "room") {
      // The code goes into addresses.
      this.code = parseRoomCode(code) ?? this.code;
      this.key = textOf(key) || this.key;
      this.emit("room");
      this.socket.send({ type: "hello", ...this.hello, protocol: TRADE_PROTOCOL });
    } else if (type === "state") {
      this.state = roomStateFrom(message);
      this.awaited?.resolve();
      this.emit("state", this.state);
    } else if (type === "refused")
      this.awaited?.reject(new Error(REFUSED.get(textOf(reason)) ?? "The trade room turned you away."));
    else if (type === "error") this.emit("room-error", nameFrom(reason));
    else if (type === "closed") this.end("The other player closed the trade room.");
  }

  private end(sentence: string): void {
    this.awaited?.reject(new Error(sentence));
    this.close();
    this.emit("closed", sentence);
  }

  private wayBack(): WayBack | null {
    const own = `key=${encodeURIComponent(this.key ?? "")}`;
    const path =
      this.role === "host"
        ? `/v1/trades/new?code=${this.code}&${own}`
        : `/v1/trades/${this.code}/join?${own}`;
    return this.key ? { path } : null;
  }
}
