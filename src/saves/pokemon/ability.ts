import { u8 } from "../../formats/bytes.ts";
import { HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { COLOSSEUM, EDITED_FLAG, XD } from "../layouts.ts";

/** A Pokémon's ability slot with the hidden one, which the common record doesn't know. */

/** The origin game of a Pokémon that was made in Colosseum or XD. */
const GAMECUBE = 11;

const placeOf = (game: GameId): number => (game === "xd" ? XD.at.flags : COLOSSEUM.at.ability);

/** The GameCube game leaves the hidden ability's bit set beside others; only an edit and an import set it alone. */
function isMarked(bytes: Uint8Array): boolean {
  const { at, flag, strayBits } = XD;
  const byLauncher = u8(bytes, at.flagAmari) & EDITED_FLAG || u8(bytes, at.attest) !== GAMECUBE;
  return (u8(bytes, at.flags) & strayBits) === flag.hiddenAbility && Boolean(byLauncher);
}

export function abilitySlotOf(game: GameId, bytes: Uint8Array): number {
  const own = u8(bytes, placeOf(game));
  if (game === "colosseum") return own <= HIDDEN_ABILITY ? own : 0;
  if (own & XD.flag.secondAbility) return 1;
  return isMarked(bytes) ? HIDDEN_ABILITY : 0;
}

export function writeAbilitySlot(game: GameId, bytes: Uint8Array, slot: number): void {
  const { egg, invalid, secondAbility, hiddenAbility } = XD.flag;
  const others = game === "xd" ? u8(bytes, XD.at.flags) & (egg | invalid) : 0;
  bytes[placeOf(game)] = others | (game === "xd" ? ([0, secondAbility, hiddenAbility][slot] ?? 0) : slot);
}

/** With the stray bits, as they are. */
export function copyAbility(game: GameId, from: Uint8Array, to: Uint8Array): void {
  to[placeOf(game)] = u8(from, placeOf(game));
}
