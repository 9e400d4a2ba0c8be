import { html, render } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { StateRecord } from "../../main/state-record.ts";
import { changesFrom, MECHANICS, preset } from "../../rules/mechanics.ts";
import { element, setText } from "../dom.ts";
import { fill, isOn } from "./settings-controls.ts";

const GEN_6_TYPES = "gen6Types";
const rulesOf = (value: unknown): number => Number(value) || 3;

const switches = () => [...element("mechanics-list").querySelectorAll<HTMLInputElement>("[data-mechanic]")];

/** The rules the switches below were drawn for. */
let drawnRules = 3;

/** The single changes to the battle rules; Gen 6 types have a switch of their own. */
export function renderMechanics({ config: { settings }, active }: StateRecord): void {
  drawSwitches(rulesOf(settings.battleRules), settings.mechanics, active !== null);
  const changed = Object.keys(settings.mechanicChanges).length;
  setText(element("mechanics-count"), changed ? `· ${changed} changed` : "");
}

/** Shows new rules' switches ahead of their save, so that one switched meanwhile is a change to those rules. */
export function followRules(chosen: unknown): void {
  const rules = rulesOf(chosen);
  if (rules === drawnRules) return;
  fill("fairyType", mechanicsValue(rules).fairyType);
  drawSwitches(rules, preset(rules), false);
}

function drawSwitches(rules: number, mechanics: readonly string[], locked: boolean): void {
  drawnRules = rules;
  const on = new Set(mechanics);
  render(
    // Those of the later battle engine are there for the search also while the rules chosen can't have them.
    MECHANICS.filter(({ id }) => id !== GEN_6_TYPES).map(
      ({ id, name, generation, note, engine }) => html`
        <label class="switch" ?hidden=${engine && rules < 4}>
          <span class="words"><span>${name}</span><small>Gen ${generation}. ${note}</small></span>
          <input
            type="checkbox"
            role="switch"
            aria-label=${name}
            data-mechanic=${id}
            .checked=${live(on.has(id))}
            ?disabled=${locked}
          />
        </label>
      `,
    ),
    element("mechanics-list"),
  );
}

/**
 * What the player's switches change about the rules chosen. New rules play as they are, and Gen 6 types
 * come and go with the rules that have them.
 */
export function mechanicsValue(chosen: unknown) {
  const rules = rulesOf(chosen);
  const types = isOn("fairyType");
  if (rules !== drawnRules)
    return { mechanicChanges: {}, fairyType: rules >= 6 || (drawnRules < 6 && types) };
  const on = switches().flatMap(({ checked, dataset }) => (checked ? [dataset.mechanic ?? ""] : []));
  return { mechanicChanges: changesFrom(rules, types ? [...on, GEN_6_TYPES] : on), fairyType: types };
}
