import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";

/** Shadowtrade as the page is given it. */

export type ShadowtradeStage = "taking" | "taken" | "waiting" | "received" | "giving" | "given";

/** `species` is the game's own number, `shadowId` the story's id that it travels as. */
export type ShadowtradeSummary = {
  species: number;
  shadowId: number;
  level: number;
  nickname: string;
  shiny: boolean;
};

type Origin = {
  from: string;
  /** The other game, when it came from that game's pool. */
  crossed: GameId | null;
  /** The trade was called off, and this is its own Pokémon. */
  returned: boolean;
};

export type ShadowtradeRow = {
  tradeId: string;
  game: GameId;
  pool: string;
  stage: ShadowtradeStage;
  sent: ShadowtradeSummary;
  received: (ShadowtradeSummary & Origin) | null;
  placedAt: PokemonPlace | null;
  message: string | null;
  createdAt: number;
};

export type ShadowtradeHistoryEntry = Origin & {
  tradeId: string;
  game: GameId;
  sent: ShadowtradeSummary;
  received: ShadowtradeSummary;
  placedAt: PokemonPlace | null;
  at: number;
};

export type ShadowtradeView = {
  /** The unfinished ones of both games, oldest first. */
  trades: ShadowtradeRow[];
  /** Newest first. */
  history: ShadowtradeHistoryEntry[];
  busy: boolean;
};
