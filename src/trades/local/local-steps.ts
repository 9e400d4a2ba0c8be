import { shortGameName } from "../../port/running/game-note.ts";
import {
  type CommandDone,
  done,
  failed,
  placeOfResult,
  type SaveAccess,
} from "../../saves/access/save-access.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { findPokemon, holds } from "../../saves/model/places.ts";
import { identityOf } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import { localTradeError } from "../command-errors.ts";
import { drop, fromBase64, remember, toBase64 } from "../journal.ts";
import { homecoming, lookFor, relativesIn, whileTaking } from "../pokemon.ts";
import { speciesOf, summary } from "../summary.ts";
import type { Surroundings } from "../surroundings.ts";
import { type LocalJournal, type LocalTradeEntry, otherGame, type Side } from "./entry.ts";
import { asItIsNow, judge, twinProblem } from "./judge.ts";

export type LocalOptions = Surroundings & {
  /** Why a game's save can't be reached. */
  unavailable(game: GameId): string;
};

/** A take that is sure not to have happened, and why. */
type Refusal = { refusal: string };

const nicknameOf = ({ game, data }: Side): string => summary(game, fromBase64(data)).nickname;

const facing = ({ sides }: LocalTradeEntry, side: Side): Side => sides.find((one) => one !== side)!;

/** Still in its save, where a take doesn't find it: evolved, or left at the day care while the take waited. */
function isOutOfReach(access: SaveAccess, { identity, relatives = 0 }: Side): boolean {
  const ctx = access.read()?.ctx;
  if (!ctx || findPokemon(ctx, identity)) return false;
  return holds(ctx, identity) || relativesIn(ctx, identity) > relatives;
}

/** Both Pokémon leave their saves before either is given, and every change is written down before and after. */
export class LocalSteps {
  private readonly options: LocalOptions;
  private readonly journal: LocalJournal;
  private readonly onFinished: (tradeId: string) => void;

  constructor(options: LocalOptions, journal: LocalJournal, onFinished: (tradeId: string) => void) {
    this.options = options;
    this.journal = journal;
    this.onFinished = onFinished;
  }

  /** As far as the trade can go now. Gives the reason when it was dropped before anything had changed. */
  async step(entry: LocalTradeEntry): Promise<string | null> {
    for (const side of entry.sides) {
      if (entry.stage !== "trading" || side.taken) continue;
      const outcome = await this.take(entry, side);
      if (outcome === "waits") return null;
      if (outcome === "taken") continue;
      side.taking = false;
      if (!entry.sides.some(({ taken }) => taken)) {
        drop(this.journal.state.journal, entry);
        await this.journal.write();
        return outcome.refusal;
      }
      await this.callOff(entry, `${outcome.refusal} Your other Pokémon goes back where it was.`);
    }
    if (entry.stage === "trading") await this.swap(entry);
    if (entry.stage === "returning") await this.giveBack(entry);
    if (entry.sides.every(({ given, taken }) => given || !taken)) await this.finish(entry);
    return null;
  }

  /** A side's game has shown what it got. */
  async arrived(arrivalId: string, { evolved }: CommandDone): Promise<void> {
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
    const { game, identity, place } = side;
    const access = await this.reach(entry, side);
    if (!access) return "waits";
    const inDoubt = side.taking;
    if (inDoubt && !lookFor(access, identity, side.relatives).there) return this.markTaken(entry, side);

    // It may have waited for days, and been played with.
    const save = access.read();
    const now = save && asItIsNow(save, side, this.options.receiverFor(otherGame(game)));
    if (!save || !now) return { refusal: localTradeError(failed("missing")) };
    const refusal = now.problem ?? twinProblem(save.ctx, facing(entry, side).identity);
    if (refusal) return { refusal };
    side.data = now.data;
    side.relatives = relativesIn(save.ctx, identity);
    side.taking = true;
    await this.journal.write();
    const keepUp = async (ctx: SaveContext): Promise<void> => {
      const found = findPokemon(ctx, identity, place);
      if (!found || toBase64(found.bytes) === side.data) return;
      side.data = toBase64(found.bytes);
      await this.journal.write();
    };
    const result = await whileTaking(access, () => access.tradeTake(identity, place), keepUp);
    // The game may have got to the first command after all.
    const tookItBefore = inDoubt && !result.ok && result.code === "missing" && !isOutOfReach(access, side);
    if (result.ok || tookItBefore) return this.markTaken(entry, side);
    if (result.code !== "unknown") return { refusal: localTradeError(result) };
    await this.wait(entry, localTradeError(result));
    return "waits";
  }

