/** The mechanics and types that a room plays on top of its battle rules. */
import { html, nothing, type TemplateResult } from "lit-html";
import { chosenMechanics, type RoomRules } from "../../../rules/formats.ts";
import { changesFrom, MECHANICS } from "../../../rules/mechanics.ts";
import type { OnlineState } from "../../online-state.ts";
import { checkBox } from "../buttons-and-fields.ts";
import { changeSetup, isBusy } from "../page-state.ts";

function mechanicBoxes(rules: RoomRules, disabled: boolean): TemplateResult[] {
  // The type chart is left out because mechanicsFold draws its own box for it. Mechanics marked
  // engine are offered from rules 4 on, so rules 3 don't show them.
  const offered = MECHANICS.filter(
    ({ id, engine }) => id !== "gen6Types" && (!engine || rules.battleRules >= 4),
  );
  const chosen = chosenMechanics(rules);
  function change(changed: string, on: boolean): void {
    // Rebuilds the whole list of ticks from the boxes on offer: the changed one takes its new
    // value and the rest keep theirs. A chosen mechanic that isn't offered drops out here.
    const ticked = offered.map(({ id }) => id).filter((id) => (id === changed ? on : chosen.includes(id)));
    // What is saved is the difference from the battle rules, not the ticks themselves. gen6Types
    // is taken out because the setup keeps it apart, as fairy.
    const { gen6Types: _, ...mechanics } = changesFrom(rules.battleRules, ticked);
    changeSetup({ mechanics });
  }
  return offered.map(({ id, name, generation, note }) =>
    checkBox({
      label: `${name} (Gen ${generation})`,
      note,
      checked: chosen.includes(id),
      disabled,
      onChange: (on) => change(id, on),
    }),
  );
}

export function mechanicsFold(state: OnlineState, rules: RoomRules): TemplateResult {
  const { setup, fairySupported, mechanicsSupported } = state;
  // The comparison with 6 is made first, so this asks whether the types differ from what the rules
  // have. Two changed mechanics and Fairy switched on under rules 4 count as 3; Fairy under rules
  // 6 counts as no change.
  const changed = Object.keys(rules.mechanics ?? {}).length + Number(rules.fairy !== rules.battleRules >= 6);
  // One supported part is enough to show the fold. Without mechanics it holds the type box alone.
  return html`<details class="fold" ?hidden=${!fairySupported && !mechanicsSupported}>
    <summary>Customize rules <small>${changed ? `${changed} changed from the rules` : "As the rules have them"}</small></summary>
    <div class="option-grid wide">
      ${checkBox({
        label: "Gen 6 types",
        note: "The Fairy type and Gen 6's type chart.",
        title: fairySupported ? undefined : "Update the game from the Play page to battle with Gen 6 types.",
        checked: setup.fairy && fairySupported,
        disabled: !fairySupported || isBusy(state),
        onChange: (fairy) => changeSetup({ fairy }),
      })}
      ${mechanicsSupported ? mechanicBoxes(rules, isBusy(state)) : nothing}
    </div>
  </details>`;
}
