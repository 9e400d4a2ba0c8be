/** What all modes of the Online page draw from, and how they change it. */
import { teko } from "../../page/bridge.ts";
import { messageText, setMessage, showError } from "../../page/message-bar.ts";
import { saver } from "../../page/saving.ts";
import type { OnlineSetup } from "../../settings/online-setup.ts";
import type { OnlineState } from "../online-state.ts";

export type Mode = "coop" | "battles" | "replays";

export const held: {
  /** The main process's last word, with the setup as the player has it now. */
  state: OnlineState | null;
  /** How many states were taken, to tell an answer that others have overtaken. */
  taken: number;
  /** Null until the first switch; Co-op Story shows then. */
  mode: Mode | null;
  /** The last battle's outcome was put away. */
  dismissed: boolean;
} = { state: null, taken: 0, mode: null, dismissed: false };

let draw = (): void => {};
export const redraw = (): void => draw();

export function drawWith(drawPage: () => void): void {
  draw = drawPage;
}

/** No room can be made or joined now. */
export const isBusy = ({ ready, battle }: OnlineState): boolean => Boolean(ready || battle);

/** What the last request said, and the last battle's outcome, make way for the next. */
export function clearWords(): void {
  setMessage("");
  held.dismissed = true;
  redraw();
}

/** What the message says until the setup is saved after all. */
let notSaved = "";

const saving = saver({
  send: async () => held.state && teko.onlineSave(held.state.setup),
  saved(state) {
    if (notSaved && messageText() === notSaved) setMessage("");
    notSaved = "";
    if (state) takeState(state);
  },
  failed(error) {
    showError(error);
    notSaved = messageText();
  },
  delay: 200,
});

export function takeState(state: OnlineState): void {
  const before = held.state;
  held.state = before && saving.unsaved() ? { ...state, setup: before.setup } : state;
  held.taken++;
  if (state.result?.message !== before?.result?.message) held.dismissed = false;
  if (state.battle && !before?.battle) held.mode = state.battle.role === "replay" ? "replays" : "battles";
  redraw();
}

/** `change` is given the setup as it stands then, which a dialog's opener can't know. */
export function changeSetup(
  change: Partial<OnlineSetup> | ((setup: OnlineSetup) => Partial<OnlineSetup>),
): void {
  if (!held.state) return;
  const { setup } = held.state;
  const changed = typeof change === "function" ? change(setup) : change;
  held.state = { ...held.state, setup: { ...setup, ...changed } };
  saving.changed();
  redraw();
}

/** The main process takes the party and the rules from the saved setup, so that is saved first. */
export async function enterRoom(ask: () => Promise<unknown>): Promise<void> {
  clearWords();
  if (await saving.flush()) await ask().catch(showError);
}
