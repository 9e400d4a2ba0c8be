/** The body plans. Each builds a trunk with its limbs and a bare head, and says where ornaments may go. */
import { type Blob, type Bone, type Figure, SHEER } from "./figure.ts";
import type { Genes, Plan } from "./genes.ts";
import { arms, blade, fan, from, leg, tail, wings } from "./limbs.ts";
import { headLook, trunkLook } from "./paint.ts";
import { along, ease, hsl, mix, plus, SIDES, times, type Vec } from "./space.ts";

/**
 * What a plan hands back for later decoration. A plan with no place for a collar leaves `neck`
 * out, as the round and finned ones do.
 */
export type Body = {
  head: Blob;
  /** What carries the back's ornaments; the head itself where there is nothing else. */
  trunk: Blob;
  /** Whether its back is above rather than behind. */
  lying?: boolean;
  /** Where a collar goes. */
  neck?: Vec;
  /**
   * Set by the winged plan, which gives the head no snout and draws a tube of horn in its place.
   */
  beaked?: boolean;
};

const HORN = hsl(40, 0.95, 0.62);

/**
 * Without a bone in `shape`, the head gets one set 0.6 below and 0.1 behind its centre, so it
 * turns about the base of the skull and not its middle. `shape` is spread after the defaults, so a
 * plan can replace any of them, such as the snout.
 */
function head(figure: Figure, genes: Genes, parent: Bone, at: Vec, shape: Partial<Blob> = {}): Blob {
  const size = times([1.06, 0.94, 0.94], 1 - genes.growth * 0.06);
  const bone = shape.bone ?? figure.bone("head", parent, plus(at, [0, -0.6, -0.1]));
  // In these plans a bone is passed in when the head is the whole body, so its presence is what
  // tells `headLook` which case this is.
  const look = headLook(genes, Boolean(shape.bone));
  return figure.blob({
    at,
    size,
    pear: genes.cheeks,
    snout: genes.snout,
    colour: genes.coat,
    look,
    ...shape,
    bone,
  });
}

/**
 * Two bones share one place: the skin hangs on "chest", a child of "body", while the blob handed
 * back names "body". Moving the chest bone alone therefore moves the trunk's skin but not the
 * limbs and ornaments fixed to the body.
 */
function trunk(figure: Figure, genes: Genes, at: Vec, size: Vec, lying = false) {
  const body = figure.bone("body", figure.whole, at);
  const bone = figure.bone("chest", body, at);
  const blob = figure.blob({
    bone,
    at,
    size,
    pear: lying ? 0 : 0.2,
    colour: genes.coat,
    look: trunkLook(genes, lying),
  });
  return { body, blob: { ...blob, bone: body } };
}

/** A creature that is all head. */
function loneHead(figure: Figure, genes: Genes, at: Vec, shape: Partial<Blob>) {
  // The head's bone is made here and handed back as `body`, so limbs and tails that a plan hangs
  // from it follow the head. The snout is halved unless `shape` sets its own.
  const body = figure.bone("body", figure.whole, at);
  const blob = head(figure, genes, body, at, {
    bone: figure.bone("head", body, at),
    snout: genes.snout / 2,
    ...shape,
  });
  return { body: blob.bone, blob };
}

/**
 * Plain and spotted coats keep one colour down the leg and take the belly's colour for toes; other
 * patterns fade from coat to shade.
 */
const paws = ({ coat, shade, belly, pattern }: Genes) =>
  pattern === "spots" || pattern === "plain"
    ? { colours: [coat, coat] as [Vec, Vec], toes: belly }
    : { colours: [coat, shade] as [Vec, Vec], toes: shade };

function upright(figure: Figure, genes: Genes): Body {
  const { growth, bulk } = genes;
  const size: Vec = [(0.68 + growth * 0.3) * bulk, 0.72 + growth * 0.5, (0.62 + growth * 0.24) * bulk];
  // The trunk's centre is the leg height plus 0.92 of its half height, so the trunk sinks a little
  // over the legs. With growth 0 and legs 1 that is 0.22 + 0.72 * 0.92, about 0.88.
  const y = (0.22 + growth * 0.55) * genes.legs + size[1] * 0.92;
  const { body, blob } = trunk(figure, genes, [0, y, 0], size);
  for (const side of SIDES)
    leg(figure, body, [side * size[0] * 0.55, y - size[1] * 0.55, 0.02], {
      girth: 0.25 + growth * 0.12,
      ...paws(genes),
    });
  arms(figure, genes, body, [size[0] * 0.7, y + size[1] * 0.42, 0.08], 0.7 + growth * 0.55);
  tail(figure, genes, body, [0, y - size[1] * 0.45, -size[2] * 0.85]);
  return {
    head: head(figure, genes, body, [0, y + size[1] + 0.55, 0.08]),
    trunk: blob,
    neck: [0, y + size[1] * 0.76, 0.04],
  };
}

