/*
 * Backs the window in which the player picks one Pokémon from each save and trades them. The
 * window's picks live in memory only, while a trade that has begun lives in the journal behind
 * `steps`, so closing the window doesn't stop it. `open` comes before `pick`, and `trade` looks at
 * both saves anew before it makes an entry out of the picks. `trade` and `sync` share one queue,
 * and later syncs carry on a trade that had to wait.
 */
import { randomBytes } from "node:crypto";
import { Queue } from "../../main/tasks/queue.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { shortGameName } from "../../port/running/game-note.ts";
import { failed } from "../../saves/access/save-access.ts";
import { findPokemon, placeOf } from "../../saves/model/places.ts";
import { type Picked, pickedIn } from "../../saves/model/save-model.ts";
import { tradeProblem } from "../../saves/model/trade-rules.ts";
import { type GameId, ids, isGameId } from "../../settings/games.ts";
import { localTradeError } from "../command-errors.ts";
import { toBase64 } from "../journal.ts";
import { identityOnly } from "../pokemon.ts";
import { NO_SAVE, STILL_TRADING, type Surroundings, UNDER_WAY } from "../surroundings.ts";
import { type LocalTradeEntry, otherGame, type Side } from "./entry.ts";
import { asItIsNow, twinProblem } from "./judge.ts";
import { LocalSteps } from "./local-steps.ts";
import type { LocalTradesView } from "./local-view.ts";
import { localView, type TradeWindow } from "./make-local-view.ts";

/**
 * Makes a new `picks` object each time, since `pick` writes into it.
 */
const freshWindow = (isOpen: boolean): TradeWindow => ({ isOpen, picks: {}, last: null });

/** A Pokémon of the player's Colosseum save for one of their XD save, with no server. */
export class LocalTrades {
  readonly steps: LocalSteps;
  private readonly options: Surroundings;
  readonly queue = new Queue();
  private window = freshWindow(false);

  constructor(options: Surroundings) {
    this.options = options;
    this.steps = new LocalSteps(options);
  }

  get entries(): readonly LocalTradeEntry[] {
    return this.steps.entries;
  }

  get isOpen(): boolean {
    return this.window.isOpen;
  }

  view(viewer: GameId): LocalTradesView {
    const { entries, history } = this.steps;
    return localView(viewer, { ...this.options, entries, history, window: this.window });
  }

  open(): void {
    const [underWay] = this.entries;
    if (underWay) this.window = { ...this.window, isOpen: true, last: underWay.tradeId };
    else {
      // Throws when either game has no save, before the window is replaced.
      for (const game of ids()) this.saveOf(game);
      this.window = freshWindow(true);
    }
    this.options.onChange();
  }

  /** A trade under way goes on. */
  close(): void {
    this.window = freshWindow(false);
    this.options.onChange();
  }

  /** No Pokémon takes the pick back. Whether the other game can take it is for the view to say. */
  pick(game: unknown, picked: Picked | null): void {
    if (!isGameId(game)) throw new Error("No such game.");
    if (!this.isOpen) throw new Error("Open the trade between your games first.");
    if (this.entries.length) throw new Error(UNDER_WAY);
    this.window.last = null;
    // A refused pick throws before the assignment, so the one made earlier stays.
    this.window.picks[game] = picked ? this.pokemonToPick(game, picked) : undefined;
    this.options.onChange();
  }

  /** Gives the trade's id once it has gone as far as it can now. */
  trade(): Promise<string> {
    return this.job(async () => {
      // Asked inside the job, as one queued earlier may have begun a trade since the button was
      // pressed.
      if (this.entries.length) throw new Error(UNDER_WAY);
      const picked = ids().map((game) => this.sideOf(game));
      for (const { side, save } of picked) {
        // Each save is checked for the Pokémon it would get, while nothing has been taken yet.
        // `take` checks again, because a save can change while the trade waits.
        const other = picked.find((one) => one.side !== side)!;
        const twin = twinProblem(save.ctx, other.side.identity);
        if (twin) throw new Error(twin);
      }
      // The running game may not get to it, and then nothing has changed.
      const sides = picked.sort((a, b) => Number(b.live) - Number(a.live)).map(({ side }) => side);
      const tradeId = randomBytes(8).toString("hex");
      const entry: LocalTradeEntry = {
        tradeId,
        stage: "trading",
        createdAt: Date.now(),
        message: null,
        sides,
      };
      this.window.last = tradeId;
      const refusal = await this.steps.start(entry);
      // Without a refusal the trade may be done or still waiting, so the id alone doesn't say that
      // the Pokémon have changed places.
      if (refusal) throw new Error(refusal);
      return tradeId;
    });
  }

  sync(): Promise<void> {
    return this.job(async () => {
      // A step can end its entry and so shorten the list, hence the copy.
      for (const entry of [...this.entries]) {
        const refusal = await this.steps.step(entry);
        // There may be no one waiting for an answer to a sync, so a refusal is logged and the loop
        // goes on. An error that is thrown does end it.
        if (refusal) this.steps.log(`called off (${refusal})`);
      }
    });
  }

  private async job<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await this.queue.run(work);
    } catch (error) {
      this.steps.log(asError(error).message);
      throw error;
    } finally {
      // Picks are cleared once the window's trade is in the history, be it after `trade` or a
      // later `sync`. One that was refused at the start isn't there, and its picks stay for
      // another try.
      if (this.steps.history.some(({ tradeId }) => tradeId === this.window.last)) this.window.picks = {};
    }
  }

  private saveOf(game: GameId) {
    const save = this.options.accessFor(game).read();
    if (!save) throw new Error(NO_SAVE);
    return save;
  }

  private pokemonToPick(game: GameId, picked: Picked) {
    const { model, ctx } = this.saveOf(game);
    const pokemon = pickedIn(model, picked);
    const problem = tradeProblem(model, pokemon);
    if (problem) throw new Error(problem);
    // Found anew in the save, as `place` must be where it lies now: one picked at place 0 that has
    // moved to 1 is kept with 1.
    const found = pokemon && findPokemon(ctx, pokemon, pokemon);
    if (!pokemon || !found) throw new Error(localTradeError(failed("missing")));
    return { place: placeOf(found), identity: identityOnly(pokemon), data: toBase64(found.bytes) };
  }

  private sideOf(game: GameId) {
    const label = shortGameName(game);
    const pick = this.window.picks[game];
    if (!pick) throw new Error(`Pick a Pokémon from your ${label} save too.`);
    const save = this.saveOf(game);
    // The save may have changed since the pick. The side gets `now.data`, which comes after the
    // spread of `pick` and so replaces the older bytes.
    const now = asItIsNow(save, pick, this.options.receiverFor(otherGame(game)));
    if (!now) {
      // The pick stands for nothing now, so it is emptied and the window told before the error
      // goes out.
      this.window.picks[game] = undefined;
      this.options.onChange();
      throw new Error(`The Pokémon you picked from your ${label} save isn't there any more. Pick again.`);
    }
    if (now.problem) throw new Error(now.problem);
    // One that another trade still counts on can't be promised twice.
    if (this.options.isClaimed({ game, identity: pick.identity })) throw new Error(STILL_TRADING);
    const untouched = { doubt: null, taken: false, given: false, placed: null, evolvesInto: 0 };
    const slot = this.options.slotInUse(game);
    const side: Side = {
      game,
      slot,
      trainer: save.model.trainer || null,
      ...pick,
      data: now.data,
      ...untouched,
    };
    // `live` puts the running game's side first in `trade`; it isn't kept in the entry.
    return { side, save, live: save.model.source === "live" };
  }
}
