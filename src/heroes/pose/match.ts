/**
 * Pairs two skeletons limb by limb. Pairing by nearest vertex would not do: one hero's coat is where another has legs.
 */
import type { Triple } from "../../formats/models/model-data.ts";
import type { Matrix } from "../../turntable/matrices.ts";
import { length, sub, type Vector } from "../../turntable/vectors.ts";
import { type Body, limbs, type SkinnedModel, skeletonOf } from "./body.ts";

export type Match = {
  /** For each target joint the source joint it turns as, or -1: it keeps its rest pose on its parent. */
  map: number[];
  /** For each joint the next of its chain, or -1. */
  next: number[];
  sourceNext: number[];
  /** The target's. */
  hips: number;
  /** What the hips' moves are multiplied by. */
  scale: number;
  sourceRest: Matrix[];
  targetRest: Matrix[];
  /** The rest places on both models made one high. */
  sourceAt: Triple[];
  targetAt: Triple[];
};

export const distance = (a: Vector, b: Vector): number => length(sub(a, b));

/** Joints nearer to each other than this share a place. */
export const ONE_PLACE = 1e-4;

/** Of two joints at one place the later is taken: it is the one that turns the bone. */
function nearest(joints: readonly number[], away: (joint: number) => number): number | undefined {
  let best: number | undefined;
  for (const joint of joints) if (best === undefined || away(joint) <= away(best) + 1e-6) best = joint;
  return best;
}

function runsOf(chain: readonly number[], map: readonly number[]): number[][] {
  const runs: number[][] = [];
  for (const [i, joint] of chain.entries()) {
    if (i && map[joint] === map[chain[i - 1]!]) runs.at(-1)!.push(joint);
    else runs.push([joint]);
  }
  return runs;
}

function link(next: number[], chain: readonly number[]): void {
  for (let i = 1; i < chain.length; i++) next[chain[i - 1]!] = chain[i]!;
}

type Chains = { target: readonly number[]; source: readonly number[]; before?: number };

function pair(match: Match, sourceHips: number, { target, source, before = -1 }: Chains): void {
  if (!target.length || !source.length) return;
  const { map, hips, sourceAt, targetAt } = match;
  const apart = (t: number, s: number) => distance(targetAt[t]!, sourceAt[s]!);
  const choices = source.filter((s) => s !== sourceHips);
  for (const t of target)
    map[t] = t === hips ? sourceHips : (nearest(choices, (s) => apart(t, s)) ?? source[0]!);
  link(match.next, target);
  link(match.sourceNext, source);

  // Where several joints follow one, only that at its place does, so that the limb bends where the source's bends.
  let cursor = source.indexOf(before) + 1;
  for (const run of runsOf(target, map)) {
    const s = map[run[0]!]!;
    const spare = source.slice(cursor, Math.max(0, source.indexOf(s)));
    cursor = source.indexOf(s) + 1;
    if (s === source.at(-1)) continue;
    const pivot = run.includes(hips) ? hips : nearest(run, (t) => apart(t, s))!;
    for (const t of run.slice(0, run.indexOf(pivot)).reverse()) {
      if (distance(targetAt[t]!, targetAt[pivot]!) > ONE_PLACE) map[t] = spare.pop() ?? -1;
    }
  }
}

/** The shoulder of an arm of three joints may lie nearest a collarbone, and would then hold the upper arm out. */
function skipCollarbone({ map }: Match, target: readonly number[], source: readonly number[]): void {
  const [shoulder = -1, elbow = -1, wrist = -1] = target.map((joint) => source.indexOf(map[joint]!));
  if (target.length === 3 && shoulder === 0 && elbow > 1 && wrist > elbow)
    map[target[0]!] = source[elbow - 1]!;
}

export function matchBodies(source: Body, target: Body): Match {
  const from = limbs(source);
  const to = limbs(target);
  const match: Match = {
    map: target.parent.map(() => -1),
    next: target.parent.map(() => -1),
    sourceNext: source.parent.map(() => -1),
    hips: to.hips,
    scale: target.height / source.height,
    sourceRest: source.world,
    targetRest: target.world,
    sourceAt: source.at,
    targetAt: target.at,
  };
  const fromHips = (mine: number[], his: number[]) =>
    pair(match, from.hips, { target: [to.hips, ...mine], source: [from.hips, ...his] });

  for (const [i, joint] of to.root.entries()) match.map[joint] = from.root[i] ?? from.root.at(-1)!;
  if (to.chest >= 0 && from.chest >= 0) {
    // In two halves, or a longer spine's chest would turn as the source's head and swing the arms with it.
    const above = to.spine.indexOf(to.chest) + 1;
    const sourceAbove = from.spine.indexOf(from.chest) + 1;
    fromHips(to.spine.slice(0, above), from.spine.slice(0, sourceAbove));
    pair(match, from.hips, {
      target: to.spine.slice(above),
      source: from.spine.slice(sourceAbove - 1),
      before: match.map[to.chest],
    });
    link(match.next, to.spine.slice(above - 1, above + 1));
  } else fromHips(to.spine, from.spine);
  for (const side of [0, 1] as const) fromHips(to.legs[side], from.legs[side]);
  for (const side of [0, 1] as const) {
    pair(match, from.hips, { target: to.arms[side], source: from.arms[side] });
    skipCollarbone(match, to.arms[side], from.arms[side]);
  }
  match.next[to.hips] = to.spine[0] ?? -1;
  link(match.sourceNext, [from.hips, ...from.spine.slice(0, 1)]);
  return match;
}

/** The source is the model whose clips will be moved. */
export const matchJoints = (source: SkinnedModel, target: SkinnedModel): Match =>
  matchBodies(skeletonOf(source), skeletonOf(target));
