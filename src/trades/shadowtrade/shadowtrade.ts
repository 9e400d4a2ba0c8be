/*
 * Moves each trade along by the `stage` of its journal entry, from "taking" through "taken",
 * "waiting" and "received" to "given". `offer`, `sync` and `cancel` go through one queue and
 * answer with a new view. `offer` takes the Pokémon out, sends it, and delivers at once when
 * something has already come; `sync` picks up whatever was left unfinished, at whichever stage it
 * stopped. Every delivery ends in `finish`, which tells the server before the entry is ended. A
 * step that fails leaves its entry in place, so that a later `sync` can try it again.
 */
import { randomBytes } from "node:crypto";
import { Queue } from "../../main/tasks/queue.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { SaveAccess } from "../../saves/access/save-access.ts";
import { shadowsMet } from "../../saves/model/changes.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { findPokemon, placeOf } from "../../saves/model/places.ts";
import { type Picked, pickedIn } from "../../saves/model/save-model.ts";
import { mergeXdRecord, outgoing, shadowIdOf, xdRecord } from "../../saves/model/shadows.ts";
import { acceptsAfterTaking, offerProblem, shadowtradeKind } from "../../saves/model/trade-rules.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import { shadowtradeError } from "../command-errors.ts";
import { isDown } from "../exchange.ts";
import { identityOnly } from "../pokemon.ts";
import { speciesOf } from "../summary.ts";
import { type AskServer, NO_SAVE, STILL_TRADING, type Surroundings } from "../surroundings.ts";
import { TradeSteps } from "../trade-steps.ts";
import {
  asBytes,
  asText,
  openJournal,
  originOf,
  type Received,
  rowOf,
  type ShadowtradeEntry,
} from "./entry.ts";
import { Pool, UNCONFIRMED } from "./pool.ts";
import { checkReceived, madeOwn, neverComes } from "./received.ts";
import type { ShadowBytes } from "./shadow-convert.ts";
import type { ShadowtradeHistoryEntry, ShadowtradeView } from "./shadowtrade-view.ts";

type Options = Surroundings & { ask: AskServer };

const TAKE_UNKNOWN =
  "The game didn't say whether it traded. Shadowtrade checks your save, and brings the Pokémon back if it left.";

/** A card merges XD's record with its own; the running game writes it as it comes. */
function recordToGive(access: SaveAccess, { data, record }: ShadowBytes): Uint8Array | null {
  // Read only for a running game with a record to give. In every other case `save` stays null and
  // the record goes on as it came, null included.
  const save = record && access.mode === "live" ? access.read() : null;
  const id = shadowIdOf(access.game, data);
  const own = save && xdRecord(save.ctx, id);
  if (!record || !save || !own) return record;
  // One empty place in the party is enough for "party"; a party without a null gives "box", with
  // box 0.
  const area = save.model.party.includes(null) ? "party" : "box";
  return mergeXdRecord(record, own, id, { area, box: 0 }, shadowsMet(save.ctx));
}

/** Another story, as after a New Game, knows nothing of the Shadow Pokémon that comes back. */
const isFrom = ({ saveTrainer }: ShadowtradeEntry, access: SaveAccess): boolean =>
  saveTrainer === undefined || saveTrainer === access.read()?.model.trainerId;

/**
 * Shadow Pokémon swapped blindly through the room server's pool. A trade is written down, then its Pokémon
 * leaves the save, then it is sent; what comes goes into the save before the server is told so.
 */
export class Shadowtrade extends TradeSteps<ShadowtradeEntry, ShadowtradeHistoryEntry, Options> {
  protected readonly name = "Shadowtrade";
  protected readonly sentence = shadowtradeError;
  protected readonly taken = { stage: "taken" };
  protected readonly coming = { stage: "received" };
  protected readonly given = { stage: "given" };
  /**
   * Fields are set in the order they are written, so the journal has to stand above the pool,
   * which is handed it.
   */
  protected readonly journal = openJournal(this.options);
  protected override readonly asksToTake = "take";
  private readonly pool = new Pool(this.options, this.journal);
  readonly queue = new Queue();

  /** The operation that runs. */
  get busy(): Promise<unknown> | null {
    return this.queue.busy;
  }

  protected override copyNow(ctx: SaveContext, identity: PokemonIdentity, place: PokemonPlace) {
    // Null when the save has no such Pokémon. For a Shadow Pokémon, XD's record goes into the copy
    // together with the bytes.
    const bytes = findPokemon(ctx, identity, place)?.bytes;
    return bytes ? asText(outgoing(ctx, bytes, xdRecord(ctx, shadowIdOf(ctx.game, bytes)))) : null;
  }

