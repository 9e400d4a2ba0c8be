/** One measured goal: a ratio where smaller is better, so that the computer's own speed hardly matters. */
export type Row = { name: string; value: number; goal: number };

/** How long something takes, in milliseconds. */
export function took(run: () => void): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

export const median = (times: readonly number[]): number =>
  [...times].sort((a, b) => a - b)[times.length >> 1]!;
