import type { ModelPokemon } from "../../saves/model/save-model.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import type { TradeSummary } from "../summary.ts";

/** Trades between the player's games as the page is given them. Every species is in the viewer's numbers. */

export type LocalTradeAction = "view" | "open" | "close" | "pick" | "trade" | "sync";
export type LocalTradeStage = "trading" | "returning";

type PickerPokemon = ModelPokemon & { tradeProblem: string | null };

export type PickerSave = {
  game: GameId;
  trainer: string;
  party: (PickerPokemon | null)[];
  boxes: { name: string; pokemon: (PickerPokemon | null)[] }[];
};

export type LocalSaveView = {
  ready: boolean;
  source: "card" | "live" | null;
  trainer: string | null;
  /** Why it isn't ready. */
  notice: string | null;
  /** Only while the window is open. */
  model: PickerSave | null;
};

export type LocalPickView = {
  place: PokemonPlace;
  summary: TradeSummary;
  /** What keeps the other game from taking it. */
  problems: string[];
  evolvesInto: number;
};

export type LocalSideView = {
  game: GameId;
  trainer: string | null;
  sent: TradeSummary;
  received: TradeSummary | null;
  taken: boolean;
  given: boolean;
  evolvesInto: number;
  evolved: boolean;
  shown: boolean;
  /** Its save is reached through the running game now. */
  live: boolean;
};

type LocalHistoryView = {
  tradeId: string;
  at: number;
  returned: boolean;
  reason: string | null;
  sides: LocalSideView[];
};

export type LocalTradesView = {
  open: boolean;
  viewer: GameId;
  other: GameId;
  saves: Record<GameId, LocalSaveView>;
  picks: Record<GameId, LocalPickView | null>;
  canTrade: boolean;
  trade: { tradeId: string; stage: LocalTradeStage; message: string | null; sides: LocalSideView[] } | null;
  /** The trade that the window shows as done. */
  last: LocalHistoryView | null;
  history: LocalHistoryView[];
};
