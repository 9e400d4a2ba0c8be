import { closeModal } from "./dialogs.ts";
import { button, element, setDisabled, setText, setVisible } from "./dom.ts";
import { errorText, isMarked } from "./errors.ts";
import { waitForFocus } from "./lost-focus.ts";
import { renderOpenglOffer } from "./opengl-offer.ts";

/** Whether it outlasts the page on which it was shown. */
let stays = false;
/** Whether it goes once nothing runs any more. */
let untilFree = false;

/** What failed, to be begun anew. */
let again: (() => void) | null = null;

function offerAgain(repeat: typeof again): void {
  again = repeat;
  setVisible(element("message-again"), repeat !== null);
  // A control that is off can wait for the focus.
  setDisabled(button("message-again"), repeat === null);
}

/** Shows one message, which goes with the page that is open; an empty text hides the bar. */
export function setMessage(text: string, error = false, lasting = false): void {
  const bar = element("message");
  stays = lasting;
  untilFree = false;
  offerAgain(null);
  setText(element("message-text"), text);
  renderOpenglOffer();
  setVisible(bar, text !== "");
  bar.classList.toggle("error", error);
  // Nothing has come of it yet that a tick could stand for.
  bar.classList.toggle("under-way", !error && text.endsWith("…"));
}

export const messageText = (): string => element("message-text").textContent ?? "";

export function leaveMessage(): void {
  if (!stays) setMessage("");
}

/** Nothing runs any more: what was refused for that could be done now. */
export function dropAnswered(): void {
  if (untilFree) setMessage("");
}

export function tryAgain(): void {
  again?.();
  // Should the same fail again.
  waitForFocus(button("message-again"));
}

/** Every failure the page meets ends here, in the main process's own words. */
export function showError(error: unknown, repeat?: () => void): void {
  // The offer to send the logs arrives just before the failure it belongs to, and an update under way tells its own.
  closeModal("#report-dialog, #update-modal[data-mode=progress], [data-unsaved]");
  setMessage(errorText(error), true);
  untilFree = isMarked(error, "BusyError");
  if (repeat && isMarked(error, "PassingError")) offerAgain(repeat);
}