function fourLegged(figure: Figure, genes: Genes): Body {
  const { growth, bulk, coat } = genes;
  const size: Vec = [(0.62 + growth * 0.22) * bulk, (0.56 + growth * 0.22) * bulk, 0.92 + growth * 0.55];
  const y = (0.3 + growth * 0.65) * genes.legs + size[1] * 0.9;
  const { body, blob } = trunk(figure, genes, [0, y, -0.3], size, true);
  // `SIDES` serves twice here: `side` picks right or left and `end` picks front or back. The -0.3
  // matches the trunk's own centre, so both pairs stand equally far from it.
  for (const side of SIDES)
    for (const end of SIDES)
      leg(figure, body, [side * size[0] * 0.56, y - size[1] * 0.3, end * size[2] * 0.54 - 0.3], {
        girth: 0.23 + growth * 0.07,
        ...paws(genes),
      });
  tail(figure, genes, body, [0, y + size[1] * 0.3, -0.3 - size[2] * 0.85]);
  const chest: Vec = [0, y + 0.1, size[2] * 0.55 - 0.3];
  // The neck gene counts in proportion to growth: at growth 0 the head is 0.9 above the chest
  // whatever the gene, and at growth 1 with a neck of 1 it is 1.95 above.
  const skull = head(figure, genes, body, plus(chest, [0, 0.9 + growth * (0.3 + genes.neck * 0.75), 0.42]));
  // The neck is tied to both the body and the skull, and its ends lie inside them, so it bridges
  // the two when the head moves.
  figure.tube({
    bones: [body, skull.bone],
    path: [chest, plus(skull.at, [0, -0.4, -0.15])],
    radii: [size[0] * 0.75, 0.42],
    colours: [coat],
    steps: 4,
    sides: 14,
  });
  return { head: skull, trunk: blob, lying: true, neck: plus(skull.at, [0, -0.85, -0.2]) };
}

function winged(figure: Figure, genes: Genes): Body {
  const { growth, bulk } = genes;
  const size: Vec = [(0.82 + growth * 0.18) * bulk, 0.78 + growth * 0.36, (0.82 + growth * 0.2) * bulk];
  const y = (0.22 + growth * 0.6) * genes.legs + size[1];
  const { body, blob } = trunk(figure, genes, [0, y, -0.1], size);
  for (const side of SIDES)
    leg(figure, body, [side * 0.4, y - size[1] * 0.7, 0], { girth: 0.1, colours: [HORN, HORN], toes: HORN });
  wings(figure, genes, body, {
    kind: "feathers",
    root: [size[0] * 0.75, y + size[1] * 0.25, -0.05],
    size: 0.72 + growth * 0.75,
  });
  // This plan has no long neck, so the neck gene picks the tail's kind instead. The spread copy
  // leaves the caller's genes as they were.
  tail(figure, { ...genes, tail: genes.neck > 0.35 ? "fan" : "leaf" }, body, [
    0,
    y - size[1] * 0.35,
    -size[2] * 0.9,
  ]);
  const skull = head(figure, genes, body, [0, y + size[1] + 0.38 + growth * 0.15, 0.15], { snout: 0 });
  const at = from(plus(skull.at, [0, -0.24, skull.size[2] * 0.85]), 1, 0.85 + growth * 0.3);
  // The snout gene, kept from the head above, sets the beak's length: a snout of 0.5 gives 0.35 +
  // 0.6 = 0.95, before the scale in `at`.
  const reach = 0.35 + genes.snout * 1.2;
  figure.tube({
    bones: [skull.bone],
    path: [at(0, 0, 0), at(0, 0.04, reach * 0.7), at(0, -0.1, reach)],
    radii: [0.25, 0.2, 0.04],
    colours: [HORN],
    flat: 0.7,
    facing: [0, 1, 0],
  });
  return { head: skull, trunk: blob, neck: plus(skull.at, [0, -0.72, -0.1]), beaked: true };
}

