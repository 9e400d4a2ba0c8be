import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { type AnyRecord, isRecord, listOf, recordOf } from "../../rules/values.ts";
import { shadowAccepts } from "../../saves/model/trade-rules.ts";
import { type GameId, normalizeId } from "../../settings/games.ts";
import { exchangeWith, NOT_FOUND, unlessForgotten, wasAnswered } from "../exchange.ts";
import type { AskServer, Surroundings } from "../surroundings.ts";
import type { ShadowtradeEntry, ShadowtradeJournal } from "./entry.ts";
import { ownComingBack, receivedFor } from "./received.ts";

type Options = Pick<Surroundings, "log" | "receiverFor" | "accessFor"> & { ask: AskServer };

export const UNCONFIRMED = "the server didn't confirm it";

const gameOfPool = (pool: string): GameId => normalizeId(pool.split("-")[0]);
const withoutStop = (error: unknown): string => asError(error).message.replace(/\.$/, "");

/** The server's words, to stand inside a sentence of ours. */
const asClause = (error: unknown): string =>
  withoutStop(error)
    .replace(/^[A-Z](?=[a-z])/, (letter) => letter.toLowerCase())
    .replace(/([Pp])okemon/g, "Pokémon");

/** The launcher's side of the room server's pool. Nothing that the server hasn't confirmed is ever sent again. */
export class Pool {
  private readonly options: Options;
  private readonly journal: ShadowtradeJournal;

  constructor(options: Options, journal: ShadowtradeJournal) {
    this.options = options;
    this.journal = journal;
  }

  /** Sends a taken Pokémon. When that isn't confirmed it calls the trade off, and gives the reason. */
  async send(entry: ShadowtradeEntry): Promise<string | null> {
    const { pool, tradeId, trainerName, accepts, sent } = entry;
    const pokemon = { data: sent.data, ...(sent.record && { record: sent.record }) };
    const offer = {
      pool,
      tradeId,
      trainerName,
      accepts,
      ...this.takes(entry.game),
      crossplay: true,
      pokemon,
    };
    let reason = UNCONFIRMED;
    const answer = await this.post("offer", offer).catch((error) => {
      reason = asClause(error);
    });
    const trade = recordOf(answer?.trade);
    if (trade.tradeId === tradeId && trade.status !== "cancelled") this.apply(entry, trade);
    if (entry.stage !== "taken") {
      await this.journal.write();
      return null;
    }
    this.options.log(
      `Shadowtrade: ${sent.summary.nickname || "the Pokémon"} wasn't sent (${reason}): calling the trade off.`,
    );
    entry.recall = reason;
    await this.journal.write();
    await this.recall(entry);
    return reason;
  }

  /** Calls off a trade that the server never confirmed; it stays `taken` until the server says what it holds. */
  async recall(entry: ShadowtradeEntry): Promise<void> {
    let why = UNCONFIRMED;
    await this.callOff(entry).catch((error) => {
      why = withoutStop(error);
    });
    if (entry.stage === "taken") {
      entry.message = `It couldn't be sent (${entry.recall ?? why}), so it's coming back: as soon as the Shadowtrade server can be reached, it's back in your save.`;
    } else {
      entry.recall = undefined;
      entry.message = null;
    }
    await this.journal.write();
  }

  /** Asks for a trade back; fails when the server gives no answer to that. */
  async callOff(entry: ShadowtradeEntry): Promise<void> {
    const { pool, tradeId } = entry;
    try {
      const { trade } = await this.post("cancel", { pool, tradeId });
      if (isRecord(trade) && (trade.tradeId ?? tradeId) === tradeId) this.apply(entry, trade);
    } catch (error) {
      if (!wasAnswered(error, NOT_FOUND)) throw error;
      entry.stage = "received";
      entry.received = ownComingBack(entry);
    }
  }

  /** Takes in the server's matches. */
  async askAboutWaiting(): Promise<void> {
    const { journal } = this.journal.state;
    for (const trade of await this.status()) {
      const entry = journal.find(({ tradeId }) => tradeId === trade.tradeId);
      if (entry) this.apply(entry, trade);
    }
    await this.journal.write();
  }

  /** Tells the server what the waiting trades' saves can take now; gives what it has of this launcher's trades. */
  async status(): Promise<AnyRecord[]> {
    const { journal } = this.journal.state;
    const pools = [...new Set(journal.filter(({ stage }) => stage === "waiting").map(({ pool }) => pool))];
    // A save that can't be read says nothing: JSON leaves its pool out.
    const byPool = (of: (game: GameId) => unknown) =>
      Object.fromEntries(pools.map((pool) => [pool, of(gameOfPool(pool))]));
    const { trades } = await this.post("status", {
      accepts: byPool((game) => {
        const save = attempt(() => this.options.accessFor(game).read());
        return save ? shadowAccepts(save.model, save.ctx) : undefined;
      }),
      later: byPool((game) => this.takes(game).later),
      gen6: byPool((game) => this.takes(game).gen6),
      gen7: byPool((game) => this.takes(game).gen7),
      crossplay: true,
    });
    return listOf(trades).filter(isRecord);
  }

  async acknowledge({ pool, tradeId }: ShadowtradeEntry): Promise<void> {
    await this.post("ack", { pool, tradeId }).catch(unlessForgotten);
  }

  private apply(entry: ShadowtradeEntry, { status, received, returned }: AnyRecord): void {
    if (entry.stage !== "taken" && entry.stage !== "waiting") return;
    entry.message = null;
    if (status === "waiting") entry.stage = "waiting";
    else if (status === "received" && isRecord(received)) {
      entry.received = receivedFor(entry.game, received, this.options.receiverFor(entry.game));
    } else if (status === "cancelled" && isRecord(returned)) entry.received = ownComingBack(entry);
    if (entry.received) entry.stage = "received";
  }

  /** The later generations whose Pokémon a game takes. */
  private takes(game: GameId) {
    const { laterPokemon, gen6Pokemon, gen7Pokemon } = this.options.receiverFor(game);
    return { later: laterPokemon, gen6: gen6Pokemon, gen7: gen7Pokemon };
  }

  private post(action: string, fields: object): Promise<AnyRecord> {
    const body = { key: this.journal.state.key, ...fields };
    return exchangeWith(this.options.ask, "Shadowtrade")(`/v1/shadowtrade/${action}`, body);
  }
}
