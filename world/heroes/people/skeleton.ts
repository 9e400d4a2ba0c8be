/** A person's joints, rigged in the ways the games' models are. */
import { Matrix4, Quaternion, Vector3 } from "three";
import type { Place } from "../surfaces.ts";
import { AT, FOOT, OUT, SIDES } from "./measures.ts";

export type RigOptions = {
  /**
   * "solved": the game bends the legs toward foot targets, as in battle models. "targets": and the clips key only
   * those, so that the legs' own values say nothing of what is seen.
   */
  legs?: "plain" | "solved" | "targets";
  /** "floor": the hips joint lies between the feet, as in battle models. "pinned": and follows another joint. */
  hips?: "waist" | "floor" | "pinned";
  /** Without them the arms hang from the chest itself. */
  collarbones?: boolean;
  /** Joints for a thrown ball and a held one, pinned to the palms; "wrist": the held one to its wrist. */
  balls?: boolean | "wrist";
  /** Filled up to this many with joints that do nothing. */
  joints?: number;
};

export type Bone = {
  name: string;
  parent: string;
  /** At rest, in the body's measures. */
  place: Vector3;
  turn: Quaternion;
  /** Its part in a limb that the game bends, and its length there. */
  limb?: { part: 1 | 2 | 3; length?: number };
  follows?: string;
  pole?: string;
};

/** A limb's bone lies along its X axis and bends about its Z axis. */
export const boneTurn = (along: Vector3, hinge: Vector3): Quaternion =>
  new Quaternion().setFromRotationMatrix(new Matrix4().makeBasis(along, hinge.clone().cross(along), hinge));

/** In the order of the joints' numbers. */
export function bonesOf({
  legs = "plain",
  hips = "waist",
  collarbones = true,
  balls = false,
  joints = 0,
}: RigOptions): Bone[] {
  const bone = (name: string, parent: string, place: Place, more: Partial<Bone> = {}): Bone => ({
    name,
    parent,
    place: new Vector3(...place),
    turn: new Quaternion(),
    ...more,
  });
  const turn = boneTurn(new Vector3(0, -1, 0), new Vector3(-1, 0, 0));
  const solved = (more: Partial<Bone>) => (legs === "plain" ? {} : more);
  const y = AT.shoulders;
  const bones = [
    bone("root", "", [0, 0, 0]),
    bone(
      "hips",
      "root",
      [0, hips === "waist" ? AT.hips : 0, 0],
      hips === "pinned" ? { follows: "hipsPin" } : {},
    ),
    ...SIDES.flatMap(({ side, x }) => [
      bone(`hip${side}`, "hips", [x * OUT.leg, AT.thigh, 0]),
      bone(`thigh${side}`, `hip${side}`, [x * OUT.leg, AT.thigh, 0], {
        turn,
        ...solved({
          limb: { part: 1, length: AT.thigh - AT.knee },
          pole: legs === "targets" ? `pole${side}` : undefined,
        }),
      }),
      bone(`knee${side}`, `thigh${side}`, [x * OUT.leg, AT.knee, 0], {
        turn,
        ...solved({ limb: { part: 2, length: AT.knee - AT.ankle } }),
      }),
      bone(
        `ankle${side}`,
        `knee${side}`,
        [x * OUT.leg, AT.ankle, 0],
        solved({ limb: { part: 3 }, follows: `target${side}` }),
      ),
      bone(`toes${side}`, `ankle${side}`, [x * OUT.leg, 0.015, FOOT.ball]),
    ]),
    bone("waist", "hips", [0, AT.waist, 0]),
    bone("chest", "waist", [0, AT.chest, 0]),
    ...SIDES.flatMap(({ side, x }) => [
      ...(collarbones ? [bone(`collar${side}`, "chest", [x * OUT.collar, y, 0])] : []),
      bone(`shoulder${side}`, collarbones ? `collar${side}` : "chest", [x * OUT.shoulder, y, 0]),
      bone(`elbow${side}`, `shoulder${side}`, [x * OUT.elbow, y, 0]),
      bone(`wrist${side}`, `elbow${side}`, [x * OUT.wrist, y, 0]),
      bone(`fingers${side}`, `wrist${side}`, [x * OUT.fingers, y, 0]),
      bone(`palm${side}`, `wrist${side}`, [x * 0.472, y - 0.035, 0]),
    ]),
    bone("neck", "chest", [0, AT.neck, 0]),
    bone("head", "neck", [0, AT.head, 0]),
    bone("tail", "head", [0, 1.16, -0.12]),
  ];
  for (const { side, x } of SIDES) {
    if (legs !== "plain") bones.push(bone(`target${side}`, "root", [x * OUT.leg, AT.ankle, 0]));
    if (legs === "targets") bones.push(bone(`pole${side}`, "root", [x * OUT.leg, AT.thigh, 2]));
    const hand = balls === "wrist" && side === "L" ? "wristL" : `palm${side}`;
    if (balls) bones.push(bone(`ball${side}`, "root", [0, 0, 0], { follows: hand }));
  }
  if (hips === "pinned") bones.push(bone("hipsPin", "root", [0, 0, 0]));
  while (bones.length < joints) bones.push(bone(`spare${bones.length}`, "root", [0, 0, 0]));
  return bones;
}
