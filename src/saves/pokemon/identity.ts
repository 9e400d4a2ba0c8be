import { u16, u32 } from "../../formats/bytes.ts";
import { numberOf, recordOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { layoutOf } from "../layouts.ts";

/** Who a Pokémon is wherever it moved: its species in its game's numbers, personality and trainer id. */
export type PokemonIdentity = { species: number; rnd: number; trainer: number };

/** `box` is 0 in the party. */
export type PokemonPlace = { area: "party" | "box"; box: number; slot: number };

export const FIRST_PLACE: Readonly<PokemonPlace> = { area: "party", box: 0, slot: 0 };

export function identityOf(game: GameId, bytes: Uint8Array): PokemonIdentity {
  const { at } = layoutOf(game);
  return { species: u16(bytes, at.species), rnd: u32(bytes, at.rnd), trainer: u32(bytes, at.trainer) };
}

export const keyOf = ({ species, rnd, trainer }: PokemonIdentity): string => `${species}:${rnd}:${trainer}`;

export const sameIdentity = (a: PokemonIdentity, b: PokemonIdentity): boolean =>
  a.species === b.species && a.rnd >>> 0 === b.rnd >>> 0 && a.trainer >>> 0 === b.trainer >>> 0;

/** A place as the page names one; what isn't a number counts as 0. */
export function placeFrom(value: unknown): PokemonPlace {
  const { area, box, slot } = recordOf(value);
  return { area: area === "box" ? "box" : "party", box: numberOf(box) || 0, slot: numberOf(slot) || 0 };
}

export function identityFrom(value: unknown): PokemonIdentity {
  const { species, rnd, trainer } = recordOf(value);
  return { species: numberOf(species) || 0, rnd: numberOf(rnd) >>> 0, trainer: numberOf(trainer) >>> 0 };
}
