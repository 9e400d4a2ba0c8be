import { expect, vi } from "vitest";

/** Waiting and timing that hold on a busy machine too. */

export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { interval: 5, timeout: 15_000 });

/**
 * For work that a fault would let take half a minute and more. Its limit is far above what sound work takes on the
 * slowest machine, and counts what this process worked: the clock also runs while others have the processor.
 */
export function soon<T>(work: () => T): T {
  const start = process.cpuUsage();
  const result = work();
  const { user, system } = process.cpuUsage(start);
  expect((user + system) / 1000).toBeLessThan(10_000);
  return result;
}
