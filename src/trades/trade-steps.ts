import { attempt } from "../main/files/files.ts";
import { asError } from "../main/tasks/task-error.ts";
import {
  type CommandFailed,
  type CommandResult,
  done,
  failed,
  placeOfResult,
  type SaveAccess,
} from "../saves/access/save-access.ts";
import type { SaveContext } from "../saves/model/context.ts";
import { findPokemon, holds } from "../saves/model/places.ts";
import { identityOf } from "../saves/pokemon/identity.ts";
import type { GameId } from "../settings/games.ts";
import { drop, type Journal, remember, toBase64 } from "./journal.ts";
import type { Doubt, Part, Placed, Sent } from "./part.ts";
import { lookFor, relativesIn } from "./pokemon.ts";
import { NO_SAVE, type Surroundings } from "./surroundings.ts";

type Entry = { tradeId: string; message?: string | null };

const TWIN =
  "Your save has an exact copy of the Pokémon that comes. Trade that one away or release it, and this one comes.";

/** Still in its save, where a take doesn't find it: evolved, or left at the day care while the take waited. */
function isOutOfReach(access: SaveAccess, { identity }: Sent, { relatives }: Doubt): boolean {
  const ctx = access.read()?.ctx;
  if (!ctx || findPokemon(ctx, identity)) return false;
  return holds(ctx, identity) || relativesIn(ctx, identity) > relatives;
}

/**
 * The road of every trade through its journal and the saves. What a save is asked for is written down before and
 * after, so that a Pokémon is in one place whatever happens between; a kind adds whom it trades with, and in which order.
 */
export abstract class TradeSteps<E extends Entry, Past extends object, O extends Surroundings> {
  protected readonly options: O;
  protected abstract readonly journal: Journal<{ journal: E[]; history: Past[] }>;
  /** What its lines in the log begin with. */
  protected abstract readonly name: string;
  protected readonly asksToTake: "take" | "tradeTake" = "tradeTake";

  constructor(options: O) {
    this.options = options;
  }

  get entries(): readonly E[] {
    return this.journal.state.journal;
  }

  get history(): readonly Past[] {
    return this.journal.state.history;
  }

  protected abstract partsOf(entry: E): Part[];

  /** The saves that unfinished trades are about. */
  get parts(): Part[] {
    return this.entries.flatMap((entry) => this.partsOf(entry));
  }

  protected abstract sentence(refusal: CommandFailed): string;

  /** Why a save that can't be reached can't be, where the player is told. */
  protected unavailable(_game: GameId): string | null {
    return null;
  }

  /** What is sent, as it is in its save now. */
  protected copyNow(ctx: SaveContext, { identity, place }: Sent): Partial<Sent> | null {
    const found = findPokemon(ctx, identity, place);
    return found && { data: toBase64(found.bytes) };
  }

  /** The save that a trade began with. While another is played or it can't be reached, the trade waits. */
  protected async reach(entry: E, part: Part): Promise<SaveAccess | null> {
    const elsewhere = this.options.elsewhere(part);
    const access = elsewhere ? null : this.options.accessFor(part.game);
    const why = elsewhere ?? this.unavailable(part.game);
    if (!access && why) await this.wait(entry, why);
    return access;
  }

  /**
   * Has a save let go of a Pokémon, which is followed meanwhile: a running game may play on for minutes before it does.
   * Once it has, and after "unknown", the doubt stays until the caller writes down what came of it.
   */
  protected async takeOut(part: Part, sent: Sent, access: SaveAccess): Promise<CommandResult> {
    const save = access.read();
    if (!save) throw new Error(NO_SAVE);
    const again = part.doubt !== null;
    const doubt = { relatives: relativesIn(save.ctx, sent.identity) };
    const isThere = () => attempt(() => lookFor(access, sent.identity, doubt).there);
    const keepUp = (ctx: SaveContext): boolean => {
      const { data, record } = sent;
      Object.assign(sent, this.copyNow(ctx, sent));
      return sent.data !== data || sent.record !== record;
    };
    // A journal that can't be written now fails the write that follows the take.
    const stop = access.watch?.((ctx) => keepUp(ctx) && void this.journal.write().catch(() => {}));
    keepUp(save.ctx);
    part.doubt = doubt;
    let result: CommandResult;
    try {
      await this.journal.write();
      result = await access[this.asksToTake](sent.identity, sent.place);
    } catch (error) {
      if (!isThere()) throw error;
      result = failed("", asError(error).message);
    } finally {
      stop?.();
    }
    // The game may have got to the first command after all.
    if (again && !result.ok && result.code === "missing" && !isOutOfReach(access, sent, doubt))
      result = done({});
    if (result.ok) await this.letGo(part, sent);
    else if (result.code !== "unknown") part.doubt = null;
    return result;
  }

  /** Whether a take in doubt was made, by the save. */
  protected async wasTaken(part: Part, sent: Sent, access: SaveAccess): Promise<boolean> {
    if (!part.doubt || lookFor(access, sent.identity, part.doubt).there) return false;
    await this.letGo(part, sent);
    return true;
  }

  /** Before the take is written down: after a cut between the two, an arrival that stayed would put the Pokémon back. */
  private async letGo({ game }: Part, { identity }: Sent): Promise<void> {
    await this.options.arrivals.left(game, identity);
  }

  /**
   * Puts a Pokémon into a save. Null when it can't go in now, and the trade says why; else the doubt stays until the
   * caller writes down where it went. One found there counts as given only after a doubt, or when it is the save's own.
   */
  protected async putIn(
    entry: E,
    part: Part,
    { bytes, own, give }: { bytes: Uint8Array; own: boolean; give(): Promise<CommandResult> },
    access: SaveAccess,
  ): Promise<Placed | null> {
    const { game } = part;
    const identity = identityOf(game, bytes);
    const { there, relatives, saveTrainer } = lookFor(access, identity, part.doubt);
    if (there && !part.doubt && !own) {
      await this.wait(entry, TWIN);
      return null;
    }
    part.doubt = { relatives };
    await this.journal.write();
    const result = there ? done({ already: true }) : await give();
    if (result.ok) {
      const slot = this.options.slotInUse(game);
      return { game, slot, identity, place: placeOfResult(result), data: toBase64(bytes), saveTrainer };
    }
    if (result.code !== "unknown") part.doubt = null;
    await this.wait(entry, this.sentence(result));
    return null;
  }

  /** Writes the entry down as it is, with what holds it up. */
  protected async wait(entry: E, message: string | null): Promise<void> {
    entry.message = message;
    await this.journal.write();
  }

  protected async begin(entry: E): Promise<void> {
    await this.journal.begin(this.journal.state.journal, entry);
  }

  /** Drops an entry, which a trade that was made or called off leaves in the history. */
  protected async end(entry: E, past?: Past): Promise<void> {
    const { journal, history } = this.journal.state;
    drop(journal, entry);
    if (past) remember(history, past);
    await this.journal.write();
  }

  log(text: string): void {
    this.options.log(`${this.name}: ${text}`);
  }
}
