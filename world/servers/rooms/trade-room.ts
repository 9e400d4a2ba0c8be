import { randomBytes } from "node:crypto";
import { type AnyRecord, recordOf, textOf } from "../../../src/rules/values.ts";
import { isGameId } from "../../../src/settings/games.ts";
import type { Frame, Peer, Reply } from "./frame.ts";

/** One trade room: two seats, their offers, and the trades it holds until both sides have what is theirs. */

type Offer = { hash: string; game: string; data: string };

export type Seat = {
  key: string;
  peer: Peer | null;
  hello?: AnyRecord;
  offer?: Offer;
  /** The other's, on this seat's offer. */
  verdict?: { ok: boolean; reason: unknown };
  ready?: boolean;
};

type Half = { seat: Seat; offer: Offer; deposited?: true; acknowledged?: true };
type Trade = { tradeId: string; halves: Half[]; deadline: number; calledOff?: string };

const DEADLINE = 15 * 60 * 1000;

const token = (): string => randomBytes(16).toString("hex");
const released = ({ halves }: Trade): boolean => halves.every(({ deposited }) => deposited);

function stageOf(trade: Trade, { deposited, acknowledged }: Half): string {
  if (acknowledged && deposited) return "done";
  if (trade.calledOff) return deposited ? "returned" : "aborted";
  return released(trade) ? "released" : "committed";
}

function tradeFor(trade: Trade, seat: Seat) {
  const { tradeId, halves, deadline, calledOff } = trade;
  const own = halves.find((half) => half.seat === seat)!;
  const other = halves.find((half) => half !== own)!;
  const stage = stageOf(trade, own);
  const { game, data } = other.offer;
  const gift = stage === "released" && { pokemon: { game, data }, from: other.seat.hello?.name };
  return { tradeId, stage, deadline, reason: calledOff, deposited: { you: Boolean(own.deposited) }, ...gift };
}

export class TradeRoom {
  readonly seats: Seat[] = [];
  closed = false;
  private readonly frame: Frame;
  private readonly code: string;
  private readonly trades = new Map<unknown, Trade>();
  private current: Trade | null = null;
  private last: object | null = null;

  constructor(frame: Frame, code: string) {
    this.frame = frame;
    this.code = code;
  }

  /** Seats a new player, or the one whose key it is. */
  admit(peer: Peer, key: string | null): void {
    const free = key === null && this.seats.length < 2;
    const seat = free ? { key: token(), peer } : this.seats.find((one) => one.key === key);
    if (!seat || this.closed) {
      peer.close(4404);
      return;
    }
    if (free) this.seats.push(seat);
    seat.peer = peer;
    peer.onMessage = (message) => {
      if (seat.peer !== peer) return;
      if (this.hear(seat, message)) this.tell();
      else peer.send({ type: "error", reason: "stale" });
    };
    peer.onClose = (left) => {
      if (seat.peer !== peer) return;
      seat.peer = null;
      if (left) this.leave(seat);
      this.tell();
    };
    peer.send({ type: "room", code: this.code, key: seat.key });
  }

  /** What a launcher asks over HTTP, also when it has long left the room. */
  answer(action: string, { key, tradeId, pokemon, reason }: AnyRecord): Reply {
    const trade = this.trades.get(tradeId);
    const half = trade?.halves.find(({ seat }) => seat.key === key);
    if (!trade || !half) return { status: 404, body: { error: "No such trade." } };
    if (action === "deposit" && !trade.calledOff) {
      if (half.deposited) return { status: 409, body: { error: "That Pokemon is here already." } };
      if (recordOf(pokemon).data === half.offer.data) half.deposited = true;
      else this.callOff(trade, "changed");
    }
    if (action === "abort") this.callOff(trade, textOf(reason));
    if (action === "ack" && stageOf(trade, half) !== "committed") half.acknowledged = true;
    if (action !== "status") this.tell();
    return { body: tradeFor(trade, half.seat) };
  }

  /** As though the deadline of every unfinished trade had passed. */
  expire(): void {
    for (const trade of this.trades.values()) this.callOff(trade, "timeout");
    this.tell();
  }

  private otherOf(seat: Seat): Seat | undefined {
    return this.seats.find((one) => one !== seat);
  }

