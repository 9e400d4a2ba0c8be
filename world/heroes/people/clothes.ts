/** A body from the neck down, in what it wears. */
import type { Vector3 } from "three";
import { cellOf } from "../paint.ts";
import {
  blob,
  loft,
  mix,
  type Place,
  type Ring,
  rod,
  type Surface,
  smooth,
  steps,
  type Weights,
  within,
} from "../surfaces.ts";
import type { Look } from "./look.ts";
import { AT, BUILDS, FOOT, OUT, SIDES } from "./measures.ts";
import { PATCHES } from "./textures.ts";

type Side = (typeof SIDES)[number];
type Outline = readonly (readonly [along: number, ...rest: number[]])[];
const cell = (name: keyof typeof PATCHES) => cellOf(PATCHES[name]);

/** Along a chain of joints, each taking over around its own place. */
function handedOn(
  along: number,
  first: string,
  ...rest: [joint: string, at: number, over: number][]
): Weights {
  // At most two joints share a point, because each joint whose range has begun replaces the pair
  // before it. The joints must therefore come in rising order of `at`, with ranges that do not
  // overlap, or the weights would jump.
  let weights: Weights = { [first]: 1 };
  let before = first;
  for (const [joint, at, over] of rest) {
    // The handover spans `at - over` to `at + over`: with 0.6 and 0.05 it begins at 0.55 and is
    // done at 0.65.
    const share = smooth((along - at) / over / 2 + 0.5);
    if (share > 0) weights = { [before]: 1 - share, [joint]: share };
    before = joint;
  }
  return weights;
}

const onTrunk = ({ y }: Vector3) =>
  handedOn(
    y,
    "hips",
    ["waist", AT.waist - 0.01, 0.05],
    ["chest", AT.chest - 0.03, 0.06],
    ["neck", AT.neck + 0.02, 0.02],
    ["head", AT.head, 0.02],
  );

/** Height, half width and half depth. */
const TRUNK = [
  [0.935, 0.03, 0.03],
  [0.918, 0.07, 0.044],
  [0.895, 0.108, 0.056],
  [0.85, 0.112, 0.068],
  [0.79, 0.104, 0.074],
  [0.73, 0.095, 0.067],
  [0.67, 0.09, 0.062],
  [0.62, 0.1, 0.068],
  [0.575, 0.11, 0.072],
  [0.535, 0.085, 0.056],
  [0.52, 0, 0],
] as const;

/**
 * Callers pick rows by their index, so a new row in TRUNK shifts where jackets end and skirts
 * begin. `ease` also widens the last row, whose zero size closes the body; eased rings are cut off
 * before it.
 */
function trunkRings({ build }: Look, ease = 0): Ring[] {
  const { waist, shoulders } = BUILDS[build];
  return TRUNK.map(([y, wide, deep]) => {
    // The waist's factor counts in full at a height of 0.68 and fades to 1 over 0.12 either way;
    // at 0.73 it is 5/12 of the way there. Above 0.8 the shoulders' factor holds instead.
    const by = y > 0.8 ? shoulders : mix(waist, 1, within(Math.abs(y - 0.68) / 0.12));
    return {
      at: [0, y + ease * smooth((y - 0.85) / 0.06) * 0.6, 0],
      size: [wide * by + ease, deep * by + ease],
    };
  });
}

/** Cloth that hangs from the hips and goes with each thigh, the more the lower it is. */
function onThighs({ x, y }: Vector3): Weights {
  // Nothing is carried at x = 0, where the thigh changes sides, so the two halves meet without a
  // jump. At a height of 0.46 and 0.0275 from the middle it is 0.8 * 0.5 = 0.4.
  const carried = 0.8 * smooth((0.62 - y) / 0.16) * within(Math.abs(x) / 0.055);
  return { hips: 1 - carried, [x > 0 ? "thighL" : "thighR"]: carried };
}

function hanging(from: Ring, to: number, flare: readonly [number, number], open = 0): Surface {
  const rings = steps(6).map((t): Ring => {
    // Widens faster near the top: half way down, about 0.62 of the flare is reached. A ring
    // without an opening stays closed, whatever `open` says.
    const out = t ** 0.7;
    return {
      at: [0, mix(from.at[1], to, t), 0],
      size: [mix(from.size[0], flare[0], out), mix(from.size[1], flare[1], out)],
      open: from.open && mix(from.open, open, t),
    };
  });
  return loft(rings, {
    cell: cell("skirt"),
    // The top edge has to move like the trunk it starts from, or the two would part when the body
    // bends.
    weights: (place) => (place.y > 0.61 ? onTrunk(place) : onThighs(place)),
    sides: 20,
  });
}

