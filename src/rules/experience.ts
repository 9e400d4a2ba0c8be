/**
 * Gives the total experience a level takes at a growth rate, and finds the level for an amount by
 * climbing from 1 until the next costs too much.
 */
export const LAST_LEVEL = 100;

/** The experience that a level takes; an unknown rate counts as medium fast. */
export function expAt(rate: string | undefined, n: number): number {
  // The medium slow formula would give -54 at level 1.
  if (n <= 1) return 0;
  const { floor } = Math;
  const cube = n ** 3;
  switch (rate) {
    case "fast":
      return floor((4 * cube) / 5);
    case "slow":
      return floor((5 * cube) / 4);
    case "mediumSlow":
      return floor((6 * cube) / 5) - 15 * n * n + 100 * n - 140;
    case "erratic":
      if (n <= 50) return floor((cube * (100 - n)) / 50);
      if (n <= 68) return floor((cube * (150 - n)) / 100);
      return floor(n <= 98 ? (cube * floor((1911 - 10 * n) / 3)) / 500 : (cube * (160 - n)) / 100);
    case "fluctuating":
      if (n <= 15) return floor((cube * (floor((n + 1) / 3) + 24)) / 50);
      return floor((cube * (n <= 36 ? n + 14 : floor(n / 2) + 32)) / 50);
    default:
      return cube;
  }
}

export function levelOf(rate: string | undefined, exp: number): number {
  let level = 1;
  // At medium fast, 26 experience stays at level 2, since level 3 takes 27.
  while (level < LAST_LEVEL && expAt(rate, level + 1) <= exp) level++;
  return level;
}
