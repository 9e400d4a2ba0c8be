import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { CommandDone, SaveAccess } from "../../saves/access/save-access.ts";
import { convert, forReceiver } from "../../saves/pokemon/problems.ts";
import { onlineTradeError } from "../command-errors.ts";
import { tradeEvolution } from "../evolutions.ts";
import { CONFLICT, exchangeWith, NOT_FOUND, unlessForgotten, wasAnswered } from "../exchange.ts";
import { fromBase64 } from "../journal.ts";
import { homecoming } from "../pokemon.ts";
import { speciesOf, summary } from "../summary.ts";
import type { AskServer, Surroundings } from "../surroundings.ts";
import { TradeSteps } from "../trade-steps.ts";
import { type OnlineTradeEntry, openJournal, rowOf } from "./entry.ts";
import type { OnlineTradeHistoryItem } from "./online-view.ts";
import { type RoomTrade, roomTradeFrom } from "./room-state.ts";

type Options = Surroundings & { ask: AskServer };

/** Why a trade is off: for this player, and for the room, which tells the other. */
export type CalledOff = { notice: string; reason: string };

export const CHANGED: CalledOff = {
  notice:
    "Your Pokémon changed in the game since you offered it, so the trade was called off. Offer it again.",
  reason: "changed",
};

const FORGOTTEN =
  "The trade room has forgotten this trade, and the other player may have your Pokémon. A backup from before the trade brings yours back.";

const hasChanged = ({ offered, data }: OnlineTradeEntry["sent"]): boolean =>
  offered !== undefined && offered !== data;

/**
 * This side's half of a committed trade: take, deposit, give, acknowledge. It goes over HTTP with the player's
 * key, so it can be finished without the room's socket and by a later launcher.
 */
export class OnlineSteps extends TradeSteps<OnlineTradeEntry, OnlineTradeHistoryItem, Options> {
  protected readonly name = "Online Trades";
  protected readonly sentence = onlineTradeError;
  protected readonly taken = { stage: "taken" };
  protected readonly coming = { stage: "received" };
  protected readonly given = { stage: "given" };
  protected readonly journal = openJournal(this.options);

  /** Writes a trade down and takes its Pokémon out. Gives why the trade is off. */
  async take(entry: OnlineTradeEntry, access: SaveAccess): Promise<CalledOff | null> {
    const { sent } = entry;
    const result = await this.takeOut(entry, entry, access);
    if (result.ok) {
      this.log(`${sent.summary.nickname} left the save for the trade.`);
      return hasChanged(sent) ? CHANGED : null;
    }
    const notice = onlineTradeError(result);
    if (entry.doubt) await this.wait(entry, notice);
    else await this.end(entry);
    // A failure of this computer's may name its folders.
    return entry.doubt ? null : { notice, reason: result.code ? notice : "not taken" };
  }

  /** As far as it can go now. `known` is what the open room says of it. */
  async step(entry: OnlineTradeEntry, known: RoomTrade | null): Promise<void> {
    if (entry.stage === "taking" && (await this.wasTaken(entry, entry)) === false) {
      await this.end(entry);
      // Else the room calls it off at its deadline.
      await this.post(entry, "abort", { reason: "not taken" }).catch(() => {});
    }
    if (entry.stage === "taken") await this.deposit(entry, known);
    if (entry.stage === "received") await this.give(entry);
    if (entry.stage === "given") await this.finish(entry);
  }

  /** The running game has shown the Pokémon that a trade brought. */
  async arrived(tradeId: string, { evolved, already }: CommandDone): Promise<void> {
    const item = this.history.find((one) => one.tradeId === tradeId);
    if (!item) return;
    item.evolved = evolved !== 0 || (item.evolvedInto !== 0 && already);
    if (!item.evolved) item.evolvedInto = 0;
    item.shown = true;
    await this.journal.write();
  }

