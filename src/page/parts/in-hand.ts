import { noChange } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";

/** The field that the player is in the middle of changing: a text being typed, a slider being dragged. */
let held: EventTarget | null = null;

const letGo = (): void => {
  held = null;
};
window.addEventListener("input", ({ target }) => (held = target), true);
for (const end of ["change", "blur"]) window.addEventListener(end, letGo, true);
// A drag that ends where it began is no change.
window.addEventListener(
  "pointerup",
  () => held instanceof HTMLInputElement && held.type === "range" && letGo(),
);

/** Whatever is drawn meanwhile must leave it alone. */
export const isInHand = (field: Element): boolean => field === held;

/** Has what was typed so far count, as leaving the field would. */
export const takeTyped = (): void => void held?.dispatchEvent(new Event("change", { bubbles: true }));

/** Gives a text or number field its value, unless the player has it in hand. */
export const unlessInHand = directive(
  class extends Directive {
    render = (_value: string) => noChange;

    override update({ element: field }: ElementPart, [value]: [string]) {
      if (field instanceof HTMLInputElement && !isInHand(field) && field.value !== value) field.value = value;
      return noChange;
    }
  },
);
