/** Between what a clip's values say and what the game draws, once it has bent limbs and applied pins. */
import type { ModelJoint } from "../../formats/models/model-data.ts";
import { boneEnd, EFFECTOR, followed, JOINT1, JOINT2, limbChild, PLACE } from "../../turntable/limb-solve.ts";
import { restValues } from "../../turntable/skeleton.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import { builderSkeleton, type Jointed, Poser, valuesFor } from "./poser.ts";

/** The joints whose place a plain joint takes. */
export const pinsOf = (joint: ModelJoint | undefined): number[] =>
  joint?.constraint?.limb ? [] : followed(joint, PLACE);

const isBent = ({ constraint }: ModelJoint): boolean =>
  constraint?.limb === JOINT1 ? constraint.hint !== null : Boolean(constraint?.limb);

/** A copy whose bent and pinned joints stand where the game draws them. */
export function withLimbsSet<Kind extends Clip>(model: Jointed, clip: Kind): Kind {
  const { joints } = model;
  const set = [...joints.keys()].filter((j) => isBent(joints[j]!) || pinsOf(joints[j]).length);
  const values = clip.values.slice();
  const skeleton = builderSkeleton(model);
  for (let frame = 0; set.length && frame < clip.frames; frame++) {
    const world = skeleton.pose(clip.values, frame);
    for (const j of set)
      valuesFor(values, (frame * joints.length + j) * CHANNELS, world[joints[j]!.parent], world[j]!);
  }
  return { ...clip, values };
}

export const restClip = (model: Jointed): Clip => ({ frames: 1, values: restValues(model) });

export type Targeted = Clip & {
  /** The joints that limbs reach for. */
  feet: number[];
  /** The joints that pins follow, and those they hold. */
  pins: number[];
  pinned: number[];
};

/** A copy whose limbs' and pins' targets stand so that the game, following them, draws what the clip says. */
export function withTargets(model: Jointed, clip: Clip, moved: (joint: number) => boolean): Targeted {
  const { joints } = model;
  const feet = joints.flatMap((joint, effector) =>
    joint.constraint?.limb === EFFECTOR ? followed(joint, PLACE).map((target) => ({ effector, target })) : [],
  );
  const pins = joints.flatMap((joint, pinned) =>
    moved(pinned) ? pinsOf(joint).flatMap((target) => (moved(target) ? [] : { pinned, target })) : [],
  );
  const bones = feet.flatMap(({ effector, target }) => {
    const bone = joints[effector]!.parent;
    const { limb, hint } = joints[bone]?.constraint ?? {};
    const solved = limb === JOINT2 && hint && limbChild(joints, bone, EFFECTOR) === effector;
    return solved ? { bone, target, length: hint.length } : [];
  });

  const values = clip.values.slice();
  const poser = new Poser(model, values);
  for (let frame = 0; frame < clip.frames; frame++) {
    poser.goTo(frame);
    for (const { bone, target, length } of bones) {
      poser.setPlace(target, boneEnd(poser.world[bone]!, length * poser.scale(bone)[0]));
    }
    for (const { pinned, target } of pins) poser.setPlace(target, poser.place(pinned));
  }
  return {
    frames: clip.frames,
    values,
    feet: feet.map(({ target }) => target),
    pins: pins.map(({ target }) => target),
    pinned: pins.map(({ pinned }) => pinned),
  };
}
