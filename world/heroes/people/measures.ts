/** A body's measures, in shares of the height of its neck's top. It faces +Z with its arms stretched out. */
export const AT = {
  ankle: 0.06,
  knee: 0.315,
  thigh: 0.57,
  hips: 0.6,
  waist: 0.67,
  chest: 0.8,
  shoulders: 0.872,
  neck: 0.93,
  head: 1,
} as const;

/** From the middle outwards. */
export const OUT = {
  leg: 0.058,
  collar: 0.065,
  shoulder: 0.122,
  elbow: 0.285,
  wrist: 0.435,
  fingers: 0.492,
} as const;

/** From the ankle forwards. */
export const FOOT = { heel: -0.048, ball: 0.07, tip: 0.125 } as const;

/** Right is toward -X. */
export const SIDES = [
  { side: "R", x: -1 },
  { side: "L", x: 1 },
] as const;

export const BUILDS = {
  child: { head: 0.158, waist: 1.06, shoulders: 1, limbs: 1.12 },
  slender: { head: 0.13, waist: 0.86, shoulders: 0.94, limbs: 0.94 },
  sturdy: { head: 0.126, waist: 1.02, shoulders: 1.04, limbs: 1.06 },
} as const;

/** How long someone's limbs are for their size. */
export type Limbs = { legs: number; arms: number };

/** Where a place of the common body is on theirs. The neck's top stays where it is. */
export function onBody(
  [x, y, z]: readonly [number, number, number],
  { legs, arms }: Limbs,
): [number, number, number] {
  const hips = AT.thigh * legs;
  if (y < AT.thigh) return [x, y * legs, z * legs];
  const up = y < 1 ? hips + ((y - AT.thigh) * (1 - hips)) / (1 - AT.thigh) : y;
  const reach = y < 1 ? Math.max(0, Math.abs(x) - OUT.shoulder) * (arms - 1) : 0;
  return [x + Math.sign(x) * reach, up, z];
}
