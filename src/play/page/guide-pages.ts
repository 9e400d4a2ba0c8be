/*
 * Draws the setup guide's pages with lit-html into the guide-body element. drawGuidePage picks a
 * function by page id, and that function builds a template from the Guide it is given. Controls
 * don't edit the guide: they pass just the changed values to acts.change, and the caller has to
 * draw again before notes and locks that depend on them can follow. Switches for features that the
 * game lacks come out as nothing.
 */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { action } from "../../page/actions.ts";
import { element } from "../../page/dom.ts";
import { gameHas } from "../../page/record.ts";
import { noteOf, titleOf } from "../../page/settings/settings-controls.ts";
import { startersLockedText } from "../../page/settings/settings-randomizer.ts";
import {
  GUIDE_RULES,
  GUIDE_SOURCES,
  GUIDE_SWITCHES,
  type GuidePageId,
  type GuideSwitch,
  MORE_TO_FIND,
  RANGE_CHOICES,
  RANGE_SETTINGS,
  type RangeId,
  SWITCH_KEYS,
} from "./guide-choices.ts";
import {
  type Guide,
  type GuideValues,
  generationsNamed,
  guideOn,
  guideSourceStatus,
  guideSources,
  modelsNote,
  ownName,
  rangeHeading,
  rulesNote,
  sourceLine,
  startersLocked,
  storyNote,
  turnedOn,
} from "./guide-values.ts";
import { modelFile, type SourceId } from "./model-files.ts";

/** What each page of the setup guide shows. */

type Acts = { change(values: Partial<GuideValues>): void; moreFeatures(): void };
type Draw = (guide: Guide, acts: Acts) => TemplateResult;

/** A switch's name; the starters' are the ones that Settings has for the chosen game. */
const nameOf = (key: GuideSwitch): string => GUIDE_SWITCHES[key].name || (titleOf(key)?.textContent ?? "");
/**
 * The fallback uses || because the table marks borrowed words with an empty text, which ?? would
 * let through. If Settings has no such note, the line stays empty.
 */
const lineOf = (key: GuideSwitch): string => GUIDE_SWITCHES[key].line || (noteOf(key)?.textContent ?? "");

/**
 * Empty text draws no paragraph, so callers can pass a note without testing it first.
 */
const note = (text: string, kind = "") => (text ? html`<p class="note ${kind}">${text}</p>` : nothing);

/**
 * Empty while the starters can be chosen. The feature is tested too, so that no reason appears
 * under a switch that isn't drawn.
 */
const lockSentence = (guide: Guide): string =>
  startersLocked(guide) && gameHas(guide.record, "starters") ? startersLockedText() : "";

/**
 * Turning generation4Pokemon on gives { generation4Pokemon: true, randomizer: true } where the
 * game has the randomizer. Turning it off gives { generation4Pokemon: false } alone and leaves the
 * randomizer as it was.
 */
function flip(guide: Guide, key: GuideSwitch, on: boolean): Partial<GuideValues> {
  // The story itself offers no later Pokémon; the randomizer does.
  const isLater = GUIDE_SWITCHES[key].page === "generations";
  const randomizer = isLater && on && gameHas(guide.record, "randomizer") ? { randomizer: true } : {};
  return { [key]: on, ...randomizer };
}

function switchCard(guide: Guide, acts: Acts, key: GuideSwitch, disabled = false) {
  if (!gameHas(guide.record, GUIDE_SWITCHES[key].feature)) return nothing;
  // live compares with the checkbox's real state and not with the last value drawn. Without it, a
  // click that the guide didn't keep would stay visible, as lit-html would see no change to write.
  return html`
    <label class="switch ${disabled ? "faded" : ""}">
      <span class="words"><span>${nameOf(key)}</span><small>${lineOf(key)}</small></span>
      <input
        type="checkbox"
        role="switch"
        data-guide=${key}
        aria-label=${nameOf(key)}
        .checked=${live(guide.values[key])}
        ?disabled=${disabled}
        @change=${({ target }: Event) => acts.change(flip(guide, key, (target as HTMLInputElement).checked))}
      />
    </label>
  `;
}

/**
 * Battle rules have numbers as values and model choices have strings.
 */
type Option = { value: string | number; name: string; line: string; disabled?: boolean };

/**
 * The chosen value is compared with ===, so it must have the same type as the list's values. The
 * handler passes option.value itself and not the input's text, which keeps a number a number. The
 * shared name makes the browser treat the radios as one group.
 */
const options = (
  name: string,
  chosen: string | number,
  list: readonly Option[],
  choose: (value: Option["value"]) => void,
) => html`
  <div class="options">
    ${list.map(
      (option) => html`
        <label class="option">
          <input
            type="radio"
            name=${`guide-${name}`}
            value=${option.value}
            .checked=${live(option.value === chosen)}
            ?disabled=${option.disabled ?? false}
            @change=${() => choose(option.value)}
          />
          <span><strong>${option.name}</strong><small>${option.line}</small></span>
        </label>
      `,
    )}
  </div>
`;

const generations: Draw = (guide, acts) => {
  const { record, values } = guide;
  // The warning's words live in another element of the page and are read at each drawing, so that
  // element has to be up to date before this runs.
  const discNote = element("generations-disc-note");
  // Only the rule with value 3 has an empty name, and it takes the chosen game's.
  const rules = GUIDE_RULES.map((rule) => ({ ...rule, name: rule.name || ownName(record) }));
  const dolls = generationsNamed(guide) && gameHas(record, "pbrAssets");
  return html`
    ${discNote.hidden ? nothing : note(discNote.textContent ?? "", "warning")}
    <div class="rows">
      ${SWITCH_KEYS.filter((key) => GUIDE_SWITCHES[key].page === "generations").map((key) =>
        switchCard(guide, acts, key),
      )}
    </div>
    ${note(storyNote(guide, "generations"), guideOn(guide, "randomizer") ? "" : "warning")}
    ${
      dolls
        ? note(
            "Until they have models of their own, they're Substitute dolls. You choose where their models come from next.",
          )
        : nothing
    }
    <fieldset class="guide-range">
      <legend>Battle rules</legend>
      <p class="muted">How damage, types and abilities work in battle.</p>
      ${options("rules", values.battleRules, rules, (value) => acts.change({ battleRules: Number(value) }))}
    </fieldset>
    ${note(rulesNote(guide))}
  `;
};