function trunk(look: Look): Surface[] {
  const { jacket, skirt, scarf, bag } = look;
  const on = (name: keyof typeof PATCHES, sides = 20) => ({ cell: cell(name), weights: onTrunk, sides });
  const parts = [
    loft(trunkRings(look), on("torso")),
    loft(
      [1.02, 0.98, 0.95, 0.91].map((y) => ({ at: [0, y, 0], size: [0.031, 0.031] })),
      on("skin", 10),
    ),
  ];
  if (jacket) {
    // Over a skirt the jacket ends with the row at 0.67, otherwise with the one at 0.62. Its
    // opening goes from 0.9 at the neck to 0.36 from the fourth ring down.
    const rings = trunkRings(look, 0.012)
      .slice(0, skirt ? 7 : 8)
      .map((ring, i) => ({ ...ring, open: [0.9, 0.6, 0.42][i] ?? 0.36 }));
    const collar = [
      [0.975, 0.066],
      [0.95, 0.054],
      [0.925, 0.056],
    ] as const;
    parts.push(
      loft(rings, on("jacket")),
      loft(
        collar.map(([y, r]) => ({ at: [0, y, -0.004], size: [r, r], open: 0.75 })),
        { ...on("collar", 12), weights: { chest: 1 } },
      ),
    );
    if (jacket.long) parts.push(hanging(rings.at(-1)!, 0.3, [0.17, 0.135], 0.85));
  }
  if (skirt) parts.push(hanging(trunkRings(look, 0.005)[7]!, 0.43, [0.165, 0.13]));
  if (scarf) {
    // The last ring has no depth, which closes the end.
    const end = steps(4).map(
      (t): Ring => ({
        at: [0.03 + t * 0.015, 0.93 - t * 0.15, 0.05 + 0.042 * t ** 0.5],
        size: [0.018 + t * 0.008, t < 1 ? 0.008 : 0],
      }),
    );
    parts.push(
      blob([0, 0.94, 0.004], [0.064, 0.026, 0.062], {
        ...on("scarf", 12),
        weights: { chest: 1 },
        round: 0.8,
      }),
      loft(end, on("scarf", 8)),
    );
  }
  if (bag) {
    parts.push(
      blob([0, 0.78, -0.115], [0.078, 0.095, 0.048], { ...on("bag", 16), weights: { chest: 1 }, round: 0.5 }),
    );
    for (const { x } of SIDES) {
      // From the bag's top over the shoulder, down the front and back under the arm. The straps
      // bend with the trunk, while the bag is fixed to the chest.
      const path: Place[] = [
        [x * 0.05, 0.86, -0.09],
        [x * 0.068, 0.925, -0.035],
        [x * 0.072, 0.925, 0.03],
        [x * 0.076, 0.86, 0.066],
        [x * 0.084, 0.79, 0.06],
        [x * 0.108, 0.74, 0.01],
        [x * 0.07, 0.72, -0.09],
      ];
      parts.push(rod(path, 0.009, { ...on("strap", 6), front: [1, 0, 0] }));
    }
  }
  return parts;
}

/** The stretch of a limb's outline between two shares of its length: each share with its radius. */
function stretch(outline: Outline, from: number, to: number): [number, number][] {
  // Finds the first point at or past `t` and mixes it with the one before: 0.37 along ARM lies
  // half way between 0.3 and 0.44, which gives 0.029. Points must rise, and `t` must not pass the
  // last one.
  const radiusAt = (t: number): [number, number] => {
    const next = Math.max(
      1,
      outline.findIndex(([along]) => along >= t),
    );
    const [[a, before = 0], [b, after = 0]] = [outline[next - 1]!, outline[next]!];
    return [t, mix(before, after, (t - a) / (b - a))];
  };
  // Points within 0.02 of either end are dropped, so that no two rings nearly coincide. From 0.62
  // to 0.98, ARM gives rings at 0.62, 0.72 and 0.98.
  return [from, ...outline.map(([t]) => t).filter((t) => t > from + 0.02 && t < to - 0.02), to].map(radiusAt);
}

