import type { Settings } from "../settings/settings.ts";
import type { Dress } from "./battle/dressing.ts";

/** What battles and co-op take from other features. Without one they go on as they do when it fails. */

type Named = { id: number; name: string };

/** What is read here of a generation's battle data; `species` by the game's number. */
export type GenerationFacts = {
  moves: readonly Named[];
  items: readonly Named[];
  species: Readonly<
    Record<number, { name?: string; gender: number; abilities: readonly { slot: number }[] }>
  >;
};

export type BattleFacts = GenerationFacts & {
  generations: Readonly<Partial<Record<number, GenerationFacts>>>;
};

type OnlineAdditions = {
  /** The battle data of Colosseum's disc. */
  battleData(): BattleFacts | Promise<BattleFacts>;
  /** The hero and colours that this player battles as. */
  playerLook(): object | null;
  dressPlayers: Dress;
  /** The settings as the installed game can play them. */
  withFairyType(settings: Settings): Settings;
};

export const additions: Partial<OnlineAdditions> = {};

export function useOnlineAdditions(given: Partial<OnlineAdditions>): void {
  Object.assign(additions, given);
}
