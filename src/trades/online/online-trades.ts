import { attempt } from "../../main/files/files.ts";
import { Queue } from "../../main/tasks/queue.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { findPokemon, holds, placeOf } from "../../saves/model/places.ts";
import { isFull, type Picked, pickedIn, pokemonAt } from "../../saves/model/save-model.ts";
import { tradeProblem } from "../../saves/model/trade-rules.ts";
import { identityOf } from "../../saves/pokemon/identity.ts";
import { convert } from "../../saves/pokemon/problems.ts";
import type { GameId } from "../../settings/games.ts";
import { tradeEvolution } from "../evolutions.ts";
import { fromBase64, toBase64 } from "../journal.ts";
import { identityOnly, takingAll } from "../pokemon.ts";
import { summary } from "../summary.ts";
import {
  type AskServer,
  DAMAGED,
  NO_SAVE,
  STILL_TRADING,
  type Surroundings,
  UNDER_WAY,
} from "../surroundings.ts";
import { type Offered, type OnlineTradeEntry, rowOf } from "./entry.ts";
import { type CalledOff, CHANGED, OnlineSteps } from "./online-steps.ts";
import type { OnlineTradesView } from "./online-view.ts";
import { type Judgement, offered, type Room, roomView } from "./room.ts";
import type { PeerOffer, RoomTrade, TradeRoomState } from "./room-state.ts";
import { type Press, TradeSession } from "./trade-session.ts";

type Options = Surroundings & {
  ask: AskServer;
  /** The trainer's, for the other player. */
  name(game: GameId): string;
  launcher: string;
};

const FULL = { code: "full", text: "The other player's party and boxes are full." };

/** It would count as given, and so be gone from its own save without coming into this one. */
const TWIN = { code: "twin", text: "The other player's save has this very Pokémon already." };
/** Both players read it. */
const TWIN_CAME = "One of the two saves has the Pokémon it would get already, so the trade was called off.";

/** The room has heard the press, or the offers are no longer those that it was for. */
function isPast({ type, mine, theirs }: Press, { you, peer, trade }: TradeRoomState): boolean {
  if (trade || you.ready === (type === "ready")) return true;
  return type === "ready" && (you.offer?.hash !== mine || peer.offer?.hash !== theirs);
}

/** Two players swap the Pokémon they choose, in a room joined by its code. */
export class OnlineTrades {
  /** The trades that a room has committed. */
  readonly steps: OnlineSteps;
  private readonly options: Options;
  /** The room's states and the syncs, so that a save changes one step at a time. */
  readonly queue = new Queue();
  room: Room | null = null;
  private notice: string | null = null;

  constructor(options: Options) {
    this.options = options;
    this.steps = new OnlineSteps(options);
  }

  get inRoom(): boolean {
    return this.room !== null;
  }

  get underWay(): boolean {
    return Boolean(this.room?.server?.trade);
  }

  view(): OnlineTradesView {
    const { entries, history } = this.steps;
    return {
      room: this.room && roomView(this.room, entries),
      notice: this.notice,
      journal: entries.map(rowOf),
      history: [...history],
    };
  }

  /** Makes a room, or joins the one of a code. */
  async open(game: GameId, code: string | null): Promise<void> {
    const { accessFor, name, launcher, onChange } = this.options;
    if (this.room) this.leave();
    if (!accessFor(game).read()) throw new Error(NO_SAVE);
    const session = new TradeSession({ name: name(game), game, launcher });
    const room: Room = {
      session,
      game,
      server: null,
      mine: null,
      verdicts: new Map(),
      press: null,
      repeat: false,
    };
    this.room = room;
    this.notice = null;
    this.follow(room);
    try {
      await (code === null ? session.host() : session.join(code));
    } catch (error) {
      if (this.room === room) this.room = null;
      session.close();
      throw error;
    } finally {
      onChange();
    }
  }

  leave(): void {
    this.room?.session.leave();
    this.room = null;
    this.options.onChange();
  }