  /** The room's word on the trade once it has been offered this side's Pokémon, or told that it is another by now. */
  private async handOver(entry: OnlineTradeEntry): Promise<RoomTrade> {
    const { game, sent } = entry;
    const status = async () => roomTradeFrom(await this.post(entry, "status"));
    try {
      if (hasChanged(sent)) await this.post(entry, "abort", { reason: CHANGED.reason });
      else {
        const reply = roomTradeFrom(
          await this.post(entry, "deposit", { pokemon: { game, data: sent.data } }),
        );
        // What isn't the room's word, such as a proxy's page, has no stage.
        if (reply.stage && reply.stage !== "aborted") entry.deposited = true;
        return reply;
      }
    } catch (error) {
      if (!wasAnswered(error, CONFLICT, NOT_FOUND)) throw error;
      return status().catch((unanswered) => {
        const forgotten = wasAnswered(error, NOT_FOUND) && wasAnswered(unanswered, NOT_FOUND);
        // A trade that the room forgot before it had this Pokémon is as good as called off.
        if (forgotten && !entry.deposited) return roomTradeFrom({ stage: "aborted" });
        entry.stuck = forgotten;
        throw error;
      });
    }
    return status();
  }

  private async deposit(entry: OnlineTradeEntry, known: RoomTrade | null): Promise<void> {
    const { game, sent, peerName } = entry;
    let trade: RoomTrade;
    try {
      if (known?.deposited) entry.deposited = true;
      trade = known?.deposited ? known : await this.handOver(entry);
    } catch (error) {
      if (entry.stuck) return this.wait(entry, FORGOTTEN);
      const yet = entry.deposited ? "Not finished yet" : "Not sent yet";
      return this.wait(
        entry,
        `${yet}: ${asError(error).message} It's kept safe and finished when the server can be reached.`,
      );
    }
    entry.stuck = false;
    const { stage, pokemon, from, reason } = trade;
    if (stage === "released" && pokemon) {
      const shown = attempt(() => summary(pokemon.game, fromBase64(pokemon.data), game));
      entry.received = { ...pokemon, from: from || peerName || "Trainer", summary: shown };
    } else if (stage === "returned" || (stage === "aborted" && !known?.deposited)) {
      entry.received = { game, data: sent.data, from: null, returned: true, reason, summary: sent.summary };
    }
    if (entry.received) entry.stage = "received";
    else if (stage === "done") entry.stage = "given";
    await this.wait(entry, null);
  }

  /** What comes, in this game's layout; fails with why the game can't take it. */
  private madeOwn(entry: OnlineTradeEntry): Uint8Array {
    const { game, sent, received } = entry;
    const { game: from, data, returned } = received!;
    if (returned) return homecoming(game, fromBase64(data));
    const { bytes, problems } = convert(from, fromBase64(data), this.options.receiverFor(game));
    if (!bytes) throw new Error(`Your game can't take it: ${problems.map(forReceiver)[0]}`);
    entry.evolvesInto = tradeEvolution(game, bytes, fromBase64(sent.data));
    return bytes;
  }

  private async give(entry: OnlineTradeEntry): Promise<void> {
    const { sent, received } = entry;
    const own = Boolean(received?.returned);
    if (!received || !(await this.putIn(entry, entry, { own, bytes: () => this.madeOwn(entry) }))) return;
    this.log(
      own
        ? `${sent.summary.nickname} is back in the save (the trade was called off).`
        : `${received.summary?.nickname} from ${received.from} is in the save.`,
    );
  }

  private async finish(entry: OnlineTradeEntry): Promise<void> {
    try {
      await this.post(entry, "ack").catch(unlessForgotten);
    } catch (error) {
      return this.log(`couldn't tell the server yet (${asError(error).message}).`);
    }
    const { arrivals, isBeingReplaced } = this.options;
    if (isBeingReplaced(entry.game)) return;
    const { tradeId, game, sent, received, from, returned, evolvesInto } = rowOf(entry);
    if (entry.placed && !returned) {
      const partner = speciesOf(fromBase64(entry.sent.data));
      const arrival = { slot: entry.slot, ...entry.placed, game, kind: "trade" as const };
      await arrivals.add({ ...arrival, from: from ?? "", evolvesInto, partner, tradeId });
    }
    const evolution = {
      evolvedInto: evolvesInto,
      evolved: evolvesInto !== 0 && !arrivals.isWaiting(tradeId),
    };
    const past = { tradeId, game, sent, received, from, returned, ...evolution };
    await this.end(entry, { ...past, at: Date.now() });
  }

  private post({ code, key, tradeId }: OnlineTradeEntry, action: string, fields: object = {}) {
    return exchangeWith(this.options.ask, "trade")(`/v1/trades/${code}/${action}`, {
      key,
      tradeId,
      ...fields,
    });
  }
}
