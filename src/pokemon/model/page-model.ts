/** The chosen game's save for the Pokémon page: the running game's own, else the card's. Read afresh each time. */
import { activeGame, config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { binaryReady } from "../../port/checkout.ts";
import { heldMessage } from "../../port/running/game-note.ts";
import { running } from "../../port/running/running.ts";
import { storySave } from "../../saves/access/live-game.ts";
import { type LiveHead, poolFor } from "../../saves/access/save-access.ts";
import { damageOf, readCard } from "../../saves/model/card.ts";
import type { ModelPokemon, SaveModel } from "../../saves/model/save-model.ts";
import { offerProblem, shadowtradeKind } from "../../saves/model/trade-rules.ts";
import { allFields } from "../../settings/game-fields.ts";
import type { GameId } from "../../settings/games.ts";
import { isHeld, OWN_ENTRIES, saveDirectoryOf, shadowtradeReady } from "../../trades/trade-access.ts";
import { trades } from "../../trades/trades.ts";
import { formChoices, gameRuns } from "./forms.ts";
import type { PagePokemon, PageSave, PokemonPageView } from "./page-view.ts";

type Reading = { model: SaveModel | null; notice: string | null; canTrade: boolean };

function whyNoShadowtrade(game: GameId): string {
  const checkout = allFields(config)[game]?.repo;
  return checkout && binaryReady(checkout, game)
    ? "Update the game to use Shadowtrade: this version of it can't take a traded Shadow Pokémon."
    : "Set up the game to use Shadowtrade.";
}

function fromGame(model: SaveModel, head: LiveHead): Reading {
  const canTrade = head.entries >= OWN_ENTRIES;
  if (head.safe && head.canSave)
    return { model, canTrade, notice: canTrade ? null : whyNoShadowtrade(model.game) };
  const notice =
    "A trade happens once you are walking around in the field, outside menus, battles and scenes.";
  return { model, canTrade, notice };
}

/** Why the card's save is only the last one, while the game runs. */
function lastSaveNotice(game: GameId, head: LiveHead | null): string | null {
  if (isHeld(game)) return `This is your last save. ${heldMessage(game)}`;
  if (running.storyGame !== game) return null;
  return head
    ? "Continue your save in the game to see its Pokémon as they are now and trade."
    : "This is your last save. This version of the game can't trade while it runs: update the game, or trade once it closes.";
}

function fromCard(game: GameId, head: LiveHead | null): Reading {
  const notice = lastSaveNotice(game, head);
  try {
    const model = readCard(saveDirectoryOf(game), game);
    if (!model) return { model, notice: notice ?? damageOf(saveDirectoryOf(game), game), canTrade: false };
    if (notice) return { model, notice, canTrade: false };
    const canTrade = shadowtradeReady(game);
    return { model, canTrade, notice: canTrade ? null : whyNoShadowtrade(game) };
  } catch (error) {
    return { model: null, notice: notice ?? asError(error).message, canTrade: false };
  }
}

function forPage(model: SaveModel): PageSave {
  const extend = (pokemon: ModelPokemon | null): PagePokemon | null => {
    if (!pokemon) return null;
    const kind = pokemon.shadow ? shadowtradeKind(model.game, pokemon.species) : null;
    return {
      ...pokemon,
      forms: formChoices(model.game, pokemon),
      tradeProblem: offerProblem(model, pokemon),
      tradeLater: kind === "later",
      tradeGen6: kind === "gen6",
      tradeGen7: kind === "gen7",
    };
  };
  const boxes = model.boxes.map(({ name, pokemon }) => ({ name, pokemon: pokemon.map(extend) }));
  return { ...model, party: model.party.map(extend), boxes };
}

export function pokemonPage(): PokemonPageView {
  const game = activeGame().id;
  const picture = running.storyGame === game ? storySave.live?.current() : null;
  const live = picture?.head ?? null;
  const { model, notice, canTrade } = picture?.model
    ? fromGame(picture.model, picture.head)
    : fromCard(game, live);
  const gameRunning = gameRuns(game);
  return {
    game,
    source: model?.source ?? null,
    model: model && forPage(model),
    notice,
    canTrade,
    canEdit: model !== null && !gameRunning,
    gameRunning,
    pool: poolFor(game),
    trades: trades().view(),
    live,
  };
}
