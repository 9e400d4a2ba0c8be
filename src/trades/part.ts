import type { PokemonIdentity, PokemonPlace } from "../saves/pokemon/identity.ts";
import type { SaveSlot } from "./surroundings.ts";

/** What leaves a save; an XD Shadow Pokémon has its record with it. */
export type Sent = {
  identity: PokemonIdentity;
  place: PokemonPlace;
  data: string;
  record?: string | null;
  /**
   * The species of the relatives that it left in its save. In a backup any other species is the Pokémon itself, before
   * or after an evolution. An earlier launcher's trade lacks them.
   */
  beside?: number[];
};

/** A save's part in a trade, as every kind's journal keeps it. */
export type Part = SaveSlot & {
  /** From before the save is asked for a change until what came of it is written down. */
  doubt: Doubt | null;
  /** What went into it. */
  placed?: Placed | null;
  /** A backup has taken its save's place, and may have what left that one. */
  replaced?: boolean;
  /** What comes for the one it sent, or that one coming back. */
  received?: { returned?: boolean };
  /** As far as can be told nothing comes any more: a match is damaged, or a room has forgotten the trade. */
  stuck?: boolean;
} & (Sent | { sent: Sent });

/** The Pokémon that may have gone or come, and how many relatives of it the save had before. */
export type Doubt = { identity?: PokemonIdentity; relatives: number };

/** With how many relatives it found there. An earlier launcher's may lack these and the save. */
type Placed = {
  slot?: number;
  saveTrainer?: number;
  identity: PokemonIdentity;
  place: PokemonPlace | null;
  data: string;
  relatives?: number;
};

/** Where nobody counted them: no relative passes for the Pokémon then. */
export const UNKNOWN_RELATIVES = Number.MAX_SAFE_INTEGER;

export const sentFrom = (part: Part): Sent => ("sent" in part ? part.sent : part);

/**
 * The Pokémon that a part may still take, give, bring back or announce. What comes isn't in the save before it is asked
 * to take it: one like it there may be traded away. What went for another doesn't return.
 */
export function claimsOf(part: Part): PokemonIdentity[] {
  const { doubt, placed, received, replaced, stuck } = part;
  // The backup's is the player's to do with as they like.
  if (stuck && replaced) return [];
  const sent = received && !received.returned && !replaced ? null : sentFrom(part);
  return [sent, doubt, placed].flatMap((one) => one?.identity ?? []);
}

/** An earlier launcher's journal says in other words what was in doubt, and not always beside how many relatives. */
export function renewDoubt(part: Part & { relatives?: unknown }, asked: boolean): void {
  if (part.doubt !== undefined) return;
  const { relatives } = part;
  const before = typeof relatives === "number" ? relatives : UNKNOWN_RELATIVES;
  part.doubt = asked ? { relatives: before } : null;
}

type Staged = Part & { stage: string; relatives?: unknown };

/** The same for a trade with stages, of which "giving" was one. */
export function renewStage(entry: Staged, asked = false): void {
  renewDoubt(entry, asked || entry.stage === "taking" || entry.stage === "giving");
  if (entry.stage === "giving") entry.stage = "received";
}

export const stageShown = <Stage extends string>({ stage, doubt }: { stage: Stage; doubt: Doubt | null }) =>
  stage === "received" && doubt ? "giving" : stage;
