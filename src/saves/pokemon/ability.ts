import { u8 } from "../../formats/bytes.ts";
import { HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { COLOSSEUM, XD } from "../layouts.ts";

/** A Pokémon's ability slot with the hidden one, which the common record doesn't know. */

export function abilitySlotOf(game: GameId, bytes: Uint8Array): number {
  if (game === "colosseum") {
    const slot = u8(bytes, COLOSSEUM.at.ability);
    return slot <= HIDDEN_ABILITY ? slot : 0;
  }
  const flags = u8(bytes, XD.at.flags);
  // Beside the second ability's bit the mark can only be the GameCube game's noise.
  if (flags & XD.flag.secondAbility) return 1;
  return flags & XD.flag.hiddenAbility ? HIDDEN_ABILITY : 0;
}

export function writeAbilitySlot(game: GameId, bytes: Uint8Array, slot: number): void {
  const { secondAbility, hiddenAbility } = XD.flag;
  const others = u8(bytes, XD.at.flags) & ~(secondAbility | hiddenAbility);
  if (game === "xd") bytes[XD.at.flags] = others | ([0, secondAbility, hiddenAbility][slot] ?? 0);
  else bytes[COLOSSEUM.at.ability] = slot;
}
