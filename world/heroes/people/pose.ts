/** A pose as one would tell it to an actor, and where it puts every joint. */
import { Euler, Matrix4, Quaternion, Vector3 } from "three";
import { type Place, vector, within } from "../surfaces.ts";
import { AT, FOOT, OUT, SIDES } from "./measures.ts";
import { type Bone, boneTurn } from "./skeleton.ts";

type Limb = "foot" | "step" | "hand" | "elbow" | "wrist";

/**
 * Lengths are in the body's measures and angles in radians: a bow, a turn to the left, a tilt. A limb's x counts
 * outwards on either side.
 * - `hips`: their move from the rest pose; they sink further where a leg would not reach its foot.
 * - `foot`: the sole's move from its place on the ground. `step`: the heel's lift and the toes' turn outwards.
 * - `hand`: the wrist, from the shoulder, as the chest is turned. `elbow`: the way it points.
 * - `wrist`: the hand's roll, its bend toward the palm, and the fingers' curl.
 */
export type Pose = Record<"hips" | "pelvis" | "chest" | "head" | "tail" | `${Limb}${"R" | "L"}`, Place>;

const turned = ([bow, turn, tilt]: Place, by = 1) =>
  new Quaternion().setFromEuler(new Euler(bow * by, turn * by, tilt * by, "YXZ"));
const about = (axis: Place, angle: number) => new Quaternion().setFromAxisAngle(vector(axis), angle);
const then = (outer: Quaternion, inner: Quaternion) => outer.clone().multiply(inner);

/** The turns of two bones that end at `toward` and bend toward `pole`. */
function bent(toward: Vector3, pole: Vector3, upper: number, lower: number): [Quaternion, Quaternion] {
  const reach = Math.min(toward.length(), (upper + lower) * 0.9995);
  const line = toward.clone().normalize();
  const hinge = line.clone().cross(pole).normalize();
  const first = line
    .clone()
    .applyAxisAngle(
      hinge,
      Math.acos(within((upper ** 2 + reach ** 2 - lower ** 2) / (2 * upper * reach), -1)),
    );
  const second = line.multiplyScalar(reach).addScaledVector(first, -upper).normalize();
  return [boneTurn(first, hinge), boneTurn(second, hinge)];
}

const LEG_REACH = (AT.thigh - AT.ankle) * 0.995;

/** The ankle of a foot that rolls over its heel or its ball. */
function footOf(pose: Pose, { side, x }: (typeof SIDES)[number]) {
  const [[out, lift, ahead], [heel, toesOut]] = [pose[`foot${side}`], pose[`step${side}`]];
  const facing = about([0, 1, 0], x * toesOut);
  const turn = then(facing, about([1, 0, 0], heel));
  const pivot = new Vector3(0, -AT.ankle, heel > 0 ? FOOT.ball : FOOT.heel);
  const ankle = new Vector3(x * (OUT.leg + out), AT.ankle + lift, ahead)
    .add(pivot.clone().applyQuaternion(facing))
    .sub(pivot.applyQuaternion(turn));
  return {
    ankle,
    turn,
    toes: heel > 0 ? facing.clone().slerp(turn, within(lift * 20)) : turn,
    knee: new Vector3(0, 0.3, 1).applyQuaternion(facing),
  };
}

const restingIn = new WeakMap<Bone, Matrix4>();

/** Where a bone rests in its parent: the same for every frame of every motion. */
function inParent(bone: Bone, bones: readonly Bone[]): Matrix4 {
  if (!restingIn.has(bone)) {
    const parent = bones.find(({ name }) => name === bone.parent)!;
    restingIn.set(bone, restOf(parent).invert().multiply(restOf(bone)));
  }
  return restingIn.get(bone)!;
}

/** Each joint's matrix in the measures of the bones' own body. */
export function posed(bones: readonly Bone[], pose: Pose): Map<string, Matrix4> {
  const thigh = bones.find(({ name }) => name === "thighR")!.place.y;
  const legs = thigh / AT.thigh;
  const pelvis = turned(pose.pelvis);
  const chest = then(pelvis, turned(pose.chest));
  const head = then(chest, turned(pose.head));
  const centre = vector(pose.hips).add(new Vector3(0, AT.thigh, 0));
  const hipOf = (x: number) => new Vector3(x * OUT.leg, 0, 0).applyQuaternion(pelvis).add(centre);
  const feet = SIDES.map((side) => ({ ...side, ...footOf(pose, side) }));
  for (const { x, ankle } of feet) {
    const away = hipOf(x).sub(ankle);
    centre.y -= Math.max(0, away.y - Math.sqrt(Math.max(0, LEG_REACH ** 2 - away.x ** 2 - away.z ** 2)));
  }

  const turns: Record<string, Quaternion> = {
    hips: pelvis,
    waist: then(pelvis, turned(pose.chest, 0.5)),
    chest,
    neck: then(chest, turned(pose.head, 0.4)),
    head,
    tail: then(head, turned(pose.tail)),
  };
  const hips = bones[1]!.place
    .clone()
    .sub(new Vector3(0, thigh, 0))
    .applyQuaternion(pelvis)
    .addScaledVector(centre, legs);
  const places: Record<string, Vector3> = { hips, hipsPin: hips };
  for (const { side, x, ankle, turn, toes, knee } of feet) {
    const leg = bent(ankle.clone().sub(hipOf(x)), knee, AT.thigh - AT.knee, AT.knee - AT.ankle);
    const mine = ([out, up, ahead]: Place) => new Vector3(x * out, up, ahead).applyQuaternion(chest);
    const fromRest = boneTurn(new Vector3(x, 0, 0), new Vector3(0, x, 0)).invert();
    const [shoulder, elbow] = bent(
      mine(pose[`hand${side}`]),
      mine(pose[`elbow${side}`]),
      OUT.elbow - OUT.shoulder,
      OUT.wrist - OUT.elbow,
    ).map((bone) => bone.multiply(fromRest));
    const [roll, bend, curl] = pose[`wrist${side}`];
    const wrist = then(then(elbow!, about([1, 0, 0], roll)), about([0, 0, 1], -x * bend));
    Object.assign(turns, {
      [`thigh${side}`]: leg[0],
      [`knee${side}`]: leg[1],
      [`ankle${side}`]: turn,
      [`toes${side}`]: toes,
      [`shoulder${side}`]: shoulder,
      [`elbow${side}`]: elbow,
      [`wrist${side}`]: wrist,
      [`fingers${side}`]: then(wrist, about([0, 0, 1], -x * curl)),
    });
    places[`pole${side}`] = hipOf(x).addScaledVector(knee, 2).multiplyScalar(legs);
  }

  const matrices = new Map<string, Matrix4>();
  for (const bone of bones) {
    const parent = matrices.get(bone.parent);
    const ankle = bone.name.startsWith("target") && matrices.get(bone.name.replace("target", "ankle"));
    const carried = ankle || (parent ? parent.clone().multiply(inParent(bone, bones)) : restOf(bone));
    const place = places[bone.name] ?? new Vector3().setFromMatrixPosition(carried);
    const turn = turns[bone.name];
    matrices.set(bone.name, (turn ? carried.makeRotationFromQuaternion(turn) : carried).setPosition(place));
  }
  return matrices;
}

export const restOf = ({ place, turn }: Bone): Matrix4 =>
  new Matrix4().makeRotationFromQuaternion(turn).setPosition(place);
