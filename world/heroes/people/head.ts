/** A head with its hair and hat, worked out on a ball of radius 1. */
import { Vector3 } from "three";
import { cellOf } from "../paint.ts";
import {
  blob,
  inCell,
  loft,
  mix,
  type Place,
  type Ring,
  type Surface,
  sheet,
  smooth,
  steps,
  within,
} from "../surfaces.ts";
import type { Look } from "./look.ts";
import { AT, BUILDS } from "./measures.ts";
import { eyeOf, PATCHES } from "./textures.ts";

/**
 * Shapes every part of a head around a ball of radius 1 at the origin, then headOf scales all
 * places by the build's head radius and lifts them onto the neck. Sizes and thresholds in the
 * builders therefore count in head radii. The skull is returned apart as the face, because its uv
 * is laid out around the eyes' row, while the other parts draw from single cells. Vertices follow
 * the head joint, except the loose end of a ponytail, which follows the tail.
 */
const weights = { head: 1 };
const HAIR = cellOf(PATCHES.hair);
const DEGREE = Math.PI / 180;
/**
 * The height on the ball that skull() matches to the texture's eye row: a place at -0.2 gets
 * exactly `level` as its v.
 */
const EYE_LEVEL = -0.2;

/** In degrees round from the front and down from the crown. */
const onBall = (round: number, down: number, radius = 1): Vector3 =>
  new Vector3().setFromSphericalCoords(radius, down * DEGREE, round * DEGREE);

function skull(look: Look): Surface {
  const level = eyeOf(look.face)[1];
  return sheet(
    steps(16).map((t) =>
      steps(28).map((s) => {
        // Running from -180 to 180 puts the seam at the back, under the hair.
        const round = mix(-180, 180, s);
        const place = onBall(round, t * 180);
        // 0 for the upper half and 1 at the very bottom, so only the lower half narrows. At the
        // bottom z gains 0.3, which brings the chin forward.
        const jaw = Math.max(0, -place.y);
        place.set(
          place.x * (0.95 - 0.16 * jaw ** 2),
          place.y * (1 + 0.06 * jaw),
          place.z * (0.96 - 0.1 * jaw) + 0.3 * jaw ** 3,
        );
        // The front is projected flat, and past 70 degrees the uv below is forced out to -0.2 or
        // 1.2. At 77 degrees on the equator u is about 1.05, plus 1 is 2.05, held to 1.2, so the
        // face isn't smeared round the sides.
        const u = Math.abs(round) < 90 ? 0.5 + place.x / 1.68 : 0.5 + Math.sign(round) * 0.7;
        return {
          place,
          uv: [
            Math.abs(round) > 70 ? within(u + Math.sign(round), -0.2, 1.2) : u,
            level + (EYE_LEVEL - place.y) / 1.72,
          ],
          weights,
        };
      }),
    ),
  );
}

function scalp(nape: number): Surface {
  return sheet(
    steps(8).map((v) =>
      steps(24).map((u) => {
        // Degrees away from the front, the same on both sides: a u of 0.25 and one of 0.75 both
        // give 90.
        const back = 180 - Math.abs(u * 360 - 180);
        // How far down the hair reaches: 58 degrees over the forehead, 92 by the ears, and `nape`
        // from 132 degrees round to the back.
        const edge = mix(mix(58, 92, smooth((back - 40) / 35)), nape, smooth((back - 92) / 40));
        // The last row drops from 1.07 to 0.97, which brings the rim in to the skull.
        return { place: onBall(u * 360, v * edge, v < 1 ? 1.07 : 0.97), uv: inCell(HAIR, u, v), weights };
      }),
    ),
  );
}

type Lock = {
  round: number;
  from: number;
  to: number;
  sweep?: number;
  lift?: number;
  hang?: number;
  width?: number;
};