function finned(figure: Figure, genes: Genes): Body {
  const { growth, bulk, coat, accent, accentLight } = genes;
  const { body, blob } = loneHead(figure, genes, [0, 1.6, 0.3], { size: [1.05 * bulk, 1.05, 1.2] });
  // Tail points are measured from the head's centre, so they move with it if the head is placed
  // elsewhere.
  const at = from(blob.at);
  const path = [
    at(0, 0, -0.3),
    at(0, -0.25, -1.2 - growth * 0.8),
    at(0, 0.3 + growth * 0.3, -1.6 - growth * 1.3),
  ];
  // Bones are set on the Bézier curve at 0, 0.4 and 0.8 of its length parameter, not at the
  // control points, because the curve does not pass through the middle one.
  const bones = figure.chain("tail", body, [0, 0.4, 0.8].map(along(path)));
  figure.tube({ bones, path, radii: [0.92, 0.7, 0.16], colours: [coat, genes.shade], tip: 0.8, sides: 16 });
  const end = from(path[2]!, 1, 0.8 + growth * 0.5);
  const fins = { colours: [accent, accentLight] as [Vec, Vec], blunt: genes.neck > 0.5 };
  fan(figure, {
    bone: bones[2]!,
    at: path[2]!,
    tips: [end(0, 1, -0.45), end(0, 0.25, -0.85), end(0, -0.55, -0.8)],
    width: 0.32,
    facing: [1, 0, 0],
    ...fins,
  });
  for (const side of SIDES) {
    // The root moves outwards with `bulk`, as the head's width does, so the fins stay at the
    // surface of a wide body. Passing `side` to `from` mirrors the fin, and the x of `facing` is
    // flipped to match.
    const fin = from(plus(blob.at, [side * 0.85 * bulk, -0.42, 0]), side, 0.75 + growth * 0.65);
    const bone = figure.bone("wing", body, fin(0, 0, 0));
    fan(figure, {
      bone,
      at: fin(0, 0, 0),
      tips: [fin(1, 0.05, -0.3), fin(0.85, -0.4, -0.3)],
      width: 0.22 + growth * 0.1,
      facing: [0.3 * side, 0.3, 1],
      ...fins,
    });
  }
  // No separate trunk was drawn, so the head's blob is reused with its centre moved back and down,
  // which puts the back's ornaments towards the tail.
  return { head: blob, trunk: { ...blob, at: at(0, -0.1, -0.6) }, lying: true };
}

function coiled(figure: Figure, genes: Genes): Body {
  const { growth, coat, shade, belly, accent, accentLight } = genes;
  const [girth, reach, tall] = [(0.42 + growth * 0.12) * genes.bulk, 0.8 + growth * 0.4, 1.7 + growth * 1.3];
  const body = figure.bone("body", figure.whole, [0, girth, 0]);
  // The coil on the ground, from the neck's foot at 0 to the tail's tip at 1, winds 7.6 radians or
  // about 1.2 turns. Its distance out grows from 0.55 to 1.8 times `reach`, mostly after t = 0.45,
  // so the outer winding clears the inner. Past t = 0.82 the tip lifts, reaching about 0.85 extra
  // height at the end.
  const around = (t: number): Vec => {
    const turn = t * 7.6;
    const out = reach * (0.55 + Math.sin(Math.min(1, t * 3) * 1.57) * 0.2 + ease(0.45, 1, t) * 1.05);
    return [
      Math.sin(turn) * out,
      girth * (1 - t * 0.3) + ease(0.82, 1.15, t) * 1.5,
      Math.cos(turn) * out - 0.35,
    ];
  };
  // Tied to the whole figure and not to `body`, so the coil stays on the ground while the upper
  // part sways.
  figure.tube({
    bones: [figure.whole],
    path: around,
    radii: [girth, girth * 1.05, girth * 0.9, 0.14],
    colours: [coat, shade],
    tip: 0.85,
    steps: 30,
    sides: 12,
  });
  const end = from(around(1), 1, 0.7 + growth * 0.4);
  fan(figure, {
    bone: figure.bone("crown", figure.whole, around(1)),
    at: around(1),
    tips: [end(0.45, 0.7, 0), end(0, 0.95, 0), end(-0.45, 0.7, 0)],
    width: 0.2,
    colours: [accent, accentLight],
    facing: [0, 0, 1],
  });
  // The rising part starts exactly where the coil does, at `around(0)`, with the same radius, so
  // the two tubes join without a step.
  const path: Vec[] = [around(0), [-0.75, girth * 1.3, 0.55], [0.35, tall * 0.7, -0.1], [0, tall, 0]];
  const skull = head(figure, genes, body, [0, tall + 0.45, 0.15]);
  const bones = [figure.whole, body, skull.bone];
  figure.tube({
    bones,
    path,
    radii: [girth, girth * 1.15, girth * 0.9],
    colours: [coat],
    steps: 12,
    sides: 14,
  });
  figure.tube({
    bones,
    // The belly follows the neck's own curve, pushed forwards by up to 0.4 of the girth. The push
    // builds up over the first third and the radius starts at 0.05, so the strip begins hidden
    // inside the neck and then shows at the front.
    path: (t) => plus(along(path)(t), [0, 0, girth * 0.4 * Math.min(1, t * 3)]),
    radii: [0.05, girth * 1.05, girth * 0.8, girth * 0.6],
    colours: [belly],
    steps: 12,
  });
  for (let i = 1; i <= 5; i++) {
    // Studs stand at t = 0.41 to 0.85 along the coil. Each is raised by less of the girth than the
    // one before, from 0.91 down to 0.55, because the coil thins towards its tip.
    const stud = from(plus(around(0.3 + i * 0.11), [0, girth * (1 - i * 0.09), 0]));
    figure.tube({
      bones: [figure.whole],
      path: [stud(0, -0.1, 0), stud(0, 0.08 + growth * 0.3, 0)],
      radii: [0.2, 0.17, 0.06],
      colours: [accent],
      steps: 3,
      sides: 8,
    });
  }
  // The trunk here is a description and not a drawn blob: it takes the skull's other values but
  // the place, size and bone of the raised neck.
  return {
    head: skull,
    trunk: { ...skull, bone: body, at: [0, tall * 0.72, -0.05], size: [girth, 0.7, girth] },
    neck: [0, tall - 0.3, 0],
  };
}