const ARM: Outline = [
  [-0.14, 0.012],
  [-0.07, 0.028],
  [0, 0.035],
  [0.12, 0.035],
  [0.3, 0.031],
  [0.44, 0.027],
  [0.52, 0.026],
  [0.6, 0.027],
  [0.72, 0.027],
  [1, 0.019],
];
const LEG: Outline = [
  [-0.06, 0.04],
  [0.02, 0.051],
  [0.12, 0.053],
  [0.28, 0.047],
  [0.43, 0.038],
  [0.5, 0.036],
  [0.57, 0.036],
  [0.68, 0.038],
  [0.88, 0.027],
  [1, 0.025],
];

function hand({ side, x }: Side): Surface[] {
  const weights = ({ x: out }: Vector3) =>
    handedOn(Math.abs(out), `wrist${side}`, [`fingers${side}`, OUT.fingers, 0.008]);
  // Bare hands use this patch too; `look.gloves` only adds a cuff, in `arm`.
  const on = { cell: cell("glove"), weights };
  const y = AT.shoulders;
  const fingers = [0.038, 0.046, 0.048, 0.043].map((long, i) => {
    const z = (i - 1.5) * 0.0128;
    return rod(
      [
        [x * 0.48, y, z],
        [x * 0.5, y, z * 1.05],
        [x * (0.485 + long), y - 0.007, z * 1.1],
      ],
      0.0075,
      { ...on, sides: 6 },
    );
  });
  // Held by the wrist alone, so it stays put when the fingers curl.
  const thumb = rod(
    [
      [x * 0.452, y - 0.003, 0.014],
      [x * 0.468, y - 0.01, 0.034],
      [x * 0.484, y - 0.016, 0.04],
    ],
    0.0085,
    { ...on, weights: { [`wrist${side}`]: 1 }, sides: 6 },
  );
  return [blob([x * 0.462, y, 0], [0.035, 0.015, 0.027], { ...on, round: 0.8 }), ...fingers, thumb];
}

function armShell(
  look: Look,
  { side, x }: Side,
  options: {
    patch: readonly [number, number, number, number];
    from: number;
    to: number;
    ease: number;
    flare?: number;
  },
): Surface {
  const { patch, from, to, ease, flare = 0 } = options;
  const rings = stretch(ARM, from, to).map(([t, radius]): Ring => {
    // Ease is added after the build's factor, so cloth lies equally far from thin and thick arms.
    const girth = radius * BUILDS[look.build].limbs + ease + flare * within(t / to);
    return { at: [x * mix(OUT.shoulder, OUT.wrist, t), AT.shoulders, 0], size: [girth, girth] };
  });
  const weights = (place: Vector3) =>
    handedOn(
      Math.abs(place.x),
      "chest",
      [`shoulder${side}`, OUT.shoulder - 0.012, 0.03],
      [`elbow${side}`, OUT.elbow, 0.032],
    );
  return loft(rings, { cell: patch, weights, front: [0, 1, 0] });
}

function arm(look: Look, side: Side): Surface[] {
  const outer = look.jacket?.sleeves ?? 0;
  const { sleeves } = look.shirt;
  const top = ARM[0]![0];
  const parts = hand(side);
  const shell = (name: keyof typeof PATCHES, from: number, to: number, ease: number, flare = 0) =>
    parts.push(armShell(look, side, { patch: cell(name), from, to, ease, flare }));
  // Skin starts 0.14 inside the longer sleeve, so no gap shows at the cuff: a sleeve of 0.5 has
  // skin from 0.36.
  shell("skin", Math.max(top, Math.max(outer, sleeves) - 0.14), 1, 0);
  // A shirt sleeve no longer than the jacket's is left out. A longer one starts 0.1 inside the
  // jacket's cuff.
  if (sleeves > outer) shell("shirtSleeve", outer ? outer - 0.1 : top, sleeves, 0.003, 0.002);
  if (outer) shell("sleeve", top, outer * 0.97, 0.007, 0.005);
  if (look.gloves) shell("glove", 0.9, 1, 0.004);
  return parts;
}

