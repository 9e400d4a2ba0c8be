/** What carrying one person's clips to another needs to know of the two, so that feet stay on the ground. */
import type { Triple } from "../../formats/models/model-data.ts";
import {
  apply,
  applyVector,
  invertAffine,
  type Matrix,
  multiply,
  placeOf,
} from "../../turntable/matrices.ts";
import { add, scaled, type Vector } from "../../turntable/vectors.ts";
import {
  type Body,
  bothSides,
  type Limbs,
  limbs,
  type RestVertex,
  type Sides,
  type SkinnedModel,
  skeletonOf,
} from "../pose/body.ts";
import { distance, type Match, matchBodies } from "../pose/match.ts";
import { rotationOf, transposed } from "../pose/turns.ts";

export type Leg = {
  thigh: number;
  knee: number;
  ankle: number;
  /** The lengths from thigh to knee and from knee to ankle. */
  upper: number;
  lower: number;
  /** Where the ankle's moves are counted from. */
  stands: Vector;
  /** The way the model faces, in the thigh's own frame. */
  front: Vector;
  /** The foot's vertices, each in the frame of its own joint: toes bend. */
  sole: RestVertex[];
};

/** One of the two, at rest in its own space and units. */
export type Figure = {
  model: SkinnedModel;
  body: Body;
  limbs: Limbs;
  /** The spine joint that the arms hang from, and the two above it. */
  torso: { chest: number; neck: number; head: number };
  legs: Sides<Leg>;
  /** Between the thighs. A battle model's hips joint lies on the floor, so the hips are moved by this. */
  centre: Vector;
};

export type FieldRig = {
  source: Figure;
  hero: Figure;
  match: Match;
  /** The hero's drop from hips to ankles against the source's: what every move is multiplied by. */
  legScale: number;
  /** The hero's centre in its hips joint's frame. */
  centreLocal: Vector;
  /** The joints that turn from their rest as the source's do from theirs, with what follows his turn to give theirs. */
  asAtRest: Map<number, Matrix>;
};

export const halfway = (a: Vector, b: Vector): Triple => scaled(add(a, b), 0.5);
const restPlace = ({ world }: Body, joint: number): Triple => placeOf(world[joint]!);

/** A chain's joints by place: shoulders and hips are often two joints at one spot, one turning the other. */
export function placeGroups(body: Body, chain: readonly number[]): number[][] {
  const groups: number[][] = [];
  for (const joint of chain) {
    const last = groups.at(-1);
    if (last && distance(restPlace(body, joint), restPlace(body, last[0]!)) < body.height * 1e-3)
      last.push(joint);
    else groups.push([joint]);
  }
  return groups;
}

/** The hips count only where the leg starts at them. */
function legGroups(body: Body, { hips, legs }: Limbs, side: 0 | 1): number[][] {
  const groups = placeGroups(body, [hips, ...legs[side]]);
  if (groups[0]!.length === 1 && groups.length > 3) groups.shift();
  if (groups.length < 3) throw new Error("A hero's leg isn't a thigh, knee and ankle.");
  return groups;
}

function legOf(body: Body, groups: number[][]): Leg {
  const [thigh = 0, knee = 0, ankle = 0] = groups.map((group) => group.at(-1));
  const foot = new Map(
    groups
      .slice(2)
      .flat()
      .map((joint) => [joint, invertAffine(body.world[joint]!)]),
  );
  return {
    thigh,
    knee,
    ankle,
    upper: distance(restPlace(body, thigh), restPlace(body, knee)),
    lower: distance(restPlace(body, knee), restPlace(body, ankle)),
    stands: restPlace(body, ankle),
    front: applyVector(transposed(rotationOf(body.world[thigh]!)), [0, 0, 1]),
    sole: body.vertices
      .filter(({ joint }) => foot.has(joint))
      .map(({ place, joint }) => ({ place: apply(foot.get(joint)!, place), joint })),
  };
}

