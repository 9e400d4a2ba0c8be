/** Ears, horns, and what a creature's type has grow on its head. */
import { type Blob, type Bone, BRIGHT, type Figure, type Look, on, type Tube } from "./figure.ts";
import type { Crown, Ears, Genes } from "./genes.ts";
import { blade, fan, from } from "./limbs.ts";
import { shellLook, softLight } from "./paint.ts";
import { hsl, minus, mix, plus, SIDES, times, type Vec, WHITE } from "./space.ts";

/**
 * Dark at the root and lighter at the tip, in the order that a tube's colours take.
 */
export const LEAF: [Vec, Vec] = [hsl(146, 0.55, 0.36), hsl(104, 0.6, 0.52)];
const IVORY = hsl(44, 0.7, 0.9);
const GOLD = hsl(46, 0.95, 0.62);

/**
 * Made at the first light and then shared by all of them, so the picture is painted once. A change
 * to this object would show on every lamp.
 */
let halo: Look | undefined;

/**
 * A ball without shade, paler than its colour, inside a halo a little over three times as wide.
 * The halo gets a bone of its own under `bone`, so it can turn to the eye while it still follows
 * its parent.
 */
export function light(figure: Figure, bone: Bone, at: Vec, radius: number, colour: Vec): void {
  halo ??= { kind: "halo", picture: softLight() };
  figure.ball(bone, at, radius, mix(colour, WHITE, 0.35), BRIGHT);
  figure.halo(bone, at, radius * 3.2, colour, halo);
}

/** A place on the head with a bone of its own, and a way to draw from there. */
function perch(
  figure: Figure,
  role: "ear" | "crown" | "flame",
  head: Blob,
  [around, up]: [number, number],
  size: number,
) {
  // Sunk 8% of the way to the head's middle, so that the open skin at the root does not show a gap
  // when the bone turns.
  const root = mix(on(head, around, up), head.at, 0.08);
  // Stands exactly at the root, which makes that the point the part swings about.
  const bone = figure.bone(role, head.bone, root);
  // Only the radii are scaled here, because points made with `at` already are. `more` comes last
  // and can replace any of these, but radii given there would not be scaled.
  const tube = (path: Vec[], radii: number[], colours: Tube["colours"], more?: Partial<Tube>) =>
    figure.tube({
      bones: [bone],
      path,
      radii: radii.map((radius) => radius * size),
      colours,
      tip: 0.72,
      ...more,
    });
  // Mirrors by the sign of the longitude. A crown sits at 0 and so is never mirrored; its drawing
  // has to multiply by `side` itself.
  return { bone, at: from(root, around < 0 ? -1 : 1, size), tube };
}

/**
 * Longitude and latitude in radians, the latter nearing 1.57 at the top of the head. Kinds without
 * an entry take the fallback in `ear`.
 */
const EAR_PLACES: Partial<Record<Ears, [number, number]>> = {
  drooping: [1.45, 0.65],
  gills: [1.5, 0.2],
  feelers: [0.75, 0.95],
  curled: [1.3, 0.7],
  long: [1.45, 0.95],
};

/**
 * `side` must be -1 or 1: it turns the longitude to the other half of the head, and from that sign
 * perch mirrors the whole ear.
 */
