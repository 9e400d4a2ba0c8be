import type { Handlers } from "../../main/bridge.ts";
import { broadcast } from "../../main/events.ts";
import { activeGame } from "../../main/preferences.ts";
import { recordOf } from "../../rules/values.ts";
import { type OpenedPokemon, openForEdit, saveEdit } from "../../saves/editor/edit-save.ts";
import { identityFrom, type PokemonIdentity, placeFrom } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import { saveDirectoryOf } from "../../trades/trade-access.ts";
import { isInTrade, tellArrivals, tradeInProgress } from "../../trades/trades.ts";
import { type Catalogue, editorCatalogue, tablesOf } from "./catalogue.ts";

export type EditOpened = OpenedPokemon & { catalog: Catalogue };

/** A trade finds its Pokémon again by what an edit may change. */
function refuseDuringTrade(game: GameId, identity?: PokemonIdentity): void {
  if (tradeInProgress() || (identity && isInTrade(game, identity)))
    throw new Error("Wait for the trade in progress to finish before editing a Pokémon.");
}

export const editorRequests = {
  "pokemon-edit-open": async (_, place) => {
    const game = activeGame().id;
    const catalog = await editorCatalogue(game);
    refuseDuringTrade(game);
    const opened = openForEdit(saveDirectoryOf(game), game, placeFrom(place), tablesOf(catalog));
    refuseDuringTrade(game, opened.identity);
    return { ...opened, catalog };
  },

  "pokemon-edit-save": async (_, payload) => {
    const game = activeGame().id;
    const tables = tablesOf(await editorCatalogue(game));
    const identity = identityFrom(recordOf(payload).identity);
    refuseDuringTrade(game, identity);
    const saved = await saveEdit(saveDirectoryOf(game), game, payload, tables);
    tellArrivals(game, identity, saved.result.identity);
    broadcast("pokemon-changed", game);
    return saved;
  },
} satisfies Partial<Handlers>;
