import { vi } from "vitest";

/** Waiting and timing that hold on a busy machine too. */

export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { interval: 5, timeout: 15_000 });

/** Milliseconds that this process has worked; unlike the clock's, they don't pass while others have the processor. */
export function workedMs(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
