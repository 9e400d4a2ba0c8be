/** A vehicle's rider as a person of their own. */
import type { ModelData, ModelJoint } from "../../formats/models/model-data.ts";
import { invertAffine, type Matrix, multiply, placeOf } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import { withLimbsSet } from "../pose/as-drawn.ts";
import { localAt, under, worlds } from "../pose/poser.ts";
import type { SkinnedModel } from "../pose/rest.ts";
import { eulerOf, ORIGIN, rotationOf, UNSCALED } from "../pose/turns.ts";

/**
 * The seat's joint and then the rider's, resting in the pose that the skin was bound in: upright with the arms out,
 * as every hero rests, so that the two can be matched.
 */
export function riderModel(vehicle: ModelData, [seat, ...own]: readonly [number, ...number[]]): SkinnedModel {
  const rest = restValues(vehicle);
  const numbers = new Map([seat, ...own].map((joint, k) => [joint, k]));
  const bound: Matrix[] = [worlds(vehicle, rest)[seat]!];
  const plain = { classicalScale: false, billboard: 0, perspective: false };
  const joints: ModelJoint[] = [
    { ...plain, parent: -1, scale: [1, 1, 1], rotation: [0, 0, 0], translation: [0, 0, 0] },
  ];
  for (const joint of own) {
    const parent = numbers.get(vehicle.joints[joint]!.parent)!;
    const bind = vehicle.inverseBind[joint];
    bound.push(bind ? invertAffine(bind) : multiply(bound[parent]!, localAt(rest, joint * CHANNELS)));
    const local = under(bound[parent], bound.at(-1)!);
    const { scale } = vehicle.joints[joint]!;
    joints.push({
      ...plain,
      parent,
      scale,
      rotation: eulerOf(rotationOf(local)),
      translation: placeOf(local),
    });
  }
  const draw = vehicle.draw.map(({ parts, node }) =>
    parts.every(({ joint }) => numbers.has(joint))
      ? { parts: parts.map((part) => ({ ...part, joint: numbers.get(part.joint)! })), node }
      : { parts: [], node: null },
  );
  return {
    joints,
    inverseBind: [null, ...own.map((joint) => vehicle.inverseBind[joint] ?? null)],
    draw,
    shapes: vehicle.shapes.filter(({ drawIndex }) => drawIndex.every((entry) => draw[entry]?.parts.length)),
  };
}

/** One of the vehicle's clips as the game draws its rider, whose joints are `own`, on the rider's own model. */
export function riderPose(vehicle: ModelData, own: readonly number[], clip: Clip): Clip {
  const drawn = withLimbsSet(vehicle, clip).values;
  const size = (own.length + 1) * CHANNELS;
  const values = new Float32Array(clip.frames * size);
  for (let frame = 0; frame < clip.frames; frame++) {
    const first = (frame * vehicle.joints.length + own[0]!) * CHANNELS;
    values.set([...UNSCALED, ...ORIGIN, ...ORIGIN], frame * size);
    values.set(drawn.subarray(first, first + own.length * CHANNELS), frame * size + CHANNELS);
  }
  return { frames: clip.frames, values };
}
