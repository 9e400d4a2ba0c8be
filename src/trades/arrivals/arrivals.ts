import { randomBytes } from "node:crypto";
import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import {
  type ArriveOptions,
  type CommandDone,
  type CommandResult,
  done,
  failed,
  placeOfResult,
  type SaveAccess,
} from "../../saves/access/save-access.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { type FoundPokemon, findPokemon, placeOf } from "../../saves/model/places.ts";
import {
  identityOf,
  type PokemonIdentity,
  type PokemonPlace,
  sameIdentity,
} from "../../saves/pokemon/identity.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import {
  drop,
  fromBase64,
  holdsOnly,
  Journal,
  type JournalPlace,
  namesPokemon,
  toBase64,
} from "../journal.ts";
import { alikeIn, samePokemon } from "../pokemon.ts";

export type ArrivalKind = "trade" | "shadowtrade" | "local";

/** A Pokémon that a trade put into a save, and that the running game hasn't shown yet. */
export type Arrival = {
  id: string;
  game: GameId;
  kind: ArrivalKind;
  from: string;
  data: string;
  identity: PokemonIdentity;
  /** Who it was before it was edited, and is again once a backup is restored. */
  was?: PokemonIdentity[];
  place: PokemonPlace | null;
  evolvesInto: number;
  /** The species it was traded for. */
  partner: number;
  tradeId?: string;
  at: number;
  /** The save that it went into, and that one's trainer id; an earlier launcher's may lack the first. */
  slot?: number;
  saveTrainer: number | null;
  /** How often it was put back. */
  restored: number;
};

type NewArrival = Pick<Arrival, "game" | "kind" | "from" | "data" | "identity" | "place"> & Partial<Arrival>;
export type ArrivalCard = Required<Pick<ArriveOptions, "lines" | "art">>;

type Options = JournalPlace & {
  log(text: string): void;
  describe(arrival: Arrival): Promise<ArrivalCard>;
  onDone(arrival: Arrival, result: CommandDone): Promise<void>;
  onRestored(arrival: Arrival): void;
  /** Whether an unfinished trade is about its Pokémon, which may then be missing for a good reason. */
  isClaimed(arrival: Arrival): boolean;
  /** Whether a trade has yet to find out if its last change of this game's save was made. */
  isInDoubt(game: GameId): boolean;
  /** Why its save isn't the one that is played now. */
  elsewhere(arrival: Arrival): string | null;
};

const SHOW_DAYS = 30;
const DAY_MS = 86_400_000;
const RESTORE_MAX = 3;

/** The answer for one that waits, without holding up those behind it. */
const KEPT = failed("kept");
const KEPT_WITH_DATA = "It's kept, with its data, in the launcher.";

const senderOf = ({ from }: Arrival): string => from || "the trade";
export const whoIs = (arrival: Arrival): string =>
  `the ${arrival.kind === "shadowtrade" ? "Shadow " : ""}Pokémon from ${senderOf(arrival)}`;

const isMissing = (result: CommandResult): boolean => !result.ok && result.code === "missing";

function whyNotBack({ data, restored, kind, game }: Arrival): string | null {
  if (!data) return "the launcher has no copy of it to put back.";
  if (restored >= RESTORE_MAX) return `it was put back ${RESTORE_MAX} times and went again.`;
  // It needs its record, which an arrival doesn't keep.
  return kind === "shadowtrade" && game === "xd" ? "an XD Shadow Pokémon can't be put back by itself." : null;
}

const identitiesOf = ({ identity, was = [] }: Arrival): PokemonIdentity[] => [identity, ...was];

/** Who its Pokémon is in a save by now, wherever it lies and whatever species it has become. */
function identityNow(ctx: SaveContext, arrival: Arrival): PokemonIdentity | undefined {
  const alike = identitiesOf(arrival).flatMap((one) => alikeIn(ctx, one));
  return alike.find(({ species }) => species === arrival.identity.species) ?? alike[0];
}

