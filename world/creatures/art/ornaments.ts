/** What a creature wears on its head, neck and back. All of it grows with it. */
import { type Blob, type Bone, BRIGHT, type Figure, on } from "./figure.ts";
import type { Back, Genes } from "./genes.ts";
import { crown, crystal, ear, LEAF, light } from "./headwear.ts";
import { blade, wings } from "./limbs.ts";
import { shellLook } from "./paint.ts";
import type { Body } from "./plans.ts";
import { minus, plus, SIDES, times, unit, type Vec } from "./space.ts";

function back(figure: Figure, genes: Genes, { trunk, lying }: Body, kind: Back): void {
  const { accent, accentLight, belly, growth } = genes;
  const { bone } = trunk;
  const size = 0.55 + growth * 0.6;
  /** Places along the spine from 0 to 1, and the way out of the body there. */
  const spine = (t: number, aside = 0) => {
    // A lying trunk's spine starts near the top, at 1.55 radians, and goes down behind to 0.5; an
    // upright one's runs from 0.65 to -0.3.
    const at = on(trunk, Math.PI + aside, lying ? 1.55 - t * 1.05 - Math.abs(aside) * 0.3 : 0.65 - t * 0.95);
    const out = unit(plus(unit(minus(at, trunk.at)), [0, 0.5, 0]));
    // The root is sunk 0.08 into the body so that no gap shows, while tips are measured from the
    // surface. At growth 1 `size` is 1.15, and `tip(0.6)` stands 0.69 out.
    return { at: plus(at, out, -0.08), tip: (length: number) => plus(at, out, length * size) };
  };
  const tufts = [spine(0.1), spine(0.5, 0.8), spine(0.5, -0.8), spine(0.6), spine(1)];
  switch (kind) {
    case "feathers":
    case "sails":
    case "gauze":
      // These two plans get nothing on the back from the three wing kinds.
      if (genes.plan === "winged" || genes.plan === "finned") return;
      wings(figure, genes, bone, {
        kind,
        root: on(trunk, 2.3, lying ? 0.95 : 0.4),
        size: 0.75 + growth * 0.75,
      });
      return;
    case "spikes":
      for (const { at, tip } of [0, 0.33, 0.66, 1].map((t) => spine(t)))
        figure.tube({
          bones: [bone],
          path: [at, tip(0.6)],
          radii: [0.26 * size, 0.2 * size, 0.04],
          colours: [accent, accentLight],
          tip: 0.8,
          steps: 4,
        });
      return;
    case "fin":
      for (const { at, tip } of [0.1, 0.4, 0.7].map((t) => spine(t)))
        blade(figure, {
          bone,
          path: [at, tip(0.6), plus(tip(0.9), [0, 0, -0.3])],
          width: 0.3 * size,
          colours: [accent, accentLight],
          facing: [1, 0, 0],
        });
      return;
    case "shards":
      for (const { at, tip } of tufts) crystal(figure, genes, bone, at, tip(1));
      return;
    case "leaves":
      for (const { at, tip } of tufts)
        blade(figure, {
          bone,
          path: [at, tip(0.9), plus(tip(1.3), [0, -0.15, -0.35])],
          width: 0.3 * size,
          colours: LEAF,
          facing: [0.5, 0.4, 1],
        });
      return;
    case "wool":
      // Wool needs a lying trunk and growth above 0.3; otherwise nothing is added.
      if (growth > 0.3 && lying) for (const { at } of tufts) figure.ball(bone, at, 0.42 * size, belly);
      return;
    case "shell":
      if (genes.plan === "coiled") return;
      // On an upright trunk the shell is smaller than the body, at 0.95, and shows because it is
      // moved back by 0.4. On a lying one it is slightly larger and raised.
      figure.blob({
        bone,
        at: plus(trunk.at, lying ? [0, 0.28, -0.15] : [0, 0, -0.4]),
        size: times(trunk.size, lying ? 1.02 : 0.95),
        pear: lying ? 0.3 : 0,
        colour: accent,
        look: shellLook(genes),
      });
      return;
    case "wisps": {
      // The bone stands on the middle axis, so the turning that `moveOf` gives the `orbit` role
      // carries the lights round the body at a distance of 1.9.
      const orbit = figure.bone("orbit", figure.whole, [0, trunk.at[1], 0]);
      // Growth 0 gives two lights, 1 gives three and 1.2 gives four.
      const count = 2 + Math.round(growth * 1.4);
      for (let i = 0; i < count; i++) {
        const turn = 1.5 + (i / count) * 2 * Math.PI;
        light(
          figure,
          orbit,
          plus(orbit.at, [
            Math.sin(turn) * 1.9,
            (genes.plan === "floating" || genes.plan === "round" ? -0.9 : -0.3) + (i % 2) * 0.3,
            Math.cos(turn) * 1.9,
          ]),
          0.16,
          accent,
        );
      }
    }
  }
}

