/** Motorcycles and scooters, built around a seated rider and in a body's measures. */
import { Vector3 } from "three";
import type { ImageSpec } from "../../models/scene.ts";
import { atlas, blend, cellOf, colour, plainImage, type Ramp, ramp, shade } from "../paint.ts";
import { AT_EASE } from "../people/motions.ts";
import { type Pose, posed } from "../people/pose.ts";
import { bonesOf } from "../people/skeleton.ts";
import { blob, loft, mix, type Place, type Ring, rod, type Surface, steps } from "../surfaces.ts";

export type CycleKind = "motorcycle" | "scooter" | "hover";

/** Where the launcher looks for each part of the motorcycle. */
const PATCHES = {
  body: [0, 24, 104, 84],
  exhaust: [96, 0, 104, 16],
  grille: [108, 20, 64, 32],
  metal: [108, 64, 112, 108],
  seat: [0, 112, 96, 24],
  lamp: [32, 176, 28, 24],
  engine: [64, 144, 36, 112],
  tyre: [132, 184, 96, 72],
} as const;

export function cycleImage(paint: Ramp): ImageSpec {
  const [steel, black, violet] = [
    ramp("6a6f74 a9aeb2 d8dbdc"),
    ramp("17181a 2a2b2e 414246"),
    ramp("4a2f9a 6446c8 8468e0"),
  ];
  return atlas(
    PATCHES,
    {
      body: (u, v) => {
        // The distance from the nearer of two lines, at u 0.23 and 0.77, so that both flanks get
        // the same flame.
        const flank = Math.abs(Math.abs(u - 0.5) - 0.27);
        // The flame starts at v 0.12, and its wavy edge draws back away from the line: it ends at
        // 0.74 where flank is 0, and at about 0.32 where flank nears 0.1.
        const flame = flank < 0.1 && v < 0.62 - flank * 3 + 0.12 * Math.cos(flank * 110) && v > 0.12;
        return shade(flame ? violet : paint, Math.abs(u - 0.5) * 4 - 1);
      },
      exhaust: (_, v) => shade(steel, 1 - v * 1.4),
      grille: (_, v) => shade(Math.sin(v * 36) > 0 ? steel : black, -0.3),
      metal: (u, v) => shade(steel, Math.cos(u * 2 * Math.PI) * 0.6 - v * 0.2),
      seat: (_, v) => shade(black, Math.cos(v * 30) * 0.6),
      lamp: (_, v) => blend(colour("fffbe8"), colour("f2e2a8"), v),
      engine: (_, v) => shade(steel, Math.sin(v * 50) > 0 ? -0.3 : -1),
      tyre: (u, v) => shade(black, Math.abs(u - 0.5) > 0.36 && Math.sin(v * 32 * Math.PI) > 0 ? -1 : 0.1),
    },
    shade(steel),
  );
}

/** What polished metal mirrors: a plain sky, or a blue one. */
export function reflectionImage(blue: boolean): ImageSpec {
  const [sky, ground] = (blue ? ["b8dcff", "2c4a86"] : ["ffffff", "55544f"]).map(colour);
  // The jump in the blend at v 0.55, from 0.33 to 0.95, makes a sharp horizon; past it the ground
  // pales to an even mix at v 1.
  return plainImage(32, blue ? 32 : 16, (_, v) => blend(sky!, ground!, v < 0.55 ? v * 0.6 : 1.5 - v));
}

/**
 * The left palm of this pose decides where cycle() puts the handlebars, the stem, the front lamp
 * and the mirrors, so moving the hands here reshapes the vehicle too.
 */
export const RIDING: Pose = {
  ...AT_EASE,
  hips: [0, -0.06, -0.06],
  chest: [0.24, 0, 0],
  head: [-0.2, 0, 0],
  footR: [0.075, 0.135, 0.14],
  footL: [0.075, 0.135, 0.14],
  handR: [0.06, -0.07, 0.25],
  handL: [0.06, -0.07, 0.25],
  elbowR: [1, -0.6, 0],
  elbowL: [1, -0.6, 0],
  wristR: [0.5, 0, 1.5],
  wristL: [0.5, 0, 1.5],
};

const SIDECAR = -0.46;
const HANDS_DOWN: Partial<Pose> = { handR: [0.02, -0.22, 0.16], handL: [0.02, -0.22, 0.16] };
/**
 * A foot's x counts outwards on its own side, so the two need opposite signs to end up together in
 * the sidecar, each 0.01 from the line of the hips at -0.5336.
 */
export const IN_SIDECAR: Pose = {
  ...AT_EASE,
  ...HANDS_DOWN,
  hips: [SIDECAR * 1.16, -0.2, -0.14],
  footR: [-SIDECAR * 1.16 - 0.01, 0.2, 0.24],
  footL: [SIDECAR * 1.16 - 0.01, 0.2, 0.24],
};
export const ON_PILLION: Pose = {
  ...AT_EASE,
  ...HANDS_DOWN,
  hips: [0, 0.04, -0.4],
  footR: [0.14, 0.24, -0.25],
  footL: [0.14, 0.24, -0.25],
};