  private async markTaken(entry: LocalTradeEntry, side: Side): Promise<"taken"> {
    // First: after a cut between the two, an arrival that stayed would put the Pokémon back.
    await this.options.arrivals.left(side.game, side.identity);
    side.taken = true;
    side.taking = false;
    await this.wait(entry, null);
    this.log(`${nicknameOf(side)} left your ${shortGameName(side.game)} save.`);
    return "taken";
  }

  private async swap(entry: LocalTradeEntry): Promise<void> {
    const { accessFor, receiverFor } = this.options;
    const due = entry.sides
      .filter(({ given }) => !given)
      .map((side) => {
        const other = facing(entry, side);
        const judged = judge(receiverFor(side.game), fromBase64(other.data), fromBase64(side.data));
        return { side, ...judged, live: Number(accessFor(side.game)?.mode === "live") };
      })
      // A card can't be busy, so it goes first.
      .sort((a, b) => a.live - b.live);

    const unmade = due.find(({ bytes }) => !bytes);
    if (unmade) {
      const why = `${shortGameName(unmade.side.game)} can't take it now: ${unmade.problems[0]}`;
      // Once a save may hold the other's Pokémon there is no way back.
      if (entry.sides.some(({ given, giving }) => given || giving)) {
        return this.wait(entry, `${why} It's kept safe, and arrives once that game can take it.`);
      }
      return this.callOff(entry, `${why} Both Pokémon go back where they were.`);
    }
    for (const { side, bytes, evolvesInto } of due) {
      side.evolvesInto = evolvesInto;
      if (!bytes || !(await this.give(entry, side, bytes))) return;
    }
  }

  private async callOff(entry: LocalTradeEntry, reason: string): Promise<void> {
    entry.stage = "returning";
    entry.reason = reason;
    await this.wait(entry, reason);
  }

  private async giveBack(entry: LocalTradeEntry): Promise<void> {
    for (const side of entry.sides.filter(({ taken, given }) => taken && !given)) {
      side.evolvesInto = 0;
      if (!(await this.give(entry, side, homecoming(side.game, fromBase64(side.data))))) return;
    }
  }

  /** Whether the Pokémon is in the save now. */
  private async give(entry: LocalTradeEntry, side: Side, bytes: Uint8Array): Promise<boolean> {
    const access = await this.reach(entry, side);
    if (!access) return false;
    const identity = identityOf(side.game, bytes);
    const before = side.giving ? side.relatives : undefined;
    const { there, relatives, saveTrainer } = lookFor(access, identity, before);
    side.relatives = relatives;
    side.giving = true;
    await this.journal.write();
    const result = there ? done({ already: true }) : await access.tradeGive(bytes);
    side.giving = !result.ok && result.code === "unknown";
    if (result.ok) {
      side.given = true;
      side.placed = { identity, place: placeOfResult(result), data: toBase64(bytes), saveTrainer };
    }
    await this.wait(entry, result.ok ? (entry.reason ?? null) : localTradeError(result));
    return result.ok;
  }

  private async finish(entry: LocalTradeEntry): Promise<void> {
    const { tradeId, sides, reason = null } = entry;
    const returned = entry.stage === "returning";
    // An arrival would be put into the other save, which lacks it.
    const elsewhere = !returned && sides.map(this.options.elsewhere).find(Boolean);
    if (elsewhere) return this.wait(entry, elsewhere);
    for (const { game, data, placed, evolvesInto } of returned ? [] : sides) {
      const from = `your ${shortGameName(otherGame(game))} save`;
      const partner = speciesOf(fromBase64(data));
      await this.options.arrivals.add({
        game,
        kind: "local",
        from,
        ...placed!,
        evolvesInto,
        partner,
        tradeId: `${tradeId}:${game}`,
      });
    }
    drop(this.journal.state.journal, entry);
    remember(this.journal.state.history, {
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
    this.onFinished(tradeId);
    await this.journal.write();
    const went = sides.map((side) => `${nicknameOf(side)} went to ${shortGameName(otherGame(side.game))}`);
    this.log(returned ? "called off, both Pokémon are back where they were." : `${went.join(", ")}.`);
  }

  /** Without an access the trade waits, and says why. */
  private async reach(entry: LocalTradeEntry, side: Side): Promise<SaveAccess | null> {
    const elsewhere = this.options.elsewhere(side);
    const access = elsewhere ? null : this.options.accessFor(side.game);
    if (!access) await this.wait(entry, elsewhere ?? this.options.unavailable(side.game));
    return access;
  }

  /** Writes the entry down as it is, with what holds it up. */
  private async wait(entry: LocalTradeEntry, message: string | null): Promise<void> {
    entry.message = message;
    await this.journal.write();
  }

  log(text: string): void {
    this.options.log(`Trades between your games: ${text}`);
  }
}
