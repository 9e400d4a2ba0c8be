import { type ActionMethod, action } from "../../page/actions.ts";
import { refresh } from "../../page/draw.ts";
import { showError } from "../../page/message-bar.ts";
import { current } from "../../page/record.ts";
import { services } from "../../page/services.ts";
import { playValues } from "./play-values.ts";

export function redraw(): void {
  const record = current();
  if (record) refresh(record);
}

/** Runs an action that Play, Back and the choice of the game wait for. */
export async function runWizardAction(method: ActionMethod): Promise<void> {
  playValues.setupPending = method;
  redraw();
  try {
    await action(method, () => void runWizardAction(method));
  } catch (error) {
    showError(error);
  } finally {
    playValues.setupPending = null;
    redraw();
  }
}

/** Plays, after the one question or offer that may be due first; each of those plays by itself. */
export function playOrAsk(): void {
  if (services.askBeforePlay() || services.offerSteam()) return;
  void runWizardAction("launchGame");
}
