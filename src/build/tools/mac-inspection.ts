import type { Inspection } from "./mac-report.ts";

/** The last inspection of this Mac's tools: each takes seconds, so it stands for a while. */

const FRESH_MS = 15_000;

let held: { inspection: Inspection; at: number } | null = null;
let running: Promise<void> | null = null;

export const lastInspection = (): Inspection | null => held?.inspection ?? null;

/** Inspects again when asked to or when the last one is old; a caller that comes meanwhile waits for that one. */
export async function renewInspection(inspect: () => Promise<Inspection>, refresh: boolean): Promise<void> {
  if (!running && (refresh || !held || Date.now() - held.at > FRESH_MS)) {
    running = inspect()
      .then((inspection) => {
        held = { inspection, at: Date.now() };
      })
      .finally(() => {
        running = null;
      });
  }
  await running;
}