/**
 * The surfaces lie around the wheel's own centre and not at its place, so that a joint put there
 * can spin them.
 */
type Wheel = { at: Place; surfaces: Surface[] };
/**
 * The order of the polished surfaces matters: rideModel picks the reflection of each by its index
 * and splits the list at a fixed number.
 */
export type Cycle = { painted: Surface[]; polished: Surface[]; wheels: Wheel[] };

const on = (patch: keyof typeof PATCHES, more: { round?: number; sides?: number } = {}) => ({
  cell: cellOf(PATCHES[patch]),
  ...more,
});
const SIDEWAYS: Place = [1, 0, 0];

/** An arc of a ring about the X axis, from the front upwards. */
function arc(
  [x, y, z]: Place,
  radius: number,
  size: Ring["size"],
  [from, to]: [number, number],
  patch: keyof typeof PATCHES,
): Surface {
  const rings = steps(Math.ceil((to - from) * 3.8)).map((t): Ring => {
    const out: Place = [0, Math.sin(mix(from, to, t)), Math.cos(mix(from, to, t))];
    // Only an arc short of a full turn has ends to close. They are pinched to half the width and
    // no thickness, while a whole ring of 6.28 keeps its size so that its ends meet.
    const open = to - from < 6 && !(t % 1);
    return {
      at: [x, y + out[1] * radius, z + out[2] * radius],
      size: open ? [size[0] * 0.5, 0] : size,
      front: out,
    };
  });
  return loft(rings, { ...on(patch, { sides: 10 }), bent: true });
}

/**
 * Takes no height from the place: the axle lies at the radius, so that the wheel stands on y 0.
 */
function wheel([x, , z]: Place, radius: number): Wheel {
  const spokes = steps(5)
    .slice(1)
    .map((t) => {
      const rim: Place = [
        0,
        Math.sin(t * 2 * Math.PI) * (radius - 0.06),
        Math.cos(t * 2 * Math.PI) * (radius - 0.06),
      ];
      return rod([[0, 0, 0], rim], 0.011, { ...on("metal"), front: SIDEWAYS });
    });
  const whole: [number, number] = [0, 2 * Math.PI];
  // The tyre's ring runs as far inside the radius as it is thick, so its tread ends at the radius:
  // 0.168 + 0.042 is 0.21 on a motorcycle.
  const surfaces = [
    arc([0, 0, 0], radius - 0.042, [0.048, 0.042], whole, "tyre"),
    arc([0, 0, 0], radius - 0.082, [0.03, 0.014], whole, "metal"),
    blob([0, 0, 0], [0.05, 0.032, 0.032], on("engine", { sides: 8 })),
  ];
  return { at: [x, radius, z], surfaces: [...surfaces, ...spokes] };
}

/** A rounded shell along Z, from its nose to its tail. */
function hull(
  [x, y, z]: Place,
  [wide, high, long]: Place,
  patch: keyof typeof PATCHES,
  round = 0.75,
): Surface {
  const rings = steps(10).map((t): Ring => {
    // The ends are set to 0 outright, since the sine of pi isn't quite 0 in floating point. A
    // smaller round makes a fuller shell: at t 0.1 the girth is 0.41 with 0.75, and 0.52 with
    // 0.55.
    const girth = t % 1 ? Math.sin(t * Math.PI) ** round : 0;
    return { at: [x, y, z + long * Math.cos(t * Math.PI)], size: [wide * girth, high * girth] };
  });
  return loft(rings, { ...on(patch, { sides: 16, round }), front: [0, 1, 0] });
}

