import type { GameId } from "../../settings/games.ts";
import type { SaveContext } from "../model/context.ts";
import type { SaveModel } from "../model/save-model.ts";
import type { PokemonIdentity, PokemonPlace } from "../pokemon/identity.ts";

/** What the running game says of itself with every picture of its save. */
export type LiveHead = {
  /** The player's save is loaded. */
  loaded: boolean;
  /** With `canSave`: the game is at a moment at which it carries out commands. */
  safe: boolean;
  canSave: boolean;
  /** It is carrying one out. */
  busy: boolean;
  trainerId: number;
  /** From 2 on, every received Shadow Pokémon gets an entry of its own. */
  entries: number;
};

/** The place is where the Pokémon was or went; a game may not say, and the day care has none. */
export type CommandDone = Partial<PokemonPlace> & {
  ok: true;
  /** The save held it before. */
  already: boolean;
  /** The received-Shadow entry that a card gave it. */
  entry?: number;
  /** The species it evolved into, or 0. A game that can't show arrivals says only that it did. */
  evolved: number | true;
  /** The game showed its arrival. */
  shown: boolean;
  /** The game told the player that it went to the PC. */
  pc: boolean;
};

export type CommandFailed = { ok: false; code: string; message: string };
export type CommandResult = CommandDone | CommandFailed;

export const done = (fields: Partial<CommandDone>): CommandDone => ({
  ok: true,
  already: false,
  evolved: 0,
  shown: false,
  pc: false,
  ...fields,
});

export const failed = (code: string, message = ""): CommandFailed => ({ ok: false, code, message });

/** Where a change says the Pokémon was or went. */
export const placeOfResult = ({ area, box = 0, slot = 0 }: CommandDone): PokemonPlace | null =>
  area ? { area, box, slot } : null;

export type ArriveOptions = {
  evolve?: boolean;
  /** The species it was traded for. */
  partner?: number;
  /** The card's "show" lines. */
  lines?: readonly string[];
  /** Its picture, then that of what it evolves into. */
  art?: readonly ({ width: number; height: number; rgba: Uint8Array } | null | undefined)[];
};

/**
 * A save reached on its card while its game is closed, or through the running game. A card puts a Pokémon in the place
 * that is named when that is free; a running game chooses by itself.
 */
export type SaveAccess = {
  game: GameId;
  mode: "card" | "live";
  pool: string;
  read(): { model: SaveModel; ctx: SaveContext; head?: LiveHead } | null;
  /** Also in the day care and the Purify Chamber. Fails rather than answer for a save it can't see. */
  has(identity: PokemonIdentity): boolean;
  /** Takes a Shadow Pokémon out for Shadowtrade. */
  take(identity: PokemonIdentity, place?: PokemonPlace | null): Promise<CommandResult>;
  /** Puts a received Shadow Pokémon in, on an entry of its own; XD's comes with its record. */
  give(data: Uint8Array, record?: Uint8Array | null, place?: PokemonPlace | null): Promise<CommandResult>;
  /** Puts the save's own Shadow Pokémon back. */
  restore(data: Uint8Array, place?: PokemonPlace | null): Promise<CommandResult>;
  tradeTake(identity: PokemonIdentity, place?: PokemonPlace | null): Promise<CommandResult>;
  tradeGive(data: Uint8Array, place?: PokemonPlace | null): Promise<CommandResult>;
  /** A card takes many in one write. The results end with the first that finds it full. */
  tradeGiveAll?(pokemon: readonly Uint8Array[]): Promise<CommandResult[]>;
  /** Has a running game that can do so play a trade evolution. */
  evolve?(identity: PokemonIdentity, place?: PokemonPlace | null, partner?: number): Promise<CommandResult>;
  /** The running game takes Shadow Pokémon past the third generation. */
  laterSpecies?: boolean;
  /** Tells of every picture of a running game's save; gives what ends that. */
  watch?(seen: (ctx: SaveContext) => void): () => void;
  /** Has a running game that can do so show a Pokémon's arrival. */
  arrive?(
    identity: PokemonIdentity,
    place?: PokemonPlace | null,
    options?: ArriveOptions,
  ): Promise<CommandResult>;
};

/** A randomizer run trades with every other save of its game. */
export const poolFor = (game: GameId): string => game;
