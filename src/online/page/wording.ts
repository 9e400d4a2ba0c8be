import type { RoomRules } from "../../rules/formats.ts";
import { describe } from "../../rules/rooms/room-words.ts";

/** A room's rules, and for a set how long it is. */
export const termsText = (rules: RoomRules, bestOf = 1): string =>
  describe(rules).summary + (bestOf > 1 ? ` · Best of ${bestOf}` : "");

export const joined = (parts: readonly (string | false | null | undefined)[], between: string): string =>
  parts.filter(Boolean).join(between);

export const gameName = (game: string): string => (game === "xd" ? "XD" : "Colosseum");
