/*
 * Holds the state of one battle between two players over a set of one or more games, and relays
 * their messages to each other and to spectators. A game goes through an optional preview, where
 * both pick, to a start, and ends once both have handed in a result; then either the next game
 * begins or the set is over. Seats are numbered by the order of joining, and that number is the
 * `side` in every message. A dropped player may take the seat back with its key until the held
 * place is given up.
 */
import { randomUUID } from "node:crypto";
import { bestOf, normalize, type RoomRules } from "../../../src/rules/formats.ts";
import { type AnyRecord, listOf } from "../../../src/rules/values.ts";
import type { Peer } from "./frame.ts";

/** One battle room: two seats, the games of their set, and whoever watches. */

type Seat = {
  /** Null while its connection is lost. */
  peer: Peer | null;
  /**
   * Goes to its own player with the room or with each preview and start; whoever shows it later
   * gets the seat.
   */
  key: string;
  hello: AnyRecord;
  /** Both for the game under way. */
  picks?: number[];
  result?: { winner: unknown };
  stopWaiting?: () => void;
};

type Surroundings = {
  code: string;
  nextSeed(): number;
  /** Runs what gives a dropped player's place up, unless it is cancelled in time. */
  holdPlace(giveUp: () => void): () => void;
  onClosed(): void;
};

/**
 * Close code for spectators whose room has ended, and for sockets that ask for a room that isn't
 * there.
 */
export const GONE = 4404;

export class BattleRoom {
  readonly rules: RoomRules;
  readonly bestOf: number;
  readonly seats: Seat[] = [];
  readonly watchers = new Set<Peer>();
  private readonly wins = [0, 0];
  private game = 0;
  private over = false;
  /** How the set ended, and who has gone: a player whose connection was lost hears of it on coming back. */
  private set: object | null = null;
  private gone: Seat | null = null;
  /** The preview or start that the players are at; one who comes back gets it again. */
  private current: AnyRecord | null = null;
  /** Everything a spectator needs, from the first start on. */
  private readonly told: object[] = [];
  /**
   * For each side, the `seq` of the last message of this game that spectators were told.
   */
  private heard = [0, 0];

  constructor(
    private readonly around: Surroundings,
    host: Peer,
    readonly hello: AnyRecord,
  ) {
    this.rules = normalize(hello.rules);
    this.bestOf = bestOf(hello.bestOf);
    host.send({ type: "room", code: around.code, key: this.seat(host, hello).key });
  }

  get row() {
    const { name, build, version, launcher, protocol } = this.hello;
    const status = this.seats.length < 2 ? "waiting" : "battling";
    const players = this.seats.map(({ hello }) => hello.name);
    const { rules, bestOf } = this;
    return {
      code: this.around.code,
      name,
      status,
      build,
      version,
      launcher,
      protocol,
      rules,
      bestOf,
      players,
    };
  }

  join(peer: Peer, hello: AnyRecord): void {
    this.seat(peer, hello);
    this.nextGame();
  }

  /**
   * The order matters: the timer is stopped first, or it would give the place up under the
   * returned player, and `listen` puts the new connection in the seat before anything is replayed.
   * What was missed then follows: the game's preview or start, the end of the set, and the other's
   * leaving.
   */
  comeBack(peer: Peer, key: string): void {
    const side = this.seats.findIndex((seat) => seat.key === key);
    const seat = this.seats[side];
    if (!seat) {
      peer.close(4409);
      return;
    }
    seat.stopWaiting?.();
    this.listen(peer, seat, side);
    peer.send({ type: "resumed" });
    if (this.current) peer.send({ ...this.current, side, key });
    if (this.set) peer.send(this.set);
    if (this.gone) peer.send({ type: "left" });
    this.tellOthers(side, "peer-back");
  }

  watch(peer: Peer): void {
    const count = () => this.tellPlayers({ type: "watchers", count: this.watchers.size });
    this.watchers.add(peer);
    // `delete` is true just for a peer that was still in the set, so players hear a new count once
    // per departure.
    peer.onClose = () => this.watchers.delete(peer) && count();
    for (const message of [{ ...this.row, type: "watching" }, ...this.told]) peer.send(message);
    count();
  }

  private seat(peer: Peer, hello: AnyRecord): Seat {
    const seat = { peer, hello, key: randomUUID() };
    // `push` gives the new length, so one less is the side: 0 for the host, 1 for the one who
    // joins.
    this.listen(peer, seat, this.seats.push(seat) - 1);
    return seat;
  }

  private listen(peer: Peer, seat: Seat, side: number): void {
    seat.peer = peer;
    peer.onMessage = (message) => {
      // A seat may have moved on to a newer connection; what the old one still delivers, its
      // closing included, must not touch the seat.
      if (seat.peer !== peer) return;
      if (message.type === "game") this.pass(side, message);
      if (message.type === "pick") this.pick(seat, message.order);
      if (message.type === "result") this.settle(seat, side, message);
    };
    peer.onClose = (left) => {
      if (seat.peer !== peer) return;
      seat.peer = null;
      // A goodbye gives the place up at once, and so does any loss before the first preview or
      // start, as there is no game to come back to.
      if (left || !this.current) return this.leave(side);
      this.tellOthers(side, "peer-lost");
      seat.stopWaiting = this.around.holdPlace(() => this.leave(side));
    };
  }

