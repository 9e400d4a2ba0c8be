/** A person as joints, meshes and clips, for a model of their own or a seat in a vehicle. */
import { Euler, Matrix4, Vector3 } from "three";
import {
  type ClipSpec,
  CONSTRAINT,
  type ConstraintSpec,
  type ImageSpec,
  JOINT,
  type JointSpec,
  type TrackSpec,
} from "../../models/scene.ts";
import { materialOf, meshesOf } from "../meshes.ts";
import { type Surface, smooth, steps } from "../surfaces.ts";
import { track, tracksOf } from "../tracks.ts";
import { clothesOf, gauntletOf } from "./clothes.ts";
import { headOf } from "./head.ts";
import type { Look } from "./look.ts";
import { type Limbs, onBody } from "./measures.ts";
import type { Motion } from "./motions.ts";
import { type Pose, posed, restOf } from "./pose.ts";
import { type Bone, bonesOf, type RigOptions } from "./skeleton.ts";
import { bodyImage, faceImage, machineImage } from "./textures.ts";

const IMAGE_TRACK = 1;

export type Person = {
  root: JointSpec;
  /** A joint's number, counted from the root, or -1. */
  joint(name: string): number;
  /** With `blinks` the clip has an animation of the face too. */
  clip(motion: Motion, options?: { blinks?: boolean }): ClipSpec & { tracks: Map<JointSpec, TrackSpec[]> };
};

type Skin = { pieces: { image: ImageSpec; surfaces: Surface[] }[]; eyes: ImageSpec[] };
/**
 * Keyed by the look object itself, so people made from one look share surfaces and images. A look
 * changed after its first use keeps its old skin.
 */
const skins = new WeakMap<Look, Skin>();

const COMMON: Limbs = { legs: 1, arms: 1 };
const shaped = (place: Vector3, { limbs = COMMON }: Look) => new Vector3(...onBody(place.toArray(), limbs));

/**
 * Places become new vectors, while the normals stay as they were before the reshaping.
 */
const bodied = (surfaces: Surface[], look: Look): Surface[] =>
  surfaces.map(({ vertices, triangles }) => ({
    vertices: vertices.map((vertex) => ({ ...vertex, place: shaped(vertex.place, look) })),
    triangles,
  }));

/** The face comes first. */
function skinOf(look: Look): Skin {
  if (!skins.has(look)) {
    const { face, rest } = headOf(look);
    const eyes = [faceImage(look), faceImage(look, { shut: true })];
    // The first piece uses the very image that stands first in `eyes`, the open one.
    const pieces = [
      { image: eyes[0]!, surfaces: bodied(face, look) },
      { image: bodyImage(look), surfaces: bodied([...clothesOf(look), ...rest], look) },
      ...(look.machine
        ? [{ image: machineImage(look.machine), surfaces: bodied(gauntletOf(look), look) }]
        : []),
    ];
    skins.set(look, { pieces, eyes });
  }
  return skins.get(look)!;
}

const placeOf = (matrix: Matrix4) => new Vector3().setFromMatrixPosition(matrix);

function anglesOf(matrix: Matrix4): number[] {
  // In this order the turn about X applies first and the one about Z last. The matrix must be free
  // of scale, or the angles come out wrong.
  const { x, y, z } = new Euler().setFromRotationMatrix(matrix, "ZYX");
  return [x, y, z];
}

/** Without leaps by a whole turn from one frame to the next. */
function unwound(frames: number[][]): number[][] {
  for (const [i, angles] of frames.entries()) {
    // The frame before is already corrected in place, so whole turns add up along the clip. Angles
    // of 3.1 and then -3.1 differ by -0.99 turns, so the second becomes 3.18. The first frame is
    // compared with itself and stays.
    const before = frames[i - 1] ?? angles;
    frames[i] = angles.map(
      (angle, axis) => angle - 2 * Math.PI * Math.round((angle - before[axis]!) / (2 * Math.PI)),
    );
  }
  return frames;
}

/** The held ball grows and spins; the thrown one's own keys hold it still until it flies from the palm. */
function ballTracks(
  { name }: Bone,
  { frames, release = 1 }: Motion,
  palm: Vector3[],
  size: number,
): TrackSpec[] {
  const each = <Value>(at: (frame: number) => Value) => palm.map((_, frame) => at(frame));
  if (name === "ballL") {
    // The scale is 0.1 at frame 0, 0.55 at frame 10, and stays at 1 from frame 20 on.
    const grown = each((frame) => Array<number>(3).fill(0.1 + 0.9 * smooth(frame / 20)));
    return [
      ...tracksOf("scale", grown),
      ...tracksOf(
        "rotation",
        each((frame) => [frame / 5, 0, 0]),
      ),
    ];
  }
  // `release` is a share of the clip: 0.5 of 40 frames lets go at frame 20. The default of 1 gives
  // the last frame, so the ball never flies.
  const from = Math.round(release * frames);
  // With `t` in frames since the release, the arc peaks near frame 12 and is back at the palm's
  // height after about 23. The palm is already scaled by `size`, so only the arc is multiplied.
  const flight = (t: number) =>
    new Vector3(0, 0.07 * t - 0.003 * t * t, 0.09 * t).multiplyScalar(size).add(palm[from]!);
  return tracksOf(
    "translation",
    each((frame) => (frame <= from ? [0, 0, 0] : flight(frame - from).toArray())),
  );
}

