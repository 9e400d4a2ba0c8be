/** Legs, arms, wings and tails, which several body plans share. */
import { type Bone, type Figure, type Look, SHEER, type Tube } from "./figure.ts";
import type { Genes } from "./genes.ts";
import { along, mix, plus, SIDES, type Vec, WHITE } from "./space.ts";

/** Turns offsets from a place into places, mirrored for the right side and scaled. */
export const from =
  (at: Vec, side = 1, scale = 1) =>
  (x: number, y: number, z: number): Vec =>
    plus(at, [x * side, y, z], scale);

/**
 * Places and `width` are taken as final, so callers scale them first.
 */
type Blade = Pick<Tube, "colours" | "facing" | "look" | "tip"> & {
  bone: Bone;
  path: Vec[];
  width: number;
  blunt?: boolean;
};

/** A leaf, feather, petal or fin. */
export function blade(figure: Figure, { bone, width, blunt, ...rest }: Blade): void {
  // Pointed blades narrow to almost nothing, blunt ones keep a broad end. A pointed blade of width
  // 0.25 runs through radii 0.075, 0.4, 0.325 and 0.02.
  const radii = (blunt ? [0.25, 0.8, 1.2, 0.8] : [0.3, 1.6, 1.3, 0.08]).map((part) => part * width);
  // A single bone makes the blade stiff. `rest` comes last, so its colours, facing, look and tip
  // win over anything set here.
  figure.tube({ bones: [bone], radii, flat: 0.26, steps: 6, sides: 8, ...rest });
}

type Fan = Pick<Blade, "bone" | "colours" | "width" | "blunt" | "look"> & {
  at: Vec;
  tips: Vec[];
  facing: Vec;
};

/**
 * Straight blades that all start at one place and move with one bone.
 */
export function fan(figure: Figure, { at, tips, ...rest }: Fan): void {
  for (const tip of tips) blade(figure, { path: [at, tip], tip: 0.7, ...rest });
}

/** A leg whose foot stays on the ground while the body moves above it. */
export function leg(
  figure: Figure,
  body: Bone,
  top: Vec,
  { girth, colours, toes }: { girth: number; colours: [Vec, Vec]; toes: Vec },
): void {
  // The ankle is straight below the top at a fixed height, so the ground must be at 0 and `top`
  // well above 0.2.
  const ankle: Vec = [top[0], 0.2, top[2]];
  // Sets the knee halfway and forward, more so on long legs: a top at 1.2 puts it at 0.7 high and
  // 0.22 to the front.
  const bend = plus(mix(top, ankle, 0.5), [0, 0, 0.1 + top[1] * 0.1]);
  // Its parent is the whole figure, not the body, or the foot would be dragged along when the body
  // moves.
  const foot = figure.bone("still", figure.whole, ankle);
  // The game sets a leg's first bone at the place of the joint above it.
  const socket = figure.bone("still", body, top);
  // Object.assign adds `foot` to the very bone that is already in the figure's list; a copy made
  // by spreading would leave the listed bone without it.
  const hip = Object.assign(figure.bone("hip", socket, top), { foot });
  const knee = Object.assign(figure.bone("knee", hip, bend), { foot });
  figure.tube({
    bones: [hip, knee],
    path: [top, bend, ankle],
    radii: [girth * 1.3, girth, girth * 0.8],
    colours,
    tip: 0.75,
    steps: 5,
  });
  // Thin legs still get a foot of at least 0.24: a girth of 0.2 alone would give 0.204.
  const wide = Math.max(girth * 1.02, 0.24);
  figure.blob({
    bone: foot,
    at: [top[0], 0.17, top[2] + 0.12],
    size: [wide, 0.19, wide * 1.35],
    pear: 0.2,
    colour: toes,
  });
}

/**
 * `shoulder` is given for one side and mirrored for the other. `length` stretches the path but not
 * the girth.
 */
export function arms(figure: Figure, genes: Genes, body: Bone, shoulder: Vec, length: number): void {
  const girth = 0.17 + genes.growth * 0.08;
  const fighter = genes.types.includes("Fighting");
  for (const side of SIDES) {
    const at = from([shoulder[0] * side, shoulder[1], shoulder[2]], side, length);
    const path = [at(0, 0, 0), at(0.65, -0.2, 0), fighter ? at(0.65, -0.1, 0.7) : at(0.72, -0.62, 0.32)];
    // Only shoulder and elbow get bones; the hand follows the elbow.
    const bones = figure.chain("arm", body, path.slice(0, 2));
    figure.tube({
      bones,
      path,
      radii: [girth * 1.1, girth, girth * 1.1],
      colours: [genes.coat, genes.belly],
      tip: 0.9,
      steps: 5,
    });
    // The fist hangs on the elbow's bone, which also moves the end of the arm, so the two stay
    // together.
    if (fighter) figure.ball(bones[1]!, path[2]!, girth * 1.9, genes.accent);
  }
}

export type Wings = "feathers" | "sails" | "gauze";

