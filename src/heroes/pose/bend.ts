/** Bends a leg or an arm so that its end comes to a place. */
import { applyVector } from "../../turntable/matrices.ts";
import { addScaled, clamp, dot, length, scaled, sub, unit, type Vector } from "../../turntable/vectors.ts";
import type { Limb } from "./body.ts";
import type { Poser } from "./poser.ts";
import { distance } from "./rest.ts";
import { turnBetween } from "./turns.ts";

/** The share of a limb's length up to which it reaches exactly. */
const SOFT_REACH = 0.97;
/** How strongly an almost straight limb is drawn to its natural side. */
const PULL = 0.05;
const PARALLEL = 1e-9;

/** Nears the full length without ever reaching it, so that a limb asked for too much doesn't flick straight. */
export function softReach(away: number, a: number, b: number): number {
  const most = a + b;
  const soft = most * SOFT_REACH;
  if (away <= soft) return Math.max(Math.abs(a - b) + 1e-4 * most, away);
  return soft + (most - soft) * Math.tanh((away - soft) / (most - soft)) * (1 - 1e-4);
}

const squareTo = (v: Vector, line: Vector): Vector => addScaled(v, line, -dot(v, line));

/** The limb bends to the side that the source's does, and its end keeps its turn. */
export function bendLimb(
  mine: Poser,
  limb: Limb,
  goal: Vector,
  { his, from }: { his: Poser; from: Limb },
): void {
  const [start, bend] = [mine.place(limb.upper), mine.place(limb.lower)];
  const [a, b] = [distance(start, bend), distance(bend, mine.place(limb.end))];
  const toward = sub(goal, start);
  const along = unit(toward);
  const reach = softReach(length(toward), a, b);

  const hisStart = his.place(from.upper);
  const hisBend = sub(his.place(from.lower), hisStart);
  const off = squareTo(hisBend, unit(sub(his.place(from.end), hisStart)));
  const side = addScaled(
    scaled(squareTo(off, along), 1 / length(hisBend)),
    unit(squareTo(applyVector(mine.turn(limb.upper), limb.side), along)),
    PULL,
  );
  const cos = clamp((a * a + reach * reach - b * b) / (2 * a * reach), -1, 1);
  const upper = addScaled(scaled(along, cos), unit(side), Math.sqrt(1 - cos * cos));
  const lower = addScaled(scaled(along, reach), upper, -a);

  const end = mine.turn(limb.end);
  const aim = (joint: number, to: number, at: Vector) =>
    mine.turnBy(joint, turnBetween(unit(sub(mine.place(to), mine.place(joint))), unit(at), PARALLEL));
  aim(limb.upper, limb.lower, upper);
  aim(limb.lower, limb.end, lower);
  mine.setTurn(limb.end, end);
}