  private nextGame(): void {
    this.game++;
    this.heard = [0, 0];
    for (const seat of this.seats) seat.picks = seat.result = undefined;
    if (this.rules.preview && !this.hello.gamePicks) {
      this.announce("preview", {
        players: this.seats.map(({ hello: { name, party } }) => ({ name, party })),
      });
    } else this.start();
  }

  private pick(seat: Seat, order: unknown): void {
    if (this.current?.type !== "preview") return;
    // The first pick stands; a second one in the same preview is ignored.
    seat.picks ??= listOf(order).map(Number);
    if (this.seats.every(({ picks }) => picks)) this.start();
  }

  private start(): void {
    const players = this.seats.map(({ hello, picks }) => {
      // Picks are slots in the order of play: picks [2, 0] turn a party [a, b, c] into [c, a].
      // Without picks the list goes out whole, and a list the hello didn't have stays absent.
      const picked = (list: unknown) => list && (picks?.map((slot) => listOf(list)[slot]) ?? list);
      const { name, look, party, members, variants } = hello;
      return { name, look, party: picked(party), members: picked(members), variants: picked(variants) };
    });
    const gamePicks = this.rules.preview && this.hello.gamePicks === true;
    this.tellWatchers(this.announce("start", { seed: this.around.nextSeed(), gamePicks, players }));
  }

  private announce(type: string, fields: object): AnyRecord {
    const { game, bestOf, rules } = this;
    this.current = { type, game, bestOf, wins: [...this.wins], rules, ...fields };
    for (const [side, { peer, key }] of this.seats.entries()) peer?.send({ ...this.current, side, key });
    return this.current;
  }

  private pass(side: number, message: AnyRecord): void {
    this.seats[1 - side]?.peer?.send(message);
    // The opponent gets every message, spectators just the next in sequence. With 4 heard, 5 is
    // passed on; a repeated 5, or a 7 that skips 6, is not.
    if (message.game !== this.game || message.seq !== this.heard[side]! + 1) return;
    this.heard[side]!++;
    this.tellWatchers({ ...message, side });
  }

  private settle(seat: Seat, side: number, { winner = null, game = this.game }: AnyRecord): void {
    // One result per seat and game counts, and just while that game is started; a late one for an
    // earlier game would otherwise settle the present one.
    if (this.over || seat.result || game !== this.game || this.current?.type !== "start") return;
    seat.result = { winner };
    const other = this.seats[1 - side]!;
    if (!other.result) {
      other.peer?.send({ type: "finished" });
      return;
    }
    const agreed = other.result.winner === winner;
    if (agreed && (winner === 0 || winner === 1)) this.wins[winner]!++;
    // More than half of the games decides a set: in a best of 3, 2 wins exceed 1.5 and 1 does not.
    // A draw both agree on adds no win, so another game follows. Players who disagree end the set
    // whatever the score.
    this.over = this.bestOf === 1 || !agreed || Math.max(...this.wins) > this.bestOf / 2;
    if (!this.over) this.nextGame();
    else if (this.bestOf > 1) {
      this.set = { type: "set", wins: this.wins, ...(!agreed && { reason: "disagree" }) };
      this.tellPlayers(this.set);
      this.tellWatchers(this.set);
    }
  }

  private leave(side: number): void {
    const [own, other] = [this.seats[side], this.seats[1 - side]];
    other?.peer?.send({ type: "left" });
    // One who has seen the end leaves no battle: the spectators' games play on to it.
    if (!this.over && this.current && !own?.result) this.tellWatchers({ type: "left", side });
    this.over = true;
    for (const watcher of this.watchers) {
      watcher.send({ type: "over" });
      watcher.close(GONE);
    }
    // The place of one who may still come back keeps the room.
    const awaited = other && !other.peer && other !== this.gone;
    // Set after `awaited` is worked out, which needs to know who left before. If both have
    // dropped, the first to run out of time leaves the room open for the other; when that one
    // leaves too, the other seat is already `gone` and the room closes.
    this.gone = own ?? null;
    if (!awaited) this.around.onClosed();
  }

  private tellPlayers(message: object): void {
    for (const { peer } of this.seats) peer?.send(message);
  }

  private tellWatchers(message: object): void {
    // Kept as well as sent, so that a spectator who comes later can be given the battle from its
    // first start.
    this.told.push(message);
    for (const watcher of this.watchers) watcher.send(message);
  }

  private tellOthers(side: number, type: string): void {
    this.seats[1 - side]?.peer?.send({ type });
    for (const watcher of this.watchers) watcher.send({ type, side });
  }
}
