/** What all modes of the Online page draw from, and how they change it. */
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { saver } from "../../page/saving.ts";
import type { OnlineSetup } from "../../settings/online-setup.ts";
import type { OnlineState } from "../online-state.ts";

export type Mode = "coop" | "battles" | "replays";
type ResultLine = { text: string; kind: "outcome" | "won" | "failure" };

export const held: {
  /** The main process's last word, with the setup as the player has it now. */
  state: OnlineState | null;
  /** How many states were taken, to tell an answer that others have overtaken. */
  taken: number;
  /** Null until the first switch; Co-op Story shows then. */
  mode: Mode | null;
  result: ResultLine | null;
} = { state: null, taken: 0, mode: null, result: null };

let draw = (): void => {};
export const redraw = (): void => draw();

export function drawWith(drawPage: () => void): void {
  draw = drawPage;
}

/** No room can be made or joined now. */
export const isBusy = ({ ready, battle }: OnlineState): boolean => Boolean(ready || battle);

export function clearResult(): void {
  held.result = null;
  redraw();
}

export function showFailure(error: unknown): void {
  held.result = { text: errorText(error), kind: "failure" };
  redraw();
}

/** Shown until the setup is saved after all. */
let notSaved: ResultLine | null = null;

const saving = saver({
  send: async () => held.state && teko.onlineSave(held.state.setup),
  saved(state) {
    if (held.result === notSaved) held.result = null;
    if (state) takeState(state);
  },
  failed(error) {
    showFailure(error);
    notSaved = held.result;
  },
  delay: 200,
});

/** An outcome is shown as it comes, not with every state: it would cover a later refusal. */
function followOutcome(before: OnlineState | null, { result }: OnlineState): void {
  if (result?.message === before?.result?.message) return;
  if (result) held.result = { text: result.message, kind: result.won ? "won" : "outcome" };
  else if (held.result?.kind !== "failure") held.result = null;
}

export function takeState(state: OnlineState): void {
  const before = held.state;
  held.state = before && saving.unsaved() ? { ...state, setup: before.setup } : state;
  held.taken++;
  followOutcome(before, state);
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
  clearResult();
  if (await saving.flush()) await ask().catch(showFailure);
}
