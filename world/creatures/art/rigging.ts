/** A figure's bones as a scene's joints. Only a leg's are turned at rest: the game wants their X along the bone. */
import { CONSTRAINT, JOINT, type JointSpec } from "../../models/scene.ts";
import type { Bone } from "./figure.ts";
import { dot, minus, plus, span, type Vec } from "./space.ts";

/**
 * `inBone` takes a direction in the figure's space and gives it along the joint's own axes.
 */
export type Rigged = { joint: JointSpec; inBone(way: Vec): Vec };

/** How far a leg's bone points ahead of straight down. */
const slant = ([, y, z]: Vec): number => Math.atan2(z, -y);

/**
 * A bone's parent and its foot must come before it in `bones`, because both are looked up among
 * the joints already made.
 */
export function rig(bones: Bone[], scale: number) {
  const root: JointSpec = { flags: JOINT.root, scale: [scale, scale, scale], children: [] };
  const rigged = new Map<Bone, Rigged>();
  const jointOf = (bone: Bone): JointSpec => rigged.get(bone)!.joint;
  // A hip reaches to its first child, the knee; another leg bone reaches to its foot.
  const reachOf = (bone: Bone): Vec =>
    minus((bone.role === "hip" ? bones.find(({ parent }) => parent === bone) : bone.foot)!.at, bone.at);

  function bendable(bone: Bone, foot: Bone): JointSpec {
    const [parent, reach] = [bone.parent!, reachOf(bone)];
    const hint = { flags: CONSTRAINT.hint, hint: [span(reach), 0] as [number, number] };
    if (bone.role === "hip") {
      // The pole hangs from the foot's joint, 3 ahead and half the hip's height up, so the knee
      // bends forwards wherever the foot goes.
      const pole: JointSpec = { translation: [0, bone.at[1] / 2, 3] };
      jointOf(foot).children!.push(pole);
      return {
        flags: JOINT.skeleton | JOINT.limb(1),
        rotation: [Math.PI / 2, -slant(reach), -Math.PI / 2],
        constraints: [hint, { flags: CONSTRAINT.bendsTowards, joint: pole }],
      };
    }
    const end: JointSpec = {
      flags: JOINT.limb(3),
      translation: [span(reach), 0, 0],
      constraints: [{ flags: CONSTRAINT.follows, joint: jointOf(foot) }],
    };
    const thigh = reachOf(parent);
    // The turn is relative to the thigh, so the thigh's slant is taken off: a shin at -0.1 under a
    // thigh at 0.1 gets -0.2.
    return {
      flags: JOINT.skeleton | JOINT.limb(2),
      translation: [span(thigh), 0, 0],
      rotation: [0, 0, slant(reach) - slant(thigh)],
      constraints: [hint],
      children: [end],
    };
  }

  for (const bone of bones) {
    const angle = bone.foot ? slant(reachOf(bone)) : 0;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    // Rows are the bone's X, Y and Z in the figure's space. At angle 0 a leg's X is [0, -1, 0],
    // straight down.
    const axes: [Vec, Vec, Vec] = bone.foot
      ? [
          [0, -cos, sin],
          [0, sin, cos],
          [-1, 0, 0],
        ]
      : [
          [1, 0, 0],
          [0, 1, 0],
          [0, 0, 1],
        ];
    // `bendable` is spread last so that its flags, turn and children replace the defaults; a hip
    // keeps the translation given here. The inverse bind carries `bone.at` to the joint's origin.
    const joint: JointSpec = {
      flags: JOINT.skeleton | (bone.role === "glow" ? JOINT.facesTheEye : 0),
      translation: [...plus(bone.at, bone.parent?.at ?? bone.at, -1)],
      inverseBind: axes.flatMap((axis) => [...axis, -dot(axis, bone.at)]),
      children: [],
      ...(bone.foot && bendable(bone, bone.foot)),
    };
    (bone.parent ? jointOf(bone.parent) : root).children!.push(joint);
    rigged.set(bone, { joint, inBone: (way) => [dot(axes[0], way), dot(axes[1], way), dot(axes[2], way)] });
  }
  return { root, rigged };
}

/** The number that readers give a joint: its place when the tree is walked parents first. */
export function jointNumber(root: JointSpec, joint: JointSpec): number {
  // Poles and limb ends count as well, so adding a joint shifts the numbers after it. A joint
  // outside the tree gives -1.
  const walk = (from: JointSpec): JointSpec[] => [from, ...(from.children ?? []).flatMap(walk)];
  return walk(root).indexOf(joint);
}
