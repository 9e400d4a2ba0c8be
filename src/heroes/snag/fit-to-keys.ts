/** Cuts a clip down to the channels that a model may key. */
import type { Triple } from "../../formats/models/model-data.ts";
import { axisOf, type Matrix, multiply, placeOf, setPlace } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { scaled, type Vector } from "../../turntable/vectors.ts";
import type { Clip, Keyed } from "../dat/clip-writer.ts";
import { CHANNELS, ROTATION, TRANSLATION } from "../dat/layout.ts";
import { builderSkeleton, type Jointed, localAt, under } from "../pose/poser.ts";
import { eulerOf, turnApart, turnOf, withAxes } from "../pose/turns.ts";

const SEARCH = { passes: 24, firstStep: 0.5, shrink: 0.6 };
const AXES = [0, 1, 2];

/** The angles that come nearest a turn when only some may leave their rest: a knee that keys one, say. */
function nearestAngles(want: Matrix, rest: Vector, free: number[]): Triple {
  const exact = eulerOf(want);
  if (free.length === AXES.length) return exact;
  const angles: Triple = [...rest];
  for (const axis of free) angles[axis] = exact[axis]!;
  let best = turnApart(turnOf(angles), want);
  for (let pass = 0, step = SEARCH.firstStep; pass < SEARCH.passes; pass++, step *= SEARCH.shrink) {
    for (const axis of free) {
      for (const by of [-step, step]) {
        const before = angles[axis]!;
        angles[axis] = before + by;
        const apart = turnApart(turnOf(angles), want);
        if (apart < best) best = apart;
        else angles[axis] = before;
      }
    }
  }
  return angles;
}

/** Each joint comes as near its pose in the clip as its keyed channels let it, from where its parent really ends up. */
export function fitToKeys(model: Jointed, clip: Clip, keyed: Keyed, pinned: readonly number[] = []): Clip {
  const rest = restValues(model);
  const values = new Float32Array(clip.values.length);
  const skeleton = builderSkeleton(model);
  const actual: Matrix[] = [];
  for (let frame = 0; frame < clip.frames; frame++) {
    const wanted = skeleton.plainPose(clip.values, frame);
    for (const [j, { parent, scale, rotation, translation }] of model.joints.entries()) {
      const keys = keyed[j]!;
      const above = actual[parent];
      const local = under(above, wanted[j]!);
      const want = withAxes((axis) => scaled(axisOf(local, axis), 1 / (scale[axis] || 1)));
      const free = AXES.filter((axis) => keys.has(ROTATION + axis));
      const fitted = [
        ...scale,
        ...nearestAngles(want, rotation, free),
        ...placeOf(local).map((moved, axis) => (keys.has(TRANSLATION + axis) ? moved : translation[axis]!)),
      ];
      const at = frame * rest.length + j * CHANNELS;
      values.set(
        fitted.every(Number.isFinite) ? fitted : rest.subarray(j * CHANNELS, (j + 1) * CHANNELS),
        at,
      );
      actual[j] = above ? multiply(above, localAt(values, at)) : localAt(values, at);
      if (pinned.includes(j)) setPlace(actual[j], placeOf(wanted[j]!));
    }
  }
  return { frames: clip.frames, values };
}