function round(figure: Figure, genes: Genes): Body {
  const { growth, bulk } = genes;
  const size = times([1.12 * bulk, 1.05 + genes.neck * growth * 0.3, 1.02], 1 + growth * 0.15);
  // Half the height plus a gap keeps the underside 0.1 off the ground at growth 0 and 0.5 at
  // growth 1, which leaves room for the legs.
  const y = size[1] + 0.1 + growth * 0.4;
  const { body, blob } = loneHead(figure, genes, [0, y, 0], { size, pear: 0.08 + genes.cheeks });
  for (const side of SIDES)
    leg(figure, body, [side * 0.55, y - size[1] * 0.6, 0.2], { girth: 0.27 + growth * 0.08, ...paws(genes) });
  arms(figure, genes, body, [size[0] * 0.92, y - 0.25, 0.15], 0.5 + growth * 0.6);
  tail(figure, genes, body, [0, y - 0.5, -size[2] * 0.85]);
  // Head and trunk are one and the same blob, so a change to either object would show in both.
  return { head: blob, trunk: blob };
}

function crawling(figure: Figure, genes: Genes): Body {
  const { growth, bulk, shade, accent, accentLight } = genes;
  const size: Vec = [(0.78 + growth * 0.3) * bulk, 0.66 + growth * 0.24, 0.95 + growth * 0.45];
  const y = 0.85 + growth * 0.5;
  const { body, blob } = trunk(figure, genes, [0, y, -0.65], size, true);
  for (const side of SIDES) {
    for (const i of [0, 1, 2]) {
      // Legs go front, middle, back as `i` runs 0, 1, 2, since 1 - i gives 1, 0, -1 around the
      // trunk's centre at z = -0.65.
      const at = from([side * size[0] * 0.6, y - 0.25, -0.65 + (1 - i) * size[2] * 0.5], side);
      const [out, fore] = [0.6 + growth * 0.4, (1 - i) * 0.3];
      // The last point's height is y - 0.25 + 0.37 - y = 0.12, equal to the tube's end radius, so
      // the foot touches the ground at any body height.
      const path = [at(0, 0, 0), at(out, 0.15 + growth * 0.3, fore), at(out, 0.37 - y, fore * 1.3)];
      figure.tube({
        bones: [figure.bone("leg", body, path[0]!, i)],
        path,
        radii: [0.2, 0.19, 0.12],
        colours: [shade],
        steps: 6,
        sides: 8,
      });
    }
    // Pincers need a neck gene of at least 0.5 and growth of at least 0.3. The legs come first in
    // the loop because this skips the rest of it.
    if (genes.neck < 0.5 || growth < 0.3) continue;
    const at = from([side * 0.6, y - 0.15, 0.3], side, 0.8 + growth * 0.4);
    const bone = figure.bone("arm", body, at(0, 0, 0));
    figure.tube({
      bones: [bone],
      path: [at(0, 0, 0), at(0.7, -0.2, 0.2), at(0.8, 0.05, 0.7)],
      radii: [0.16],
      colours: [shade],
      steps: 4,
    });
    // The two jaws leave the arm's end together, bow apart by 0.4 each way and come back to 0.08
    // at the tips.
    for (const jaw of SIDES)
      figure.tube({
        bones: [bone],
        path: [at(0.8, 0.05, 0.7), at(0.8 + jaw * 0.4, 0.3, 1), at(0.8 + jaw * 0.08, 0.55, 1.3)],
        radii: [0.28, 0.26, 0.05],
        colours: [accent, accentLight],
        tip: 0.8,
      });
  }
  // Taking 0.3 off the growth lets the tail begin from nothing when it first appears; at growth
  // 0.5 it is built as if at 0.2.
  if (growth > 0.3)
    tail(figure, { ...genes, growth: growth - 0.3, tail: genes.legs > 1 ? "club" : "thick" }, body, [
      0,
      y,
      -0.65 - size[2] * 0.85,
    ]);
  return {
    head: head(figure, genes, body, [0, y + 0.4 + growth * 0.3, size[2] * 0.7 - 0.15], { snout: 0 }),
    trunk: blob,
    lying: true,
  };
}

