/** Plays one skeleton's clip on another. Bones keep their own lengths; only the hips move. */
import type { BakedClip, Triple } from "../../formats/models/model-data.ts";
import { applyVector, identity, type Matrix, multiply, placeOf } from "../../turntable/matrices.ts";
import { add, addScaled, sub, times, unit, type Vector } from "../../turntable/vectors.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import type { SkinnedModel } from "./body.ts";
import { distance, type Match, matchJoints, ONE_PLACE } from "./match.ts";
import { builderSkeleton, type Jointed } from "./poser.ts";
import { eulerOf, ORIGIN, rotationOf, transposed, turnBetween, turnOf, UNSCALED } from "./turns.ts";

/** The first joint along a chain that stands apart from `from`, or -1. */
function chainEnd(next: number[], at: Triple[], from: number, counts = (_joint: number) => true): number {
  // The chains of an odd skeleton may run in a circle.
  for (let joint = next[from]!, steps = 0; joint >= 0 && steps < next.length; joint = next[joint]!, steps++) {
    // Joints in the same spot give a bone no direction, so the walk goes on past them.
    if (counts(joint) && distance(at[joint]!, at[from]!) > ONE_PLACE) return joint;
  }
  return -1;
}

/** For each mapped joint, the turn that points its bone along the source's at rest. */
function restTurns({ joints }: Jointed, { map, next, sourceNext, sourceAt, targetAt }: Match): Matrix[] {
  // Joints without a partner stay holes here. The map over this array in retarget skips holes, so
  // it never looks up a source joint numbered -1.
  const turns: Matrix[] = [];
  for (const [j, { parent }] of joints.entries()) {
    const s = map[j]!;
    if (s < 0) continue;
    // A joint with no bone to point, such as the last of a chain, keeps its parent's turn. That
    // needs parents to be numbered before their children.
    turns[j] = turns[parent] ?? identity();
    const end = chainEnd(next, targetAt, j, (joint) => map[joint]! >= 0);
    if (end < 0) continue;
    // The partner of the target's bone end may lie on the source joint itself; then the source's
    // own chain is followed to the first joint that stands apart.
    const apart = distance(sourceAt[map[end]!]!, sourceAt[s]!) > ONE_PLACE;
    const sourceEnd = apart ? map[end]! : chainEnd(sourceNext, sourceAt, s);
    if (sourceEnd < 0) continue;
    turns[j] = turnBetween(
      unit(sub(targetAt[end]!, targetAt[j]!)),
      unit(sub(sourceAt[sourceEnd]!, sourceAt[s]!)),
    );
  }
  return turns;
}

/**
 * Works through the target's joints from parent to child on each frame. A joint with a partner
 * takes its turn from there, and one without keeps its rest values under its parent.
 */
export function retarget(
  source: SkinnedModel,
  clip: Clip,
  target: SkinnedModel,
  match: Match = matchJoints(source, target),
): Clip {
  const { joints } = target;
  const { map, hips, scale, sourceRest, targetRest } = match;
  /** What follows the source joint's present turn to give the target joint's. */
  const offsets = restTurns(target, match).map((turn, j) =>
    multiply(transposed(rotationOf(sourceRest[map[j]!]!)), multiply(turn, rotationOf(targetRest[j]!))),
  );
  const rests = joints.map(({ rotation }) => turnOf(rotation));
  const skeleton = builderSkeleton(source);
  const values = new Float32Array(clip.frames * joints.length * CHANNELS);
  // Both lists are reused from frame to frame, so a parent must be filled in before its children
  // read it.
  const turns: Matrix[] = [];
  const places: Vector[] = [];
  const unturned = identity();

  for (let frame = 0; frame < clip.frames; frame++) {
    const posed = skeleton.plainPose(clip.values, frame);
    for (const [j, joint] of joints.entries()) {
      const above = turns[joint.parent] ?? unturned;
      const from = places[joint.parent] ?? ORIGIN;
      const stretch = joints[joint.parent]?.scale ?? UNSCALED;
      // Undefined for a joint mapped to -1, which then stays as it rests.
      const followed = posed[map[j]!];
      let { rotation, translation } = joint;
      let turn = multiply(above, rests[j]!);
      let place: Vector = add(from, applyVector(above, times(translation, stretch)));
      if (followed) {
        const back = transposed(above);
        // With the source at rest, its rotation cancels against the one undone in the offset,
        // which leaves the target's rest rotation turned along the source's bones.
        const wanted = multiply(rotationOf(followed), offsets[j]!);
        const angles = eulerOf(multiply(back, wanted));
        let moved = translation;
        if (j === hips) {
          // The hips go as far from their rest as the source's do, times the scale: at 0.5, a rise
          // of 4 becomes 2.
          place = addScaled(
            placeOf(targetRest[j]!),
            sub(placeOf(followed), placeOf(sourceRest[map[j]!]!)),
            scale,
          );
          const [x, y, z] = applyVector(back, sub(place, from));
          // Undoes the parent's scale, which is applied again on playing: 6 under a scale of 2 is
          // written as 3. A scale of zero divides by 1, so that nothing becomes infinite.
          moved = [x / (stretch[0] || 1), y / (stretch[1] || 1), z / (stretch[2] || 1)];
        }
        // One NaN among the angles or the translation is enough to keep the joint's rest values in
        // the clip.
        if ([...angles, ...moved].every(Number.isFinite))
          [turn, rotation, translation] = [wanted, angles, moved];
        else place = from;
      }
      turns[j] = turn;
      places[j] = place;
      // The scale is the target's own, never the source's. With 60 joints, joint 5 on frame 2
      // starts at (2 * 60 + 5) * 9 = 1125.
      values.set([...joint.scale, ...rotation, ...translation], (frame * joints.length + j) * CHANNELS);
    }
  }
  return { frames: clip.frames, values };
}

/** A moved clip as the turntable plays it. */
export const asBaked = ({ frames, values }: Clip, fps = 30): BakedClip => ({
  frames,
  fps,
  values,
  particleKeys: [],
  materials: [],
  alphas: [],
});
