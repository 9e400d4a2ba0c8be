/** The ball in a hero's hand: the arm that brings it where the source's is, and its own joint. */
import { axisOf, copyMatrix, type Matrix, multiply, placeOf, setPlace } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { add, length, scaled, sub, type Vector } from "../../turntable/vectors.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import { bendLimb } from "../pose/bend.ts";
import type { Pairing } from "../pose/pairing.ts";
import { builderSkeleton, type Jointed, Poser, under } from "../pose/poser.ts";
import { distance } from "../pose/rest.ts";
import { steadyTurns } from "../pose/steady.ts";
import { eulerOf, ORIGIN, partOfTurn, rotationOf, transposed, UNSCALED } from "../pose/turns.ts";

/** Where the ball is held in a pose of the hero. */
export type HoldPoint = (pose: readonly Matrix[]) => Vector;

type Reach = {
  side: 0 | 1;
  held: HoldPoint;
  /** The source's clip as drawn, and his ball in it. */
  drawn: Clip;
  ball: number;
  /** What the ball's place is multiplied by. */
  goalScale: number;
  /** How far the arm is turned to where it holds the ball there, on a frame. */
  weight(frame: number): number;
  /** The one frame whose reach counts for all others: following a ball that is swung past a shoulder, elbows snap. */
  moment?: number;
};

/** A copy in which the arm brings the held point to the source's ball. */
export function withHandAt({ source, hero }: Pairing, clip: Clip, reach: Reach): Clip {
  const { side, held, drawn, ball, goalScale, weight, moment } = reach;
  const [arm, from] = [hero.arms[side], source.arms[side]];
  const joints = [arm.upper, arm.lower, arm.end];
  const values = clip.values.slice();
  const mine = new Poser(hero.model, values);
  const trial = new Poser(hero.model, clip.values.slice());
  const his = new Poser(source.model, drawn.values);

  /** What each joint is turned by under its parent. */
  function reachOn(frame: number): Matrix[] {
    his.goTo(frame);
    trial.goTo(frame);
    const free = joints.map((joint) => trial.ownTurn(joint));
    const away = sub(scaled(his.place(ball), goalScale), held(trial.world));
    bendLimb(trial, arm, add(trial.place(arm.end), away), { his, from });
    return joints.map((joint, i) => multiply(trial.ownTurn(joint), transposed(free[i]!)));
  }
  const once = moment === undefined ? null : reachOn(moment);
  for (let frame = 0; frame < clip.frames; frame++) {
    const share = weight(frame);
    if (!(share > 0)) continue;
    const turns = once ?? reachOn(frame);
    mine.goTo(frame);
    for (const [i, joint] of joints.entries())
      mine.setOwnTurn(joint, multiply(partOfTurn(turns[i]!, share), mine.ownTurn(joint)));
  }
  return { frames: clip.frames, values };
}

/** The first frame on which the source's ball has left his hand. */
export function releaseOf(path: readonly Matrix[]): number {
  const release = path.findIndex((ball) => distance(placeOf(ball), placeOf(path[0]!)) > 1e-3);
  if (release < 0) throw new Error("Michael's Poké Ball throw isn't as expected.");
  return release;
}

type Ball = {
  held: HoldPoint;
  /** The source's ball on each frame, by its own keys. */
  path: readonly Matrix[];
  /** From this frame on it flies as the source's. */
  release: number;
};

/** The clip with one more joint, the root's last child: the ball spins and grows as the source's, unlike a hand. */
export function withBallJoint(hero: Jointed, clip: Clip, { held, path, release }: Ball): Clip {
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
