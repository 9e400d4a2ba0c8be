import { EventEmitter } from "node:events";
import { GONE, RoomSocket, wayByKey } from "../../main/room-server/room-socket.ts";
import { formatRoomCode, parseRoomCode } from "../../rules/room-code.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { nameFrom } from "../exchange.ts";
import type { TradeRole, TradeRoomView } from "./online-view.ts";
import { roomStateFrom, type TradeRoomState, type WirePokemon } from "./room-state.ts";

const TRADE_PROTOCOL = 1;
const COME_BACK_FOR = 5 * 60 * 1000;
const ROOM_GONE = [4400, GONE];
const NO_STATE = "The trade server didn't answer.";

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
    protocol: TRADE_PROTOCOL,
    onMessage: (message) => this.hear(message),
    onClose: (code) =>
      this.end(
        ROOM_GONE.includes(code)
          ? "The trade room has closed."
          : "The connection to the trade room was lost.",
      ),
    onConnection: (state) => this.emit("connection", state),
    wayBack: (code) =>
      this.key && !ROOM_GONE.includes(code)
        ? wayByKey("trades", { hosts: this.role === "host", code: this.code, key: this.key })
        : null,
    patience: { comeBack: COME_BACK_FOR },
  });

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
    await this.socket.next(["state"], NO_STATE);
  }

  async join(typed: string): Promise<void> {
    this.role = "joiner";
    this.code = parseRoomCode(typed);
    if (!this.code) throw new Error("That isn't a trade code: it has six letters and numbers.");
    await this.socket.open(`/v1/trades/${this.code}/join`).catch((error) => {
      if (this.socket.closed) throw error;
      throw new Error("No trade room has that code, or it's full. Check the code with the other player.");
    });
    await this.socket.next(["state"], NO_STATE);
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
  }

  private hear(message: AnyRecord): void {
    const { type, code, key, reason } = message;
    if (type === "room") {
      // The code goes into addresses.
      this.code = parseRoomCode(code) ?? this.code;
      this.key = textOf(key) || this.key;
      this.emit("room");
      this.socket.greet(this.hello);
    } else if (type === "state") {
      this.state = roomStateFrom(message);
      this.emit("state", this.state);
    } else if (type === "refused")
      this.socket.fail(REFUSED.get(textOf(reason)) ?? "The trade room turned you away.");
    else if (type === "error") this.emit("room-error", nameFrom(reason));
    else if (type === "closed") this.end("The other player closed the trade room.");
  }

  private end(sentence: string): void {
    this.socket.fail(sentence);
    this.close();
    this.emit("closed", sentence);
  }
}
