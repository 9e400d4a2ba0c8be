import { marked } from "../../formats/bytes.ts";
import { VARIANT_AT } from "../../rules/form-rows.ts";
import type { GameId } from "../../settings/games.ts";

/** The look that a save forces on a Pokémon: a form's number in bits 0 to 6, and 0x80 for the female model. */

const MARK = "FV";

export const hasVariant = (game: GameId, bytes: Uint8Array, start = 0): boolean =>
  marked(bytes, MARK, start + VARIANT_AT[game]);

/** Null for its natural look. */
export const variantOf = (game: GameId, bytes: Uint8Array): number | null =>
  hasVariant(game, bytes) ? (bytes[VARIANT_AT[game] + MARK.length] ?? null) : null;

export function writeVariant(game: GameId, bytes: Uint8Array, variant: number | null): void {
  bytes.set(
    variant === null ? [0, 0, 0] : [MARK.charCodeAt(0), MARK.charCodeAt(1), variant],
    VARIANT_AT[game],
  );
}
