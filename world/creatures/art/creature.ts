/*
 * Builds the figure of a creature from its kin. `genesOf` turns the kin into genes, the plan they
 * name builds the body, and then ornaments and the face are put onto that same figure, which each
 * step changes in place. `doll` goes the same way but chooses its genes and shapes by hand.
 */
import { type Blob, type Figure, newFigure } from "./figure.ts";
import { type Genes, genesOf, type Kin } from "./genes.ts";
import { arms, from } from "./limbs.ts";
import { adorn } from "./ornaments.ts";
import { facePicture, headLook, MOODS, trunkLook } from "./paint.ts";
import { PLANS } from "./plans.ts";
import { hsl, SIDES } from "./space.ts";

/**
 * The head is given beside the figure, so whoever holds a creature can reach the blob with the
 * face directly.
 */
export type Creature = { genes: Genes; figure: Figure; head: Blob };

export function creatureOf(kin: Kin): Creature {
  const [genes, figure] = [genesOf(kin), newFigure()];
  const body = PLANS[genes.plan](figure, genes);
  adorn(figure, genes, body);
  figure.face(body.head, facePicture(genes, Boolean(body.beaked)), MOODS.length);
  return { genes, figure, head: body.head };
}

/** The doll that stands in for a creature: a sitting bear of sackcloth, with buttons and a bow. */
export function doll(): Creature {
  const cloth = {
    coat: hsl(34, 0.5, 0.68),
    shade: hsl(26, 0.42, 0.5),
    belly: hsl(42, 0.7, 0.88),
    accent: hsl(354, 0.72, 0.6),
    accentLight: hsl(8, 0.7, 0.82),
  };
  const kin: Kin = {
    national: 0,
    form: 0,
    family: 0,
    branch: 0,
    familyTypes: ["Normal"],
    types: ["Normal"],
    growth: 0,
  };
  // Later entries win: the kin's genes fill in whatever isn't set here, and the cloth colours and
  // the fixed traits replace theirs.
  const genes: Genes = {
    ...genesOf(kin),
    ...cloth,
    iris: cloth.shade,
    plan: "upright",
    ears: "round",
    crown: "tuft",
    back: "wool",
    collar: "scarf",
    eyes: "bead",
    mouth: "cat",
    mask: "muzzle",
    pattern: "plain",
  };
  const figure = newFigure();
  const bone = figure.bone("body", figure.whole, [0, 0.8, 0]);
  const trunk = figure.blob({
    bone,
    at: bone.at,
    size: [0.85, 0.82, 0.75],
    pear: 0.25,
    colour: cloth.coat,
    look: trunkLook(genes, false),
  });
  const head = figure.blob({
    bone: figure.bone("head", bone, [0, 1.5, 0]),
    at: [0, 2.2, 0.05],
    size: [1.08, 0.9, 0.92],
    pear: 0.12,
    snout: 0.2,
    colour: cloth.coat,
    look: headLook(genes, false),
  });
  // Each round makes one leg and one button. The leg starts to the side, at 0.45 times `side`, and
  // runs forward from there.
  for (const side of SIDES) {
    const at = from([side * 0.45, 0.32, 0.3], side);
    figure.tube({
      bones: [figure.whole],
      path: [at(0, 0, 0), at(0.3, 0, 0.55)],
      radii: [0.3, 0.32],
      colours: [cloth.coat, cloth.belly],
      tip: 1,
    });
    // Here `side` moves the button up or down instead: 1 puts it at height 0.87 and depth 0.73, -1
    // at 0.53 and 0.81, so the two sit one above the other and follow the belly's curve.
    figure.ball(bone, [0, 0.7 + side * 0.17, 0.77 - side * 0.04], 0.09, cloth.shade);
  }
  arms(figure, genes, bone, [0.6, 1.15, 0.1], 0.75);
  // No plan has run for the doll, so the body that `adorn` needs is put together here from its own
  // head, trunk and neck point.
  adorn(figure, genes, { head, trunk, neck: [0, 1.42, 0.05] });
  figure.face(head, facePicture(genes, false), MOODS.length);
  return { genes, figure, head };
}
