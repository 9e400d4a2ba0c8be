/** A control that is switched off while it works loses the focus, and gets it back unless the player has gone on. */

let lost: HTMLElement | null = null;
/** What has the focus meanwhile without the player having gone there. */
let standIn: Element | null = null;

/** What lost the focus that way, as long as it is in sight. */
export const waitingForFocus = (): HTMLElement | null => (lost?.checkVisibility() ? lost : null);

/** For a control that the focus is meant for, though it is off just now. */
export function waitForFocus(control: HTMLElement, meanwhile: Element | null = null): void {
  if (!control.matches(":disabled")) return;
  lost = control;
  standIn = meanwhile;
}

function giveBack(): void {
  const { activeElement, body } = document;
  if (activeElement === body || activeElement === standIn) lost?.focus({ preventScroll: true });
}

export function keepFocus(): void {
  document.addEventListener("focusout", ({ target }) => {
    if (target instanceof HTMLElement) waitForFocus(target);
  });
  document.addEventListener("focusin", ({ target }) => {
    // From a dialog that opens meanwhile the player comes back.
    const dialog = target instanceof Element ? target.closest("dialog") : null;
    if (!dialog || dialog.contains(lost)) lost = null;
  });
  document.addEventListener("pointerdown", () => (lost = null), true);
  new MutationObserver(giveBack).observe(document, { subtree: true, attributeFilter: ["disabled", "open"] });
}