/** `seated` is the pose that the joints rest in, where that isn't the one the skin is bound in. */
export function person(look: Look, rig: RigOptions = {}, seated?: Pose): Person {
  const { size, limbs = COMMON } = look;
  // Bones go through the same reshaping as the skin, or the two would part. They are new objects
  // for each person, which matters because `posed` caches rest matrices by bone; their places must
  // not change afterwards.
  const bones = bonesOf(rig).map(({ limb, ...bone }): Bone => {
    const length = limb?.length && limb.length * limbs.legs;
    return { ...bone, place: shaped(bone.place, look), limb: limb && { ...limb, length } };
  });
  // Scales the position alone and leaves the axes at unit length, as `anglesOf` needs.
  const sized = (matrix: Matrix4) => matrix.clone().setPosition(placeOf(matrix).multiplyScalar(size));
  // The root's parent is the empty name, which isn't in the map, so its own matrix is taken as it
  // is.
  const local = (bone: Bone, world: Map<string, Matrix4>) =>
    sized((world.get(bone.parent)?.clone().invert() ?? new Matrix4()).multiply(world.get(bone.name)!));
  const resting = seated ? posed(bones, seated) : new Map(bones.map((bone) => [bone.name, restOf(bone)]));

  const made = new Map<string, { spec: JointSpec; bound: Matrix4 }>();
  const specOf = (name: string) => made.get(name)!.spec;
  // Parents must come before their children in `bones`, since each joint is added to a parent that
  // was made earlier.
  for (const bone of bones) {
    // The binding uses the rest pose even when `seated` is given; that pose changes only the
    // joints' starting turns and places.
    const bound = sized(restOf(bone));
    const spec: JointSpec = {
      flags: bone.parent ? JOINT.skeleton | JOINT.limb(bone.limb?.part ?? 0) : JOINT.root,
      rotation: anglesOf(local(bone, resting)),
      translation: placeOf(local(bone, resting)).toArray(),
      inverseBind: bound.clone().invert().transpose().toArray().slice(0, 12),
      children: [],
    };
    made.set(bone.name, { spec, bound });
    if (bone.parent) specOf(bone.parent).children!.push(spec);
  }
  // This needs a second pass, because a joint may follow one further down the list, as the ankles
  // do their targets.
  for (const { name, limb, follows, pole } of bones) {
    const constraints: ConstraintSpec[] = [];
    if (limb?.length) constraints.push({ flags: CONSTRAINT.hint, hint: [limb.length * size, 0] });
    if (follows) constraints.push({ flags: CONSTRAINT.follows, joint: specOf(follows) });
    if (pole) constraints.push({ flags: CONSTRAINT.bendsTowards, joint: specOf(pole) });
    specOf(name).constraints = constraints;
  }
  const root = specOf("root");
  const { pieces, eyes } = skinOf(look);
  // The surfaces are shared between people, but the meshes are built anew for each person's size
  // and joints.
  root.drawn = pieces.map(({ image, surfaces }) => ({
    material: materialOf(image),
    meshes: meshesOf(surfaces, size, made),
  }));

  function tracksFor(bone: Bone, motion: Motion, poses: Map<string, Matrix4>[]): TrackSpec[] {
    const { name, limb, follows } = bone;
    // These joints keep their rest place in their parent in every pose. With "targets" the thighs
    // and knees go unkeyed too, but the ankles, which have no length, still get their turns.
    if (/^(root|spare|hip[RL]|collar|palm)/.test(name) || (rig.legs === "targets" && limb?.length)) return [];
    if (name.startsWith("ball")) {
      return ballTracks(
        bone,
        motion,
        poses.map((world) => placeOf(sized(world.get(follows!)!))),
        size,
      );
    }
    const locals = poses.map((world) => local(bone, world));
    const moves = tracksOf(
      "translation",
      locals.map((matrix) => placeOf(matrix).toArray()),
    );
    if (/^(target|pole|hipsPin)/.test(name)) return moves;
    const turns = tracksOf("rotation", unwound(locals.map(anglesOf)));
    // Thigh and knee turn on one hinge in `posed`, so the knee bends about its Z axis alone and
    // the first two tracks can go.
    if (name.startsWith("knee")) return turns.slice(2);
    // Other joints sit at a fixed distance from their parent and need turns only. Pinned hips get
    // their moves from `hipsPin`.
    return name === "hips" && !follows ? [...turns, ...moves] : turns;
  }

  return {
    root,
    joint: (name) => bones.findIndex((bone) => bone.name === name),
    clip(motion, { blinks = false } = {}) {
      // Both ends count, so there is one pose more than `frames`, and `frames` must be above 0 to
      // keep `t` a number.
      const poses = steps(motion.frames).map((t) => posed(bones, motion.at(t)));
      const tracks = bones.map((bone) => [specOf(bone.name), tracksFor(bone, motion, poses)] as const);
      // The eyes are shut in frames 30 to 33, so a shorter clip has no blink.
      const blink = track(
        IMAGE_TRACK,
        poses.map((_, frame) => Number(frame >= 30 && frame < 34)),
      );
      return {
        end: motion.frames,
        tracks: new Map(tracks.filter(([, keyed]) => keyed.length)),
        materials: blinks
          ? new Map([[root, [{ textures: [{ id: 0, images: eyes, tracks: [blink] }] }]]])
          : undefined,
      };
    },
  };
}
