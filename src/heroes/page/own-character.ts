/** Importing, setting up and removing a character of the player's own. */
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import type { ImportedHero, Roles } from "../catalogue/hero-record.ts";
import { ROLES, type Role } from "../catalogue/roles.ts";
import type { HeroLooks } from "../customize/answers.ts";
import { chooseHero, focusChosenHero } from "./hero-list.ts";
import { chosen, releaseStage, retry, showMotion, tell } from "./hero-stage.ts";
import { importNote } from "./notes.ts";
import { draw, looks, refreshLooks } from "./page-looks.ts";
import { animationName, fieldLabel, figuresOf } from "./words.ts";

async function importModel(): Promise<string> {
  importNote.say("Converting…");
  const entry = await teko.heroImportModel();
  if (!entry) return "";
  await refreshLooks();
  chooseHero(entry.id);
  return `Imported ${entry.label}.`;
}

export const importButton = () =>
  html`<button
      type="button"
      title="Make a character from a rigged .glb model of your own, with its animations and Wes's moves"
      ?disabled=${!looks || importNote.busy()}
      @click=${() => importNote.report(importModel)}
    >
      <i class=${importNote.busy() ? "spinner" : "icon small icon-plus"}></i>Import model…
    </button>
    ${importNote.line()}`;

async function remove({ id, label }: ImportedHero): Promise<string> {
  releaseStage();
  try {
    await teko.heroRemoveModel(id);
  } catch (error) {
    // It is still there, and the stage would stay empty.
    void showMotion();
    throw error;
  }
  const { heroes, shown } = await refreshLooks();
  chooseHero(shown !== id && heroes.includes(shown) ? shown : "wes");
  // The button that had it went with the character.
  focusChosenHero();
  return `Removed ${label}.`;
}

function askToRemove(character: ImportedHero): void {
  askBeforeLosing({
    id: "customize-remove",
    question: `Remove ${character.label}?`,
    sentence: "Its converted model is deleted; your .glb file stays where it is.",
    yes: "Remove",
    onYes: () => importNote.report(() => remove(character)),
  });
}

async function turnRound({ id, label }: ImportedHero): Promise<string> {
  releaseStage();
  try {
    await teko.heroImportTurn(id);
  } finally {
    void showMotion();
  }
  return `${label} faces the other way now.`;
}

/** The roles last sent, until their answer is in: a second change must not undo the first. */
let sent: { id: string; roles: Roles } | null = null;
const rolesNow = ({ id, roles }: ImportedHero): Roles => (sent?.id === id ? sent.roles : roles);

async function setRoles(id: string, roles: Roles): Promise<void> {
  const sending = { id, roles };
  sent = sending;
  try {
    await teko.heroImportRoles(id, roles);
    const { shown } = await refreshLooks();
    if (shown === id && chosen.motion in roles) void showMotion();
  } catch (error) {
    tell({ kind: "failed", text: errorText(error), retry });
  }
  if (sent === sending) sent = null;
  draw();
}

function rolesSection(character: ImportedHero, { game }: HeroLooks) {
  const moving = character.clips.flatMap(({ frames }, index) => (frames > 1 ? index : []));
  if (!character.joints || !moving.length) return nothing;
  const choices = [null, ...moving];
  function choice({ id, label }: Role) {
    const picked = rolesNow(character)[id];
    function changed({ target }: Event): void {
      if (!(target instanceof HTMLSelectElement)) return;
      void setRoles(character.id, { ...rolesNow(character), [id]: choices[target.selectedIndex] });
    }
    const option = (index: number | null) =>
      html`<option .selected=${live(index === picked)}>
        ${index === null ? `${fieldLabel(game)}'s` : animationName(character, index)}
      </option>`;
    return html`<label class="hero-role">
      <span>${label}</span><select aria-label=${label} ?disabled=${importNote.busy()} @change=${changed}>${choices.map(option)}</select>
    </label>`;
  }
  return html`<section>
    <h3 class="kicker">In the story</h3>
    <p class="hero-note">
      Pick one of its own animations to stand, walk or run with in place of the game's moves. Walking and running are timed to the game's own, so it moves at the usual speed.
    </p>
    ${ROLES.map(choice)}
  </section>`;
}

export function characterSections(character: ImportedHero, held: HeroLooks) {
  const entry = held.imported.find(({ id }) => id === character.id);
  return html`<section>
      <p id="customize-figures" class="figures">${entry && figuresOf(entry)}</p>
      <ul id="customize-warnings" ?hidden=${!entry?.warnings.length}>
        ${entry?.warnings.map((warning) => html`<li class="note warning">${warning}</li>`)}
      </ul>
      <p class="hero-note" ?hidden=${!character.joints}>
        Its own animations come first in Motion, then the game's field and battle moves, moved onto its skeleton.
      </p>
      <p class="hero-note" ?hidden=${!character.joints}>
        Play the story as it, and it takes Wes's place in Pokémon Colosseum and Michael's in Pokémon XD, in the field and in battles, with the moves shown here. Online battles don't show it yet.
      </p>
      <button
        type="button"
        class="small"
        title="For a character who faces away, or walks backwards"
        ?hidden=${!character.joints}
        ?disabled=${importNote.busy()}
        @click=${() => importNote.report(() => turnRound(character))}
      >
        Turn round
      </button>
    </section>
    ${rolesSection(character, held)}`;
}

export const removeSection = (character: ImportedHero) =>
  html`<section>
    <button type="button" class="small danger" @click=${() => askToRemove(character)}>Remove…</button>
  </section>`;
