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
import { identityOf, type PokemonIdentity, type PokemonPlace } from "../saves/pokemon/identity.ts";
import type { GameId } from "../settings/games.ts";
import { drop, type Journal, remember, toBase64 } from "./journal.ts";
import { type Doubt, type Part, type Sent, sentFrom, UNKNOWN_RELATIVES } from "./part.ts";
import { alikeIn, lookFor, relativesIn } from "./pokemon.ts";
import { NO_SAVE, type Surroundings } from "./surroundings.ts";

type Entry = {
  tradeId: string;
  message?: string | null;
  /** Why it was called off. */
  reason?: string;
} & (Part | { sides: Part[] });

type Coming = {
  /** The save's own, on its way back. */
  own: boolean;
  /** Fails with why the save can't have it now. */
  bytes(access: SaveAccess): Uint8Array;
  give?(access: SaveAccess, bytes: Uint8Array, place: PokemonPlace | null): Promise<CommandResult>;
};

const TWIN =
  "Your save has an exact copy of the Pokémon that comes. Trade that one away or release it, and this one comes.";
const TWIN_AWAY =
  "Another trade has an exact copy of the Pokémon that comes, and may bring it back. This one comes once that trade is finished.";

const TRADED_AWAY =
  "Your backup still has the Pokémon that you traded away, where it can't leave: take it back from the day care or the Purification Chamber, and this one comes.";

