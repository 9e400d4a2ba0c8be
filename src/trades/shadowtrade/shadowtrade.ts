import { randomBytes } from "node:crypto";
import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { type CommandResult, done, placeOfResult, type SaveAccess } from "../../saves/access/save-access.ts";
import { SIZE } from "../../saves/layouts.ts";
import { shadowsMet } from "../../saves/model/changes.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { findPokemon, placeOf } from "../../saves/model/places.ts";
import { pokemonAt } from "../../saves/model/save-model.ts";
import { mergeXdRecord, outgoing, shadowIdOf, xdRecord } from "../../saves/model/shadows.ts";
import { acceptsAfterTaking, offerProblem, shadowtradeKind } from "../../saves/model/trade-rules.ts";
import { identityOf, type PokemonIdentity, type PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import { shadowtradeError } from "../command-errors.ts";
import { drop, fromBase64, remember, toBase64 } from "../journal.ts";
import { copyProblem, identityOnly, lookFor, relativesIn, whileTaking } from "../pokemon.ts";
import { Queue } from "../queue.ts";
import { speciesOf } from "../summary.ts";
import {
  type AccessFor,
  type AskServer,
  type Claim,
  NO_SAVE,
  type SaveSlot,
  STILL_TRADING,
  type Surroundings,
} from "../surroundings.ts";
import {
  asText,
  openJournal,
  originOf,
  type Received,
  rowOf,
  type ShadowText,
  type ShadowtradeEntry,
  type ShadowtradeJournal,
} from "./entry.ts";
import { Pool, UNCONFIRMED } from "./pool.ts";
import { checkReceived, generationsOf, madeOwn } from "./received.ts";
import type { ShadowBytes } from "./shadow-convert.ts";
import type { ShadowtradeView } from "./view.ts";

type Options = Surroundings & { ask: AskServer };

/** A Shadow Pokémon as it travels; null when the save's party and boxes don't hold it. */
function toSend(ctx: SaveContext, identity: PokemonIdentity, place: PokemonPlace): ShadowText | null {
  const bytes = findPokemon(ctx, identity, place)?.bytes;
  return bytes ? asText(outgoing(ctx, bytes, xdRecord(ctx, shadowIdOf(ctx.game, bytes)))) : null;
}

/** A card merges XD's record with its own; the running game writes it as it comes. */
function recordToGive(access: SaveAccess, { data, record }: ShadowBytes): Uint8Array | null {
  const save = record && access.mode === "live" ? access.read() : null;
  const id = shadowIdOf(access.game, data);
  const own = save && xdRecord(save.ctx, id);
  if (!record || !save || !own) return record;
  const area = save.model.party.includes(null) ? "party" : "box";
  return mergeXdRecord(record, own, id, { area, box: 0 }, shadowsMet(save.ctx));
}

/**
 * Shadow Pokémon swapped blindly through the room server's pool. A trade is written down, then its Pokémon
 * leaves the save, then it is sent; what comes goes into the save before the server is told so.
 */
export class Shadowtrade {
  private readonly options: Options;
  private readonly journal: ShadowtradeJournal;
  private readonly pool: Pool;
  private readonly queue = new Queue();

  constructor(options: Options) {
    this.options = options;
    this.journal = openJournal(options.folder, options.onChange);
    this.pool = new Pool(options, this.journal);
  }

  get entries(): readonly ShadowtradeEntry[] {
    return this.journal.state.journal;
  }

  /** The operation that runs. */
  get busy(): Promise<unknown> | null {
    return this.queue.busy;
  }

  /** The saves that were asked for a change whose outcome isn't known. */
  doubts(): SaveSlot[] {
    return this.entries.filter(({ stage }) => stage === "taking" || stage === "giving");
  }

  claims(): Claim[] {
    return this.entries.flatMap(({ game, sent, received }) => {
      const came = fromBase64(received?.data ?? "");
      const identities =
        came.length === SIZE[game] ? [sent.identity, identityOf(game, came)] : [sent.identity];
      return identities.map((identity) => ({ game, identity }));
    });
  }

  view(): ShadowtradeView {
    return {
      trades: this.entries.map(rowOf),
      history: [...this.journal.state.history],
      busy: this.busy !== null,
    };
  }

  offer(access: SaveAccess, place: PokemonPlace): Promise<ShadowtradeView> {
    return this.exclusive(async () => {
      const entry = this.newEntry(access, place);
      await this.journal.begin(this.journal.state.journal, entry);
      await this.take(entry, access);
      const why = await this.pool.send(entry);
      if (entry.stage === "received") await this.deliver(entry, access);
      if (entry.received?.returned) {
        const end =
          entry.stage === "given"
            ? " and it's back in your save."
            : `: ${entry.message ?? "it's coming back to your save."}`;
        throw new Error(
          `${entry.sent.summary.nickname} couldn't be sent to Shadowtrade (${why ?? UNCONFIRMED}), so the trade was called off${end}`,
        );
      }
      if (entry.stage === "taken") throw new Error(entry.message ?? UNCONFIRMED);
    });
  }

  /** Moves every unfinished trade on as far as it can go now. */
  sync(): Promise<ShadowtradeView> {
    return this.exclusive(async () => {
      const accesses = new Map<GameId, SaveAccess | null>();
      const accessFor: AccessFor = (game) => {
        if (!accesses.has(game)) accesses.set(game, this.options.accessFor(game));
        return accesses.get(game) ?? null;
      };
      // One save that can't be read holds up only its own trades.
      const logged = (error: unknown) => this.log(asError(error).message);
      for (const entry of [...this.entries]) await this.settleUnsent(entry, accessFor).catch(logged);
      await this.pool.askAboutWaiting(accessFor).catch(logged);
      for (const entry of [...this.entries]) {
        if (entry.stage === "given") await this.finish(entry).catch(logged);
        else if (entry.received) await this.deliver(entry, accessFor(entry.game)).catch(logged);
      }
    });
  }

  cancel(tradeId: string): Promise<ShadowtradeView> {
    return this.exclusive(async () => {
      const entry = this.entries.find((one) => one.tradeId === tradeId);
      if (!entry) throw new Error("That trade is finished.");
      if (!["taken", "waiting"].includes(entry.stage)) throw new Error("That trade can't be cancelled now.");
      await this.pool.callOff(entry).catch((error) => {
        throw new Error(
          `The Shadowtrade server can't be reached, so it can't be cancelled yet: ${asError(error).message}`,
        );
      });
      if (entry.received) entry.message = null;
      await this.journal.write();
      if (entry.stage === "waiting")
        throw new Error("It has already gone to another player: yours is on its way.");
      if (entry.stage === "taken") {
        throw new Error("The Shadowtrade server didn't answer the cancel: try again in a moment.");
      }
      await this.deliver(entry, this.options.accessFor(entry.game));
    });
  }

  private async exclusive(work: () => Promise<void>): Promise<ShadowtradeView> {
    await this.queue.run(work).finally(this.options.onChange);
    return this.view();
  }

  private newEntry(access: SaveAccess, place: PokemonPlace): ShadowtradeEntry {
    const save = access.read();
    if (!save) throw new Error(NO_SAVE);
    const pokemon = pokemonAt(save.model, place);
    const problem = offerProblem(save.model, pokemon);
    if (problem || !pokemon) throw new Error(problem ?? NO_SAVE);
    const { game, pool } = access;
    const identity = identityOnly(pokemon);
    if (this.options.isClaimed({ game, identity })) throw new Error(STILL_TRADING);
    const copied = copyProblem(save.ctx, identity);
    if (copied) throw new Error(copied);
    const { species, storyId, level, nickname, shiny, traded } = pokemon;
    return {
      tradeId: randomBytes(16).toString("hex"),
      game,
      slot: this.options.slotInUse(game),
      pool,
      stage: "taking",
      createdAt: Date.now(),
      trainerName: save.model.trainer,
      accepts: acceptsAfterTaking(save.model, save.ctx, pokemon),
      sent: {
        ...toSend(save.ctx, identity, place)!,
        identity,
        place: placeOf(pokemon),
        summary: { species, shadowId: storyId, level, nickname, shiny },
        traded,
      },
      relatives: relativesIn(save.ctx, identity),
      placedAt: null,
      message: null,
    };
  }

  /** Fails unless the Pokémon has left the save. */
  private async take(entry: ShadowtradeEntry, access: SaveAccess): Promise<void> {
    const { sent } = entry;
    const keepUp = async (ctx: SaveContext): Promise<void> => {
      const now = toSend(ctx, sent.identity, sent.place);
      if (!now || (now.data === sent.data && now.record === sent.record)) return;
      Object.assign(sent, now);
      await this.journal.write();
    };
    const stillThere = () => attempt(() => lookFor(access, sent.identity, entry.relatives).there);
    const result = await whileTaking(access, () => access.take(sent.identity, sent.place), keepUp).catch(
      async (error) => {
        if (stillThere()) await this.forget(entry);
        throw error;
      },
    );
    if (!result.ok && result.code === "unknown") {
      entry.message =
        "The game didn't say whether it traded. Shadowtrade checks your save, and brings the Pokémon back if it left.";
      await this.journal.write();
      throw new Error(entry.message);
    }
    if (!result.ok) {
      if (result.code !== "missing" || stillThere() !== false) {
        await this.forget(entry);
        throw new Error(shadowtradeError(result));
      }
      this.log("the Pokémon had already left the save.");
    }
    await this.markTaken(entry);
    this.log(`${sent.summary.nickname} left the save for the ${entry.pool} pool.`);
  }

  private async markTaken(entry: ShadowtradeEntry): Promise<void> {
    // First: after a cut between the two, an arrival that stayed would put the Pokémon back.
    await this.options.arrivals.left(entry.game, entry.sent.identity);
    entry.stage = "taken";
    entry.relatives = undefined;
    await this.journal.write();
  }

  private async forget(entry: ShadowtradeEntry): Promise<void> {
    drop(this.journal.state.journal, entry);
    await this.journal.write();
  }

  /** While another save is played the trade waits, and says so. */
  private async isHere(entry: ShadowtradeEntry): Promise<boolean> {
    const elsewhere = this.options.elsewhere(entry);
    if (!elsewhere) return true;
    entry.message = elsewhere;
    await this.journal.write();
    return false;
  }

  /** A take that was cut short is settled by the save; one that the server never confirmed is called off. */
  private async settleUnsent(entry: ShadowtradeEntry, accessFor: AccessFor): Promise<void> {
    const access = entry.stage === "taking" && (await this.isHere(entry)) ? accessFor(entry.game) : null;
    if (access && lookFor(access, entry.sent.identity, entry.relatives).there) return this.forget(entry);
    if (access) await this.markTaken(entry);
    if (entry.stage === "taken") await this.pool.recall(entry);
  }

  /** The bytes to give; fails with why the save can't have them now. */
  private deliverable(received: Received, { game, mode, laterSpecies }: SaveAccess): ShadowBytes {
    if (received.problem) throw new Error(received.problem);
    const { returned, summary } = received;
    const bytes = checkReceived(game, received, {
      ...generationsOf(this.options.receiverFor(game)),
      returned,
    });
    if (mode === "live" && !laterSpecies && shadowtradeKind(game, speciesOf(bytes.data)) !== "base") {
      const does = returned ? "comes back" : "arrives";
      throw new Error(`Close the game and ${summary.nickname || "the Pokémon"} ${does} in your save.`);
    }
    return bytes;
  }

  private async deliver(entry: ShadowtradeEntry, access: SaveAccess | null): Promise<void> {
    const { game, tradeId } = entry;
    // Its generation may have been turned on again.
    if (entry.received?.problem)
      entry.received = madeOwn(game, entry.received, generationsOf(this.options.receiverFor(game)));
    const { received } = entry;
    if (!access || !received || !(await this.isHere(entry))) return;
    let bytes: ShadowBytes;
    try {
      bytes = this.deliverable(received, access);
    } catch (error) {
      entry.message = asError(error).message;
      return this.journal.write();
    }
    const identity = identityOf(game, bytes.data);
    const { there, relatives } = lookFor(access, identity, entry.relatives);
    entry.stage = "giving";
    entry.relatives = relatives;
    await this.journal.write();
    let result: CommandResult;
    if (there) result = done({ already: true });
    else if (received.own) result = await access.restore(bytes.data);
    else result = await access.give(bytes.data, recordToGive(access, bytes));
    if (!result.ok) {
      entry.stage = "received";
      if (result.code !== "unknown") entry.relatives = undefined;
      entry.message = shadowtradeError(result);
      return this.journal.write();
    }

    const { from, summary } = received;
    const place = placeOfResult(result) ?? entry.placedAt;
    Object.assign(entry, { stage: "given", placedAt: place, message: null });
    if (!received.returned && !result.already) {
      const data = toBase64(bytes.data);
      await this.options.arrivals.add({ game, kind: "shadowtrade", from, data, identity, place, tradeId });
    }
    await this.journal.write();
    this.log(`${summary.nickname} from ${from || "another player"} is in the save.`);
    await this.finish(entry);
  }

  private async finish(entry: ShadowtradeEntry): Promise<void> {
    const { tradeId, game, sent, placedAt } = entry;
    const received = entry.received!;
    try {
      await this.pool.acknowledge(entry);
    } catch (error) {
      entry.message = null;
      this.log(`couldn't tell the server yet (${asError(error).message}).`);
      return this.journal.write();
    }
    const summaries = { sent: sent.summary, received: received.summary };
    remember(this.journal.state.history, {
      tradeId,
      game,
      ...summaries,
      ...originOf(received),
      placedAt,
      at: Date.now(),
    });
    await this.forget(entry);
  }

  private log(text: string): void {
    this.options.log(`Shadowtrade: ${text}`);
  }
}