export function wings(
  figure: Figure,
  genes: Genes,
  body: Bone,
  { kind, root, size }: { kind: Wings; root: Vec; size: number },
): void {
  const { coat, shade, accent, accentLight } = genes;
  for (const side of SIDES) {
    const at = from([root[0] * side, root[1], root[2]], side, size);
    const bone = figure.bone("wing", body, at(0, 0, 0));
    // Mirrored by hand, as directions do not go through `at`.
    const facing: Vec = [0.3 * side, 0, 1];
    // The tips come already scaled from `at`, so only the width still needs `size`.
    const spread = (tips: Vec[], width: number, colours: [Vec, Vec], blunt: boolean, look?: Look) =>
      fan(figure, { bone, at: at(0, 0, 0), tips, width: width * size, colours, facing, blunt, look });
    if (kind === "gauze") {
      spread([at(0.95, 0.72, -0.3)], 0.5, [accent, accentLight], true, SHEER);
      spread([at(0.85, -0.2, -0.32)], 0.34, [accentLight, WHITE], true, SHEER);
      // A spot just short of the upper wing's tip, solid where the wing is seen through.
      figure.blob({
        bone,
        at: at(0.92, 0.7, -0.29),
        size: [0.17 * size, 0.17 * size, 0.13 * size],
        colour: accent,
      });
    } else if (kind === "feathers") {
      spread(
        [at(1.35, 0.6, -0.42), at(1.35, 0.16, -0.43), at(1.15, -0.22, -0.38), at(0.8, -0.48, -0.3)],
        0.22,
        [shade, accent],
        true,
      );
      // A short broad blade in the coat's colour covers the place where the feathers meet.
      blade(figure, {
        bone,
        path: [at(0, 0, 0.05), at(0.4, 0.1, -0.02), at(0.7, 0.22, -0.12)],
        width: 0.4 * size,
        colours: [coat],
        facing,
        blunt: true,
      });
    } else {
      // The skin spreads from here and not from the shoulder, in four blades that reach from the
      // wing's end back to near the body.
      const wrist = at(0.7, 0.85, -0.25);
      figure.tube({
        bones: [bone],
        path: [at(0, 0, 0), at(0.4, 1.3, -0.15), at(1.6, 0.75, -0.5)],
        radii: [0.12 * size, 0.11 * size, 0.03],
        colours: [shade],
      });
      const tips = [at(1.6, 0.62, -0.5), at(1.35, 0, -0.45), at(0.8, -0.25, -0.28), at(0.12, -0.1, -0.05)];
      fan(figure, { bone, at: wrist, tips, width: 0.3 * size, colours: [accent, accent], facing });
    }
  }
}

export function tail(figure: Figure, genes: Genes, body: Bone, root: Vec): void {
  const { coat, shade, belly, accent, accentLight, growth } = genes;
  const size = 0.85 + growth * 0.55;
  const at = from(root, 1, size);
  // The base curve of a tail. The bones are placed along it whatever the kind, so a kind with
  // another path should stay near it to bend well.
  const rising = [at(0, 0, 0.1), at(0, -0.15, -0.8), at(0.1, 0.5, -1.15), at(0.15, 1.05, -0.95)];
  const bones = figure.chain("tail", body, [0, 0.4, 0.75].map(along(rising)));
  // `tip` gives places relative to the end of the base curve, in the same scale as `at`.
  const [first, end, tip] = [bones[0]!, bones[2]!, from(rising[3]!, 1, size)];
  const tube = (path: Vec[], radii: number[], colours: [Vec, Vec]) =>
    figure.tube({ bones, path, radii: radii.map((radius) => radius * size), colours, tip: 0.76, steps: 12 });
  switch (genes.tail) {
    case "puff":
      // The three balls share the first bone, so the puff moves as one piece.
      for (const place of [at(0, 0.15, -0.2), at(0.16, 0.36, -0.4), at(-0.16, 0.2, -0.45)])
        figure.ball(first, place, 0.3 * size, belly);
      break;
    case "brush":
      tube([...rising, tip(0, 0.35, -0.3)], [0.1, 0.3, 0.75, 0.45, 0.02], [coat, belly]);
      break;
    case "thick":
      tube(
        [at(0, 0.1, 0.2), at(0, -0.3, -0.7), at(0.2, -0.1, -1.3), at(0.3, 0.45, -1.4)],
        [0.42, 0.3, 0.2, 0.05],
        [coat, accent],
      );
      break;
    case "curl":
      // Leaves out the last point of the base curve and winds into a loop around it instead.
      tube(
        [...rising.slice(0, 3), tip(0, 0.8, -0.3), tip(0, 0.3, 1.1), tip(0, -0.6, 0.5), tip(0, -0.25, 0.1)],
        [0.13, 0.16, 0.2, 0.13],
        [coat, shade],
      );
      break;
    case "fan":
      // The tips form an arch: the middle one is 0.85 high, the outer two 0.45 high and 0.72 to
      // the side.
      fan(figure, {
        bone: first,
        at: at(0, 0, 0.1),
        tips: [-2, -1, 0, 1, 2].map((i) => at(i * 0.36, 0.85 - i * i * 0.1, -0.85)),
        width: 0.2 * size,
        colours: [shade, accent],
        facing: [0, 1, 1],
        blunt: true,
      });
      break;
    case "club":
      tube(rising, [0.16, 0.08, 0.07], [coat, coat]);
      // Follows the last bone, as the end of the tube does, so the club does not come off when the
      // tail swings.
      figure.ball(end, tip(0, 0.1, 0), 0.26 * size, accent);
      break;
    case "leaf":
      tube(rising, [0.16, 0.08, 0.07], [coat, coat]);
      // Starts 0.1 below the end of the tail, so that the two overlap.
      blade(figure, {
        bone: end,
        path: [tip(0, -0.1, 0), tip(0, 0.3, 0.1), tip(0, 0.7, -0.1)],
        width: 0.26 * size,
        colours: [accent, accentLight],
        facing: [1, 0, 0.8],
      });
  }
}
