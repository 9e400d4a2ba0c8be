/** The tall dancer in the middle of the Jukebox's chamber: a bandleader of our own, in a white tailcoat. */
import { colour, ramp } from "../heroes/paint.ts";
import type { Look } from "../heroes/people/look.ts";
import { MOTIONS, through } from "../heroes/people/motions.ts";
import type { Numbered } from "../heroes/people/person-files.ts";
import type { Pose } from "../heroes/people/pose.ts";
import type { Place } from "../heroes/surfaces.ts";

const [WHITE, GOLD, PLUM] = [ramp("ece6da"), ramp("e8b43a"), ramp("7a2f8c")];

export const SHOWMAN: Look = {
  size: 26,
  build: "slender",
  skin: ramp("a36c45"),
  face: { iris: ramp("7a4e2a"), line: colour("2a1c1e"), white: colour("ffffff"), brows: colour("1d1a2e") },
  hair: { style: "swept", colour: ramp("27b5b0") },
  hat: { style: "bucket", colour: WHITE, band: PLUM },
  shirt: { colour: PLUM, sleeves: 1 },
  jacket: { colour: WHITE, trim: GOLD, sleeves: 1, long: true },
  scarf: ramp("e0483e"),
  belt: GOLD,
  trousers: { colour: PLUM, length: 1 },
  boots: { colour: WHITE, trim: GOLD, sole: GOLD, length: 0.2 },
  gloves: GOLD,
};

const hands = (hand: Place, elbow: Place): Partial<Pose> => ({
  handL: hand,
  handR: hand,
  elbowL: elbow,
  elbowR: elbow,
});
const feet = (foot: Place, heel = 0): Partial<Pose> => ({
  footL: foot,
  footR: foot,
  stepL: [heel, 0.4, 0],
  stepR: [heel, 0.4, 0],
});
const LOW: Partial<Pose> = {
  hips: [0, -0.16, -0.04],
  chest: [0.5, 0, 0],
  ...hands([0.12, -0.22, -0.12], [0.4, 0, -1]),
};
const SPREAD: Partial<Pose> = {
  chest: [-0.2, 0, 0],
  head: [-0.25, 0, 0],
  ...hands([0.21, 0.22, 0.04], [1, -1, 0]),
};

/** One hand to the sky or across to the floor, the other on the hip; `x` is 1 for the left. */
function point(x: 1 | -1, up: boolean): Partial<Pose> {
  const [own, other] = x > 0 ? (["L", "R"] as const) : (["R", "L"] as const);
  const way = up ? x : -x;
  return {
    hips: [0.07 * way, up ? -0.03 : -0.11, 0],
    pelvis: [0, 0.35 * way, 0.14 * way],
    chest: [up ? -0.12 : 0.3, 0.2 * way, -0.3 * way],
    head: [up ? -0.3 : 0.2, 0.3 * way, 0],
    ...feet([0.1, 0, 0]),
    [`step${up ? other : own}`]: [0.6, 0.6, 0],
    [`hand${own}`]: up ? [0.17, 0.26, 0.05] : [-0.14, -0.2, 0.17],
    [`elbow${own}`]: [1, -0.6, -0.3],
    [`wrist${own}`]: up ? [-1, 0, 0.2] : [0.6, 0.3, 1.6],
    [`hand${other}`]: [0.035, -0.215, 0.025],
    [`elbow${other}`]: [1, 0, -0.35],
    [`wrist${other}`]: [0, 0.5, 1.2],
  };
}

function kick(x: 1 | -1): Partial<Pose> {
  const side = x > 0 ? "L" : "R";
  return {
    ...SPREAD,
    hips: [-0.04 * x, -0.02, -0.03],
    pelvis: [-0.25, -0.45 * x, 0.1 * x],
    chest: [0.1, 0.6 * x, 0],
    [`foot${side}`]: [0.16, 0.42, 0.42],
    [`step${side}`]: [-0.7, 0.3, 0],
    wristL: [-1.2, -0.5, 0],
    wristR: [-1.2, -0.5, 0],
  };
}

/** Deep into the knees four times a loop: the chamber puts those landings on the beats. */
function bouncing(t: number): Pose {
  const pose = MOTIONS.dance.at(t);
  return { ...pose, hips: [pose.hips[0], -0.075 - 0.045 * Math.cos(t * 8 * Math.PI), 0] };
}

/** A leap, two wide steps and two slight ones, by the battle's slots; the last is his defeat, which is never danced. */
export const SHOWMAN_SLOTS: Numbered = {
  0: { ...MOTIONS.dance, at: bouncing },
  1: through(
    {},
    [10, LOW],
    [23, { ...SPREAD, hips: [0, 0.42, 0], ...feet([0.4, 0.66, 0.1], 0.7) }],
    [36, LOW],
    [48, {}],
  ),
  2: through(point(1, false), [15, point(1, true)], [30, point(-1, false)], [45, point(-1, true)], [60, {}]),
  3: through(LOW, [15, kick(1)], [30, {}], [45, kick(-1)], [60, {}]),
  4: MOTIONS.wave,
  5: MOTIONS.lean,
  10: MOTIONS.headDown,
};
