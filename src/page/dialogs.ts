import { element } from "./dom.ts";

const openDialogs = (): HTMLDialogElement[] => [
  ...document.querySelectorAll<HTMLDialogElement>("dialog.launcher-modal[open]"),
];

/** The last open dialog in document order, or null. */
export const openDialog = (): HTMLDialogElement | null => openDialogs().at(-1) ?? null;

/** The menu that has dropped from a button, or null. */
export const openMenu = (): HTMLElement | null => document.querySelector('[popover=""]:popover-open');

/** Whether something lies over the page, which Escape closes first. */
export const isCovered = (): boolean => openDialog() !== null || openMenu() !== null;

/**
 * Closes every open dialog, but for those that a selector spares. Only the player's own hand takes away what they are
 * in the middle of, such as a Pokémon being edited.
 */
export function closeModal(spared = "[data-unsaved]"): void {
  for (const dialog of openDialogs()) if (!dialog.matches(spared)) dialog.close();
}

/** The player's own way out of a dialog. One that asks something first refuses its `cancel` event, and stays. */
function leave(dialog: HTMLDialogElement | null | undefined): void {
  if (dialog?.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
}

export const leaveDialog = (): void => leave(openDialog());

/** From the top, down to one that stays. */
export function leaveDialogs(): void {
  for (const dialog of openDialogs().toReversed()) {
    leave(dialog);
    if (dialog.open) return;
  }
}

/** Shows a dialog over any that is open: last in the document, too, where a controller looks for the one on top. */
export function showOver(dialog: HTMLDialogElement): void {
  if (dialog.open) return;
  if (openDialog()) document.body.append(dialog);
  dialog.showModal();
}

/** Shows a dialog in place of any that is open. */
export function showDialog(id: string): void {
  closeModal();
  showOver(element(id));
}

/** The second half of a double click must not press what the first has opened under it, or uncovered. */
function wireDoubleClicks(): void {
  let pressedIn: Element | null = null;
  const take = (event: MouseEvent) => {
    const place = event.target instanceof Element ? event.target.closest("dialog, .page") : null;
    if (event.detail < 2) pressedIn = place;
    if (place === pressedIn) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  document.addEventListener("click", take, true);
}

/** Left to itself, the browser closes a dialog on the second Escape without asking it. */
function wireEscape(): void {
  // After everything in the page that the key may close first.
  window.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing || !event.isTrusted) return;
    if (openMenu() || !openDialog()) return;
    event.preventDefault();
    if (!event.repeat) leaveDialog();
  });
}

/** Buttons marked data-close-modal close the dialog they sit in; a press beside a dialog does nothing. */
export function wireDialogs(): void {
  wireDoubleClicks();
  wireEscape();
  document.addEventListener("click", (event) => {
    const button = event.target instanceof Element ? event.target.closest("[data-close-modal]") : null;
    leave(button?.closest("dialog"));
  });
}