/** Has the running game show each traded Pokémon, and puts one back that its save lost before that. */
export class Arrivals {
  /** The delivery under way. */
  busy: Promise<void> | null = null;
  private readonly options: Options;
  private readonly journal: Journal<{ waiting: Arrival[] }>;
  /** Those that the log has told of as kept: they wait for a person, or for the launcher's next start. */
  private readonly said = new Set<string>();

  constructor(options: Options) {
    this.options = options;
    this.journal = new Journal({
      ...options,
      name: "The arrivals' journal",
      empty: () => ({ waiting: [] as Arrival[] }),
      accepts: ({ waiting }) => holdsOnly(waiting, (one) => isGameId(one.game) && namesPokemon(one)),
    });
  }

  get unreadFile(): string | null {
    return this.journal.unreadFile;
  }

  private get waiting(): Arrival[] {
    return this.journal.state.waiting;
  }

  /** Null when its trade has one waiting already. */
  async add(given: NewArrival): Promise<Arrival | null> {
    if (given.tradeId && this.isWaiting(given.tradeId)) return null;
    const arrival: Arrival = {
      id: randomBytes(8).toString("hex"),
      at: Date.now(),
      evolvesInto: 0,
      partner: 0,
      restored: 0,
      saveTrainer: null,
      ...given,
    };
    await this.journal.begin(this.waiting, arrival);
    return arrival;
  }

  /** All that wait, or those of the save that is played of a game. */
  pending(game?: GameId): Arrival[] {
    return this.waiting.filter(
      (arrival) => !game || (arrival.game === game && !this.options.elsewhere(arrival)),
    );
  }

  isWaiting(tradeId: string): boolean {
    return this.waiting.some((arrival) => arrival.tradeId === tradeId);
  }

  /** Lets go of a Pokémon that the launcher took out of the save again; gives how many arrivals it had. */
  async left(game: GameId, identity: PokemonIdentity): Promise<number> {
    const gone = this.pending(game).filter((arrival) =>
      identitiesOf(arrival).some((one) => samePokemon(one, identity)),
    );
    if (!gone.length) return 0;
    for (const arrival of gone) {
      drop(this.waiting, arrival);
      this.said.delete(arrival.id);
    }
    await this.journal.write();
    const [who, whom] = gone.length > 1 ? [gone.length, "them"] : ["a", "it"];
    this.log(`${who} Pokémon not shown in the game yet left the save again, so the game won't show ${whom}.`);
    return gone.length;
  }

  /** Follows a Pokémon that is another by now, such as after a change of form or an edit. */
  async changed(game: GameId, before: PokemonIdentity, now: FoundPokemon): Promise<void> {
    const own = this.pending(game).filter((arrival) => sameIdentity(arrival.identity, before));
    if (!own.length) return;
    const identity = identityOf(game, now.bytes);
    for (const arrival of own) {
      if (identity.species !== before.species) arrival.evolvesInto = 0;
      arrival.was = identitiesOf(arrival);
      arrival.identity = identity;
      arrival.place = placeOf(now);
      // One on an entry of its own carries that entry's id in the save, with which it couldn't be given again.
      if (arrival.kind !== "shadowtrade") arrival.data = toBase64(now.bytes);
    }
    await this.journal.write();
  }

  /** Only a running game shows them; a card's wait. */
  deliver(game: GameId, access: SaveAccess | null): Promise<void> {
    if (access?.mode !== "live") return this.busy ?? Promise.resolve();
    this.busy ??= this.showAll(game, access).finally(() => {
      this.busy = null;
    });
    return this.busy;
  }

  private async showAll(game: GameId, access: SaveAccess): Promise<void> {
    const save = attempt(access.read);
    const trainer = save?.model.trainerId ?? null;
    for (const arrival of this.pending(game)) {
      if (!this.waiting.includes(arrival) || this.said.has(arrival.id)) continue;
      const { saveTrainer, evolvesInto, restored, at } = arrival;
      const knownSave = saveTrainer !== null && trainer !== null;
      if (knownSave && saveTrainer >>> 0 !== trainer >>> 0) continue;
      const onlyNotice = !evolvesInto && !restored && Date.now() - at > SHOW_DAYS * DAY_MS;
      if (onlyNotice && save && alikeIn(save.ctx, arrival.identity).length) {
        await this.remove(arrival);
        continue;
      }
      // That trade would miss the species it looks for, believe it taken, and give the other save a copy.
      if (evolvesInto && this.options.isInDoubt(game) && this.options.isClaimed(arrival)) continue;

      let result = await this.show(arrival, access);
      if (isMissing(result)) result = await this.recover(arrival, access, knownSave);
      if (result.ok) {
        await this.remove(arrival);
        await this.options.onDone(arrival, result);
      } else if (result !== KEPT && !isMissing(result)) return;
    }
  }

