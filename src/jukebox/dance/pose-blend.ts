import type { BakedClip } from "../../formats/models/model-data.ts";
import { JOINT_VALUES } from "../../turntable/skeleton.ts";
import { ease } from "../../turntable/vectors.ts";
import { angleLerp } from "./motion.ts";
import { ROTATION } from "./repertoire.ts";

/** Seconds that a dancer takes to settle from one motion into the next. */
const BLEND = 0.16;

/**
 * Gives a dancer's pose frame by frame, without a snap where its motion changes. Null is the rest pose, until it
 * has had a clip; after that it holds its last pose while it has none.
 */
export function createPoseBlend(joints: number) {
  const shown = new Float32Array(joints * JOINT_VALUES);
  const from = shown.slice();
  let last: BakedClip | null = null;
  let time = BLEND;

  return (clip: BakedClip | null, frame: number, step: number): Float32Array | null => {
    if (!clip) return last && shown;
    if (last && clip !== last) {
      from.set(shown);
      time = 0;
    }
    last = clip;
    const at = frame * shown.length;
    for (let i = 0; i < shown.length; i++) shown[i] = clip.values[at + i]!;
    if (time >= BLEND) return shown;
    const weight = ease(time / BLEND);
    for (let i = 0; i < shown.length; i++) {
      const a = from[i]!;
      const b = shown[i]!;
      shown[i] = ROTATION.includes(i % JOINT_VALUES) ? angleLerp(a, b, weight) : a + (b - a) * weight;
    }
    time += step;
    return shown;
  };
}
