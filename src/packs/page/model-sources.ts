/** The two sources of models in Settings and above Play. */
import { html, nothing, render } from "lit-html";
import type { StateRecord } from "../../main/state-record.ts";
import { runAction } from "../../page/actions.ts";
import { element, setVisible } from "../../page/dom.ts";
import { gameHas } from "../../page/record.ts";
import { openSettings } from "../../page/settings/settings.ts";
import { controlOf } from "../../page/settings/settings-controls.ts";
import { checkFile, isUsable, modelFile } from "../../play/page/model-files.ts";
import { SOURCE_IDS, SOURCE_NAMES, type SourceId } from "../source-names.ts";
import { bannerOf, progressOf, rowNote, whatIsDue } from "./model-words.ts";

/**
 * Shared with the offer dialog, so the row and the dialog run the same action under the same
 * label. `as const` keeps the action names as literal types.
 */
export const ACTIONS = {
  pbr: { make: "makePbrModels", choose: "choosePbrDisc", chooseLabel: "Choose disc" },
  usum: { make: "makeUsumModels", choose: "chooseUsumRom", chooseLabel: "Choose ROM" },
} as const;

const TONES = { ok: "good", warn: "warning", error: "error" };

/** What the check of the chosen file has to say. */
export function checkNote(record: StateRecord, id: SourceId) {
  const check = checkFile(id, modelFile(record, id));
  // The status element stays in place even when there is nothing to say, because screen readers
  // announce changes inside a live region that already exists.
  return html`<div class="source-check" role="status">${
    check ? html`<p class="note ${TONES[check.kind]}"><b>${check.title}.</b> ${check.detail}</p>` : nothing
  }</div>`;
}

function row(record: StateRecord, id: SourceId) {
  const source = modelFile(record, id);
  const { make, choose, chooseLabel } = ACTIONS[id];
  const { file: title, assets } = SOURCE_NAMES[id];
  const { active } = record;
  // Progress belongs to one source, but a task of any kind disables the buttons in both rows.
  const progress = progressOf(id, active);
  // An empty `whatIsDue` means nothing is left to make, which hides the button. While a task runs
  // it is disabled instead.
  const canMake = source.supported && isUsable(source) && whatIsDue(record, id) !== "";
  return html`
    <span class="words">
      <span>${title}</span>
      <small>${progress ?? rowNote(record, id)}</small>
      ${source.file ? html`<small>${source.file}</small>` : nothing}
    </span>
    <span class="actions">
      <button type="button" aria-label="Make now: ${assets}" ?hidden=${!canMake} ?disabled=${active !== null} @click=${() => runAction(make)}>Make now</button>
      <button type="button" ?disabled=${active !== null || !source.supported} @click=${() => runAction(choose)}>${chooseLabel}</button>
    </span>
    ${progress ? html`<progress max="100" value=${active?.percent ?? nothing} aria-label=${assets}></progress>` : nothing}
    ${checkNote(record, id)}`;
}

function banner(record: StateRecord, id: SourceId) {
  const words = gameHas(record, "pbrAssets") ? bannerOf(record, id) : null;
  if (!words) return null;
  // The button's words are also the key, so a new action from `bannerOf` needs an entry here.
  // "Choose disc" picks the team disc here, unlike the same label in `ACTIONS`.
  const press = {
    "Make now": () => runAction(ACTIONS[id].make),
    "Choose disc": () => runAction("chooseTeamDisc"),
    "Open Settings": () => openSettings("generations", `${id}-row`),
  }[words.action];
  return html`
    <span class="words"><span id="${id}-banner-title">${words.title}</span><small>${words.detail}</small></span>
    <button type="button" class="small" aria-describedby="${id}-banner-title" ?disabled=${record.active !== null} @click=${press}>${words.action}</button>`;
}

/**
 * Rows and banners are drawn from one record so that they agree. The page must hold a `-row` and a
 * `-banner` element for each source id.
 */
export function renderSources(record: StateRecord): void {
  for (const id of SOURCE_IDS) {
    render(row(record, id), element(`${id}-row`));
    const [place, content] = [element(`${id}-banner`), banner(record, id)];
    // A banner without content is emptied as well as hidden, so no old button stays in the page.
    render(content ?? nothing, place);
    setVisible(place, content !== null);
  }
}

/** Only a game that can show them offers its own Pokémon other models. */
export function renderModelSources({ pbr, repoReady }: StateRecord): void {
  // Until `repoReady` is true, no option is disabled. After that, a false `pbr.ownModels` leaves
  // "original" as the one choice. Each draw sets the flag either way, so options become available
  // again.
  const cannot = repoReady && !pbr.ownModels;
  for (const option of controlOf("ownModels").querySelectorAll("option"))
    option.disabled = cannot && option.value !== "original";
}
