import type { Bindings } from "../../settings/bindings.ts";
import { teko } from "../bridge.ts";
import { noteChange, refresh } from "../draw.ts";
import { showError } from "../message-bar.ts";
import { current } from "../record.ts";
import { controlOf, isOn, valueIn } from "./settings-controls.ts";
import { PERCENT_KEYS, SELECTS, SWITCHES } from "./settings-keys.ts";
import { mechanicsValue } from "./settings-mechanics.ts";

/** The keys and controller buttons that the player changed, as the Controls tab keeps them. */
export const bindings: { keyBindings: Bindings; padBindings: Bindings } = {
  keyBindings: {},
  padBindings: {},
};

/** Every control as it stands. */
function settingsValue(): Record<string, unknown> {
  const payload: Record<string, unknown> = { ...bindings };
  for (const key of PERCENT_KEYS) payload[key] = Number(controlOf(key).value);
  payload.graphicsPreset = controlOf("graphicsPreset").value;
  for (const key of SELECTS) payload[key] = valueIn(key);
  for (const key of SWITCHES) payload[key] = isOn(key);
  return { ...payload, ...mechanicsValue(payload.battleRules) };
}

let changing = false;
/** True while the controls are written from a record: nothing the drawing does is saved. */
export function setChanging(value: boolean): void {
  changing = value;
}

let sent = 0;
let answered = 0;

/**
 * While a save is on its way the controls are ahead of every record, so drawing leaves them alone:
 * another change made meanwhile would be undone, and lost with the next save.
 */
export const controlsAreAhead = (): boolean => answered < sent;

export async function saveSettings(): Promise<void> {
  // Before the first record the controls hold the document's values, not the player's.
  if (changing || !current()) return;
  sent += 1;
  const save = sent;
  noteChange();
  try {
    const answer = await teko.saveSettings(settingsValue());
    // An answer overtaken by a later save's is older than what is drawn.
    if (save < answered) return;
    answered = save;
    refresh(answer);
  } catch (error) {
    answered = Math.max(answered, save);
    const record = current();
    if (record) refresh(record);
    showError(error);
  }
}