export function cycle(kind: CycleKind, { sidecar = false } = {}): Cycle {
  // The grips go where a body of the usual proportions has its left palm; the loop over both sides
  // mirrors them for the right.
  const grip = new Vector3().setFromMatrixPosition(posed(bonesOf({}), RIDING).get("palmL")!);
  const big = kind === "motorcycle";
  const radius = big ? 0.21 : 0.15;
  const [front, back] = big ? [0.62, -0.42] : [0.52, -0.36];
  const stem: Place = [0, grip.y - 0.06, grip.z + 0.09];
  const painted = [
    hull([0, 0.43, -0.2], [0.095, 0.036, 0.3], "seat", 0.55),
    hull([0, 0.335, -0.26], [big ? 0.085 : 0.125, big ? 0.075 : 0.1, 0.32], "body"),
    blob([0, 0.125, 0.17], [0.18, 0.012, big ? 0.07 : 0.2], on("grille", { round: 0.4 })),
    hull([0, stem[1] - 0.03, stem[2] + 0.04], [0.07, 0.062, 0.07], "body"),
    hull([0, stem[1] - 0.03, stem[2] + 0.095], [0.05, 0.046, 0.03], "lamp"),
    blob([0, 0.36, -0.585], [0.045, 0.022, 0.018], on("lamp", { sides: 8 })),
    ...(big
      ? [
          hull([0, 0.47, 0.2], [0.085, 0.075, 0.17], "body"),
          blob([0, 0.27, 0.14], [0.08, 0.12, 0.15], on("engine", { round: 0.5 })),
        ]
      : [
          blob([0, 0.37, 0.39], [0.15, 0.25, 0.035], on("body", { round: 0.7, sides: 16 })),
          hull([0, 0.2, -0.1], [0.09, 0.09, 0.16], "engine"),
        ]),
  ];
  const polished: Surface[] = [];
  // Each pass adds ten polished surfaces, so those of the second side have the numbers of the
  // first plus 10. Adding or moving one shifts which of them rideModel gives the blue reflection.
  for (const x of [-1, 1]) {
    const at = (across: number, y: number, z: number): Place => [x * across, y, z];
    painted.push(
      rod([at(grip.x - 0.04, grip.y, grip.z), at(grip.x + 0.05, grip.y, grip.z - 0.01)], 0.016, on("seat")),
      rod(
        [at(0.06, 0.2, 0.05), at(0.11, 0.19, -0.15), at(0.12, 0.22, -0.55)],
        big ? 0.028 : 0.018,
        on("exhaust"),
      ),
    );
    polished.push(
      rod([stem, at(0.08, grip.y - 0.005, grip.z + 0.04), at(grip.x, grip.y, grip.z)], 0.011, on("metal")),
      rod([at(0.04, stem[1], stem[2]), at(0.062, radius, front)], 0.014, on("metal")),
      rod([at(0.07, 0.3, -0.1), at(0.062, radius, back)], 0.014, on("metal")),
      rod([at(0.1, grip.y, grip.z + 0.03), at(0.16, grip.y + 0.1, grip.z + 0.06)], 0.005, on("metal")),
      blob(at(0.17, grip.y + 0.115, grip.z + 0.06), [0.034, 0.024, 0.008], on("metal")),
      blob(at(0.1, stem[1] - 0.05, stem[2] + 0.05), [0.02, 0.02, 0.026], on("metal", { sides: 8 })),
      blob(at(0.078, 0.27, 0.14), [0.02, 0.055, 0.055], on("metal")),
      blob(at(0.066, radius, front), [0.012, 0.03, 0.03], on("metal", { sides: 8 })),
      blob(at(0.066, radius, back), [0.012, 0.03, 0.03], on("metal", { sides: 8 })),
      rod([at(0.12, 0.22, -0.54), at(0.122, 0.226, -0.6)], big ? 0.032 : 0.021, on("metal")),
    );
  }
  polished.push(
    blob([0, big ? 0.545 : 0.435, big ? 0.22 : -0.52], [0.025, 0.012, 0.025], on("metal", { sides: 8 })),
  );

  // The mudguards, pods and wheels are all made from this list, so the sidecar's axle has to join
  // it before they are.
  const axles: Place[] = [
    [0, radius, front],
    [0, radius, back],
  ];
  if (sidecar) {
    axles.push([SIDECAR - 0.24, radius, -0.12]);
    painted.push(
      hull([SIDECAR, 0.26, 0.05], [0.185, 0.135, 0.46], "body", 0.65),
      blob([SIDECAR, 0.42, -0.24], [0.12, 0.11, 0.035], on("seat", { round: 0.6 })),
      ...[0.2, -0.15].map((z) =>
        rod(
          [
            [0, 0.22, z],
            [SIDECAR, 0.2, z],
          ],
          0.016,
          on("metal"),
        ),
      ),
    );
  }
  // Returns before the mudguards are added, and without wheels, so nothing of a hover turns.
  if (kind === "hover") {
    const pods = axles.flatMap(([x, y, z]) => [
      hull([x, y + 0.02, z], [0.13, 0.06, 0.19], "body"),
      blob([x, y - 0.035, z], [0.1, 0.025, 0.13], on("lamp")),
    ]);
    return { painted: [...painted, ...pods], polished, wheels: [] };
  }
  // From about 34 degrees above the front to 155, thus over the top and down behind. The inner
  // side lies on the tyre, as the radius is larger by just the guard's thickness.
  painted.push(...axles.map((at) => arc(at, radius + 0.014, [0.058, 0.014], [0.6, 2.7], "body")));
  return { painted, polished, wheels: axles.map((at) => wheel(at, radius)) };
}

/** Bundles that fill the sidecar. */
export const luggage = (count: number): Surface[] =>
  Array.from({ length: count }, (_, i) =>
    blob(
      [SIDECAR + (i % 2 ? 0.06 : -0.06), 0.4 + (i % 3) * 0.012, -0.13 + Math.floor(i / 2) * 0.11],
      [0.062, 0.055, 0.055],
      { cell: [0, 0, 1, 1], round: 0.55, sides: 8 },
    ),
  );
