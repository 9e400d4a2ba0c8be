/*
 * Carries a trade between the player's two games from its journal entry to its end. `step` takes
 * both Pokémon out of their saves and then gives each side the other's; a refusal after the first
 * take turns the entry to `returning`, and what left goes home. The flags `taken`, `given` and
 * `doubt` on the sides say what is still due, so a step that had to stop leaves the rest to a
 * later one. A completed swap is handed to the arrivals, and `arrived` notes in the history what
 * the game then showed.
 */
import { attempt } from "../../main/files/files.ts";
import { shortGameName } from "../../port/running/game-note.ts";
import { type CommandDone, failed } from "../../saves/access/save-access.ts";
import { localTradeError } from "../command-errors.ts";
import { fromBase64 } from "../journal.ts";
import { homecoming } from "../pokemon.ts";
import { speciesOf, summary } from "../summary.ts";
import type { Surroundings } from "../surroundings.ts";
import { TradeSteps } from "../trade-steps.ts";
import { type LocalHistoryItem, type LocalTradeEntry, openJournal, otherGame, type Side } from "./entry.ts";
import { asItIsNow, judge, twinProblem } from "./judge.ts";

/** A take that is sure not to have happened, and why. */
type Refusal = { refusal: string };

const nicknameOf = ({ game, data }: Side): string => summary(game, fromBase64(data)).nickname;

/**
 * Compares the objects themselves, so `side` must come from this very entry: for a copy it would
 * give the first side, whichever that is.
 */
const facing = ({ sides }: LocalTradeEntry, side: Side): Side => sides.find((one) => one !== side)!;

/** Both Pokémon leave their saves before either is given. */
export class LocalSteps extends TradeSteps<LocalTradeEntry, LocalHistoryItem, Surroundings> {
  protected readonly name = "Trades between your games";
  protected readonly sentence = localTradeError;
  protected readonly taken = { taken: true };
  protected readonly coming = { given: false };
  protected readonly given = { given: true };
  /**
   * The base constructor has run before this initializer does, so `this.options` is there to open
   * the journal with.
   */
  protected readonly journal = openJournal(this.options);
  protected override readonly saysWhy = true;

  /** Begins a trade, and takes it as far as it can go now. Gives the reason when nothing was traded. */
  async start(entry: LocalTradeEntry): Promise<string | null> {
    await this.begin(entry);
    return this.step(entry);
  }

  /** As far as the trade can go now. Gives the reason when it was dropped before anything had changed. */
  async step(entry: LocalTradeEntry): Promise<string | null> {
    // A refusal that turns the stage to `returning` makes the loop pass over the sides still to
    // come, which keep their Pokémon.
    for (const side of entry.sides) {
      if (entry.stage !== "trading" || side.taken) continue;
      const outcome = await this.take(entry, side);
      if (outcome === "waits") return null;
      if (outcome === "taken") continue;
      side.doubt = null;
      if (!entry.sides.some(({ taken }) => taken)) {
        await this.end(entry);
        return outcome.refusal;
      }
      await this.callOff(entry, `${outcome.refusal} Your other Pokémon goes back where it was.`);
    }
    if (entry.stage === "trading") await this.swap(entry);
    // `swap` may call the trade off itself, so the stage is read anew and the Pokémon go home in
    // the same step.
    if (entry.stage === "returning") await this.giveBack(entry);
    // A side that wasn't taken has nothing to get back: with Pikachu returned and Eevee refused,
    // the trade is over.
    if (entry.sides.every(({ given, taken }) => given || !taken)) await this.finish(entry);
    return null;
  }

  /** A side's game has shown what it got. */
  async arrived(arrivalId: string, { evolved }: CommandDone): Promise<void> {
    // `finish` made this id as trade and game. The trade's part is hexadecimal, so the colon
    // splits it cleanly. A trade that has since dropped out of the history is passed over.
    const [tradeId, game] = arrivalId.split(":");
    const item = this.journal.state.history.find((one) => one.tradeId === tradeId);
    const side = item?.sides.find((one) => one.game === game);
    if (!side) return;
    side.evolved = evolved !== 0;
    if (!side.evolved) side.evolvesInto = 0;
    side.shown = true;
    await this.journal.write();
  }