export function ear(figure: Figure, genes: Genes, head: Blob, side: number): void {
  const { coat, shade, belly, accent, accentLight, growth } = genes;
  const size = 0.85 + growth * 0.35;
  const [around, up] = EAR_PLACES[genes.ears] ?? [1.35, 0.82];
  const { bone, at, tube } = perch(figure, "ear", head, [around * side, up], size);
  // Draws an ear as two flat tubes, the coloured inside lying on the outer one.
  const flap = (path: Vec[], radii: number[]) => {
    tube(path, radii, [coat, genes.pattern === "plain" ? coat : shade], {
      flat: 0.42,
      facing: [0, 0, 1],
      sides: 12,
      tip: 0.85,
    });
    // The push forward keeps the inside visible. At size 1 an outer radius of 0.4 reaches 0.4 *
    // 0.42 = 0.168 to the front, and the inner one 0.24 * 0.42 + 0.09 = 0.191. From an outer
    // radius of about 0.53 the inside would sink into the ear.
    const inner = path.map((point) => plus(mix(point, path[0]!, 0.1), [0, 0, 0.09 * size]));
    tube(
      inner,
      radii.map((radius) => radius * 0.6),
      [accentLight],
      { flat: 0.42, facing: [0, 0, 1], steps: 5 },
    );
  };
  switch (genes.ears) {
    case "round":
      flap([at(0, 0, 0), at(0.2, 0.27, 0)], [0.3, 0.4, 0.38]);
      return;
    case "pointed":
      flap([at(0, 0, 0), at(0.25, 0.45, 0), at(0.42, 0.85, 0)], [0.4, 0.42, 0.04]);
      return;
    case "long":
      flap([at(0, 0, 0), at(0.15, 0.7, 0), at(0.7, 1.1, 0)], [0.14, 0.42, 0.36, 0.14]);
      return;
    case "drooping":
      // `facing` does not pass through `at`, so it has to be mirrored by hand with `side`.
      tube([at(0, 0, 0), at(0.55, 0.2, 0), at(0.62, -0.65, 0.05)], [0.15, 0.3, 0.32], [shade, accent], {
        flat: 0.5,
        facing: [side, 1, 0.9],
        tip: 1,
      });
      return;
    case "gills":
      // `fan` knows nothing of perch's scale, so the width is multiplied by size here.
      fan(figure, {
        bone,
        at: at(0, 0, 0),
        tips: [at(0.6, 0.62, -0.15), at(0.8, 0.15, -0.2), at(0.62, -0.28, -0.15)],
        width: 0.16 * size,
        colours: [accent, accentLight],
        facing: [0, 0, 1],
        blunt: genes.neck > 0.5,
      });
      return;
    case "feelers":
      tube([at(0, 0, 0), at(0, 0.75, -0.1), at(0.45, 0.85, 0.2)], [0.06, 0.04], [shade], { sides: 6 });
      figure.ball(bone, at(0.45, 0.85, 0.2), 0.17 * size, accent);
      return;
    case "horns":
      tube(
        [at(0, 0, 0), at(0.4, 0.2, 0), at(0.3, 0.45 + growth * 0.45, -0.1)],
        [0.22, 0.2, 0.04],
        [IVORY, WHITE],
      );
      return;
    case "curled":
      // The path doubles back on itself, so it needs more rings than the usual seven steps to look
      // round.
      tube(
        [at(0, 0, 0), at(0.3, 0.65, -0.1), at(1, 0.1, -0.35), at(0.45, -0.8, -0.1), at(0.42, -0.3, 0.35)],
        [0.25, 0.26, 0.18, 0.06],
        [mix(belly, GOLD, 0.5), belly],
        { steps: 12 },
      );
      return;
    case "antlers":
      tube(
        [at(0, 0, 0), at(0.35, 0.35, 0), at(0.3, 0.6 + growth * 0.5, -0.1)],
        [0.11, 0.08],
        [IVORY, accentLight],
        { sides: 8 },
      );
      // Prongs grow in number with the creature: one at growth 0, two at 1, three at 1.2. Each
      // starts 0.3 higher than the one before.
      for (let i = 0; i <= growth * 1.9; i++)
        tube(
          [
            at(0.2 + i * 0.08, 0.25 + i * 0.3, 0),
            at(0.55, 0.3 + i * 0.3, 0),
            at(0.7 - i * 0.06, 0.55 + i * 0.35, 0),
          ],
          [0.08, 0.07],
          [IVORY, accentLight],
          { steps: 4, sides: 8 },
        );
      return;
    case "none":
      return;
  }
}

/**
 * Takes finished places, not offsets, and derives its width from the distance between them, so it
 * needs no size of its own.
 */
