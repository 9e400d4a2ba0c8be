import { closeModal } from "./dialogs.ts";
import { element, setText, setVisible } from "./dom.ts";
import { errorText, isForNow } from "./errors.ts";
import { renderOpenglOffer } from "./opengl-offer.ts";

/** Whether it outlasts the page on which it was shown. */
let stays = false;
/** Whether it goes once nothing runs any more. */
let untilFree = false;

/** Shows one message, which goes with the page that is open; an empty text hides the bar. */
export function setMessage(text: string, error = false, lasting = false): void {
  const bar = element("message");
  stays = lasting;
  untilFree = false;
  setText(element("message-text"), text);
  renderOpenglOffer();
  setVisible(bar, text !== "");
  bar.classList.toggle("error", error);
}

export const messageText = (): string => element("message-text").textContent ?? "";

export function leaveMessage(): void {
  if (!stays) setMessage("");
}

/** Nothing runs any more: what was refused for that could be done now. */
export function dropAnswered(): void {
  if (untilFree) setMessage("");
}

/** Every failure the page meets ends here, in the main process's own words. */
export function showError(error: unknown): void {
  // The offer to send the logs arrives just before the failure it belongs to.
  closeModal("#report-dialog, [data-unsaved]");
  setMessage(errorText(error), true);
  untilFree = isForNow(error);
}
