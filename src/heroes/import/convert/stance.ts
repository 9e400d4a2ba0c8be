/** How a character stands in its file, where that isn't as the game's people do. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { placeOf, type ReadMatrix } from "../../../turntable/matrices.ts";
import { addScaled, scaled } from "../../../turntable/vectors.ts";
import { centreLine, feetOf, medianOf, most, type Sides } from "../../pose/body.ts";
import { ancestry, distance } from "../../pose/rest.ts";
import { rotationOf, turnApart } from "../../pose/turns.ts";
import type { SceneNode, Standing } from "../gltf/scene.ts";
import { extentOf, type Mesh } from "./mesh.ts";
import type { Hung, Skeleton } from "./skeleton.ts";

export type Stance = Standing & {
  /** As the mesh was bound, not as the file's nodes stand. */
  bound: boolean;
  /** Feet that hang from no leg, with the joints whose bones end at them, and limbs that hang from nothing. */
  hung: Hung;
};

/** In radians, and in shares of the height: from legs, back and head that are bound upright no joint is further off. */
const UPRIGHT = { turned: 0.45, moved: 0.05 };
/** In shares of the height: where ankles are, how near its leg a foot is, and how far back toes tell of a turn. */
const ANKLE = 0.1;
const AT_LEG = 0.1;
const BEHIND = 0.02;
/** What is further to the side may be held in a hand, and far before it. */
const TRUNK = 0.25;
/** A character that stands further off its place is moved there. To the sides a sword or a tail counts too. */
const ASIDE: Triple = [0.1, 0.01, 0.1];

/** In quarter turns. */
export const AWAY = 2;
/** In shares of the height: how near to its mirrored place a joint's partner is. */
const PARTNER = 0.03;
/** Of the joints of somebody who is seen from the front, and of one who is seen from the side. */
const MIRRORED = { front: 0.4, side: 0.1 };

/** Whether a person looks to the side: then their limbs are mirrored from the front to the back. */
export function facesAside({ middle, positions }: Mesh): boolean {
  const places = middle.filter((place) => place !== null);
  const near = extentOf(positions).height * PARTNER;
  const mirrored = (axis: 0 | 2): number => {
    const centre = medianOf(places.map((place) => place[axis]));
    const paired = places.filter((place) => {
      const partner = place.with(axis, 2 * centre - place[axis]) as Triple;
      return distance(place, partner) > near && places.some((other) => distance(other, partner) < near);
    });
    return paired.length / places.length;
  };
  return mirrored(2) > MIRRORED.front && mirrored(0) < MIRRORED.side;
}

/** The joint of the highest skin, which is the head's or a hat's. */
const highest = (middle: Mesh["middle"]): number =>
  most([...middle.keys()], (joint) => middle[joint]?.[1] ?? -Infinity);

/**
 * Whether a person who was put as bound stood upright before too, when their joints were as `before` says. Then the
 * file's pose is kept, for it may be better made: with the arms down and closed hands.
 */
export function stoodUpright(
  { joints }: Skeleton,
  { middle, positions }: Mesh,
  before: ReadonlyMap<SceneNode, ReadMatrix>,
): boolean {
  const parent = joints.map((joint) => joint.parent);
  const { height } = extentOf(positions);
  return [...feetOf({ parent, middle }), highest(middle)]
    .flatMap((joint) => ancestry({ parent }, joint))
    .every((joint) => {
      const { node } = joints[joint]!;
      const was = before.get(node) ?? node.world;
      return (
        turnApart(rotationOf(was), rotationOf(node.world)) < UPRIGHT.turned &&
        distance(placeOf(was), placeOf(node.world)) < UPRIGHT.moved * height
      );
    });
}

/**
 * What must be mended, or null for a character that stands well. `isWrong` when the player says that they are found to
 * face the wrong way.
 */
export function mendedStance(
  { joints }: Skeleton,
  { middle, positions }: Mesh,
  { quarters, bound }: Stance,
  isWrong = false,
): Stance | null {
  const parent = joints.map((joint) => joint.parent);
  const feet = feetOf({ parent, middle });
  if (feet.includes(-1)) return null;
  const { ground, height } = extentOf(positions);
  const place = joints.map(({ node }) => placeOf(node.world));
  const isAnkle = (joint: number) => place[joint]![1] - ground <= height * ANKLE;
  const above = feet.map((foot) => ancestry({ parent }, foot));

  const hung = new Map<number, number>();
  for (const [side, own] of above.entries()) {
    const ankle = own.findLast((joint) => !above[1 - side]!.includes(joint));
    if (ankle === undefined || !isAnkle(ankle)) continue;
    /** From where a joint's bone ends, which is as far beyond the middle of its skin as that is from the joint. */
    const away = (joint: number) =>
      distance(place[ankle]!, addScaled(scaled(middle[joint]!, 2), place[joint]!, -1));
    const legs = [...joints.keys()].filter(
      (joint) =>
        middle[joint] && !ancestry({ parent }, joint).includes(ankle) && away(joint) < height * AT_LEG,
    );
    const [leg] = legs.sort((a, b) => away(a) - away(b));
    if (leg !== undefined) hung.set(joints[ankle]!.node.index, joints[leg]!.node.index);
  }
  const [right, left] = above as Sides<number[]>;
  if (!right.some((joint) => left.includes(joint))) {
    const toHead = ancestry({ parent }, highest(middle)).reverse();
    const back = toHead.filter((joint) => middle[joint]);
    for (const [joint, { node }] of joints.entries()) {
      // On the floor lies what moves no limb: Blender gives vertices without weights a joint there.
      if (parent[joint]! >= 0 || joint === toHead[0] || isAnkle(joint)) continue;
      const carrier = back.findLast((one) => place[one]![1] <= place[joint]![1]) ?? back[0]!;
      hung.set(node.index, joints[carrier]!.node.index);
    }
  }

  /** How far before the ankle the foot lies, by the joint or the skin that is furthest off. Nobody's knee tells. */
  const ahead = (side: 0 | 1): number => {
    const ankle = above[side]!.findLast((joint) => isAnkle(joint) && !above[1 - side]!.includes(joint)) ?? -1;
    return [...joints.keys()]
      .filter((joint) => ancestry({ parent }, joint).includes(ankle))
      .flatMap((joint) => [place[joint]!, middle[joint] ?? place[joint]!])
      .map(([, , z]) => z - place[ankle]![2])
      .reduce((far, z) => (Math.abs(z) > Math.abs(far) ? z : far), 0);
  };
  const away = (quarters !== AWAY && ahead(0) + ahead(1) < -height * BEHIND) !== isWrong;
  const centre = centreLine(middle);
  const trunk = Array.from({ length: positions.length / 3 }, (_, i) => i * 3).filter(
    (at) => Math.abs(positions[at]! - centre) < height * TRUNK,
  );
  const stands: Triple = [centre, ground, medianOf(trunk.map((at) => positions[at + 2]!))];
  const [x, y, z] = stands.map((off, axis) => (Math.abs(off) > height * ASIDE[axis]! ? -off : 0)) as Triple;
  const moved: Triple = away ? [-x, y, -z] : [x, y, z];
  return hung.size || away || moved.some(Boolean)
    ? { hung, quarters: quarters + (away ? AWAY : 0), moved, bound }
    : null;
}