  view(): ShadowtradeView {
    return {
      trades: this.entries.map(rowOf),
      history: [...this.history],
      busy: this.busy !== null,
    };
  }

  /** The place may hold another by now, and this one can't be had back once it is matched. */
  offer(access: SaveAccess, picked: Picked): Promise<ShadowtradeView> {
    return this.exclusive(async () => {
      // One that has left the save couldn't come back without the server either.
      await this.pool.status().catch((error) => {
        // Only a server that is down stops the offer here, while the save is still untouched.
        // Other errors are let pass, as nothing but reaching it is asked.
        if (!isDown(error)) return;
        throw new Error(
          `The Shadowtrade server can't be reached, so nothing was sent: ${asError(error).message}`,
        );
      });
      // Up to here the save has only been read. `take` throws unless the Pokémon has left it, so
      // nothing is sent that the save may still hold.
      const entry = this.newEntry(access, picked);
      await this.take(entry, access);
      // The entry's stage tells how the send went; `why` serves only for the sentence below.
      const why = await this.pool.send(entry);
      if (entry.stage === "received") await this.deliver(entry);
      // Its own Pokémon came back. After `deliver` a stage of "given" means that it is in the
      // save: "… so the trade was called off and it's back in your save." At "received" the
      // entry's message follows a colon instead, or a general sentence if it has none.
      if (entry.received?.returned) {
        const end =
          entry.stage === "given"
            ? " and it's back in your save."
            : `: ${entry.message ?? "it's coming back to your save."}`;
        throw new Error(
          `${entry.sent.summary.nickname} couldn't be sent to Shadowtrade (${why ?? UNCONFIRMED}), so the trade was called off${end}`,
        );
      }
      // Still "taken": the send isn't settled. The entry stays, and the next `sync` recalls it
      // through `settleUnsent`.
      if (entry.stage === "taken") throw new Error(entry.message ?? UNCONFIRMED);
    });
  }

  /** Moves every unfinished trade on as far as it can go now. */
  sync(): Promise<ShadowtradeView> {
    // The order matters: unsent trades are settled and waiting ones asked about first, so that
    // what either brings is delivered in the same pass.
    return this.exclusive(async () => {
      // One save that can't be read holds up only its own trades.
      const logged = (error: unknown) => this.log(asError(error).message);
      // Loops over a copy, as settling an entry can end it and so change the list underneath.
      for (const entry of [...this.entries]) await this.settleUnsent(entry).catch(logged);
      // One question covers all the waiting trades, and none is asked when no trade waits.
      if (this.entries.some(({ stage }) => stage === "waiting")) {
        await this.pool.askAboutWaiting().catch(logged);
      }
      for (const entry of [...this.entries]) {
        // It is in the save already, so only the server and the history are left; delivering would
        // put it in again.
        if (entry.stage === "given") await this.finish(entry).catch(logged);
        else if (entry.received) await this.deliver(entry).catch(logged);
      }
    });
  }

