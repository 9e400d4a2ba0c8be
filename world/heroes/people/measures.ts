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
  collar: 0.035,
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
