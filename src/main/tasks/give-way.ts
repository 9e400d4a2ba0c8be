import { setImmediate } from "node:timers/promises";

const LONGEST_HOLD_MS = 12;

/** Long work that yields between its steps. */
export type Steps<Result> = Generator<void, Result, void>;

/** To await between the steps of long work: it lets the main process answer others now and then. */
export function givingWay(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < LONGEST_HOLD_MS) return;
    await setImmediate();
    since = performance.now();
  };
}

/** Runs the work to its end, each step in a turn of the event loop of its own. */
export async function inTurns<Result>(steps: Steps<Result>): Promise<Result> {
  for (;;) {
    await setImmediate();
    const step = steps.next();
    if (step.done) return step.value;
  }
}
