import type { LaterSpecies } from "../../generations/later-species.ts";
import type { LiveHead } from "../../saves/access/save-access.ts";
import type { ModelPokemon, SaveModel } from "../../saves/model/save-model.ts";
import type { GameId } from "../../settings/games.ts";
import type { ShadowtradeView } from "../../trades/shadowtrade/shadowtrade-view.ts";

/** The Pokémon page as the page is given it. */

export type FormChoices = {
  /** What changes the form in the handheld games. */
  by: string;
  /** A National or form number, like each choice's. */
  current: number;
  choices: { number: number; name: string }[];
};

export type PagePokemon = ModelPokemon & {
  forms: FormChoices | null;
  /** Why it can't go to Shadowtrade. */
  tradeProblem: string | null;
  /** A Shadow Pokémon of generation 4; of 5 or 6; of 7. */
  tradeLater: boolean;
  tradeGen6: boolean;
  tradeGen7: boolean;
};

export type PageSave = Omit<SaveModel, "party" | "boxes"> & {
  party: (PagePokemon | null)[];
  boxes: { name: string; pokemon: (PagePokemon | null)[] }[];
};

export type PokemonPageView = {
  game: GameId;
  /** The save's later Pokémon by their numbers in it, also of generations that are off. */
  laterSpecies: Record<number, LaterSpecies>;
  source: "live" | "card" | null;
  model: PageSave | null;
  notice: string | null;
  /** Whether a Shadow Pokémon can be sent to Shadowtrade now. */
  canTrade: boolean;
  canEdit: boolean;
  gameRunning: boolean;
  pool: string;
  trades: ShadowtradeView;
  live: LiveHead | null;
};
