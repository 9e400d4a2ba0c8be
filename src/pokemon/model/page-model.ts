/** The chosen game's save for the Pokémon page: the running game's own, else the card's. Read afresh each time. */
import { laterSpeciesOf } from "../../generations/later-species.ts";
import { speciesToColosseum } from "../../generations/numbering.ts";
import { activeGame } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { poolFor } from "../../saves/access/save-access.ts";
import { damageOf, readCard } from "../../saves/model/card.ts";
import { everyPokemon, type ModelPokemon, type SaveModel } from "../../saves/model/save-model.ts";
import { offerProblem, shadowtradeKind } from "../../saves/model/trade-rules.ts";
import { isRunning, liveGame } from "../../saves/presence.ts";
import { SHADOWTRADE, saveDirectoryOf, whyNoSave } from "../../trades/trade-access.ts";
import { desk } from "../../trades/trades.ts";
import { formChoices } from "./forms.ts";
import type { PagePokemon, PageSave, PokemonPageView } from "./page-view.ts";

const CONTINUE = "Continue your save in the game to see its Pokémon as they are now and trade.";
const TOO_OLD =
  "This version of the game can't trade while it runs: update the game, or trade once it closes.";
const NOT_NOW =
  "A trade happens once you are walking around in the field, outside menus, battles and scenes.";

/**
 * Adds to each Pokémon what the page needs beyond the save's model. Empty slots stay null so that
 * positions in the party and boxes still hold.
 */
function forPage(model: SaveModel): PageSave {
  const extend = (pokemon: ModelPokemon | null): PagePokemon | null => {
    if (!pokemon) return null;
    // Ordinary Pokémon get no kind, so all three trade flags are false for them.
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

/**
 * Each species is looked up once however many of it there are. The keys stay the save's own
 * numbers, while the lookup needs Colosseum's.
 */
function laterSpeciesIn(model: SaveModel): PokemonPageView["laterSpecies"] {
  const all = new Set(everyPokemon(model).map(({ species }) => species));
  return Object.fromEntries(
    [...all].flatMap((species) => {
      const later = laterSpeciesOf(speciesToColosseum(model.game, species));
      return later ? [[species, later]] : [];
    }),
  );
}

/**
 * Takes the live picture's model if there is one and otherwise reads the card. `problem` decides
 * on trading, while `notice` starts from it and may be replaced by something more pressing.
 */
export function pokemonPage(): PokemonPageView {
  const game = activeGame().id;
  const gameRunning = isRunning(game);
  const picture = liveGame(game)?.current();
  const live = picture?.head ?? null;
  // The running game without a usable save has two explanations: one that reports its state can be
  // continued, one that reports nothing is too old to trade.
  const problem = whyNoSave(game, { ...SHADOWTRADE, unloaded: () => (live ? CONTINUE : TOO_OLD) });
  let notice = gameRunning && !live ? `This is your last save. ${problem}` : problem;
  let model = picture?.model ?? null;
  // This changes the notice alone. `canTrade` still follows `problem`, so a passing moment in a
  // menu doesn't turn it off.
  if (model && !(live?.safe && live.canSave)) notice = NOT_NOW;
  try {
    // The card is read only when the live picture gave no model.
    model ??= readCard(saveDirectoryOf(game), game);
    // No model and no error can mean a missing card or a damaged one. `damageOf` tells them apart,
    // and its null for a missing card clears the notice.
    if (!model && !gameRunning) notice = damageOf(saveDirectoryOf(game), game);
  } catch (error) {
    // While the game runs, the notice about the running game stays, even if its card can't be
    // read.
    if (!gameRunning) notice = asError(error).message;
  }
  return {
    game,
    laterSpecies: model ? laterSpeciesIn(model) : {},
    source: model?.source ?? null,
    model: model && forPage(model),
    notice,
    canTrade: model !== null && !problem,
    canEdit: model !== null && !gameRunning,
    gameRunning,
    pool: poolFor(game),
    trades: desk().shadowtrade.view(),
    live,
  };
}
