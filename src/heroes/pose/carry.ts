/** Plays one person's clips on another, whatever the two are like. Bones keep their own lengths. */
import { apply, applyVector, invertAffine, multiply } from "../../turntable/matrices.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { addScaled, ease, sub, unit, type Vector } from "../../turntable/vectors.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import { bendLimb } from "./bend.ts";
import type { Limb } from "./body.ts";
import { boneOf, centreOf, type Pairing, type Sole } from "./pairing.ts";
import { Poser } from "./poser.ts";
import { halfway } from "./rest.ts";
import { rotationOf, transposed, turnBetween } from "./turns.ts";

/** In shares of the source's height: a sole this near the ground stands on it, and is clear of it this much higher. */
const PLANTED = 0.005;
const LEAVING = 0.01;

function lowest({ world }: Poser, sole: Sole): number {
  let least = Infinity;
  for (const { place, joint } of sole) {
    // Only its height, without a place of its own: this is most of the work on a frame.
    const m = world[joint]!;
    least = Math.min(least, m[1]! * place[0] + m[5]! * place[1] + m[9]! * place[2] + m[13]!);
  }
  return least;
}

/** Something of the hero on the frame that both are on. */
type Of<What> = (his: Poser, mine: Poser) => What;

/** Where an ankle belongs: its sole stays down for as long as the source's, whatever its shape. */
function stepOf({ source, hero, scale, soles }: Pairing, side: 0 | 1): Of<Vector> {
  const [from, ankle] = [source.legs[side].end, hero.legs[side].end];
  const [rest, [x, y]] = [source.place[from]!, hero.place[ankle]!];
  // A battle model's foot rests before or behind its hips; a step counted from there would outrun the leg.
  const stands: Vector = [x, y, centreOf(hero)[2] + (rest[2] - centreOf(source)[2]) * scale];
  return (his, mine) => {
    const goal = addScaled(stands, sub(his.place(from), rest), scale);
    const lift = Math.max(0, lowest(his, soles[side].his) - source.ground);
    const planted = hero.ground + lift * scale + mine.place(ankle)[1] - lowest(mine, soles[side].mine);
    if (Number.isFinite(planted))
      goal[1] += (planted - goal[1]) * ease(1 - (lift / source.height - PLANTED) / LEAVING);
    return goal;
  };
}

/** A limb of one bone goes straight to where the source's leads. */
function pointLimb({ hero }: Pairing, { upper }: Limb, from: Limb): Of<void> {
  const bone = boneOf(hero, upper, -1) ?? [0, -1, 0];
  const own = applyVector(transposed(rotationOf(hero.world[upper]!)), bone);
  return (his, mine) => {
    const line = unit(sub(his.place(from.end), his.place(from.upper)));
    mine.turnBy(upper, turnBetween(applyVector(mine.turn(upper), own), line));
  };
}

/** What each limb still does once all joints are turned. */
function limbMoves(pairing: Pairing, seated: boolean): Of<void>[] {
  const { source, hero } = pairing;
  return ([0, 1] as const).flatMap((side) =>
    (["legs", "arms"] as const).flatMap((limbs) => {
      const [limb, from] = [hero[limbs][side], source[limbs][side]];
      const isLeg = limbs === "legs";
      if (limb.upper < 0 || from.end < 0) return [];
      if (limb.lower < 0) return seated && isLeg ? [] : pointLimb(pairing, limb, from);
      if (limb.end < 0 || !(seated || isLeg)) return [];
      const goal = seated ? (his: Poser) => his.place(from.end) : stepOf(pairing, side);
      return (his: Poser, mine: Poser) => bendLimb(mine, limb, goal(his, mine), { his, from });
    }),
  );
}

type Options = {
  /** On a vehicle: nothing is scaled, for seat, footrests and handlebars are where they are. */
  seated?: boolean;
};

/** The source's clip, with his limbs set as drawn, on the hero's skeleton. */
export function carry(pairing: Pairing, clip: Clip, { seated = false }: Options = {}): Clip {
  const { source, hero, map, turns, scale } = pairing;
  const rest = restValues(hero.model);
  const values = new Float32Array(clip.frames * rest.length);
  const his = new Poser(source.model, clip.values);
  const mine = new Poser(hero.model, values);
  const moves = limbMoves(pairing, seated);
  const [centre, hisCentre] = [centreOf(hero), centreOf(source)];
  const toCentre = apply(invertAffine(hero.world[hero.hips]!), centre);

  for (let frame = 0; frame < clip.frames; frame++) {
    values.set(rest, frame * rest.length);
    his.goTo(frame);
    mine.goTo(frame);
    for (const [joint, turn] of turns) mine.setTurn(joint, multiply(his.turn(map[joint]!), turn));
    const sits = halfway(his.place(source.legs[0].upper), his.place(source.legs[1].upper));
    const goal = seated ? sits : addScaled(centre, sub(sits, hisCentre), scale);
    mine.setPlace(hero.hips, sub(goal, applyVector(mine.world[hero.hips]!, toCentre)));
    for (const move of moves) move(his, mine);
  }
  // A damaged clip may say nothing of a joint.
  for (let at = 0; at < values.length; at += CHANNELS) {
    if (!values.subarray(at, at + CHANNELS).every(Number.isFinite))
      values.set(rest.subarray(at % rest.length, (at % rest.length) + CHANNELS), at);
  }
  return { frames: clip.frames, values };
}