function collar(figure: Figure, genes: Genes, bone: Bone, neck: Vec): void {
  // A turn of 0 is the front. The ring tilts, 0.1 lower in front and 0.1 higher behind, and `drop`
  // lowers a point further: `ring(0, 0.6)` is the neck plus [0, -0.1, 0.6].
  const ring = (turn: number, reach: number, drop = 0): Vec =>
    plus(neck, [Math.sin(turn) * reach, -drop - Math.cos(turn) * 0.1, Math.cos(turn) * reach]);
  if (genes.collar === "scarf") {
    figure.tube({
      bones: [bone],
      // A whole turn brings the path back to its start, which closes the band.
      path: (t) => ring(t * 2 * Math.PI, 0.6),
      radii: [0.2],
      colours: [genes.accent],
      steps: 16,
      sides: 8,
    });
    blade(figure, {
      bone,
      path: [ring(0.6, 0.7), ring(0.6, 1.05, 0.25), ring(0.7, 1.05, 0.65)],
      width: 0.2,
      colours: [genes.accent, genes.accentLight],
      facing: [0.5, 0.5, 1],
      blunt: true,
      tip: 0.9,
    });
    return;
  }
  // Nine pieces stand 40 degrees apart; dividing by 9 keeps the last from falling on the first. A
  // collar that is neither scarf nor ruff gets the blades.
  for (let i = 0; i < 9; i++) {
    const turn = (i / 9) * 2 * Math.PI;
    if (genes.collar === "ruff")
      figure.tube({
        bones: [bone],
        path: [ring(turn, 0.5), ring(turn, 0.9, 0.05), ring(turn, 0.98, 0.5)],
        radii: [0.26, 0.36, 0.04],
        colours: [genes.belly],
        steps: 5,
        sides: 8,
      });
    else
      blade(figure, {
        bone,
        path: [ring(turn, 0.35), ring(turn, 0.9), ring(turn, 1.3, 0.3)],
        width: 0.27,
        colours: [genes.accentLight, genes.accent],
        facing: [0, 1, 0],
      });
  }
}

/** The ring of lights behind a legend's head. */
function aureole(figure: Figure, { accent, accentLight }: Genes, head: Blob): void {
  const around = (t: number): Vec =>
    plus(head.at, [Math.sin(t * 2 * Math.PI) * 1.75, 0.3 + Math.cos(t * 2 * Math.PI) * 1.75, -0.8]);
  figure.tube({
    bones: [head.bone],
    path: around,
    radii: [0.07],
    colours: [accentLight],
    steps: 32,
    sides: 6,
    look: BRIGHT,
  });
  // Pairs at 36 and 72 degrees on either side of the top, which itself stays free.
  for (const t of [-0.2, -0.1, 0.1, 0.2]) light(figure, head.bone, around(t), 0.16, accent);
}

export function adorn(figure: Figure, genes: Genes, body: Body): void {
  const { head, trunk, neck } = body;
  // Birds have no ears to show, only plumes.
  if (!body.beaked || genes.ears === "gills") for (const side of SIDES) ear(figure, genes, head, side);
  crown(figure, genes, head, genes.crown);
  // The youngest have yet to grow their wings.
  const unfledged = genes.growth === 0 && ["sails", "feathers"].includes(genes.back);
  // Sails and feathers are held back at a growth of exactly 0; gauze, though made by the same
  // `wings`, is not.
  if (!unfledged) back(figure, genes, body, genes.back);
  if (genes.growth > 1) aureole(figure, genes, head);
  // Fixed to the trunk's bone, the collar does not follow the head's own turning. A body without a
  // neck gets none.
  if (neck && genes.collar) collar(figure, genes, trunk.bone, neck);
}