/** A tuft that lies along the head, and may lift off it or hang down from it toward its tip. */
function lock({ round, from, to, sweep = 0, lift = 0, hang = 0, width = 0.26 }: Lock): Surface {
  const rings = steps(6).map((t): Ring => {
    // A hanging tuft reaches `to` after two thirds of its length, leaving the rest to fall. The
    // drop itself starts at half length.
    const onHead = hang ? Math.min(1, t * 1.5) : t;
    const out = onBall(round + sweep * t * t, mix(from, to, onHead));
    // Cloned because multiplyScalar changes the vector in place, and `out` is still needed as the
    // ring's front.
    const at = out.clone().multiplyScalar(1.03 + 0.07 * Math.sin(onHead * 2) + lift * t * t);
    at.y -= hang * within(t * 2 - 1);
    // The tip is set to 0 outright, so it closes to a point and no rounding near sin(π) reaches
    // the fractional power.
    const girth = t < 1 ? Math.sin(mix(0.5, Math.PI, t)) ** 0.65 : 0;
    return { at: at.toArray(), size: [width * girth, 0.09 * girth], front: out.toArray() };
  });
  return loft(rings, { cell: HAIR, weights, sides: 6, bent: true });
}

const around = (from: number, to: number, count: number, each: (round: number, i: number) => Lock): Lock[] =>
  steps(count - 1).map((t, i) => each(mix(from, to, t), i));

/**
 * Starting half a sweep back centres each tuft on its place, and round / 6 fans the outer ones.
 * With a sweep of 34 the middle tuft runs from -17 to 17 degrees; a negative sweep combs the other
 * way.
 */
const fringe = (sweep: number, to = 80): Lock[] =>
  around(-48, 48, 5, (round, i) => ({
    round: round - sweep / 2,
    from: 12,
    to: to + (i % 2 ? -5 : 2),
    sweep: sweep + round / 6,
  }));
const temples = (to: number, hang = 0): Lock[] =>
  [-70, 70].map((round) => ({ round, from: 25, to, hang, width: 0.2 }));
const curtain = (hang: number): Lock[] =>
  around(88, 272, 9, (round, i) => ({
    round,
    from: 8,
    to: 104,
    hang: hang + (i % 2) * 0.1,
    width: 0.38,
    lift: 0.04,
  }));

const LOCKS: Record<Look["hair"]["style"], () => Lock[]> = {
  swept: () => [
    ...fringe(34, 76),
    ...temples(112),
    ...around(100, 260, 6, (round) => ({ round, from: 50, to: 128, lift: 0.14, width: 0.3 })),
    ...around(70, 290, 7, (round) => ({
      round,
      from: 4,
      to: 82,
      lift: 0.22,
      sweep: (180 - round) / 5,
      width: 0.33,
    })),
  ],
  mop: () => [
    ...fringe(-10),
    ...temples(114),
    ...around(92, 268, 8, (round, i) => ({
      round,
      from: 6,
      to: 112 + (i % 2) * 14,
      lift: 0.16,
      width: 0.33,
    })),
    { round: 170, from: 0, to: 42, lift: 0.42, width: 0.13 },
  ],
  bob: () => [...fringe(6), ...temples(104, 0.55), ...curtain(0.55)],
  long: () => [...fringe(-26), ...temples(104, 0.7), ...curtain(0.95)],
  ponytail: () => [...fringe(24), ...temples(104, 0.4)],
  bun: () => [...fringe(-30, 74), ...temples(118)],
  cropped: () => [...fringe(12, 66), ...temples(104)],
};

function gathered({ style }: Look["hair"]): Surface[] {
  if (style === "bun") return [blob([0, 0.72, -0.95], [0.46, 0.44, 0.46], { cell: HAIR, weights })];
  if (style !== "ponytail") return [];
  const rings = steps(8).map((t): Ring => {
    const girth = t < 1 ? 0.36 * Math.sin(mix(0.4, Math.PI, t)) : 0;
    return {
      at: [0, 0.45 + 0.9 * t - 2.7 * t * t, -0.85 - 0.85 * Math.sin(t * 2.1)],
      size: [girth * 0.85, girth],
    };
  });
  // Tested in ball units while the loft is built, before headOf scales anything. The root stays
  // fixed to the head and the rest swings.
  const swinging = ({ z }: Vector3) => (z > -1.1 ? weights : { tail: 1 });
  return [loft(rings, { cell: HAIR, weights: swinging, front: [1, 0, 0], bent: true, sides: 8 })];
}

