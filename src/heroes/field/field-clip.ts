/** Carries a clip to another person: arms as retargeted, trunk and feet upright, legs bent to where the feet belong. */
import { apply, applyVector, multiply } from "../../turntable/matrices.ts";
import { addScaled, dot, length, scaled, sub, unit, type Vector } from "../../turntable/vectors.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { Poser } from "../pose/poser.ts";
import { retarget } from "../pose/retarget.ts";
import { turnBetween } from "../pose/turns.ts";
import { type FieldRig, halfway, type Leg } from "./field-rig.ts";

/** The share of a leg's length up to which it reaches exactly. */
const SOFT_REACH = 0.97;
/** In shares of the source's height: a sole this near the ground stands on it, and is clear of it this much higher. */
const PLANTED = 0.005;
const LEAVING = 0.01;
/** How strongly an almost straight leg's knee is drawn to the front. */
const FRONT_PULL = 0.05;
const PARALLEL = 1e-9;

/** Nears the full length without ever reaching it, so that a leg asked for too much doesn't flick straight. */
export function softReach(distance: number, a: number, b: number): number {
  const most = a + b;
  const soft = most * SOFT_REACH;
  if (distance <= soft) return Math.max(Math.abs(a - b) + 1e-4 * most, distance);
  return soft + (most - soft) * Math.tanh((distance - soft) / (most - soft)) * (1 - 1e-4);
}

export function ease(t: number): number {
  const within = Math.min(1, Math.max(0, t));
  return within * within * (3 - 2 * within);
}

function lowest({ world }: Poser, { sole }: Leg): number {
  let least = Infinity;
  for (const { place, joint } of sole) least = Math.min(least, apply(world[joint]!, place)[1]);
  return least;
}

/** Both on the same frame. */
type Pair = { rig: FieldRig; his: Poser; mine: Poser };

/** Aiming these bones along the source's would copy the tilt of his skeleton. */
function standUpright({ rig: { asAtRest, match, hero }, his, mine }: Pair): void {
  const turns = hero.body.parent.map((parent, joint) => {
    const fromRest = asAtRest.get(joint);
    if (fromRest) return multiply(his.turn(match.map[joint]!), fromRest);
    return match.map[joint]! >= 0 && asAtRest.has(parent) ? mine.turn(joint) : null;
  });
  for (const [joint, turn] of turns.entries()) if (turn) mine.setTurn(joint, turn);
}

function placeHips({ rig: { source, hero, legScale, centreLocal }, his, mine }: Pair): void {
  const moved = sub(halfway(his.place(source.legs[0].thigh), his.place(source.legs[1].thigh)), source.centre);
  const { hips } = hero.limbs;
  mine.setPlace(
    hips,
    sub(addScaled(hero.centre, moved, legScale), applyVector(mine.world[hips]!, centreLocal)),
  );
}

/** The sole stays down for as long as the source's does, whatever the shape of the foot. */
function ankleGoal({ rig: { source, hero, legScale }, his, mine }: Pair, side: 0 | 1): Vector {
  const [from, leg] = [source.legs[side], hero.legs[side]];
  const goal = addScaled(leg.stands, sub(his.place(from.ankle), from.stands), legScale);
  if (!from.sole.length || !leg.sole.length) return goal;
  const lift = Math.max(0, lowest(his, from) - source.body.ground);
  const planted = hero.body.ground + lift * legScale + mine.place(leg.ankle)[1] - lowest(mine, leg);
  goal[1] += (planted - goal[1]) * ease(1 - (lift / source.body.height - PLANTED) / LEAVING);
  return goal;
}

const squareTo = (v: Vector, line: Vector): Vector => addScaled(v, line, -dot(v, line));

/** The way the knee points off the line `along`: as the source's does, or to the front. */
function kneeSide({ rig: { source, hero }, his, mine }: Pair, side: 0 | 1, along: Vector): Vector {
  const [from, leg] = [source.legs[side], hero.legs[side]];
  const hip = his.place(from.thigh);
  const bend = squareTo(sub(his.place(from.knee), hip), unit(sub(his.place(from.ankle), hip)));
  const front = unit(squareTo(applyVector(mine.turn(leg.thigh), leg.front), along));
  const pole = addScaled(scaled(squareTo(bend, along), 1 / from.upper), front, FRONT_PULL);
  return unit(length(pole) < 1e-6 ? squareTo(sub(mine.place(leg.knee), mine.place(leg.thigh)), along) : pole);
}

function bendLeg(pair: Pair, side: 0 | 1): void {
  const { mine } = pair;
  const { thigh, knee, ankle, upper, lower } = pair.rig.hero.legs[side];
  const hip = mine.place(thigh);
  const toward = sub(ankleGoal(pair, side), hip);
  const reach = softReach(length(toward), upper, lower);
  const along = unit(toward);
  const cos = Math.min(1, Math.max(-1, (upper ** 2 + reach ** 2 - lower ** 2) / (2 * upper * reach)));
  const upperBone = addScaled(scaled(along, cos), kneeSide(pair, side, along), Math.sqrt(1 - cos * cos));
  const lowerBone = addScaled(scaled(along, reach), upperBone, -upper);

  const foot = mine.turn(ankle);
  const aim = (joint: number, end: number, at: Vector) =>
    mine.turnBy(joint, turnBetween(unit(sub(mine.place(end), mine.place(joint))), unit(at), PARALLEL));
  aim(thigh, knee, upperBone);
  aim(knee, ankle, lowerBone);
  mine.setTurn(ankle, foot);
}

/** The source's clip, with its limbs set as drawn, on the hero's skeleton. */
export function fieldClip(rig: FieldRig, clip: Clip): Clip {
  const moved = retarget(rig.source.model, clip, rig.hero.model, rig.match);
  const pair = {
    rig,
    his: new Poser(rig.source.model, clip.values),
    mine: new Poser(rig.hero.model, moved.values),
  };
  for (let frame = 0; frame < clip.frames; frame++) {
    pair.his.goTo(frame);
    pair.mine.goTo(frame);
    standUpright(pair);
    placeHips(pair);
    bendLeg(pair, 0);
    bendLeg(pair, 1);
  }
  return moved;
}
