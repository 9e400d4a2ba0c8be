import { u16 } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import type { FoundSide } from "../backups/find-sides.ts";
import { contextOf } from "../model/context.ts";
import { allPlaces, isOccupied } from "../model/places.ts";
import { FIRST_ENTRY_ID, shadowIdOf } from "../model/shadows.ts";
import { namedId, type SideKind } from "../model/side-data.ts";
import { shadowtradeKind } from "../model/trade-rules.ts";

/** The Pokémon of a save that the GameCube game's own file can't carry whole. */
export type BeyondRetail = {
  /** In the boxes past the GameCube game's: not in the file at all. */
  extraBoxPokemon: number;
  /** Those that came by Shadowtrade, whose entries lie beside the save. */
  receivedPokemon: number;
  /** Of species that the GameCube game lacks. */
  laterPokemon: number;
  packPokemon: number;
};

/** `sides` are the files beside the save, as far as they were found. */
export function beyondRetail(game: GameId, plain: Uint8Array, sides: readonly FoundSide[]): BeyondRetail {
  const side = (kind: SideKind) => sides.find(({ id }) => id === namedId(game, plain, kind))?.data ?? null;
  const ctx = contextOf(game, plain, { boxes: side("boxes"), shadows: side("shadows") });
  const places = ctx ? allPlaces(ctx).filter(isOccupied) : [];
  const inFile = places.filter(({ buffer }) => buffer === plain);
  const kinds = inFile.map(({ buffer, at }) => shadowtradeKind(game, u16(buffer, at)));
  return {
    extraBoxPokemon: places.length - inFile.length,
    receivedPokemon: inFile.filter(({ buffer, at }) => shadowIdOf(game, buffer, at) >= FIRST_ENTRY_ID).length,
    laterPokemon: kinds.filter((kind) => kind && kind !== "base").length,
    packPokemon: kinds.filter((kind) => !kind).length,
  };
}
