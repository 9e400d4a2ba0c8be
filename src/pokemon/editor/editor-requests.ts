/*
 * Answers the two requests behind the editor: one opens a Pokémon of the chosen game's save with
 * the catalogue of what it may become, the other writes the edit back. Both build the catalogue
 * from the current settings and refuse while a trade is in progress. A save also tells the
 * arrivals before it writes, and announces the change afterwards.
 */
import type { Answers } from "../../main/bridge.ts";
import { broadcast } from "../../main/events.ts";
import { activeGame } from "../../main/preferences.ts";
import { keepRows } from "../../packs/folder/kept-rows.ts";
import { recordOf } from "../../rules/values.ts";
import { holdCard } from "../../saves/card-lock.ts";
import { type OpenedPokemon, openForEdit, saveEdit } from "../../saves/editor/edit-save.ts";
import { identityFrom, type PokemonIdentity, placeFrom } from "../../saves/pokemon/identity.ts";
import { GAMES, type GameId, isGameId } from "../../settings/games.ts";
import { saveDirectoryOf } from "../../trades/trade-access.ts";
import { isInTrade, tellArrivals, tradeInProgress } from "../../trades/trades.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";
import { type Catalogue, editorCatalogue, tablesOf } from "./catalogue.ts";

export type EditOpened = OpenedPokemon & { catalog: Catalogue; game: GameId };

/** A trade finds its Pokémon again by what an edit may change. */
function refuseDuringTrade(game: GameId, identity?: PokemonIdentity): void {
  // Without an identity only a running trade counts; with one, a trade that involves this Pokémon
  // does too.
  if (tradeInProgress() || (identity && isInTrade(game, identity)))
    throw new Error("Wait for the trade in progress to finish before editing a Pokémon.");
}

/** An update chooses the other game for a while, and a Pokémon that was imported twice is in both saves. */
function refuseOtherSave(opened: unknown, chosen: GameId): void {
  // A payload that names no known game passes, as there is nothing to compare.
  if (!isGameId(opened) || opened === chosen) return;
  const name = GAMES[opened].shortName;
  throw new Error(`This Pokémon is in your ${name} save. Save your changes once ${name} is chosen again.`);
}

export const editorRequests = {
  "pokemon-edit-open": async (_, place) => {
    const game = activeGame().id;
    const { catalog, rows } = await editorCatalogue(game);
    refuseDuringTrade(game);
    const opened = openForEdit(saveDirectoryOf(game), game, placeFrom(place), tablesOf(catalog));
    // The identity is known only once the Pokémon has been read, hence a second check.
    refuseDuringTrade(game, opened.identity);
    // An edit may put any of them into the save.
    if (rows.size) await holdCard(game, () => keepRows(game, rows));
    return { ...opened, catalog, game };
  },

  "pokemon-edit-save": async (_, payload) => {
    const game = activeGame().id;
    refuseOtherSave(recordOf(payload).game, game);
    // Built anew, so settings changed since the opening decide what is accepted.
    const tables = tablesOf((await editorCatalogue(game)).catalog);
    const identity = identityFrom(recordOf(payload).identity);
    refuseDuringTrade(game, identity);
    const saved = await saveEdit(saveDirectoryOf(game), game, payload, tables, {
      // If this fails, the save file stays as it was.
      beforeWrite: (now) => tellArrivals(game, identity, now),
    });
    broadcast("pokemon-changed", game);
    return saved;
  },
} satisfies Partial<Answers<typeof pokemonChannels>>;
