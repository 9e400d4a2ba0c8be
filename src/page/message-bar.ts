import { closeModal } from "./dialogs.ts";
import { element, setText, setVisible } from "./dom.ts";
import { errorText } from "./errors.ts";
import { renderOpenglOffer } from "./opengl-offer.ts";

/** Shows one message; an empty text hides the bar. */
export function setMessage(text: string, error = false): void {
  const bar = element("message");
  setText(element("message-text"), text);
  renderOpenglOffer();
  setVisible(bar, text !== "");
  bar.classList.toggle("error", error);
}

export const messageText = (): string => element("message-text").textContent ?? "";

/** Every failure the page meets ends here, in the main process's own words. */
export function showError(error: unknown): void {
  // The offer to send the logs arrives just before the failure it belongs to.
  closeModal("#report-dialog, [data-unsaved]");
  setMessage(errorText(error), true);
}
