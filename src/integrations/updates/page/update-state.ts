import { current } from "../../../page/record.ts";
import { type AnyRecord, isRecord } from "../../../rules/values.ts";
import { type Flow, NOTHING, type Notes, type Plan, plan } from "../update-plan.ts";

/** What the page knows of the update. Only the two stored things outlive a restart. */

export const updates: {
  flow: Flow | null;
  notes: Notes;
  /** Put off: neither the card nor the question before Play comes back in this run. */
  snoozed: boolean;
} = { flow: null, notes: null, snoozed: false };

export function currentPlan(): Plan {
  const record = current();
  return record ? plan(record, updates.notes) : NOTHING;
}

const CONTINUE = "teko.updateContinue";
const BOTH = "teko.updateBoth";

function stored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null");
  } catch {
    return null;
  }
}

function store(key: string, value: unknown): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(value));
  } catch {
    // Then the new launcher offers the game's update instead of going on with it.
  }
}

/** The update that the next launcher is to carry on. */
export function storedFlow(): AnyRecord | null {
  const flow = stored(CONTINUE);
  return isRecord(flow) ? flow : null;
}
export const storeFlow = (flow: AnyRecord | null): void => store(CONTINUE, flow);

export const updatesBoth = (): boolean => stored(BOTH) === 1;
export const setUpdatesBoth = (both: boolean): void => store(BOTH, both ? 1 : null);
