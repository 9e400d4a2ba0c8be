/** Vehicles with their riders, as bare scenes: one clip drives, and one only turns the wheels. */
import {
  type ClipSpec,
  type ImageSpec,
  type JointSpec,
  sceneFile,
  type TrackSpec,
} from "../../models/scene.ts";
import { materialOf, meshesOf } from "../meshes.ts";
import { plainImage, ramp, shade } from "../paint.ts";
import type { Look } from "../people/look.ts";
import { AT } from "../people/measures.ts";
import type { Motion } from "../people/motions.ts";
import { person } from "../people/person.ts";
import type { Pose } from "../people/pose.ts";
import { type Surface, steps } from "../surfaces.ts";
import { TRACKS, track } from "../tracks.ts";
import {
  type CycleKind,
  cycle,
  cycleImage,
  IN_SIDECAR,
  luggage,
  ON_PILLION,
  RIDING,
  reflectionImage,
} from "./cycles.ts";

/**
 * The curves below make whole turns or waves over these frames, so that they end as they began and
 * can loop.
 */
const FRAMES = 40;
const BUNDLES = 6;
/** The standing motorcycle's rider and luggage have the textures from this number on, and its last parts those after. */
const RIDER_TEXTURES = 18;

/**
 * Kept by whether it is a motorcycle, so a scooter and a hover share one image, and each is
 * painted only once.
 */
const paints = new Map<boolean, ImageSpec>();
function paintOf(kind: CycleKind): ImageSpec {
  const big = kind === "motorcycle";
  if (!paints.has(big))
    paints.set(big, cycleImage(ramp(big ? "8e1f1c c0342a de5a3c" : "1f7f78 2fa89a 7ad4c0")));
  return paints.get(big)!;
}

const jolted = (pose: Pose): Motion => ({
  frames: FRAMES,
  at: (t) => ({
    ...pose,
    hips: [pose.hips[0], pose.hips[1] + 0.004 * Math.sin(t * 8 * Math.PI), pose.hips[2]],
    head: [pose.head[0], 0.3 * Math.sin(t * 2 * Math.PI), 0],
    tail: [0.7, 0, 0.2 * Math.sin(t * 4 * Math.PI)],
  }),
});

const countOf = (joints: JointSpec[]): number =>
  joints.reduce((sum, { children = [] }) => sum + 1 + countOf(children), 0);

export type RideSpec = {
  kind: CycleKind;
  rider: Look;
  /** The number of the rider's first joint, and how many they have. */
  first: number;
  joints: number;
  passenger?: Look;
};

export function rideModel({ kind, rider, first, joints, passenger }: RideSpec): Uint8Array<ArrayBuffer> {
  const { size } = rider;
  const big = kind === "motorcycle";
  const { painted, polished, wheels } = cycle(kind, { sidecar: big });
  const paint = materialOf(paintOf(kind));
  const piece = (surface: Surface, material: typeof paint) => ({
    material,
    meshes: meshesOf([surface], size),
  });
  // With ten polished surfaces to a side, 4 and 14 are the mirrors, and 9 and 19 the ends of the
  // exhausts: these reflect the blue sky.
  const shiny = polished.map((surface, i) =>
    piece(surface, materialOf(reflectionImage(i % 5 === 4), { reflects: true })),
  );
  const bundles = luggage(big && !passenger ? BUNDLES : 0).map((surface, i) => {
    const canvas = ramp(["8a7448", "55663f", "7a4a34"][i % 3]!);
    return piece(
      surface,
      materialOf(plainImage(16, 16, (u) => shade(canvas, Math.abs(u - 0.5) % 0.25 < 0.06 ? -1 : 0.4))),
    );
  });
  const turning = wheels.map(
    ({ at, surfaces }): JointSpec => ({
      translation: at.map((value) => value * size),
      drawn: [{ material: paint, meshes: meshesOf(surfaces, size) }],
    }),
  );

  // The seat is as high for short legs.
  const legs = rider.limbs?.legs ?? 1;
  const [aside, down, ahead] = RIDING.hips;
  // Makes up for the scaling by the legs: thigh plus hips, times legs, comes to thigh + down for
  // any rider, and legs of 1 leave down as it is.
  const riding: Pose = { ...RIDING, hips: [aside, (AT.thigh + down) / legs - AT.thigh, ahead] };
  const people = [{ pose: riding, ...person(rider, { joints, legs: big ? "solved" : "plain" }, riding) }];
  const beside = big ? IN_SIDECAR : ON_PILLION;
  if (passenger) people.push({ pose: beside, ...person(passenger, {}, beside) });
  // The paint and the first 17 polished materials make 18 textures, 0 to 17, so a rider who comes
  // next starts at RIDER_TEXTURES. The other four polished surfaces wait for the last joint.
  const frame: JointSpec = {
    drawn: [{ material: paint, meshes: meshesOf(painted, size) }, ...shiny.slice(0, RIDER_TEXTURES - 1)],
  };
  const parts = [frame, ...turning, ...people.slice(1).map(({ root }) => root)];
  // The root and the seat are joints 0 and 1.
  const before =
    first > 2 ? [...parts, ...Array.from({ length: first - 2 - countOf(parts) }, (): JointSpec => ({}))] : [];
  const last: JointSpec = { drawn: [...bundles, ...shiny.slice(RIDER_TEXTURES - 1)] };
  // With first over 2, the other parts go ahead of the rider, padded with empty joints: for a
  // first of 10, four single parts take 2 to 5, empty ones 6 to 9, and the rider gets 10. If the
  // parts count more than first - 2 joints, nothing is padded and the rider comes later than
  // first. Otherwise the rider follows the seat directly, as joint 2.
  const seat: JointSpec = { children: [...before, people[0]!.root, ...(first > 2 ? [] : parts), last] };

  const each = (at: (t: number) => number) => steps(FRAMES).map(at);
  const rolling = turning.map((joint): [JointSpec, TrackSpec[]] => [
    joint,
    [
      track(
        TRACKS.rotation[0],
        each((t) => t * 4 * Math.PI),
      ),
    ],
  ]);
  // The wave runs from 0 to 2, so a hover rises by up to 0.24 and the others by 0.06, and none
  // sinks below its start. On the seat's joint it carries vehicle and people alike.
  const bounce = track(
    TRACKS.translation[1],
    each((t) => (1 - Math.cos(t * 4 * Math.PI)) * (kind === "hover" ? 0.12 : 0.03)),
  );
  // The second clip has no tracks for the people's joints, while the wheels and the seat move as
  // in the first.
  const clips: ClipSpec[] = [
    {
      end: FRAMES,
      tracks: new Map([
        ...rolling,
        [seat, [bounce]],
        ...people.flatMap(({ clip, pose }) => [...clip(jolted(pose)).tracks]),
      ]),
    },
    { end: FRAMES, tracks: new Map([...rolling, [seat, [bounce]]]) },
  ];
  return sceneFile({ joints: [{ children: [seat] }], clips });
}