export function crystal(
  figure: Figure,
  { accent, accentLight, types }: Genes,
  bone: Bone,
  root: Vec,
  tip: Vec,
): void {
  const width = Math.hypot(...minus(tip, root)) * 0.3;
  const colours: [Vec, Vec] = types.includes("Ice") ? [hsl(205, 0.85, 0.72), WHITE] : [accent, accentLight];
  // Five sides and two steps keep it angular. The path's middle point lies at 95% of the way,
  // close to the tip.
  figure.tube({
    bones: [bone],
    path: [root, mix(root, tip, 0.95), tip],
    radii: [width * 0.7, width * 1.5, width * 0.9, 0.01],
    colours,
    tip: 0.7,
    steps: 2,
    sides: 5,
  });
}

/**
 * `kind` is passed in and not read from the genes, so a caller may ask for another crown than the
 * creature's own.
 */
export function crown(figure: Figure, genes: Genes, head: Blob, kind: Crown): void {
  const { coat, shade, belly, accent, accentLight, growth } = genes;
  const size = 0.8 + growth * 0.5;
  // A gem sits low on the forehead and a horn above it; the rest stand near the top.
  const place: [number, number] = [0, kind === "gem" ? 0.55 : kind === "horn" ? 0.8 : 1.35];
  const { bone, at, tube } = perch(figure, kind === "flame" ? "flame" : "crown", head, place, size);
  switch (kind) {
    case "sprout":
      tube([at(0, 0, 0), at(0, 0.4, 0)], [0.07], [LEAF[0]], { steps: 2 });
      for (const side of SIDES)
        blade(figure, {
          bone,
          path: [at(0, 0.35, 0), at(side * 0.3, 0.85, 0), at(side * 0.9, 0.7, 0)],
          width: 0.24 * size,
          colours: LEAF,
          facing: [0, 0.5, 1],
        });
      // A fruit or bud appears only once the creature has grown past 0.4.
      if (growth > 0.4) figure.ball(bone, at(0, 0.6, 0.08), 0.2 * size, accent);
      return;
    case "flower": {
      // Six tips, 1.047 radians or a sixth of a turn apart. Height and depth move against each
      // other, so the flower leans forward: the first tip is at 0.78 high and -0.24 deep, the
      // fourth at 0.06 and 0.44.
      const tips = [0, 1, 2, 3, 4, 5].map((i) =>
        at(Math.sin(i * 1.047) * 0.5, 0.42 + Math.cos(i * 1.047) * 0.36, 0.1 - Math.cos(i * 1.047) * 0.34),
      );
      fan(figure, {
        bone,
        at: at(0, 0.3, 0.08),
        tips,
        width: 0.25 * size,
        colours: [accentLight, accent],
        facing: [0, 1, 1],
        blunt: true,
      });
      figure.ball(bone, at(0, 0.36, 0.14), 0.2 * size, GOLD);
      return;
    }
    case "cap":
      figure.blob({
        bone,
        at: at(0, 0.2, -0.12),
        size: times([0.72, 0.4, 0.72], size),
        pear: 0.45,
        colour: accent,
        look: shellLook(genes),
      });
      return;
    case "flame": {
      // Without the Fire type the flame burns in pale green and blue.
      const colours: [Vec, Vec] = genes.types.includes("Fire")
        ? [hsl(50, 1, 0.66), hsl(16, 1, 0.58)]
        : [hsl(170, 0.9, 0.82), hsl(215, 0.9, 0.66)];
      // Each pair is a sideways offset and a height. The middle tongue ends at 1.2, the side ones
      // at 0.74 and 0.84.
      for (const [x = 0, tall = 1] of [
        [0, 1],
        [0.3, 0.62],
        [-0.3, 0.7],
      ])
        tube(
          [
            at(x * 0.5, 0.15, 0),
            at(x * 1.7, 0.6 * tall, 0),
            at(x - 0.2, 0.8 * tall, -0.1),
            at(x * 1.4 + 0.12, 1.2 * tall, -0.15),
          ],
          [0.24 * tall, 0.46 * tall, 0.14 * tall, 0.01],
          colours,
          { look: BRIGHT, tip: 0.45 },
        );
      light(figure, bone, at(0, 0.3, 0), 0.26 * size, mix(...colours, 0.6));
      return;
    }
    case "crystals":
      // The side crystals lean out to 0.55 and end at 0.6, against 0.95 for the middle one. All
      // roots lie slightly below the perch to stay hidden.
      for (const x of [0, -1, 1])
        crystal(figure, genes, bone, at(x * 0.2, -0.05, 0), at(x * 0.55, 0.95 - Math.abs(x) * 0.35, 0));
      return;
    case "gem":
      figure.blob({ bone, at: at(0, 0.04, 0.03), size: times([0.2, 0.25, 0.12], size), colour: GOLD });
      // The gold setting reaches 0.15 to the front and this ball 0.24, so the stone stands out of
      // it.
      light(figure, bone, at(0, 0.06, 0.11), 0.13 * size, accent);
      return;
    case "tuft":
      for (const x of [-1, 0, 1])
        tube(
          [at(x * 0.1, 0, 0), at(x * 0.15, 0.45, 0), at(x * 0.36 + 0.12, 0.55 - Math.abs(x) * 0.16, 0.2)],
          [0.15, 0.2, 0.03],
          [coat, growth > 0.4 ? belly : shade],
          { sides: 8 },
        );
      return;
    case "crest":
      // Two blades at growth 0, three at 0.5, four at 1 and five at 1.2, each lower and further
      // back than the last.
      for (let i = 0; i < 2 + growth * 2; i++)
        blade(figure, {
          bone,
          path: [
            at(0, -0.05 - i * 0.06, 0.1 - i * 0.15),
            at(0, 0.6 - i * 0.1, 0.15 - i * 0.3),
            at(0, 0.9 - i * 0.24, -0.1 - i * 0.38),
          ],
          width: 0.2 * size,
          colours: [accent, accentLight],
          facing: [1, 0, 0],
          tip: 0.75,
        });
      return;
    case "horn":
      tube(
        [at(0, 0, 0), at(0, 0.2, 0.25), at(0, 0.5 + growth * 0.3, 0.3)],
        [0.2, 0.17, 0.03],
        [accent, accentLight],
      );
      return;
    case "lamp":
      tube([at(0, 0, 0), at(0, 0.9, -0.3), at(0, 0.9, 0.35)], [0.08, 0.04], [shade], { sides: 6 });
      light(figure, bone, at(0, 0.82, 0.45), 0.2 * size, hsl(52, 1, 0.6));
      return;
    case "drop":
      // The rounded lower end reaches about one radius below the path's start, and 0.32 less 0.32
      // brings it back down to the perch.
      tube(
        [at(0, 0.32, 0), at(0, 0.65, 0), at(0.16, 0.95, -0.05)],
        [0.32, 0.3, 0.02],
        [hsl(192, 0.95, 0.7), WHITE],
        { sides: 14 },
      );
      return;
    case "band":
      // The band lies on the skin itself: its path comes from `on` and it follows the head's bone,
      // so `size` plays no part. The many steps keep the full turn round.
      figure.tube({
        bones: [head.bone],
        path: (t) => on(head, t * 2 * Math.PI, 0.52),
        radii: [0.1],
        colours: [accent],
        steps: 20,
        sides: 6,
      });
      // The two loose ends of the knot, starting on the same latitude as the band.
      fan(figure, {
        bone: head.bone,
        at: on(head, 2.2, 0.52),
        tips: [plus(on(head, 2.2, 0.52), [0.8, 0.25, -0.3]), plus(on(head, 2.2, 0.52), [0.75, -0.3, -0.3])],
        width: 0.15,
        colours: [accent],
        facing: [0, 0, 1],
      });
      return;
  }
}