  private async remove(arrival: Arrival): Promise<void> {
    drop(this.waiting, arrival);
    await this.journal.write();
  }

  private async show(arrival: Arrival, access: SaveAccess): Promise<CommandResult> {
    const { identity, place, evolvesInto, partner, kind } = arrival;
    // A game too old to show it leaves nothing to wait for.
    let result: CommandResult = done({});
    if (access.arrive) {
      const card = await this.options.describe(arrival).catch((error) => {
        this.log(`couldn't describe the Pokémon (${asError(error).message}).`);
      });
      result = await access.arrive(identity, place, { evolve: evolvesInto !== 0, partner, ...card });
    } else if (evolvesInto && access.evolve) result = await access.evolve(identity, place, partner);
    if (!result.ok && !isMissing(result)) {
      this.log(
        `the game will show the ${kind === "shadowtrade" ? "Shadowtrade" : "trade"} later (${result.code}).`,
      );
    }
    return result;
  }

  /** For one that the game can't find. Only what is truly gone from its own save is put back. */
  private async recover(arrival: Arrival, access: SaveAccess, knownSave: boolean): Promise<CommandResult> {
    if (!this.waiting.includes(arrival) || this.options.isClaimed(arrival)) return KEPT;
    const { game } = arrival;
    const ctx = access.read()?.ctx;
    if (!ctx) return KEPT;
    const now = identityNow(ctx, arrival);
    if (now) {
      const found = findPokemon(ctx, now);
      // In the day care or the Purify Chamber, where the game doesn't look.
      if (!found) return KEPT;
      // The answer to an earlier showing may have been lost.
      const evolved = now.species === arrival.evolvesInto ? now.species : 0;
      await this.changed(game, arrival.identity, found);
      const result = await this.show(arrival, access);
      return result.ok && evolved ? { ...result, evolved } : result;
    }
    if (!knownSave) {
      return this.keep(
        arrival,
        `the Pokémon from ${senderOf(arrival)} isn't in the save the game has, and which save it went to isn't known, so it isn't put back by itself.`,
      );
    }
    const back = await this.putBack(arrival, access);
    return back.ok ? this.show(arrival, access) : back;
  }

  private async putBack(arrival: Arrival, access: SaveAccess): Promise<CommandResult> {
    const who = whoIs(arrival);
    const why = whyNotBack(arrival);
    if (why) return this.keep(arrival, `${who} isn't in the save the game has: ${why}`);
    const bytes = fromBase64(arrival.data);
    const result = await (arrival.kind === "shadowtrade" ? access.give(bytes) : access.tradeGive(bytes));
    if (!result.ok) {
      const { code, message } = result;
      const refusal = code === "full" ? "full: the party and PC boxes are full" : code;
      const why = refusal ? ` (${refusal}).` : `: ${message}`;
      this.log(`${who} isn't in the save the game has, and couldn't be put back yet${why}`);
      // Without a code it is this one that the game can't have now.
      return code ? result : KEPT;
    }
    arrival.restored++;
    arrival.identity = identityOf(arrival.game, bytes);
    arrival.place = placeOfResult(result) ?? arrival.place;
    await this.journal.write();
    this.log(`${who} wasn't in the save the game has (it was saved over), so the launcher put it back.`);
    attempt(() => this.options.onRestored(arrival));
    return result;
  }

  private keep({ id }: Arrival, why: string): CommandResult {
    this.log(`${why} ${KEPT_WITH_DATA}`);
    this.said.add(id);
    return KEPT;
  }

  private log(text: string): void {
    this.options.log(`Trades: ${text}`);
  }
}
