/** Text fields reached by a controller: read-only until the player asks to type. */

export type TextField = HTMLInputElement | HTMLTextAreaElement;

const TYPED = new Set(["text", "search", "email", "url", "tel", "password", "number"]);

const typed = (element: unknown): element is TextField =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && TYPED.has(element.type));

/** A field that offers a list of choices. */
export const combobox = (element: unknown): element is TextField =>
  typed(element) && element.getAttribute("role") === "combobox";

export const listed = (element: Element): boolean => element.getAttribute("aria-expanded") === "true";

const marked = (element: unknown, mark: "gamepadHeld" | "gamepadTyping"): element is TextField =>
  typed(element) && element.dataset[mark] !== undefined;
export const isHeld = (element: unknown): element is TextField => marked(element, "gamepadHeld");
export const isTyping = (element: unknown): element is TextField => marked(element, "gamepadTyping");

/** A writable text field that gets focus makes a Steam Deck put its keyboard over half the page. */
export function hold(element: unknown): void {
  if (!typed(element) || element.readOnly || element.dataset.gamepadTyping !== undefined) return;
  element.readOnly = true;
  element.dataset.gamepadHeld = "";
  element.addEventListener("blur", () => release(element), { once: true });
}

export function release(element: unknown): boolean {
  if (!isHeld(element)) return false;
  delete element.dataset.gamepadHeld;
  element.readOnly = false;
  return true;
}

/** The focus is given afresh, which is what brings up the on-screen keyboard. */
export function startTyping(field: TextField): void {
  if (!release(field)) return;
  field.blur();
  field.dataset.gamepadTyping = "";
  field.addEventListener("blur", () => delete field.dataset.gamepadTyping, { once: true });
  field.focus({ preventScroll: true });
}

export function endTyping(field: TextField): void {
  delete field.dataset.gamepadTyping;
  hold(field);
}

/** True when nothing on the page took the key for its own. */
export const pressKey = (element: Element, key: string): boolean =>
  element.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));

/** Chooses the next enabled option, around the end. */
export function cycle(list: HTMLSelectElement, step: 1 | -1): void {
  const { length } = list.options;
  let index = list.selectedIndex;
  for (let tries = 0; tries < length; tries += 1) {
    index = (index + step + length) % length;
    const option = list.options[index];
    if (!option || option.disabled || option.hidden) continue;
    if (index === list.selectedIndex) return;
    list.selectedIndex = index;
    list.dispatchEvent(new Event("change", { bubbles: true }));
    return;
  }
}

export function slide(range: HTMLInputElement, step: 1 | -1): void {
  const before = range.value;
  // A slider of very fine steps says how many of them a press takes.
  const steps = Number(range.dataset.gamepadSteps) || 1;
  if (step > 0) range.stepUp(steps);
  else range.stepDown(steps);
  if (range.value === before) return;
  range.dispatchEvent(new Event("input", { bubbles: true }));
  range.dispatchEvent(new Event("change", { bubbles: true }));
}
