/** A control that is switched off while it works loses the focus, and gets it back unless the player has gone on. */

/** What waits for the focus: one control of each dialog, and one of the page, to which the player comes back. */
const waiting = new Map<Element | null, HTMLElement>();
/** What has the focus meanwhile without the player having gone there. */
let standIn: Element | null = null;

const dialogOf = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target.closest("dialog") : null;

/** The control in sight there that waits for the focus. */
export const waitingIn = (part: Element): HTMLElement | undefined =>
  [...waiting.values()].find((control) => part.contains(control) && control.checkVisibility());

/** For a control that the focus is meant for, though it is off just now. */
export function waitForFocus(control: HTMLElement, meanwhile: Element | null = null): void {
  if (!control.matches(":disabled")) return;
  waiting.set(dialogOf(control), control);
  standIn = meanwhile;
}

function giveBack(): void {
  const { activeElement, body } = document;
  // A button of a dialog that has just closed still has the focus, unseen.
  const isFree = activeElement === body || activeElement === standIn || !activeElement?.checkVisibility();
  if (!isFree) return;
  // Only one that is on, in sight and under no dialog takes it.
  for (const control of [...waiting.values()]) control.focus({ preventScroll: true });
}

function goOn({ target }: Event): void {
  const dialog = dialogOf(target);
  if (dialog) waiting.delete(dialog);
  else waiting.clear();
}

export function keepFocus(): void {
  document.addEventListener("focusout", ({ target }) => {
    if (target instanceof HTMLElement) waitForFocus(target);
  });
  document.addEventListener("focusin", goOn);
  document.addEventListener("pointerdown", goOn, true);
  new MutationObserver(giveBack).observe(document, { subtree: true, attributeFilter: ["disabled", "open"] });
}
