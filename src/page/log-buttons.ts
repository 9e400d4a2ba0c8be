/*
 * Connects the buttons of the activity log, and those elsewhere that act on it, to the drawer, the
 * message bar and the stop actions. Copying reports its outcome beside the button, while a failed
 * save goes to the message bar.
 */
import { runAction } from "./actions.ts";
import { teko } from "./bridge.ts";
import { element, onClick, setText } from "./dom.ts";
import { errorText } from "./errors.ts";
import {
  consoleOpen,
  setConsoleOpen,
  showActivityLog,
  toggleExpanded,
  toggleFollowing,
  wireScrolling,
} from "./log-drawer.ts";
import { setMessage, showError, tryAgain } from "./message-bar.ts";
import { current } from "./record.ts";

async function copyLog(): Promise<void> {
  const button = element<HTMLButtonElement>("console-copy");
  const label = button.querySelector(".label");
  const result = element("console-result");
  // Off until the copy has ended, so a second one can't start; the catch below makes sure that the
  // button is switched on again after a failure too.
  button.disabled = true;
  setText(label, "Copy log");
  setText(result, "");
  try {
    const { isWhole } = await teko.copyActivityLog();
    const cut = "Copied without the middle of this long log. Save log keeps all of it.";
    setText(result, isWhole ? "Full session copied." : cut);
    setText(label, "Copied");
  } catch (error) {
    setConsoleOpen(true);
    setText(result, `Could not copy log: ${errorText(error)}`);
  }
  button.disabled = false;
}

/** The drawer's own buttons, and those elsewhere that open it. */
export function wireLogButtons(): void {
  onClick("console-toggle", () => setConsoleOpen(!consoleOpen()));
  onClick("console-close", () => setConsoleOpen(false));
  onClick("console-expand", toggleExpanded);
  onClick("console-follow", toggleFollowing);
  onClick("console-copy", () => void copyLog());
  onClick("console-save", () => void teko.saveActivityLog().catch(showError));
  // The state is read at the click, not when wired: with something active it is stopped, otherwise
  // the game left from before.
  for (const id of ["play-stop", "console-stop"])
    onClick(id, () => runAction(current()?.active ? "stop" : "stopGameFromBefore"));
  onClick("message-activity", showActivityLog);
  onClick("message-again", tryAgain);
  element("task-log").addEventListener("click", showActivityLog);
  onClick("message-close", () => setMessage(""));
  wireScrolling();
}
