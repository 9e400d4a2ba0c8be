import { u8, u16 } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import { HERO, layoutOf, PARTY_SIZE } from "../layouts.ts";
import { readName } from "../pokemon/names.ts";

/** Who a save belongs to and the Pokémon that travel with them; empty places of the party are null. */
export type Team = { trainer: string; party: (Member | null)[] };
export type Member = { species: number; nickname: string; level: number };

/** `hero` is where the trainer's record lies in the plain bytes. */
export function readTeam(game: GameId, plain: Uint8Array, hero: number): Team {
  const { at, size } = layoutOf(game);
  const party = Array.from({ length: PARTY_SIZE }, (_, i): Member | null => {
    const start = hero + HERO.party + i * size;
    const species = u16(plain, start + at.species);
    if (!species) return null;
    return { species, nickname: readName(plain, start + at.nickname), level: u8(plain, start + at.level) };
  });
  return { trainer: readName(plain, hero + HERO.name), party };
}
