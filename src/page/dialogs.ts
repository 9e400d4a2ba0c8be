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

/** Closes every open dialog, but for those that a selector spares. */
export function closeModal(spared = ":not(*)"): void {
  for (const dialog of openDialogs()) if (!dialog.matches(spared)) dialog.close();
}

/** Shows a dialog in place of any that is open. */
export function showDialog(id: string): void {
  closeModal();
  element<HTMLDialogElement>(id).showModal();
}

/** Buttons marked data-close-modal close the dialog they sit in; a press beside a dialog does nothing. */
export function wireDialogs(): void {
  document.addEventListener("click", (event) => {
    const button = event.target instanceof Element ? event.target.closest("[data-close-modal]") : null;
    button?.closest("dialog")?.close();
  });
}
