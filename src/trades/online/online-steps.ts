import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { type CommandDone, done, placeOfResult, type SaveAccess } from "../../saves/access/save-access.ts";
import { SIZE } from "../../saves/layouts.ts";
import { identityOf } from "../../saves/pokemon/identity.ts";
import { convert } from "../../saves/pokemon/problems.ts";
import { onlineTradeError } from "../command-errors.ts";
import { tradeEvolution } from "../evolutions.ts";
import { CONFLICT, exchangeWith, NOT_FOUND, unlessForgotten, wasAnswered } from "../exchange.ts";
import { drop, fromBase64, remember, toBase64 } from "../journal.ts";
import { homecoming, lookFor } from "../pokemon.ts";
import { speciesOf, summary } from "../summary.ts";
import type { AskServer, Claim, SaveSlot, Surroundings } from "../surroundings.ts";
import { type OnlineJournal, type OnlineTradeEntry, openJournal, rowOf } from "./entry.ts";
import { type RoomTrade, roomTradeFrom } from "./room-state.ts";
import type { OnlineTradeHistoryItem } from "./view.ts";

type Options = Surroundings & { ask: AskServer };

/**
 * This side's half of a committed trade: take, deposit, give, acknowledge. It goes over HTTP with the player's
 * key, so it can be finished without the room's socket and by a later launcher.
 */
export class OnlineSteps {
  private readonly options: Options;
  private readonly journal: OnlineJournal;

  constructor(options: Options) {
    this.options = options;
    this.journal = openJournal(options.folder, options.onChange);
  }

  get entries(): readonly OnlineTradeEntry[] {
    return this.journal.state.journal;
  }

  get history(): readonly OnlineTradeHistoryItem[] {
    return this.journal.state.history;
  }

  /** The saves that were asked for a change whose outcome isn't known. */
  doubts(): SaveSlot[] {
    return this.entries.filter(({ stage }) => stage === "taking" || stage === "giving");
  }

  claims(): Claim[] {
    return this.entries.flatMap(({ game, sent, received }) => {
      const came = fromBase64(received?.data ?? "");
      const other = received && came.length === SIZE[received.game] ? [identityOf(received.game, came)] : [];
      return [sent.identity, ...other].map((identity) => ({ game, identity }));
    });
  }

  /** Writes a trade down and takes its Pokémon out. Gives the sentence of a refusal, which leaves no entry. */
  async take(entry: OnlineTradeEntry, access: SaveAccess): Promise<string | null> {
    const { identity, place, summary } = entry.sent;
    await this.journal.begin(this.journal.state.journal, entry);
    const result = await access.tradeTake(identity, place);
    if (result.ok) {
      await this.markTaken(entry);
      this.log(`${summary.nickname} left the save for the trade.`);
    } else if (result.code === "unknown") await this.wait(entry, onlineTradeError(result));
    else {
      await this.forget(entry);
      return onlineTradeError(result);
    }
    return null;
  }

