/** The ball in a hero's hand: where it is held, the arm that brings it into the close-up, and its own joint. */
import { followed, PLACE } from "../../turntable/limb-solve.ts";
import {
  apply,
  applyVector,
  axisOf,
  copyMatrix,
  invertAffine,
  type Matrix,
  placeOf,
  setPlace,
} from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { addScaled, length, sub, type Vector } from "../../turntable/vectors.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import type { Figure } from "../field/field-rig.ts";
import type { Body } from "../pose/body.ts";
import { distance } from "../pose/match.ts";
import { builderSkeleton, type Jointed, Poser, under } from "../pose/poser.ts";
import { steadyTurns } from "../pose/steady.ts";
import { eulerOf, ORIGIN, rotationOf, UNSCALED } from "../pose/turns.ts";

/** Where the ball is held in a pose of the hero. */
export type HoldPoint = (pose: readonly Matrix[]) => Vector;

/** Every hero rests with an arm along +X, so the joint furthest that way is that hand's fingers. */
export const fingersOf = ({ world }: Body): number =>
  world.reduce((best, matrix, joint) => (placeOf(matrix)[0] > placeOf(world[best]!)[0] ? joint : best), 0);

/** As far from the hero's wrist as the source's palm is from his. At a joint, the ball would lie inside the hand. */
export function palmPoint(source: Figure, ball: number, hero: Body, wrist: number): HoldPoint {
  const [palm = -1] = followed(source.model.joints[ball], PLACE);
  const hisWrist = source.body.world[source.body.parent[palm] ?? -1];
  const myWrist = hero.world[wrist];
  if (!hisWrist || !myWrist) throw new Error("Michael's Snag Machine motions aren't as expected.");
  const offset = applyVector(
    invertAffine(myWrist),
    sub(placeOf(source.body.world[palm]!), placeOf(hisWrist)),
  );
  return (pose) => apply(pose[wrist]!, offset);
}

type Reach = {
  /** Collarbone, shoulder, elbow and so on. */
  arm: readonly number[];
  held: HoldPoint;
  goal(frame: number): Vector;
  /** How much of the way to the goal. */
  weight(frame: number): number;
};

/** A copy with the elbow and the shoulder turned so that the held point goes toward a goal. */
export function withHandAt(model: Jointed, clip: Clip, { arm, held, goal, weight }: Reach): Clip {
  const values = clip.values.slice();
  const poser = new Poser(model, values);
  const point = () => held(poser.world);
  for (let frame = 0; frame < clip.frames; frame++) {
    if (!(weight(frame) > 0)) continue;
    poser.goTo(frame);
    poser.reach([arm[2]!, arm[1]!], point, addScaled(point(), sub(goal(frame), point()), weight(frame)));
  }
  return { frames: clip.frames, values };
}

type Ball = {
  held: HoldPoint;
  /** The source's ball on each frame, by its own keys. */
  path: readonly Matrix[];
  /** It leaves the hand when the source's does. */
  flies: boolean;
};

function releaseOf(path: readonly Matrix[]): number {
  const release = path.findIndex((ball) => distance(placeOf(ball), placeOf(path[0]!)) > 1e-3);
  if (release < 0) throw new Error("Michael's Poké Ball throw isn't as expected.");
  return release;
}

/** The clip with one more joint, the root's last child: the ball spins and grows as the source's, unlike a hand. */
export function withBallJoint(hero: Jointed, clip: Clip, { held, path, flies }: Ball): Clip {
  const release = flies ? releaseOf(path) : Infinity;
  const own = hero.joints.length * CHANNELS;
  const widened = { frames: clip.frames, values: new Float32Array(clip.frames * (own + CHANNELS)) };
  const skeleton = builderSkeleton(hero);
  for (let frame = 0; frame < clip.frames; frame++) {
    // As drawn: hips that only a pin moves would leave the ball beside the hand.
    const pose = skeleton.pose(clip.values, frame);
    const ball = copyMatrix(path[frame] ?? path.at(-1)!);
    if (frame < release) setPlace(ball, held(pose));
    const local = under(pose[0], ball);
    const size = [0, 1, 2].map((axis) => length(axisOf(local, axis)) || 1);
    const at = frame * (own + CHANNELS);
    widened.values.set(clip.values.subarray(frame * own, (frame + 1) * own), at);
    widened.values.set([...size, ...eulerOf(rotationOf(local)), ...placeOf(local)], at + own);
  }
  steadyTurns(widened, Float32Array.of(...restValues(hero), ...UNSCALED, ...ORIGIN, ...ORIGIN));
  return widened;
}
