/** Two people joint by joint: which of the hero's turns as which of the source's, whose clips are to be played. */
import { apply, identity, invertAffine, type Matrix, multiply } from "../../turntable/matrices.ts";
import { sub, unit, type Vector } from "../../turntable/vectors.ts";
import { type Body, bothSides, type Limb, type Sides } from "./body.ts";
import { subtree } from "./poser.ts";
import { ancestry, halfway, type RestVertex } from "./rest.ts";
import { rotationOf, transposed, turnBetween } from "./turns.ts";

/** A foot's vertices, each in the frame of its own joint: toes bend. */
export type Sole = readonly RestVertex[];

export type Pairing = {
  source: Body;
  hero: Body;
  /** For each of the hero's joints the source's of the same part, or -1: what lies between follows its parent. */
  map: readonly number[];
  /** For each paired joint, parents first, what follows the source joint's turn to give the hero's. */
  turns: ReadonlyMap<number, Matrix>;
  /** The hero's drop from hips to ankles against the source's: what every move is multiplied by. */
  scale: number;
  soles: Sides<{ his: Sole; mine: Sole }>;
};

/** From a joint toward the next of its limb or, where there is none, along its skin. */
export function boneOf({ place, middle }: Body, joint: number, next: number): Vector | null {
  const end = next < 0 ? middle[joint] : place[next];
  return end ? unit(sub(end, place[joint]!)) : null;
}

/** Between the thighs. A battle model's hips joint lies on the floor, so the hips are moved by this. */
export const centreOf = ({ place, legs }: Body): Vector =>
  halfway(place[legs[0].upper]!, place[legs[1].upper]!);

function soleOf({ model, world, vertices }: Body, { end }: Limb): Sole {
  const foot = new Map(
    (end < 0 ? [] : subtree(model, end)).map((joint) => [joint, invertAffine(world[joint]!)]),
  );
  return vertices.flatMap(({ place, joint }) =>
    foot.has(joint) ? { place: apply(foot.get(joint)!, place), joint } : [],
  );
}

function scaleOf(source: Body, hero: Body): number {
  const toAnkles = [...source.legs, ...hero.legs].every(({ end }) => end >= 0);
  const drop = ({ place, ground, legs }: Body) =>
    legs.reduce((sum, { upper, end }) => sum + place[upper]![1] - (toAnkles ? place[end]![1] : ground), 0);
  const scale = drop(hero) / drop(source);
  // For their size: a character may be as small as a doll.
  const longer = (scale * source.height) / hero.height;
  if (!(longer > 0.05 && longer < 5)) throw new Error("A hero's legs don't match Michael's.");
  return scale;
}

export function pairBodies(source: Body, hero: Body): Pairing {
  const map = hero.parent.map(() => -1);
  const turns: [number, Matrix][] = [];
  /** It turns from its rest as the source's does from his, once it points as his. */
  function pair(joint: number, his: number, aim: Matrix = identity()): void {
    if (joint < 0 || his < 0) return;
    map[joint] = his;
    const resting = multiply(aim, rotationOf(hero.world[joint]!));
    turns.push([joint, multiply(transposed(rotationOf(source.world[his]!)), resting)]);
  }

  pair(hero.hips, source.hips);
  // The chest last: it may be the same joint.
  for (const [back, chest] of [[hero.back, hero.chest], hero.controls] as const) {
    pair(back, source.back);
    pair(chest, source.chest);
  }
  pair(hero.neck, source.neck);
  pair(hero.head, source.head);
  for (const side of [0, 1] as const) {
    const [leg, hisLeg] = [hero.legs[side], source.legs[side]];
    for (const part of ["upper", "lower", "end"] as const) pair(leg[part], hisLeg[part]);
    pair(hero.toes[side], source.toes[side]);
    pair(hero.collarbones[side], source.collarbones[side]);
    // Arms may rest stretched out, sloping or hanging down.
    const [arm, hisArm] = [hero.arms[side], source.arms[side]];
    const aimed = (from: "upper" | "lower", to: "lower" | "end"): Matrix | undefined => {
      const [bone, his] = [boneOf(hero, arm[from], arm[to]), boneOf(source, hisArm[from], hisArm[to])];
      return bone && his ? turnBetween(bone, his) : undefined;
    };
    const forearm = aimed("lower", "end");
    pair(arm.upper, hisArm.upper, aimed("upper", "lower"));
    pair(arm.lower, hisArm.lower, forearm);
    pair(arm.end, hisArm.end, forearm);
  }
  return {
    source,
    hero,
    map,
    turns: new Map(turns.sort(([a], [b]) => a - b)),
    scale: scaleOf(source, hero),
    soles: bothSides((side) => ({
      his: soleOf(source, source.legs[side]),
      mine: soleOf(hero, hero.legs[side]),
    })),
  };
}

/** For each of the hero's joints, whether the source's clips move it or one that it carries. */
export function movedWith({ hero, map }: Pairing): boolean[] {
  const moved = new Set(map.flatMap((his, joint) => (his < 0 ? [] : ancestry(hero, joint))));
  return map.map((_, joint) => moved.has(joint));
}