  /** As far as it can go now. `known` is what the open room says of it. */
  async step(entry: OnlineTradeEntry, known: RoomTrade | null): Promise<void> {
    if (entry.stage === "taking" && !this.options.elsewhere(entry)) await this.settleTake(entry);
    if (entry.stage === "taken") await this.deposit(entry, known);
    // Also once it is given: its arrival would be put into the other save, which lacks it.
    const elsewhere = entry.stage !== "taken" && this.options.elsewhere(entry);
    if (elsewhere) return this.wait(entry, elsewhere);
    if (entry.stage === "received" || entry.stage === "giving") await this.give(entry);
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

  private async settleTake(entry: OnlineTradeEntry): Promise<void> {
    const access = this.options.accessFor(entry.game);
    if (!access) return;
    if (!lookFor(access, entry.sent.identity, entry.relatives).there) return this.markTaken(entry);
    await this.forget(entry);
    // Else the room calls it off at its deadline.
    await this.post(entry, "abort", { reason: "not taken" }).catch(() => {});
  }

  private async markTaken(entry: OnlineTradeEntry): Promise<void> {
    // First: after a cut between the two, an arrival that stayed would put the Pokémon back.
    await this.options.arrivals.left(entry.game, entry.sent.identity);
    entry.stage = "taken";
    await this.wait(entry, null);
  }

  /** The room's word on the trade once it has been offered this side's Pokémon. */
  private async handOver(entry: OnlineTradeEntry): Promise<RoomTrade> {
    const pokemon = { game: entry.game, data: entry.sent.data };
    const reply = await this.post(entry, "deposit", { pokemon }).catch((error) => {
      if (!wasAnswered(error, CONFLICT, NOT_FOUND)) throw error;
      return this.post(entry, "status").catch(() => Promise.reject(error));
    });
    return roomTradeFrom(reply);
  }

  private async deposit(entry: OnlineTradeEntry, known: RoomTrade | null): Promise<void> {
    const { game, sent, peerName } = entry;
    let trade: RoomTrade;
    try {
      trade = known?.deposited ? known : await this.handOver(entry);
    } catch (error) {
      const why = asError(error).message;
      return this.wait(
        entry,
        `Not sent yet: ${why} It's kept safe and finished when the server can be reached.`,
      );
    }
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
  private madeOwn({ game, received }: OnlineTradeEntry): Uint8Array {
    const { game: from, data, returned } = received!;
    if (returned) return homecoming(game, fromBase64(data));
    const { bytes, problems } = convert(from, fromBase64(data), this.options.receiverFor(game));
    if (!bytes) throw new Error(`Your game can't take it: ${problems[0]?.text}`);
    return bytes;
  }

  private async give(entry: OnlineTradeEntry): Promise<void> {
    const { game, sent, received } = entry;
    const access = this.options.accessFor(game);
    if (!access || !received) return;
    let bytes: Uint8Array;
    try {
      bytes = this.madeOwn(entry);
    } catch (error) {
      return this.wait(entry, asError(error).message);
    }
    const identity = identityOf(game, bytes);
    const inDoubt = entry.stage === "giving";
    const { there, relatives } = lookFor(access, identity, inDoubt ? entry.relatives : undefined);
    entry.stage = "giving";
    entry.relatives = relatives;
    await this.journal.write();
    const result = there ? done({ already: true }) : await access.tradeGive(bytes);
    if (!result.ok) {
      entry.stage = result.code === "unknown" ? "giving" : "received";
      return this.wait(entry, onlineTradeError(result));
    }
    entry.stage = "given";
    entry.placed = { identity, place: placeOfResult(result), data: toBase64(bytes) };
    entry.evolvesInto = received.returned ? 0 : tradeEvolution(game, bytes, fromBase64(sent.data));
    await this.wait(entry, null);
    this.log(
      received.returned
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
    const { arrivals, elsewhere } = this.options;
    // The player may have chosen another save while the server was waited for.
    if (elsewhere(entry)) return;
    const { tradeId, game, sent, received, from, returned, evolvesInto } = rowOf(entry);
    if (entry.placed && !returned) {
      const partner = speciesOf(fromBase64(entry.sent.data));
      await arrivals.add({
        game,
        kind: "trade",
        from: from ?? "",
        ...entry.placed,
        evolvesInto,
        partner,
        tradeId,
      });
    }
    const evolution = {
      evolvedInto: evolvesInto,
      evolved: evolvesInto !== 0 && !arrivals.isWaiting(tradeId),
    };
    remember(this.journal.state.history, {
      tradeId,
      game,
      sent,
      received,
      from,
      returned,
      ...evolution,
      at: Date.now(),
    });
    await this.forget(entry);
  }

  /** Writes the entry down as it is, with what holds it up. */
  private async wait(entry: OnlineTradeEntry, message: string | null): Promise<void> {
    entry.message = message;
    await this.journal.write();
  }

  private async forget(entry: OnlineTradeEntry): Promise<void> {
    drop(this.journal.state.journal, entry);
    await this.journal.write();
  }

  private post({ code, key, tradeId }: OnlineTradeEntry, action: string, fields: object = {}) {
    return exchangeWith(this.options.ask, "trade")(`/v1/trades/${code}/${action}`, {
      key,
      tradeId,
      ...fields,
    });
  }

  private log(text: string): void {
    this.options.log(`Online Trades: ${text}`);
  }
}
