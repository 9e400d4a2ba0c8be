import { type GameId, get } from "../../settings/games.ts";

/** A memory card block; every file on a card is a whole number of them. */
export const BLOCK = 8192;

/** What the port's memory card holds for all its files. */
export const CARD_BLOCKS = 59;

/** Each game's file on the memory card: its name there, which GCI files carry too, and its size. */
export const CARD_FILES: Readonly<Record<GameId, { name: string; blocks: number }>> = {
  colosseum: { name: "pokemon_colosseum", blocks: 48 },
  xd: { name: "PokemonXD", blocks: 43 },
};

/** How many PC boxes the GameCube games have. */
export const RETAIL: Readonly<Record<GameId, number>> = { colosseum: 3, xd: 8 };

export const cardFileName = (game: GameId): string => `${CARD_FILES[game].name}.dat`;

export const cardFileSize = (game: GameId): number => CARD_FILES[game].blocks * BLOCK;

/** The name Dolphin gives a game's save. */
export const exportName = (game: GameId): string =>
  `01-${get(game).discId.slice(0, 4)}-${CARD_FILES[game].name}.gci`;