function modelRange(guide: Guide, acts: Acts, range: RangeId) {
  const heading = rangeHeading(guide, range);
  // A range without a heading has no Pokémon turned on, so it gets no choice: with only Generation
  // 7 on, gen4 is skipped.
  if (!heading) return nothing;
  const setting = RANGE_SETTINGS[range];
  const ownModels = guide.record.pbr.ownModels;
  // In the own range, "pbr" and "3ds" can't be picked while the record's ownModels is false;
  // "original" stays open. The other ranges are not held back by it.
  const list = RANGE_CHOICES[range].map((choice) => ({
    ...choice,
    name: choice.name || `${ownName(guide.record)}'s own`,
    disabled: range === "own" && choice.value !== "original" && !ownModels,
  }));
  return html`
    <fieldset class="guide-range">
      <legend>${heading.name}</legend>
      <p class="muted">${heading.line}</p>
      ${options(range, guide.values[setting], list, (value) => acts.change({ [setting]: String(value) }))}
    </fieldset>
  `;
}

function modelSource(guide: Guide, id: SourceId) {
  const { heading, button } = GUIDE_SOURCES[id];
  const status = guideSourceStatus(guide, id);
  const choose = async ({ currentTarget }: Event) => {
    // Taken before the await, since the browser clears currentTarget once the event has been
    // handled. The button stays disabled while the action runs, so a second click can't start
    // another.
    const pressed = currentTarget as HTMLButtonElement;
    pressed.disabled = true;
    await action(id === "pbr" ? "choosePbrDisc" : "chooseUsumRom");
    pressed.disabled = false;
  };
  return html`
    <div class="row source ${status.kind === "ok" ? "chosen" : ""}">
      <span class="words">
        <span>${heading}</span>
        <small>${sourceLine(guide, id)}</small>
        <small class="state ${status.kind}">${status.text}</small>
      </span>
      <button type="button" @click=${choose}>
        ${modelFile(guide.record, id).file ? "Choose another" : button}
      </button>
    </div>
  `;
}

const models: Draw = (guide, acts) => html`
  ${(["own", "gen4", "later"] as const).map((range) => modelRange(guide, acts, range))}
  ${
    guideSources(guide).length
      ? html`<div class="rows">${guideSources(guide).map((id) => modelSource(guide, id))}</div>`
      : nothing
  }
  <p class="muted">
    Models are made on your computer, with no Blender needed. Change any of this under Settings → Later
    generations → Pokémon models.
  </p>
`;

const randomizer: Draw = (guide, acts) => {
  // The first key in table order is the randomizer itself. The others are its parts and are faded
  // until it is on, but they keep their own values meanwhile.
  const [main, ...parts] = SWITCH_KEYS.filter((key) => GUIDE_SWITCHES[key].page === "randomizer");
  return html`
    ${note(storyNote(guide, "randomizer"), guideOn(guide, "randomizer") ? "" : "warning")}
    <div class="rows">
      ${main ? switchCard(guide, acts, main) : nothing}
      ${parts.map((key) => switchCard(guide, acts, key, !guide.values.randomizer))}
    </div>
    <p class="muted">
      More choices, like which generations, no legendaries and the seed, are under Settings → Randomizer.
    </p>
  `;
};

/**
 * One text does two jobs for chooseStarters: when lockSentence gives a reason, the switch is
 * disabled and the reason stands below it. For the other keys it is empty, so they stay enabled.
 */
const extras: Draw = (guide, acts) => html`
  <div class="extras">
    ${SWITCH_KEYS.filter((key) => GUIDE_SWITCHES[key].page === "extras").map((key) => {
      const locked = key === "chooseStarters" ? lockSentence(guide) : "";
      return html`${switchCard(guide, acts, key, locked !== "")}${note(locked)}`;
    })}
  </div>
`;

/**
 * turnedOn gets nameOf, so the summary uses the same names as the switches did.
 */
const ready: Draw = (guide, acts) => {
  const { text, warning } = modelsNote(guide);
  return html`
    <section>
      <h3>Turned on</h3>
      <ul class="ticks">${turnedOn(guide, nameOf).map((line) => html`<li>${line}</li>`)}</ul>
    </section>
    ${note(text, warning ? "warning" : "")}
    <section>
      <h3>There's more to find</h3>
      <ul class="finds">
        ${MORE_TO_FIND.filter(({ feature }) => !feature || gameHas(guide.record, feature)).map(
          ({ name, line }) => html`<li><strong>${name}</strong><small>${line}</small></li>`,
        )}
      </ul>
      <button type="button" @click=${acts.moreFeatures}>View more features</button>
    </section>
  `;
};

/**
 * Typed by GuidePageId, so a new page id without a function here fails to compile.
 */
const PAGES: Record<GuidePageId, Draw> = { generations, models, randomizer, extras, ready };

/**
 * Drawing the same page again updates only the parts that changed; another page's template
 * replaces the content.
 */
export function drawGuidePage(guide: Guide, page: GuidePageId, acts: Acts): void {
  render(PAGES[page](guide, acts), element("guide-body"));
}