  /** False for a message about something that is past. */
  private hear(seat: Seat, message: AnyRecord): boolean {
    const { type, tradeId, reason } = message;
    if (type === "hello") this.greet(seat, message);
    else if (type === "leave") this.leave(seat);
    else if (!this.current) return seat.hello !== undefined && this.bargain(seat, message);
    else if (type === "abort" && tradeId === this.current.tradeId) this.callOff(this.current, textOf(reason));
    else return false;
    return true;
  }

  private bargain(seat: Seat, message: AnyRecord): boolean {
    const { type, hash, ok, reason, pokemon } = message;
    const other = this.otherOf(seat);
    if (type === "offer") {
      const { game, data } = recordOf(pokemon);
      seat.offer = pokemon ? { hash: token(), game: textOf(game), data: textOf(data) } : undefined;
      seat.verdict = undefined;
      for (const one of this.seats) one.ready = false;
    } else if (type === "verdict" && other?.offer && other.offer.hash === hash) {
      other.verdict = { ok: ok === true, reason };
    } else if (type === "unready") seat.ready = false;
    else if (type === "ready" && this.agrees(seat, message)) seat.ready = true;
    else return false;
    if (seat.ready && other?.ready) this.commit();
    return true;
  }

  private agrees(seat: Seat, { mine, theirs }: AnyRecord): boolean {
    const other = this.otherOf(seat);
    return Boolean(
      seat.verdict?.ok && other?.verdict?.ok && seat.offer?.hash === mine && other.offer?.hash === theirs,
    );
  }

  private greet(seat: Seat, hello: AnyRecord): void {
    // The world's own players go with every launcher.
    const versions = new Set([hello.launcher, this.otherOf(seat)?.hello?.launcher].filter(Boolean));
    const reason = !isGameId(hello.game) ? "game" : versions.size > 1 && "launcher";
    if (reason) {
      seat.peer?.send({ type: "refused", reason });
      this.leave(seat);
    } else seat.hello = hello;
  }

  private leave(seat: Seat): void {
    if (!this.seats.includes(seat)) return;
    if (this.current) this.callOff(this.current, "left");
    this.closed ||= seat === this.seats[0];
    this.seats.splice(this.seats.indexOf(seat), 1);
    // What is left of the trade is finished over HTTP.
    this.current &&= this.finished(this.current);
    for (const one of this.seats) one.ready = false;
    for (const { peer } of this.closed ? this.seats.splice(0) : []) peer?.send({ type: "closed" });
  }

  private commit(): void {
    const halves = this.seats.map((seat) => ({ seat, offer: seat.offer! }));
    const trade = { tradeId: token(), halves, deadline: Date.now() + DEADLINE };
    this.trades.set(trade.tradeId, trade);
    this.current = trade;
    this.frame.later(DEADLINE, () => {
      this.callOff(trade, "timeout");
      this.tell();
    });
  }

  private callOff(trade: Trade, reason: string): void {
    if (!released(trade)) trade.calledOff ??= reason || "aborted";
  }

  private finished({ tradeId, calledOff }: Trade): null {
    this.last = { tradeId, outcome: calledOff ? "aborted" : "traded", reason: calledOff };
    for (const seat of this.seats)
      Object.assign(seat, { offer: undefined, verdict: undefined, ready: false });
    return null;
  }

  private tell(): void {
    const trade = this.current;
    if (
      trade?.halves.every(({ deposited, acknowledged }) => acknowledged || (trade.calledOff && !deposited))
    ) {
      this.current = this.finished(trade);
    }
    for (const seat of this.seats.filter(({ hello }) => hello)) {
      const { hello, offer, verdict, ready } = seat;
      const other = this.otherOf(seat);
      const { name, game } = other?.hello ?? {};
      seat.peer?.send({
        type: "state",
        you: { name: hello?.name, offer, verdict, ready },
        peer: {
          name,
          game,
          present: Boolean(other?.peer),
          here: Boolean(other?.hello),
          ready: other?.ready,
          offer: other?.offer,
        },
        trade: this.current && tradeFor(this.current, seat),
        last: this.last,
      });
    }
  }
}
