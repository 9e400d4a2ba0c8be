import type { GameId } from "../settings/games.ts";

/** What the memory cards ask of subsystems above them, set at start-up. */
type CardHooks = {
  /** Whether the save the game would load from a card folder is a randomizer run. */
  isRun(folder: string, game: GameId): boolean;
  /** The Pokémon in PC boxes past the GameCube game's own, which lie in files beside the save. */
  extraBoxPokemon(folder: string, plain: Uint8Array, game: GameId): number;
};

export const cardHooks: Partial<CardHooks> = {};

export function useCardHooks(given: Partial<CardHooks>): void {
  Object.assign(cardHooks, given);
}

/** The randomizer's reader may fail on a save that the game still plays. */
export function isRun(folder: string, game: GameId): boolean {
  try {
    return cardHooks.isRun?.(folder, game) ?? false;
  } catch {
    return false;
  }
}