  /** No Pokémon takes the offer back. */
  offer(picked: Picked | null): void {
    const { room } = this;
    if (!room) throw new Error("Make or join a trade room first.");
    if (this.underWay) throw new Error(UNDER_WAY);
    room.mine = picked && { ...this.pokemonToOffer(room.game, picked), confirmed: false };
    this.sendOffer(room);
    this.judgePeer(room);
    this.options.onChange();
  }

  /** For the other's offer of that hash: the page may be a moment behind. */
  ready(shown?: unknown): void {
    const { room } = this;
    if (!room?.server || !this.view().room?.canReady) {
      throw new Error("Both of you need a Pokémon the other's game can take.");
    }
    if (shown && shown !== room.server.peer.offer?.hash) {
      throw new Error("The other player has just changed their Pokémon: look it over, then ready up.");
    }
    // Those that the player saw: the room refuses when either has changed since.
    const { you, peer } = room.server;
    this.press(room, { type: "ready", mine: you.offer?.hash, theirs: peer.offer?.hash });
  }

  unready(): void {
    if (this.room) this.press(this.room, { type: "unready" });
  }

  /** The save or the settings may have changed. */
  lookAgain(): void {
    // A trade under way changes the save itself.
    if (this.room && !this.underWay) this.judgePeer(this.room, { anew: true });
  }

  /** Moves every unfinished trade on as far as it can go now. */
  sync(): Promise<void> {
    return this.queue.run(async () => {
      for (const entry of [...this.steps.entries]) {
        // While the socket is down, what it last said may be long past.
        const trade = this.room?.session.connection === "connected" ? this.room.session.state?.trade : null;
        const known = trade?.tradeId === entry.tradeId ? trade : null;
        await this.steps.step(entry, known).catch((error) => this.logFailure(error));
      }
    });
  }

  private follow(room: Room): void {
    const { session } = room;
    const { log, onChange } = this.options;
    session.on("room", onChange);
    session.on("state", (state) => {
      this.queue.run(() => this.handle(room, state)).catch((error) => this.logFailure(error));
    });
    session.on("connection", (now) => {
      room.repeat = now === "back";
      // What was said before the loss would be answered as though it were the room's word now.
      if (now === "back") session.state = null;
      onChange();
    });
    session.on("room-error", (reason) => {
      if (reason !== "stale") log(`Online Trades: the room said ${reason}.`);
    });
    session.on("closed", (sentence) => {
      if (this.room !== room) return;
      this.room = null;
      this.notice = sentence;
      onChange();
    });
  }

  private pokemonToOffer(game: GameId, picked: Picked): Offered {
    const save = this.options.accessFor(game).read();
    if (!save) throw new Error(NO_SAVE);
    const pokemon = pickedIn(save.model, picked);
    const problem = tradeProblem(save.model, pokemon);
    const found = pokemon && findPokemon(save.ctx, pokemon, pokemon);
    if (problem || !pokemon || !found) throw new Error(problem ?? NO_SAVE);
    const identity = identityOnly(pokemon);
    if (this.options.isClaimed({ game, identity })) throw new Error(STILL_TRADING);
    // Whether the other game has a later generation turned on is for its own launcher to say.
    const [refusal] = convert(game, found.bytes, takingAll(game)).problems;
    if (refusal) throw new Error(refusal.text);
    return {
      place: placeOf(found),
      identity,
      data: toBase64(found.bytes),
      summary: summary(game, found.bytes),
    };
  }

  private press(room: Room, press: Press): void {
    room.press = press;
    room.session.say(press);
  }

  private sendOffer({ session, game, mine }: Room): void {
    session.say({ type: "offer", pokemon: mine && { game, data: mine.data } });
  }

  private async handle(room: Room, state: TradeRoomState): Promise<void> {
    if (this.room !== room || room.session.state !== state) return;
    room.server = state;
    const held = state.you.offer?.data;
    if (room.mine && room.mine.data === held) room.mine.confirmed = true;
    // The room forgets both offers when a trade ends.
    else if (room.mine?.confirmed && held === undefined) room.mine = null;
    if (room.repeat && !state.trade && room.mine?.data !== held) this.sendOffer(room);
    this.judgePeer(room, { repeat: room.repeat });
    if (room.press && isPast(room.press, state)) room.press = null;
    if (room.repeat && room.press) room.session.say(room.press);
    room.repeat = false;
    try {
      if (state.trade) await this.advance(room, state.trade);
    } finally {
      this.options.onChange();
    }
  }

