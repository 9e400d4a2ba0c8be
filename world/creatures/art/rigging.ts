/** A figure's bones as a scene's joints. Only a leg's are turned at rest: the game wants their X along the bone. */
import type { JointSpec } from "../../models/scene.ts";
import type { Bone } from "./figure.ts";
import { dot, minus, plus, span, type Vec } from "./space.ts";

const [SKELETON, SKELETON_ROOT, FACES_THE_EYE] = [0x1, 0x2, 0x200];
const [FIRST_BONE, SECOND_BONE, EFFECTOR] = [0x200000, 0x400000, 0x600000];
const [FOLLOWS, BENDS_TOWARDS, HINT] = [0x90000001, 0x90000003, 0xc0000000];

export type Rigged = { joint: JointSpec; inBone(way: Vec): Vec };

/** How far a leg's bone points ahead of straight down. */
const slant = ([, y, z]: Vec): number => Math.atan2(z, -y);

export function rig(bones: Bone[], scale: number) {
  const root: JointSpec = { flags: SKELETON_ROOT, scale: [scale, scale, scale], children: [] };
  const rigged = new Map<Bone, Rigged>();
  const jointOf = (bone: Bone): JointSpec => rigged.get(bone)!.joint;
  const reachOf = (bone: Bone): Vec =>
    minus((bone.role === "hip" ? bones.find(({ parent }) => parent === bone) : bone.foot)!.at, bone.at);

  function bendable(bone: Bone, foot: Bone): JointSpec {
    const [parent, reach] = [bone.parent!, reachOf(bone)];
    const hint = { flags: HINT, hint: [span(reach), 0] as [number, number] };
    if (bone.role === "hip") {
      const pole: JointSpec = { translation: [0, bone.at[1] / 2, 3] };
      jointOf(foot).children!.push(pole);
      return {
        flags: SKELETON | FIRST_BONE,
        rotation: [Math.PI / 2, -slant(reach), -Math.PI / 2],
        constraints: [hint, { flags: BENDS_TOWARDS, joint: pole }],
      };
    }
    const end: JointSpec = {
      flags: EFFECTOR,
      translation: [span(reach), 0, 0],
      constraints: [{ flags: FOLLOWS, joint: jointOf(foot) }],
    };
    const thigh = reachOf(parent);
    return {
      flags: SKELETON | SECOND_BONE,
      translation: [span(thigh), 0, 0],
      rotation: [0, 0, slant(reach) - slant(thigh)],
      constraints: [hint],
      children: [end],
    };
  }

  for (const bone of bones) {
    const angle = bone.foot ? slant(reachOf(bone)) : 0;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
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
    const joint: JointSpec = {
      flags: SKELETON | (bone.role === "glow" ? FACES_THE_EYE : 0),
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
  const walk = (from: JointSpec): JointSpec[] => [from, ...(from.children ?? []).flatMap(walk)];
  return walk(root).indexOf(joint);
}
