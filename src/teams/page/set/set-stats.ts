/** A set's nature, EVs and IVs, and the stats that come of them. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { withField } from "../../../page/parts/choice.ts";
import { listField } from "../../../page/parts/list-field.ts";
import { keptTo, numberField } from "../../../page/parts/number-field.ts";
import { searchKey } from "../../../rules/search-key.ts";
import {
  defaultSet,
  EV_MAX,
  EV_TOTAL,
  HIDDEN_POWER_TYPES,
  hiddenPowerIvs,
  IV_MAX,
  NATURES,
  natureEffect,
  natureLabel,
  STAT_NAMES,
  stats,
} from "../../../rules/team-sets.ts";
import { change, type Editing, focusOn, labelled } from "./editing.ts";

/** So many EVs make one point at level 100. */
const EV_STEP = 4;
/**
 * The base stat at which the bar is full; higher ones are held at 100. A base of 51 gives 51 /
 * 255, so 20.
 */
const FULL_BAR = 255;

/**
 * Goes below zero when a set has more EVs than the total allows, and callers have to allow for
 * that. With 252, 252 and 4 spent of 510, 2 are left.
 */
const evsLeft = (evs: readonly number[]): number => evs.reduce((left, ev) => left - ev, EV_TOTAL);

/**
 * `value` is the text's place in the whole list, not among the matches, so `onPick` can use it
 * directly as a nature's number or an index into the Hidden Power types.
 */
const matching = (texts: readonly string[], search: string) =>
  texts.flatMap((text, value) => (searchKey(text).includes(search) ? [{ value, cells: [text] }] : []));

/**
 * Once a nature is settled, the focus goes on to the first number of the stat table.
 */
function natureField(editing: Editing): TemplateResult {
  const field = listField({
    label: "Nature",
    text: natureLabel(editing.set.nature),
    value: editing.set.nature,
    disabled: editing.locked?.includes("nature"),
    rows: (search) =>
      matching(
        NATURES.map((_, nature) => natureLabel(nature)),
        search,
      ),
    onPick: (nature) => change(editing, { nature }),
    onNext: () => focusOn(editing.root, "HP EVs"),
  });
  return labelled("Nature", field);
}

/** A list field, since a controller steps through a select and would never get past the first type. */
const hiddenPowerField = (editing: Editing): TemplateResult =>
  listField({
    label: "Set IVs for Hidden Power…",
    placeholder: "Set IVs for Hidden Power…",
    text: "",
    disabled: editing.locked?.includes("ivs"),
    rows: (search) =>
      matching(
        HIDDEN_POWER_TYPES.map((type) => `Hidden Power ${type}`),
        search,
      ),
    // `type` is an index into `HIDDEN_POWER_TYPES`. When `hiddenPowerIvs` has no answer for a
    // type, the set keeps the IVs it has. The field's text stays empty, as it carries out an
    // action and holds no value.
    onPick: (type) =>
      change(editing, { ivs: hiddenPowerIvs(HIDDEN_POWER_TYPES[type] ?? "") ?? editing.set.ivs }),
  });

/**
 * `effect` may be missing, and then the name is drawn plain. `up` and `down` are places in the
 * same order as `STAT_NAMES`.
 */
function statName(name: string, stat: number, nature: number): TemplateResult {
  const effect = natureEffect(nature);
  if (effect?.up === stat) return html`<span class="raised" title="Raised by its nature">${name} +</span>`;
  if (effect?.down === stat)
    return html`<span class="lowered" title="Lowered by its nature">${name} −</span>`;
  return html`<span>${name}</span>`;
}

function statRow(editing: Editing, stat: number, value: number): TemplateResult {
  const { set, listed, root } = editing;
  // The slice starts at this stat, so its second entry is the one below. The last stat has no
  // `next`, and so its number fields get no `onNext`.
  const [name = "", next] = STAT_NAMES.slice(stat);
  // A species that isn't listed counts as 0 here, which draws an empty bar.
  const base = listed?.stats[stat] ?? 0;
  const ev = set.evs[stat] ?? 0;
  // The stat's own EVs are added back to what is left, since they are about to be replaced. With
  // 508 of 510 spent, 4 of them here, asking for 252 gives 2 + 4 = 6. In an overspent set the
  // inner sum can be negative, so it is held at 0. The slider's `live` compares with where the
  // slider really stands, so a drag past the cap is put back on the next draw even if `ev` is
  // unchanged.
  const setEv = (wanted: number) =>
    change(editing, { evs: set.evs.with(stat, Math.min(wanted, Math.max(0, evsLeft(set.evs) + ev))) });
  // The slider is for mouse and controller: Tab goes from number to number.
  return html`<div class="stat-row">
    ${statName(name, stat, set.nature)}
    <span class="stat-value">${base}</span>
    <span class="stat-track" aria-hidden="true" .style=${`--percent: ${Math.min(1, base / FULL_BAR) * 100}`}
      ><span class="stat-fill"></span
    ></span>
    <input
      type="range"
      tabindex="-1"
      aria-label="${name} EVs slider"
      min="0"
      max=${EV_MAX}
      step=${EV_STEP}
      .style=${`--filled: ${(ev / EV_MAX) * 100}%`}
      .value=${live(String(ev))}
      @input=${withField((slider) => setEv(keptTo(slider.value, 0, EV_MAX)))}
    />
    ${numberField({
      label: `${name} EVs`,
      value: ev,
      most: EV_MAX,
      onChange: setEv,
      onNext: next && (() => focusOn(root, `${next} EVs`)),
    })}
    ${numberField({
      label: `${name} IVs`,
      value: set.ivs[stat] ?? 0,
      most: IV_MAX,
      disabled: editing.locked?.includes("ivs"),
      onChange: (iv) => change(editing, { ivs: set.ivs.with(stat, iv) }),
      onNext: next && (() => focusOn(root, `${next} IVs`)),
    })}
    <strong class="stat-total">${value}</strong>
  </div>`;
}

/** `beside` stands at the heading's end. */
export function statsSection(editing: Editing, level: number, beside: unknown = nothing): TemplateResult {
  const { set, listed, locked } = editing;
  // Below one step nothing useful can be bought, so the line is marked done at 3 or less. That
  // includes an overspent set, whose negative remainder is shown as 0.
  const left = evsLeft(set.evs);
  // A fresh set of the same species supplies the values for "Clear EVs" and "All IVs 31". Only the
  // one field is taken by each button, so nature and moves stay.
  const { evs, ivs } = defaultSet(set.species);
  return html`<section class="set-stats">
    <div class="spread"><h4>Stats</h4>${beside}</div>
    ${natureField(editing)}
    <div class="stat-table figures">
      <div class="stat-row stat-heads" aria-hidden="true">
        <span>Base</span><span>EVs</span><span>IVs</span><span>Lv. ${level}</span>
      </div>
      ${stats(listed?.stats ?? [], set, level).map((value, stat) => statRow(editing, stat, value))}
    </div>
    <div class="actions">
      <p class="evs-left figures ${left < EV_STEP ? "done" : ""}">${Math.max(0, left)} EVs left of 510</p>
      <button type="button" class="small" @click=${() => change(editing, { evs })}>Clear EVs</button>
      <button type="button" class="small" ?disabled=${locked?.includes("ivs")} @click=${() => change(editing, { ivs })}>
        All IVs 31
      </button>
    </div>
    ${hiddenPowerField(editing)}
    <p class="number-hint">On a number, the shoulder buttons step it down and up.</p>
  </section>`;
}
