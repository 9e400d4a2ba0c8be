/** Changing the picked Pokémon in the save: the editor, and its form. */
import { html, nothing, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { gameSpecies, speciesFromColosseum } from "../../generations/numbering.ts";
import { teko } from "../../page/bridge.ts";
import { dexEntry, forgetDex, shownName } from "../../page/dex.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import { chosenGame, current } from "../../page/record.ts";
import type { EditSaved } from "../../saves/editor/edit-save.ts";
import { openPokemonEditor } from "../editor/page/pokemon-editor.ts";
import type { FormChoices, PagePokemon } from "../model/page-view.ts";
import { whyAway } from "./names.ts";
import { held, redraw, refresh, selectedPokemon } from "./page-state.ts";
import { placeOf } from "./shelf.ts";

/**
 * Gives the first reason that applies, or null when editing is possible. The order matters for
 * what the user reads: a Pokémon that the game lacks is reported before a running game, and that
 * before an egg. Any one of the three kinds of trade is enough to block editing.
 */
export function editProblem(pokemon: PagePokemon): string | null {
  const { view, online, local } = held;
  if (!view?.model) return "No Pokémon selected.";
  const away = whyAway(pokemon);
  if (away) return away;
  if (view.gameRunning || !view.canEdit) return "Close the game to edit Pokémon in your save.";
  if (pokemon.egg) return "Eggs can't be edited.";
  const trading = view.trades.busy || online?.room?.trade || local?.trade;
  return trading ? "Wait for the trade in progress to finish first." : null;
}

async function onSaved({ result, backup }: EditSaved): Promise<void> {
  // The selection follows the saved result, because an edit can change what the Pokémon is found
  // by.
  held.selection = placeOf(result);
  // It may have become a Pokémon of a pack that was added since the names were read.
  forgetDex();
  await refresh();
  const backedUp = backup ? " Your previous save was backed up." : "";
  setMessage(`Saved changes to ${result.nickname} in your save file.${backedUp}`);
}

/**
 * Checks again on the click, since the state may have changed after the button was drawn.
 */
export function editIfPossible(pokemon: PagePokemon): void {
  if (editProblem(pokemon)) return;
  setMessage("");
  // Handed to the editor so that it can ask later whether this page is still shown with the same
  // Pokémon picked.
  const stillWanted = () => held.shown && selectedPokemon()?.key === pokemon.key;
  openPokemonEditor(placeOf(pokemon), { onSaved, stillWanted }).catch(showError);
}

/** As the Pokédex calls it: the data files write "Rotom-Heat". */
const formName = ({ number, name }: FormChoices["choices"][number]): string =>
  dexEntry(speciesFromColosseum(chosenGame(current()).id, gameSpecies(number)))?.name ?? name;

/**
 * Kept outside the drawing functions so that it survives redraws. It disables the button while a
 * change is under way.
 */
let changingForm = false;

async function changeForm(pokemon: PagePokemon, to: number): Promise<void> {
  const { species, rnd, trainer } = pokemon;
  changingForm = true;
  setMessage("");
  redraw();
  // `allSettled` turns a refusal into a value, so the flag is cleared and the form redrawn before
  // the error is shown.
  const [change] = await Promise.allSettled([
    teko.changeForm(placeOf(pokemon), { species, rnd, trainer }, to),
  ]);
  // The new data is fetched while the button is still disabled, so the form can't be sent again
  // with the old identity.
  if (change.status === "fulfilled") await refresh();
  changingForm = false;
  redraw();
  // The name is looked up by the number asked for, with the name in the answer as the fallback.
  if (change.status === "rejected") showError(change.reason);
  else setMessage(`${shownName(pokemon)} is now ${formName({ ...change.value, number: to })}.`);
}

export function formSection(pokemon: PagePokemon, gameRunning: boolean): unknown {
  const { forms } = pokemon;
  if (!forms) return nothing;
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!(event.target instanceof HTMLFormElement)) return;
    // Form data comes as text, so it is made a number before it is compared. Choosing the current
    // form sends nothing.
    const to = Number(new FormData(event.target).get("form"));
    if (to !== forms.current) void changeForm(pokemon, to);
  };
  const options: TemplateResult[] = forms.choices.map(
    (choice) =>
      html`<option value=${choice.number} ?selected=${choice.number === forms.current}>${formName(choice)}</option>`,
  );
  // The key gives each Pokémon a select element of its own. Otherwise a choice made but not sent
  // for one would stay in the list after another is picked.
  return html`<form class="detail-part" @submit=${submit}>
    <label class="kicker" for="pokemon-form">Form</label>
    ${keyed(pokemon.key, html`<select id="pokemon-form" name="form">${options}</select>`)}
    <button type="submit" ?disabled=${gameRunning || changingForm}>Change form</button>
    <p class="fine-print">${
      gameRunning
        ? "Close the game to change its form: it changes in your save."
        : `In the 3DS and DS games, the ${forms.by} does this. Its stats, type and ability change with it, and its own move too.`
    }</p>
  </form>`;
}
