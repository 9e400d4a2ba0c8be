import { current } from "../../../page/record.ts";
import { recall, remember } from "../../../page/storage.ts";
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

/** The update that the next launcher is to carry on. */
export function storedFlow(): AnyRecord | null {
  try {
    const flow: unknown = JSON.parse(recall(CONTINUE) ?? "null");
    return isRecord(flow) ? flow : null;
  } catch {
    return null;
  }
}
export const storeFlow = (flow: AnyRecord | null): void => remember(CONTINUE, flow && JSON.stringify(flow));

export const updatesBoth = (): boolean => recall(BOTH) === "1";
export const setUpdatesBoth = (both: boolean): void => remember(BOTH, both ? "1" : null);