  private async take(entry: LocalTradeEntry, side: Side): Promise<"taken" | "waits" | Refusal> {
    // True means that it left at an earlier try, false that it can be asked for again, and null
    // that this can't be told yet.
    const before = side.doubt ? await this.wasTaken(entry, side) : false;
    if (before) return "taken";
    const access = before === null ? null : await this.reach(entry, side);
    if (!access) return "waits";

    // It may have waited for days, and been played with.
    const save = access.read();
    const now = save && asItIsNow(save, side, this.options.receiverFor(otherGame(side.game)));
    if (!save || !now) return { refusal: localTradeError(failed("missing")) };
    const refusal = now.problem ?? twinProblem(save.ctx, facing(entry, side).identity);
    if (refusal) return { refusal };
    const result = await this.takeOut(entry, side, access, save);
    if (result.ok) {
      this.log(`${nicknameOf(side)} left your ${shortGameName(side.game)} save.`);
      return "taken";
    }
    // With a doubt left on the side, the failure doesn't settle whether the Pokémon is gone.
    // Dropping the trade then could lose it, so the next step begins with `wasTaken`.
    if (!side.doubt) return { refusal: localTradeError(result) };
    await this.wait(entry, localTradeError(result));
    return "waits";
  }

  private async swap(entry: LocalTradeEntry): Promise<void> {
    const { accessFor, receiverFor } = this.options;
    const due = entry.sides
      .filter(({ given }) => !given)
      .map((side) => {
        const other = facing(entry, side);
        const judged = judge(receiverFor(side.game), fromBase64(other.data), fromBase64(side.data));
        return { side, ...judged, live: Number(attempt(() => accessFor(side.game))?.mode === "live") };
      })
      // A card can't be busy, so it goes first.
      .sort((a, b) => a.live - b.live);

    // Both sides are judged before either is given, so a Pokémon that can't be converted is found
    // while the trade can still be called off.
    const unmade = due.find(({ bytes }) => !bytes);
    if (unmade) {
      const why = `${shortGameName(unmade.side.game)} can't take it now: ${unmade.problems[0]}`;
      // Once a save may hold the other's Pokémon there is no way back.
      if (entry.sides.some(({ given, doubt }) => given || doubt)) {
        return this.wait(entry, `${why} It's kept safe, and arrives once that game can take it.`);
      }
      return this.callOff(entry, `${why} Both Pokémon go back where they were.`);
    }
    for (const { side, bytes, evolvesInto } of due) {
      side.evolvesInto = evolvesInto;
      // A stop here leaves the stage as it is, and the next step takes up just the sides that
      // aren't given.
      if (!bytes || !(await this.putIn(entry, side, { own: false, bytes: () => bytes }))) return;
    }
  }

  private async callOff(entry: LocalTradeEntry, reason: string): Promise<void> {
    entry.stage = "returning";
    entry.reason = reason;
    await this.wait(entry, reason);
  }

  private async giveBack(entry: LocalTradeEntry): Promise<void> {
    for (const side of entry.sides.filter(({ taken, given }) => taken && !given)) {
      // It comes back to its own game, so the evolution that `swap` may have noted no longer
      // applies.
      side.evolvesInto = 0;
      const bytes = homecoming(side.game, fromBase64(side.data));
      if (!(await this.putIn(entry, side, { own: true, bytes: () => bytes }))) return;
    }
  }

  private async finish(entry: LocalTradeEntry): Promise<void> {
    const { tradeId, sides, reason = null } = entry;
    // The entry stays in the journal, and as its sides are settled a later step comes straight
    // back here.
    if (sides.some(({ game }) => this.options.isBeingReplaced(game))) return;
    const returned = entry.stage === "returning";
    for (const { game, slot, data, placed, evolvesInto } of returned ? [] : sides) {
      // `placed` is there because a trade that wasn't called off gets here with both sides given.
      // `game` follows the spread, so `placed` can't replace it.
      const arrival = { slot, ...placed!, game, evolvesInto, partner: speciesOf(fromBase64(data)) };
      const from = `your ${shortGameName(otherGame(game))} save`;
      await this.options.arrivals.add({ ...arrival, kind: "local", from, tradeId: `${tradeId}:${game}` });
    }
    await this.end(entry, {
      tradeId,
      at: Date.now(),
      returned,
      reason,
      sides: sides.map(({ game, trainer, data, placed, evolvesInto }) => ({
        game,
        trainer,
        sent: data,
        received: returned ? null : (placed?.data ?? null),
        evolvesInto: returned ? 0 : evolvesInto,
        evolved: false,
      })),
    });
    const went = sides.map((side) => `${nicknameOf(side)} went to ${shortGameName(otherGame(side.game))}`);
    this.log(returned ? "called off, both Pokémon are back where they were." : `${went.join(", ")}.`);
  }
}