/** Each hat's outline from the top down: height and radius. */
const CROWNS = {
  bucket: [
    [1.34, 0],
    [1.32, 0.6],
    [1.2, 0.95],
    [0.85, 1.13],
    [0.56, 1.2],
    [0.52, 1.3],
    [0.3, 1.62],
  ],
  flat: [
    [1.3, 0],
    [1.27, 0.6],
    [1.1, 1.1],
    [0.85, 1.3],
    [0.64, 1.2],
    [0.5, 1.1],
  ],
  beret: [
    [1.36, 0],
    [1.32, 0.6],
    [1.15, 1.15],
    [0.92, 1.38],
    [0.72, 1.25],
    [0.6, 1.04],
  ],
  band: [],
} as const;

function hat({ style }: NonNullable<Look["hat"]>): Surface[] {
  const level = (outline: readonly (readonly [number, number])[]) =>
    outline.map(([y, radius]): Ring => ({ at: [0, y, 0], size: [radius, radius] }));
  const [cloth, band] = [cellOf(PATCHES.hat), cellOf(PATCHES.band)];
  // A bucket's crown is about 1.17 wide at height 0.68, so its band widens there from 1.04 to 1.2
  // to stay outside.
  const high = style === "bucket" ? 0.05 : 0;
  const parts = [
    loft(
      level([
        [0.7, 0.9],
        [0.68, 1.04 + high * 3.2],
        [0.5, 1.14 + high * 1.8],
        [0.47, 1],
      ]),
      { cell: band, weights, sides: 20 },
    ),
  ];
  if (style !== "band") parts.push(loft(level(CROWNS[style]), { cell: cloth, weights, sides: 20 }));
  if (style === "flat") parts.push(blob([0, 0.54, 0.95], [0.78, 0.06, 0.62], { cell: cloth, weights }));
  if (style === "beret")
    parts.push(blob([0, 1.42, 0], [0.16, 0.14, 0.16], { cell: band, weights, sides: 8 }));
  // Worn on the back of the head, and a beret to one side.
  for (const [axis, angle] of [
    [new Vector3(1, 0, 0), -0.2],
    [new Vector3(0, 0, 1), style === "beret" ? 0.16 : 0],
  ] as const) {
    for (const { vertices } of parts) {
      // The set turns a vector once even if several vertices hold it. Normals turn along with
      // places to keep the shading right.
      for (const turned of new Set(vertices.flatMap(({ place, normal }) => [place, normal])))
        turned.applyAxisAngle(axis, angle);
    }
  }
  return parts;
}

export function headOf(look: Look): { face: Surface[]; rest: Surface[] } {
  const skin = { cell: cellOf(PATCHES.skin), weights, sides: 8 };
  const covered = look.hat && look.hat.style !== "band";
  // Under a hat with a crown, tufts that lift by 0.2 or more and end within 100 degrees are left
  // out, as they would poke through. Swept hair loses its seven top tufts this way, but keeps
  // those at the back.
  const locks = LOCKS[look.hair.style]().filter(({ to, lift = 0 }) => !covered || lift < 0.2 || to > 100);
  const ears = [-1, 1].map((x): Place => [x * 0.93, -0.22, -0.02]);
  const face = [skull(look)];
  const rest = [
    blob([0, -0.44, 0.83], [0.06, 0.08, 0.075], skin),
    ...ears.map((at) => blob(at, [0.1, 0.2, 0.14], skin)),
    scalp(135),
    ...locks.map(lock),
    ...gathered(look.hair),
    ...(look.hat ? hat(look.hat) : []),
  ];
  // The ball's underside rests at 0.965 whatever the radius: a child's 0.158 puts the centre at
  // 1.123. Normals need no change, since the scale is even.
  const radius = BUILDS[look.build].head;
  for (const { vertices } of [...face, ...rest]) {
    for (const { place } of vertices)
      place.multiplyScalar(radius).add(new Vector3(0, AT.head - 0.035 + radius, 0.008));
  }
  return { face, rest };
}