/** Still in its save, where a take doesn't find it: evolved, or left at the day care while the take waited. */
function isOutOfReach(access: SaveAccess, { identity, relatives }: Required<Doubt>): boolean {
  const ctx = access.read()?.ctx;
  if (!ctx || findPokemon(ctx, identity)) return false;
  return holds(ctx, identity) || relativesIn(ctx, identity).length > relatives;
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
  protected abstract readonly sentence: (refusal: CommandFailed) => string;
  protected readonly asksToTake: "take" | "tradeTake" = "tradeTake";
  /** Whether a trade says of a save that can't be reached why it can't be. */
  protected readonly saysWhy: boolean = false;
  /** How its journal says that a save's Pokémon has left, that the other is to come, and that it has. */
  protected abstract readonly taken: object;
  protected abstract readonly coming: object;
  protected abstract readonly given: object;

  constructor(options: O) {
    this.options = options;
  }

  get entries(): readonly E[] {
    return this.journal.state.journal;
  }

  get history(): readonly Past[] {
    return this.journal.state.history;
  }

  get unreadFile(): string | null {
    return this.journal.unreadFile;
  }

  /** The saves that unfinished trades are about. */
  get parts(): Part[] {
    return this.entries.flatMap((entry): Part[] => ("sides" in entry ? entry.sides : [entry]));
  }

  /** What is sent, as it is in its save now. */
  protected copyNow(ctx: SaveContext, identity: PokemonIdentity, place: PokemonPlace): Partial<Sent> | null {
    const found = findPokemon(ctx, identity, place);
    return found && { data: toBase64(found.bytes) };
  }

  /** The save that a trade began with. While another is played or it can't be reached, the trade waits. */
  protected async reach(entry: E, part: Part): Promise<SaveAccess | null> {
    let why = this.options.elsewhere(part);
    try {
      if (!why) return this.options.accessFor(part.game);
    } catch (error) {
      if (this.saysWhy) why = asError(error).message;
    }
    if (why) await this.wait(entry, why);
    return null;
  }

  /**
   * Has a save let go of a Pokémon, which is followed meanwhile: a running game may play on for minutes before it does.
   * Of the refusals only "unknown" leaves a doubt.
   */
  protected async takeOut(
    entry: E,
    part: Part,
    access: SaveAccess,
    save = access.read(),
  ): Promise<CommandResult> {
    if (!save) throw new Error(NO_SAVE);
    const sent = sentFrom(part);
    const { identity, place } = sent;
    const again = part.doubt !== null;
    const beside = relativesIn(save.ctx, identity);
    if (!again) {
      sent.beside = beside;
      part.saveTrainer = save.model.trainerId;
    }
    const doubt = { identity, relatives: beside.length };
    const keepUp = (ctx: SaveContext): boolean => {
      const { data, record } = sent;
      Object.assign(sent, this.copyNow(ctx, identity, place));
      return sent.data !== data || sent.record !== record;
    };
    // A journal that can't be written now fails the write that follows the take.
    const stop = access.watch?.((ctx) => keepUp(ctx) && void this.journal.write().catch(() => {}));
    keepUp(save.ctx);
    part.doubt = doubt;
    let result: CommandResult;
    try {
      await this.begin(entry);
      result = await access[this.asksToTake](identity, place);
    } catch (error) {
      if (!attempt(() => lookFor(access, identity, doubt).there)) throw error;
      result = failed("", asError(error).message);
    } finally {
      stop?.();
    }
    // The game may have got to the first command after all.
    const before = again && !result.ok && result.code === "missing" && !isOutOfReach(access, doubt);
    if (result.ok || before) await this.markTaken(entry, part);
    else if (result.code !== "unknown") part.doubt = null;
    return before ? done({}) : result;
  }

  /** Whether a take in doubt was made, by the save; null while that can't be asked. */
  protected async wasTaken(entry: E, part: Part): Promise<boolean | null> {
    const access = await this.reach(entry, part);
    if (!access) return null;
    if (!part.doubt || lookFor(access, sentFrom(part).identity, part.doubt).there) return false;
    await this.markTaken(entry, part);
    return true;
  }

  private async markTaken(entry: E, part: Part): Promise<void> {
    // First: after a cut between the two, an arrival that stayed would put the Pokémon back.
    await this.options.arrivals.left(part.game, sentFrom(part).identity);
    Object.assign(part, this.taken, { doubt: null });
    await this.wait(entry, null);
  }

  /**
   * Whether a Pokémon is in a save now; when it isn't, the trade says why. One found there counts as given only after
   * a doubt, or when it is the save's own.
   */
  protected async putIn(entry: E, part: Part, coming: Coming): Promise<boolean> {
    const access = await this.reach(entry, part);
    if (!access) return false;
    let bytes: Uint8Array;
    try {
      bytes = coming.bytes(access);
    } catch (error) {
      await this.wait(entry, asError(error).message);
      return false;
    }
    if (part.replaced && !coming.own && !(await this.takeAgain(entry, part, access))) return false;
    const { game } = part;
    // Another may be played by the time it has come.
    const slot = this.options.slotInUse(game);
    const identity = identityOf(game, bytes);
    const inBackup = part.replaced ? { relatives: sentFrom(part).beside?.length ?? UNKNOWN_RELATIVES } : null;
    const { there, relatives, saveTrainer } = lookFor(access, identity, part.doubt ?? inBackup);
    if (!part.doubt && !coming.own) {
      const isAway = this.options.isClaimed({ game, identity }, part);
      if (there || isAway) {
        await this.wait(entry, there ? TWIN : TWIN_AWAY);
        return false;
      }
    }
    part.doubt = { identity, relatives };
    await this.journal.write();
    const { give = (access, bytes, place) => access.tradeGive(bytes, place) } = coming;
    const before = coming.own ? sentFrom(part).place : null;
    let result: CommandResult;
    try {
      result = there ? done({ already: true }) : await give(access, bytes, before);
    } catch (error) {
      await this.wait(entry, asError(error).message);
      throw error;
    }
    if (result.ok) {
      const place = placeOfResult(result);
      const placed = { slot, saveTrainer, identity, relatives, place, data: toBase64(bytes) };
      Object.assign(part, this.given, { placed, doubt: null });
    } else if (result.code !== "unknown") part.doubt = null;
    await this.wait(entry, result.ok ? null : this.sentence(result));
    return result.ok;
  }

  /** What left a save for good leaves the backup in its place too. Gives whether it isn't there now. */
  private async takeAgain(entry: E, part: Part, access: SaveAccess): Promise<boolean> {
    const save = access.read();
    if (!save) throw new Error(NO_SAVE);
    const { identity, place, beside } = sentFrom(part);
    const alike = alikeIn(save.ctx, identity);
    const itself =
      alike.find(({ species }) => species === identity.species) ??
      alike.find(({ species }) => beside?.includes(species) === false);
    // Also of one that isn't seen: a running game's last picture may be older than its save.
    const result = await access[this.asksToTake](itself ?? identity, place);
    const isMissing = !result.ok && result.code === "missing";
    part.replaced = isMissing ? itself !== undefined : !result.ok;
    if (!result.ok && part.replaced) await this.wait(entry, isMissing ? TRADED_AWAY : this.sentence(result));
    return !part.replaced;
  }

  /** To be called before a backup takes a save's place. What came may be gone with it, and what went be there again. */
  async replace(game: GameId): Promise<void> {
    const played = this.options.slotInUse(game);
    const parts = this.parts.filter((part) => part.game === game && (part.slot ?? played) === played);
    for (const part of parts) {
      part.replaced = true;
      const { placed } = part;
      const doubt = placed && {
        identity: placed.identity,
        relatives: placed.relatives ?? UNKNOWN_RELATIVES,
      };
      if (doubt) Object.assign(part, this.coming, { doubt, placed: null });
    }
    if (parts.length) await this.journal.write();
  }

  /** Writes the entry down as it is, with what holds it up. */
  protected async wait(entry: E, message: string | null): Promise<void> {
    entry.message = message ?? entry.reason ?? null;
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