  /**
   * `callOff` changes the entry, and the stage it leaves is the answer: "waiting" means that
   * another player has it, "taken" that the server didn't say, and anything else that the player's
   * own can be delivered.
   */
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
      // Written before the throws below, so that what `callOff` changed is kept however the cancel
      // ends.
      await this.journal.write();
      if (entry.stage === "waiting")
        throw new Error("It has already gone to another player: yours is on its way.");
      if (entry.stage === "taken") {
        throw new Error("The Shadowtrade server didn't answer the cancel: try again in a moment.");
      }
      await this.deliver(entry);
    });
  }

  private async exclusive(work: () => Promise<void>): Promise<ShadowtradeView> {
    // `onChange` runs after a failure too, as a failed trade may have changed its entry. The error
    // then goes on to the caller, who gets no view.
    await this.queue.run(work).finally(this.options.onChange);
    return this.view();
  }

  /**
   * Checks the offer and describes it without changing the save or the journal.
   */
  private newEntry(access: SaveAccess, picked: Picked): ShadowtradeEntry {
    const save = access.read();
    if (!save) throw new Error(NO_SAVE);
    const pokemon = pickedIn(save.model, picked);
    const problem = offerProblem(save.model, pokemon);
    // `offerProblem` is also asked about a Pokémon that wasn't found; should it name no problem,
    // the second test still stops the offer.
    if (problem || !pokemon) throw new Error(problem ?? NO_SAVE);
    const { game, pool } = access;
    const identity = identityOnly(pokemon);
    if (this.options.isClaimed({ game, identity })) throw new Error(STILL_TRADING);
    const { species, storyId, level, nickname, shiny, traded } = pokemon;
    // The stage is "taking" before anything leaves the save, so a cut from here on is settled by
    // looking there. `copyNow` reads the same `save` that the Pokémon was just picked from, hence
    // the `!`.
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
        ...this.copyNow(save.ctx, identity, pokemon)!,
        identity,
        place: placeOf(pokemon),
        summary: { species, shadowId: storyId, level, nickname, shiny },
        traded,
      },
      doubt: null,
      message: null,
    };
  }

  /** Fails unless the Pokémon has left the save. */
  private async take(entry: ShadowtradeEntry, access: SaveAccess): Promise<void> {
    const result = await this.takeOut(entry, entry, access);
    if (result.ok)
      return this.log(`${entry.sent.summary.nickname} left the save for the ${entry.pool} pool.`);
    // In doubt the entry is kept, as it holds the only copy if the Pokémon did leave. Without
    // doubt nothing left, and the entry can go. Both ways throw, so `offer` never gets to the
    // send.
    if (entry.doubt) await this.wait(entry, TAKE_UNKNOWN);
    else await this.end(entry);
    throw new Error(entry.doubt ? TAKE_UNKNOWN : shadowtradeError(result));
  }

  /** A take that was cut short is settled by the save; one that the server never confirmed is called off. */
  private async settleUnsent(entry: ShadowtradeEntry): Promise<void> {
    // Only a definite `false` ends the trade; an answer that leaves it open keeps the entry. The
    // stage is tested afresh below, so an entry that has become "taken" is recalled in the same
    // call.
    if (entry.stage === "taking" && (await this.wasTaken(entry, entry)) === false) return this.end(entry);
    if (entry.stage === "taken") await this.pool.recall(entry);
  }

  /** The bytes to give; fails with why the save can't have them now. */
  private deliverable(received: Received, { game, mode, laterSpecies }: SaveAccess): Uint8Array {
    if (received.problem) throw new Error(received.problem);
    const { returned, summary } = received;
    const { data } = checkReceived(game, received, this.options.receiverFor(game));
    // This holds back only a running game without `laterSpecies`, and only for a kind other than
    // "base". With the game closed the same Pokémon passes.
    if (mode === "live" && !laterSpecies && shadowtradeKind(game, speciesOf(data)) !== "base") {
      const does = returned ? "comes back" : "arrives";
      throw new Error(`Close the game and ${summary.nickname || "the Pokémon"} ${does} in your save.`);
    }
    return data;
  }

  /**
   * Returns quietly when nothing has come or the save didn't get it; the entry then waits for
   * another `sync`.
   */
  private async deliver(entry: ShadowtradeEntry): Promise<void> {
    const { game } = entry;
    // Its generation may have been turned on again.
    if (entry.received?.problem)
      entry.received = madeOwn(game, entry.received, this.options.receiverFor(game));
    const { received } = entry;
    if (!received) return;
    entry.stuck = neverComes(game, received);
    const { own, returned = false, from, summary } = received;
    // The bytes and the way to give them are worked out from the access that `putIn` passes in.
    // The player's own is restored only to its own story: a `saveTrainer` of 1234 against a save
    // of 5678 takes the `give` path, with the Shadow record along.
    const there = await this.putIn(entry, entry, {
      own: returned,
      bytes: (access) => this.deliverable(received, access),
      give: (access, data, place) =>
        own && isFrom(entry, access)
          ? access.restore(data, place)
          : access.give(data, recordToGive(access, asBytes(received)), place),
    });
    if (!there) return;
    this.log(`${summary.nickname} from ${from || "another player"} is in the save.`);
    await this.finish(entry);
  }

  private async finish(entry: ShadowtradeEntry): Promise<void> {
    const { tradeId, game, sent, placed } = entry;
    const received = entry.received!;
    try {
      // Comes first, as the entry is what a retry works from: if this fails, it stays and `sync`
      // calls `finish` again.
      await this.pool.acknowledge(entry);
    } catch (error) {
      this.log(`couldn't tell the server yet (${asError(error).message}).`);
      return this.wait(entry, null);
    }
    if (this.options.isBeingReplaced(game)) return;
    const { from, returned, summary } = received;
    // Only another player's Pokémon is announced, and only where its place is known. This comes
    // before `end`, so that a failure here doesn't lose the entry.
    if (placed && !returned)
      await this.options.arrivals.add({ ...placed, game, kind: "shadowtrade", from, tradeId });
    const past = { tradeId, game, sent: sent.summary, received: summary, placedAt: placed?.place ?? null };
    // A trade that ends here leaves a history entry; one whose Pokémon never left the save is
    // ended without.
    await this.end(entry, { ...past, ...originOf(received), at: Date.now() });
  }
}