  /** One that was refused may fit by now: this player's offer, their save or their settings have changed. */
  private judgePeer(room: Room, { repeat = false, anew = false } = {}): void {
    const offer = room.server?.peer.offer;
    if (!offer) return;
    const standing = room.verdicts.get(offer.hash);
    const judgement = !anew && standing?.problems.length === 0 ? standing : this.judge(room, offer);
    room.verdicts.set(offer.hash, judgement);
    const reason = judgement.problems[0]?.text;
    // The room answers each verdict with a state, on which it is judged again.
    if (!standing || repeat || reason !== standing.problems[0]?.text)
      room.session.say({ type: "verdict", hash: offer.hash, ok: !reason, reason });
  }

  private judge({ game, mine }: Room, offer: PeerOffer): Judgement {
    const converted = attempt(() =>
      convert(offer.game, fromBase64(offer.data), this.options.receiverFor(game)),
    );
    if (!converted) return { problems: [{ code: "invalid", text: DAMAGED }], made: null, evolvesInto: 0 };
    const { bytes: made, problems } = converted;
    if (!made) return { problems, made, evolvesInto: 0 };
    const save = attempt(() => this.options.accessFor(game).read());
    const evolvesInto = tradeEvolution(game, made, mine && fromBase64(mine.data));
    if (save && holds(save.ctx, identityOf(game, made))) return { problems: [TWIN], made, evolvesInto };
    return { problems: save && !mine && isFull(save.model) ? [FULL] : [], made, evolvesInto };
  }

  private async advance(room: Room, trade: RoomTrade): Promise<void> {
    const ofTrade = ({ tradeId }: { tradeId: string }): boolean => tradeId === trade.tradeId;
    const begun = this.steps.entries.some(ofTrade) || this.steps.history.some(ofTrade);
    if (!begun && trade.stage === "committed" && !trade.deposited) {
      const off = await this.take(room, trade.tradeId);
      if (off) {
        room.session.say({ type: "abort", tradeId: trade.tradeId, reason: off.reason });
        this.notice = off.notice;
      }
    }
    const entry = this.steps.entries.find(ofTrade);
    if (entry) await this.steps.step(entry, trade);
  }

  /** Only the very Pokémon that both players agreed on leaves the save for good. Gives why none does. */
  private async take(room: Room, tradeId: string): Promise<CalledOff | null> {
    const { game, session, server } = room;
    const { code, key, role } = session;
    const mine = offered(room);
    const access = attempt(() => this.options.accessFor(game));
    const save = attempt(() => access?.read());
    const found = mine && save && findPokemon(save.ctx, mine.identity, mine.place);
    if (!mine || !access || !save || !found || toBase64(found.bytes) !== mine.data || !code || !key) {
      room.mine = null;
      return CHANGED;
    }
    // The rest of the party may have left since it was offered, and a card refuses nothing by itself.
    // The verdict is of the save as it was when the offer came.
    const coming = room.verdicts.get(server?.peer.offer?.hash ?? "")?.made;
    const problem =
      tradeProblem(save.model, pokemonAt(save.model, found)) ??
      (coming && holds(save.ctx, identityOf(game, coming)) ? TWIN_CAME : null) ??
      (this.options.isClaimed({ game, identity: mine.identity }) ? STILL_TRADING : null);
    if (problem) return { notice: problem, reason: problem };
    const { confirmed: _, ...sent } = mine;
    const peerName = server?.peer.name || null;
    const entry: OnlineTradeEntry = {
      tradeId,
      code,
      key,
      role,
      game,
      slot: this.options.slotInUse(game),
      stage: "taking",
      createdAt: Date.now(),
      peerName,
      sent: { ...sent, offered: sent.data },
      doubt: null,
    };
    return this.steps.take(entry, access);
  }

  private logFailure(error: unknown): void {
    this.options.log(`Online Trades: ${asError(error).message}`);
  }
}
