/** Looks at a model as the turntable shows it, for tests of what is made from it. */
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import type { ModelData, Triple } from "../../src/formats/models/model-data.ts";
import { placeOf } from "../../src/turntable/matrices.ts";
import { createRig } from "../../src/turntable/model-rig.ts";
import { add, dot, length, scaled, sub, unit } from "../../src/turntable/vectors.ts";
import { joint } from "../models/read-models.ts";
import { bonesOf, type RigOptions } from "./people/skeleton.ts";

export const apart = (a: Triple, b: Triple): number => length(sub(a, b));

/** The joints of a person's body have the same numbers in every rig. */
export const jointOf = (name: string, rig: RigOptions = {}): number =>
  bonesOf(rig).findIndex((bone) => bone.name === name);

export type Watched = {
  model: ModelData;
  /** Poses a frame of a clip, or the rest pose for clip -1. */
  at(clip: number, frame?: number): Watched;
  /** Where a joint is, by its number or by its name in a person whose root is joint `first`. */
  place(joint: string | number, first?: number): Triple;
  /** The height of the lowest vertex. */
  lowest(): number;
  /** Where its surface is on average. */
  middle(): Triple;
  /** The most that any triangle's edge is longer than at rest. */
  stretch(): number;
};

/** `rigged` is the person's, where it has other joints than usual. */
export function watch(pkx: Uint8Array, rigged: RigOptions = {}): Watched {
  const model = parseModel(pkx);
  const rig = createRig(model, (shape) => ({
    shape,
    geometry: {
      attributes: { position: { array: new Float32Array(shape.position.length), needsUpdate: false } },
    },
  }));
  const corners = () =>
    rig.meshes.flatMap(({ shape: { index }, geometry }) => {
      const { array } = geometry.attributes.position;
      return Array.from(
        index,
        (vertex): Triple => [array[vertex * 3]!, array[vertex * 3 + 1]!, array[vertex * 3 + 2]!],
      );
    });
  const edges = () => {
    const all = corners();
    return Array.from({ length: all.length / 3 }, (_, i) => apart(all[i * 3]!, all[i * 3 + 1]!));
  };
  rig.pose();
  const atRest = edges();
  const watched: Watched = {
    model,
    at(clip, frame = 0) {
      rig.pose(clip < 0 ? null : parseClip(pkx, clip).values.subarray(frame * model.joints.length * 9));
      return watched;
    },
    place: (joint, first = 0) =>
      placeOf(rig.world[typeof joint === "number" ? joint : first + jointOf(joint, rigged)]!),
    lowest: () =>
      Math.min(
        ...rig.meshes.map(({ geometry }) =>
          geometry.attributes.position.array.reduce(
            (low, value, i) => (i % 3 === 1 ? Math.min(low, value) : low),
            Infinity,
          ),
        ),
      ),
    middle: () => {
      const all = corners();
      return scaled(all.reduce(add), 1 / all.length);
    },
    stretch: () => edges().reduce((most, edge, i) => Math.max(most, edge - atRest[i]!), 0),
  };
  return watched;
}

/** Someone in a pose, and the numbers of their joints by the names of our people's. */
export type Posed = { body: Watched; clip: number; frame: number; joint(name: string): number };

/** And by how many degrees a bone may point elsewhere on another body: legs of other lengths take other steps. */
const BONES = [
  ["shoulder", "elbow", 4],
  ["elbow", "wrist", 4],
  ["thigh", "knee", 15],
  ["knee", "ankle", 15],
] as const;

const degrees = (a: Triple, b: Triple): number =>
  (Math.acos(Math.min(1, dot(unit(a), unit(b)))) * 180) / Math.PI;

/** The bones that don't point as the other's do, and the feet that aren't tilted as theirs; empty when all is well. */
export function strayBones(one: Posed, other: Posed): string[] {
  const along = ({ body, clip, frame, joint }: Posed, from: string, to: string) => {
    body.at(clip, frame);
    return sub(body.place(joint(to)), body.place(joint(from)));
  };
  const tilt = (posed: Posed, side: string) => {
    const foot = [`ankle${side}`, `toes${side}`] as const;
    return degrees(along({ ...posed, clip: -1 }, ...foot), along(posed, ...foot));
  };
  const apart = ["R", "L"].flatMap((side) => [
    ...BONES.map(([from, to, most]) => {
      const bone = [from + side, to + side] as const;
      return { name: bone[0], by: degrees(along(one, ...bone), along(other, ...bone)), most };
    }),
    { name: `foot${side}`, by: Math.abs(tilt(one, side) - tilt(other, side)), most: 4 },
  ]);
  apart.push({
    name: "neck",
    by: degrees(along(one, "neck", "head"), along(other, "neck", "head")),
    most: 4,
  });
  return apart.flatMap(({ name, by, most }) => (by < most ? [] : `${name} by ${by.toFixed(1)}°`));
}

/** A joint's name, its parent's and its place; one whose name ends in "*" has no skin. */
export type Stick = readonly [name: string, parent: string, ...place: Triple];

/** A figure of any proportions, with a vertex just off each joint. List its joints in the order of their tree. */
export function stickFigure(sticks: readonly Stick[]) {
  const number = (name: string) => sticks.findIndex((stick) => stick[0] === name);
  const placeAt = (joint: number): Triple => (sticks[joint]?.slice(2) as Triple | undefined) ?? [0, 0, 0];
  const skinned = [...sticks.keys()].filter((joint) => !sticks[joint]![0].endsWith("*"));
  return {
    number,
    name: (joint: number) => sticks[joint]?.[0] ?? null,
    joints: sticks.map(([, parent], own) =>
      joint(number(parent), { translation: sub(placeAt(own), placeAt(number(parent))) }),
    ),
    inverseBind: sticks.map(() => null),
    draw: sticks.map((_, joint) => ({ parts: [{ joint, weight: 1, inverse: false }], node: null })),
    shapes: [
      {
        position: Float32Array.from(skinned.flatMap(() => [0, -0.2, 0])),
        drawIndex: Uint16Array.from(skinned),
      },
    ],
  };
}

/** A chain on each side: names get an R or an L, and x counts outwards. */
export const onBothSides = (parent: string, chain: readonly (readonly [string, ...Triple])[]): Stick[] =>
  (["R", "L"] as const).flatMap((side) =>
    chain.map(
      ([name, x, y, z], i): Stick => [
        side + name,
        i ? side + chain[i - 1]![0] : parent,
        side === "R" ? -x : x,
        y,
        z,
      ],
    ),
  );
