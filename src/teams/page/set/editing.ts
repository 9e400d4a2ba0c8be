/** What the parts of a set's editor work on. The team builder and the save editor both draw them. */
import { html, nothing, type TemplateResult } from "lit-html";
import { FIRST_FORM } from "../../../generations/numbering.ts";
import { type Sprite, sprite } from "../../../page/parts/sprite-tile.ts";
import { typePills } from "../../../page/parts/type-pill.ts";
import { formOfRow } from "../../../rules/form-rows.ts";
import type { TeamSet } from "../../../rules/team-sets.ts";
import type { ListedPokemon, SpeciesFacts } from "../../battle-data/offers.ts";
import type { PartyOffer } from "../../party-offer.ts";

type SetValues = Omit<TeamSet, "ball">;

type Pictured = Omit<ListedPokemon, "abilities">;

export type Editing = {
  /** Changed in place. */
  set: SetValues;
  speciesName: string;
  listed: Pictured | undefined;
  facts: SpeciesFacts | undefined;
  learnset: ReadonlyMap<number, string>;
  offer: Pick<PartyOffer, "generation" | "moves" | "items" | "battleRules" | "categoryOf">;
  /** For what it has that the offer hasn't. */
  moveName(id: number): string | undefined;
  itemName(id: number): string | undefined;
  /** In place of the held item's description. */
  itemNote?: string;
  locked?: readonly (keyof SetValues)[];
  /** What the editor is drawn in. */
  root: ParentNode;
  redraw(): void;
};

export function change({ set, redraw }: Editing, changes: Partial<SetValues>): void {
  Object.assign(set, changes);
  redraw();
}

/** Gives the focus to the first of the controls with these labels that can take it. */
export function focusOn(root: ParentNode, ...labels: string[]): void {
  const controls = labels.map((label) => root.querySelector<HTMLElement>(`[aria-label="${label}"]:enabled`));
  const control = controls.find(Boolean);
  control?.focus();
  if (control instanceof HTMLInputElement) control.select();
}

/** A form has its species' number. */
export const nationalOf = ({ id, national }: Pictured): number =>
  national >= FIRST_FORM ? (formOfRow(id)?.national ?? national) : national;

export const numberText = (pokemon: Pictured): string => `#${String(nationalOf(pokemon)).padStart(3, "0")}`;

export const setSprite = (
  listed: Pictured | undefined,
  shiny: boolean,
  size: Sprite["size"],
  shadow = false,
) => sprite({ src: (shiny && listed?.spriteShiny) || listed?.sprite, size, marks: { shiny, shadow } });

export function setHead(
  { set, listed, speciesName }: Editing,
  beside: unknown,
  shadow = false,
): TemplateResult {
  return html`<div class="set-head" data-type=${listed?.types[0]?.toLowerCase() ?? nothing}>
    ${setSprite(listed, set.shiny, "large", shadow)}
    <div class="set-who">
      <h3>${speciesName} <small class="muted figures">${listed ? numberText(listed) : ""}</small></h3>
      ${typePills(listed?.types ?? [], { small: true })}
    </div>
    ${beside}
  </div>`;
}

export const labelled = (label: string, control: unknown, doc?: string): TemplateResult =>
  html`<div class="set-field">
    <label><span>${label}</span>${control}</label>${doc === undefined ? nothing : html`<small>${doc}</small>`}
  </div>`;