function leg(look: Look, { side, x }: Side): Surface[] {
  const { trousers, socks, boots } = look;
  // The chain runs downwards, so heights are negated to make them rise along it.
  const weights = ({ y }: Vector3) =>
    handedOn(
      -y,
      "hips",
      [`thigh${side}`, -AT.thigh, 0.045],
      [`knee${side}`, -AT.knee, 0.045],
      [`ankle${side}`, -AT.ankle - 0.015, 0.02],
    );
  const shell = (name: keyof typeof PATCHES, from: number, to: number, ease: (t: number) => number) => {
    const rings = stretch(LEG, from, to).map(([t, radius]): Ring => {
      const girth = radius * BUILDS[look.build].limbs + ease(t);
      return { at: [x * OUT.leg, mix(AT.thigh, AT.ankle, t), 0], size: [girth * 0.96, girth * 1.04] };
    });
    return loft(rings, { cell: cell(name), weights });
  };
  const bootTop = 1 - boots.length;
  // Long trousers end 0.04 inside the boot: with boots of 0.4, the hem is at 0.64.
  const hem = Math.min(trousers.length, bootTop + 0.04);
  // Trousers tucked into boots tighten over the last sixth before the hem. In that example the
  // ease at the boot's top is about 0.005, well under the boot's 0.012.
  const loose = (t: number) =>
    look.skirt ? 0.002 : 0.002 + 0.012 * within(t * 2.5) * (hem > bootTop ? within((hem - t) * 6) : 1);
  // The exact comparison with `bootTop` works because `stretch` hands its `from` back unchanged;
  // that ring alone gets the wider rim.
  const parts = [
    shell("trousers", LEG[0]![0], hem, loose),
    shell("boot", bootTop, 1, (t) => (t === bootTop ? 0.012 : 0.008)),
  ];
  // Reaches under both the hem and the boot, so the leg has no gap between them.
  if (hem < bootTop) parts.push(shell("skin", hem - 0.1, bootTop + 0.05, () => 0));
  if (socks) parts.push(shell("sock", 1 - socks.length, bootTop + 0.05, () => 0.003));

  // Along the foot: half its width, and its height.
  const outline = [
    [FOOT.heel, 0, 0.03],
    [-0.04, 0.027, 0.07],
    [-0.01, 0.036, 0.09],
    [0.03, 0.038, 0.078],
    [FOOT.ball, 0.041, 0.056],
    [0.105, 0.035, 0.047],
    [0.12, 0.022, 0.036],
    [FOOT.tip, 0, 0.02],
  ] as const;
  const foot = {
    front: [0, 1, 0] as const,
    weights: ({ z }: Vector3) => handedOn(z, `ankle${side}`, [`toes${side}`, FOOT.ball, 0.02]),
  };
  // Centring each ring at half its height keeps the underside level at 0.004. Rings without width
  // get no height either, which closes heel and tip.
  const upper = outline.map(
    ([z, wide, high]): Ring => ({ at: [x * OUT.leg, 0.004 + high / 2, z], size: [wide, wide && high / 2] }),
  );
  const sole = outline.map(
    ([z, wide]): Ring => ({
      at: [x * OUT.leg, 0.009, z * 1.03],
      size: [wide && wide + 0.003, wide && 0.009],
    }),
  );
  return [
    ...parts,
    loft(upper, { ...foot, cell: cell("shoe"), round: 0.7 }),
    loft(sole, { ...foot, cell: cell("sole"), round: 0.4, sides: 8 }),
  ];
}

export const clothesOf = (look: Look): Surface[] => [
  ...trunk(look),
  ...SIDES.flatMap((side) => [...arm(look, side), ...leg(look, side)]),
];

export function gauntletOf(look: Look): Surface[] {
  const whole = [0.02, 0.02, 0.96, 0.96] as const;
  // SIDES[1] has to be the left, since the plate beside it follows `elbowL`. An ease of 0.017
  // clears the jacket sleeve's largest, 0.007 + 0.005.
  return [
    armShell(look, SIDES[1], { patch: whole, from: 0.62, to: 0.98, ease: 0.017 }),
    blob([0.372, AT.shoulders + 0.04, 0], [0.036, 0.015, 0.024], {
      cell: whole,
      weights: { elbowL: 1 },
      round: 0.6,
    }),
  ];
}