function torsoOf({ parent }: Body, { arms, spine, hips }: Limbs): Figure["torso"] {
  const chest = arms.map(([first]) => spine.indexOf(parent[first ?? -1] ?? -1)).find((at) => at >= 0) ?? 0;
  const up = (steps: number) => spine[chest + steps] ?? spine.at(-1) ?? hips;
  return { chest: up(0), neck: up(1), head: up(2) };
}

export function figureOf(model: SkinnedModel): Figure {
  const body = skeletonOf(model);
  const found = limbs(body);
  const legs = bothSides((side) => legOf(body, legGroups(body, found, side)));
  const centre = halfway(restPlace(body, legs[0].thigh), restPlace(body, legs[1].thigh));
  return { model, body, limbs: found, torso: torsoOf(body, found), legs, centre };
}

/** Group by group, each from its last joint backwards: at a shared place the last is the one that aims the bone. */
function matchPlaces(map: number[], mine: number[][], his: number[][]): void {
  for (const [k, group] of mine.entries()) {
    const other = his[k] ?? his.at(-1);
    if (!other) return;
    for (const [n, joint] of group.entries())
      map[joint] = other[Math.max(0, other.length - group.length + n)]!;
  }
}

/** By role and place instead of by height, which differs too much between a child and a grown-up. */
function matchFigures(source: Figure, hero: Figure): Match {
  const match = matchBodies(source.body, hero.body);
  const { map } = match;
  const chest = hero.limbs.spine.indexOf(hero.torso.chest);
  for (const [i, joint] of hero.limbs.spine.entries()) {
    map[joint] = source.torso[i <= chest ? "chest" : i === chest + 1 ? "neck" : "head"];
  }
  map[hero.limbs.hips] = source.limbs.hips;
  for (const side of [0, 1] as const) {
    const leg = ({ body, limbs }: Figure) =>
      legGroups(body, limbs, side)
        .map((group) => group.filter((joint) => joint !== limbs.hips))
        .filter((group) => group.length);
    const arm = ({ body, limbs }: Figure) => placeGroups(body, limbs.arms[side]);
    matchPlaces(map, leg(hero), leg(source));
    const [mine, his] = [arm(hero), arm(source)];
    // A shoulder, an elbow and a wrist alone: turned as a collarbone, the upper arm would stick out in every clip.
    matchPlaces(map, mine, mine.length === 3 && his.length > 3 ? his.slice(1) : his);
  }
  return match;
}

const legDrop = ({ body, legs }: Figure): number =>
  legs.reduce((sum, { thigh, ankle }) => sum + restPlace(body, thigh)[1] - restPlace(body, ankle)[1], 0);

export function rigFor(source: Figure, hero: Figure): FieldRig {
  const legScale = legDrop(hero) / legDrop(source);
  if (!(legScale > 0.2 && legScale < 5)) throw new Error("A hero's legs don't match Michael's.");
  const match = { ...matchFigures(source, hero), scale: legScale };
  const { hips, spine } = hero.limbs;
  const feet = hero.limbs.legs.flatMap((chain, side) => chain.slice(chain.indexOf(hero.legs[side]!.ankle)));
  const upright = [hips, ...spine, ...feet].filter((joint) => match.map[joint]! >= 0);
  const fromRest = (joint: number) =>
    multiply(
      transposed(rotationOf(source.body.world[match.map[joint]!]!)),
      rotationOf(hero.body.world[joint]!),
    );

  // A battle model's foot rests before or behind its hips; a step counted from there would outrun the leg.
  const legs = bothSides((side): Leg => {
    const [x, y] = hero.legs[side].stands;
    const z = hero.centre[2] + (source.legs[side].stands[2] - source.centre[2]) * legScale;
    return { ...hero.legs[side], stands: [x, y, z] };
  });
  return {
    source,
    hero: { ...hero, legs },
    match,
    legScale,
    centreLocal: apply(invertAffine(hero.body.world[hips]!), hero.centre),
    asAtRest: new Map(upright.map((joint) => [joint, fromRest(joint)])),
  };
}