function floating(figure: Figure, genes: Genes): Body {
  const { growth, coat, belly, accent, accentLight } = genes;
  const drop = 1.1 + growth * 1.1;
  const { body, blob } = loneHead(figure, genes, [0, drop + 1.1, 0], { size: [1.12 * genes.bulk, 1, 1.02] });
  const at = from(blob.at);
  // The neck gene chooses between two creatures: below 0.5 one trailing tail and arms, otherwise a
  // ring of tentacles under a frill.
  if (genes.neck < 0.5) {
    // The third point falls at height drop + 1.1 - 1.1 - drop = 0, and the others are higher, so
    // the curve itself stays above the ground at any growth.
    const path = [
      at(0, -0.45, 0),
      at(-0.3, -0.9 - drop * 0.6, 0.25),
      at(0.7, -1.1 - drop, 0.1),
      at(1.35, -0.3 - drop * 0.7, -0.3),
    ];
    figure.tube({
      bones: figure.chain("tail", body, [0, 0.35, 0.7].map(along(path))),
      path,
      radii: [0.75, 0.62, 0.22, 0.06],
      colours: [coat, accentLight],
      tip: 0.7,
      steps: 12,
      sides: 16,
    });
    arms(figure, genes, body, [0.6, blob.at[1] - 0.85, 0.2], 0.65 + growth * 0.5);
    return { head: blob, trunk: blob, neck: at(0, -0.92, 0) };
  }
  const count = growth > 0.4 ? 6 : 4;
  for (let i = 0; i < count; i++) {
    // The half step keeps a tentacle from hanging straight in front: with four, they stand at 45,
    // 135, 225 and 315 degrees.
    const turn = ((i + 0.5) / count) * 2 * Math.PI;
    const out = (reach: number, y: number) => at(Math.sin(turn) * reach, y, Math.cos(turn) * reach);
    const path = [
      out(0.5, -0.6),
      out(0.75, -0.7 - drop * 0.5),
      out(0.3, -0.9 - drop * 0.9),
      out(1.05, -0.6 - drop),
    ];
    figure.tube({
      bones: figure.chain("tail", body, [0, 0.5].map(along(path))),
      path,
      radii: [0.24, 0.16, 0.12, 0.15],
      colours: [mix(coat, belly, 0.4), accent],
      tip: 0.8,
      steps: 9,
      sides: 8,
    });
  }
  for (let i = 0; i < 9; i++) {
    // 0.698 is about a ninth of a full turn, so nine blades close the frill evenly.
    const [x, z] = [Math.sin(i * 0.698), Math.cos(i * 0.698)];
    blade(figure, {
      bone: body,
      path: [at(x * 0.6, -0.65, z * 0.6), at(x * 1.15, -0.98, z * 1.1)],
      width: 0.36,
      colours: [accentLight],
      facing: [x, 1, z],
      blunt: true,
      look: SHEER,
    });
  }
  return { head: blob, trunk: blob };
}

/**
 * The `Record` type makes the compiler demand a builder for every `Plan`, so a new plan must be
 * added here too.
 */
export const PLANS: Record<Plan, (figure: Figure, genes: Genes) => Body> = {
  upright,
  fourLegged,
  winged,
  finned,
  coiled,
  round,
  crawling,
  floating,
};
