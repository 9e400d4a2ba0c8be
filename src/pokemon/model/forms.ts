/*
 * Finds which forms a Pokémon can take and writes the chosen one into the card of the active game.
 * `formChoices` supplies what the page offers. `changeForm` works through `editCard`, whose
 * callback can meet the Pokémon in more than one copy of the save, and keeps the first result for
 * the trades and the caller. The trades are told after the edit has finished, since they look for
 * the Pokémon by an identity that the edit changes.
 */
import { copy } from "../../formats/bytes.ts";
import { load } from "../../generations/data-files.ts";
import { numberOf, speciesToColosseum } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, config } from "../../main/preferences.ts";
import { asError, refusedForNow } from "../../main/tasks/task-error.ts";
import { shortGameName } from "../../port/running/game-note.ts";
import { hasLater } from "../../port/team-disc.ts";
import { changeForm as changeBytes, changerOf, type FormChange } from "../../rules/forms.ts";
import { editCard } from "../../saves/model/card.ts";
import { type FoundPokemon, findPokemon } from "../../saves/model/places.ts";
import type { ModelPokemon } from "../../saves/model/save-model.ts";
import { isShadow } from "../../saves/model/shadows.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import { isRunning } from "../../saves/presence.ts";
import type { GameId } from "../../settings/games.ts";
import { saveDirectoryOf } from "../../trades/trade-access.ts";
import { isInTrade, tellArrivals } from "../../trades/trades.ts";
import type { FormChoices } from "./page-view.ts";

/** Only with this generation's Pokémon on is a form with stats of its own a Pokémon of its own. */
const FORMS_GENERATION = 6;

export function formChoices(game: GameId, { egg, shadow, species }: ModelPokemon): FormChoices | null {
  if (egg || shadow || !config.settings.generationPokemon.includes(FORMS_GENERATION)) return null;
  return attempt(() => {
    const data = load(FORMS_GENERATION);
    // The game's own number goes through Colosseum's to the National or form number that the data
    // uses.
    const current = numberOf(speciesToColosseum(game, species));
    const changer = changerOf(current, data);
    if (!changer || !hasLater(game)) return null;
    const choices = changer.forms.map((number) => ({
      number,
      name: data.species[number]?.name ?? `#${number}`,
    }));
    return { by: changer.by, current, choices };
  });
}

export async function changeForm(
  place: PokemonPlace,
  identity: PokemonIdentity,
  to: number,
): Promise<FormChange> {
  const game = activeGame().id;
  const name = shortGameName(game);
  // Refused before the card is opened, so nothing has been written by then.
  if (isRunning(game)) {
    throw refusedForNow(`Close ${name} first: its form changes in your save while the game is closed.`);
  }
  let newest: { form: FormChange; now: FoundPokemon } | undefined;
  await editCard(saveDirectoryOf(game), game, (ctx) => {
    // The species is part of what a trade finds its Pokémon by.
    if (isInTrade(game, identity)) throw new Error("Wait for the trade in progress to finish first.");
    const found = findPokemon(ctx, identity, place);
    // Null gives no change for this copy; if no copy yields one, `newest` stays unset and the
    // error below is thrown.
    if (!found) return null;
    // The refusal counts only while no copy has been changed. After that, a copy in which it is
    // still a Shadow Pokémon is passed over.
    if (isShadow(ctx, found.bytes)) {
      // An older copy may be from before it was purified.
      if (newest) return null;
      throw new Error("A Shadow Pokémon keeps its form until it's purified.");
    }
    const form = changeBytes(found.bytes, game, to);
    // `??=` keeps the first copy's result when later ones are changed too. The bytes are copied so
    // that later work on the card can't alter what the trades are told.
    newest ??= { form, now: { ...found, bytes: copy(found.bytes) } };
    return form;
  });
  if (!newest) throw new Error("That Pokémon isn't in your save any more: refresh the page.");
  const { form, now } = newest;
  // An arrival finds it again by its personality too.
  await tellArrivals(game, identity, now).catch((error) => log(`Trades: ${asError(error).message}`));
  log(`Change form: ${form.name} (${form.by}), in ${name}'s save`);
  return form;
}
