/** How a character stands in its file, where that isn't as the game's people do. */
import type { Triple } from "../../../formats/models/model-data.ts";
import { placeOf } from "../../../turntable/matrices.ts";
import { addScaled, scaled } from "../../../turntable/vectors.ts";
import { feetOf, medianOf } from "../../pose/body.ts";
import { ancestry, distance } from "../../pose/rest.ts";
import type { Standing } from "../gltf/scene.ts";
import type { Mesh } from "./mesh.ts";
import type { Hung, Skeleton } from "./skeleton.ts";

export type Stance = Standing & {
  /** Feet that hang from no leg, and the joints whose bones end at them. */
  hung: Hung;
};

/** In shares of the height: where ankles are, how near its leg a foot is, and how far back toes tell of a turn. */
const ANKLE = 0.1;
const AT_LEG = 0.1;
const BEHIND = 0.02;
/** A character that stands further off its place is moved there. To the sides a sword or a tail counts too. */
const ASIDE: Triple = [0.1, 0.01, 0.1];

/** What must be mended, or null for a character that stands well. */
export function mendedStance(
  { joints }: Skeleton,
  { middle, positions }: Mesh,
  { turned }: Stance,
): Stance | null {
  const vertices = Array.from({ length: positions.length / 3 }, (_, i) => i * 3);
  const along = (axis: number) => vertices.map((at) => positions[at + axis]!);
  const parent = joints.map((joint) => joint.parent);
  const feet = feetOf({ parent, middle }, along(0));
  if (feet.includes(-1)) return null;
  let [ground, top] = [Infinity, -Infinity];
  for (const at of vertices) {
    ground = Math.min(ground, positions[at + 1]!);
    top = Math.max(top, positions[at + 1]!);
  }
  const height = top - ground;
  const place = joints.map(({ node }) => placeOf(node.world));
  const above = feet.map((foot) => ancestry({ parent }, foot));

  const hung = new Map<number, number>();
  for (const [side, own] of above.entries()) {
    const ankle = own.findLast((joint) => !above[1 - side]!.includes(joint));
    if (ankle === undefined || place[ankle]![1] - ground > height * ANKLE) continue;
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

  /** How far before its joint the foot lies, by the joint or the skin that is furthest off. */
  const ahead = (foot: number): number =>
    [...joints.keys()]
      .filter((joint) => ancestry({ parent }, joint).includes(foot))
      .flatMap((joint) => [place[joint]!, middle[joint] ?? place[joint]!])
      .map(([, , z]) => z - place[foot]![2])
      .reduce((far, z) => (Math.abs(z) > Math.abs(far) ? z : far), 0);
  const away = !turned && ahead(feet[0]) + ahead(feet[1]) < -height * BEHIND;
  const stands: Triple = [medianOf(along(0)), ground, medianOf(along(2))];
  const [x, y, z] = stands.map((off, axis) => (Math.abs(off) > height * ASIDE[axis]! ? -off : 0)) as Triple;
  const moved: Triple = away ? [-x, y, -z] : [x, y, z];
  return hung.size || away || moved.some(Boolean) ? { hung, turned: turned || away, moved } : null;
}
