/** How a character stands in its file, where that isn't as the game's people do. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { placeOf, type ReadMatrix } from "../../../turntable/matrices.ts";
import { addScaled, scaled } from "../../../turntable/vectors.ts";
import { bothSides, centreLine, feetOf, medianOf, most } from "../../pose/body.ts";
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
/** In shares of the leg: where knees are at least. */
const KNEE = 0.5;
/** What is further to the side may be held in a hand, and far before it. */
const TRUNK = 0.25;
/** A character that stands further off its place is moved there. To the sides a sword or a tail counts too. */
const ASIDE: Triple = [0.1, 0.01, 0.1];

/** In quarter turns. */
export const AWAY = 2;
/** In shares of the height: how near to its mirrored place a joint's partner is. */
const PARTNER = 0.03;
/** Of the joints of somebody who is seen from the front, and, in shares of those, of one who is seen from the side. */
const MIRRORED = { front: 0.4, side: 0.3 };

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
  return mirrored(2) > MIRRORED.front && mirrored(0) < mirrored(2) * MIRRORED.side;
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

/** A person with both feet, or null. The joints of a leg carry one foot alone; they begin with the foot. */
function figureOf({ joints }: Skeleton, { middle, positions }: Mesh) {
  const parent = joints.map((joint) => joint.parent);
  const feet = feetOf({ parent, middle });
  if (feet.includes(-1)) return null;
  const above = bothSides((side) => ancestry({ parent }, feet[side]));
  const legs = bothSides((side) => above[side].filter((joint) => !above[1 - side]!.includes(joint)));
  const { ground, height } = extentOf(positions);
  const place = joints.map(({ node }) => placeOf(node.world));
  const over = (joint: number): number => place[joint]![1] - ground;
  const isAnkle = (joint: number): boolean => over(joint) <= height * ANKLE;
  const isJoined = legs[0].length < above[0].length;
  return { parent, middle, place, over, ground, height, legs, isAnkle, isJoined };
}
type Figure = NonNullable<ReturnType<typeof figureOf>>;

/** A joint, and the one that should carry it. */
type Hanging = [joint: number, carrier: number];

function looseFeet({ parent, middle, place, height, legs, isAnkle }: Figure): Hanging[] {
  return legs.flatMap((leg): Hanging[] => {
    const ankle = leg.at(-1)!;
    if (!isAnkle(ankle)) return [];
    /** From where a joint's bone ends, which is as far beyond the middle of its skin as that is from the joint. */
    const away = (joint: number) =>
      distance(place[ankle]!, addScaled(scaled(middle[joint]!, 2), place[joint]!, -1));
    const near = [...place.keys()].filter(
      (joint) =>
        middle[joint] && !ancestry({ parent }, joint).includes(ankle) && away(joint) < height * AT_LEG,
    );
    return near.length ? [[ankle, most(near, (joint) => -away(joint))]] : [];
  });
}

/** Each goes to the joint of the back that is next below it. */
function looseLimbs({ parent, middle, place, isAnkle, isJoined }: Figure): Hanging[] {
  if (isJoined) return [];
  const toHead = ancestry({ parent }, highest(middle)).reverse();
  const back = toHead.filter((joint) => middle[joint]);
  return (
    [...place.keys()]
      // On the floor lies what moves no limb: Blender gives vertices without weights a joint there.
      .filter((joint) => parent[joint]! < 0 && joint !== toHead[0] && !isAnkle(joint))
      .map(
        (joint): Hanging => [joint, back.findLast((one) => place[one]![1] <= place[joint]![1]) ?? back[0]!],
      )
  );
}

/** By the joint or the skin that is furthest off each ankle. Nobody's knee tells. */
function feetPointBack({ parent, middle, place, over, height, legs, isAnkle }: Figure): boolean {
  const [right, left] = legs.map((leg) => {
    const top = leg.at(-1)!;
    // The knee of a short leg may be as low as an ankle. A loose foot has no leg to tell by.
    const isBelowKnee = (joint: number) => isAnkle(top) || over(joint) < over(top) * KNEE;
    const ankle = leg.findLast((joint) => isAnkle(joint) && isBelowKnee(joint)) ?? -1;
    return [...place.keys()]
      .filter((joint) => ancestry({ parent }, joint).includes(ankle))
      .flatMap((joint) => [place[joint]!, middle[joint] ?? place[joint]!])
      .map(([, , z]) => z - place[ankle]![2])
      .reduce((far, z) => (Math.abs(z) > Math.abs(far) ? z : far), 0);
  });
  return right! + left! < -height * BEHIND;
}

/** How far a person must be moved to stand in their place. */
function wayHome({ middle, ground, height }: Figure, { positions }: Mesh): Triple {
  const centre = centreLine(middle);
  const trunk = Array.from({ length: positions.length / 3 }, (_, i) => i * 3).filter(
    (at) => Math.abs(positions[at]! - centre) < height * TRUNK,
  );
  const stands: Triple = [centre, ground, medianOf(trunk.map((at) => positions[at + 2]!))];
  return stands.map((off, axis) => (Math.abs(off) > height * ASIDE[axis]! ? -off : 0)) as Triple;
}

/**
 * What must be mended, or null for a character that stands well. `isWrong` when the player says that they are found to
 * face the wrong way.
 */
export function mendedStance(
  skeleton: Skeleton,
  mesh: Mesh,
  { quarters, bound }: Stance,
  isWrong: boolean,
): Stance | null {
  const figure = figureOf(skeleton, mesh);
  if (!figure) return null;
  const indexOf = (joint: number): number => skeleton.joints[joint]!.node.index;
  const hung = new Map(
    [...looseFeet(figure), ...looseLimbs(figure)].map(
      ([joint, carrier]) => [indexOf(joint), indexOf(carrier)] as const,
    ),
  );
  const away = (quarters !== AWAY && feetPointBack(figure)) !== isWrong;
  const [x, y, z] = wayHome(figure, mesh);
  const moved: Triple = away ? [-x, y, -z] : [x, y, z];
  return hung.size || away || moved.some(Boolean)
    ? { hung, quarters: quarters + (away ? AWAY : 0), moved, bound }
    : null;
}
