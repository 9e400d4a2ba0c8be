/** Where on the hero something belongs that hangs on the source: an effect, or a ball in his hand. */
import { apply, applyVector, invertAffine, type Matrix, multiply } from "../../turntable/matrices.ts";
import { scaled, sub, type Vector } from "../../turntable/vectors.ts";
import { pinsOf } from "./as-drawn.ts";
import type { Pairing } from "./pairing.ts";
import { subtree } from "./poser.ts";
import { ancestry, distance } from "./rest.ts";
import { rotationOf, transposed } from "./turns.ts";

type Anchor = {
  /** The hero's joint. */
  part: number;
  /** In that joint's frame. */
  offset: Vector;
};

/** As far from the hero's part, for their size, as it is from the source's; null for what hangs on no part. */
export function anchorOf({ source, hero, map, turns, scale }: Pairing, joint: number): Anchor | null {
  const isPart = (one: number) => map.includes(one);
  // A held ball is where the joint is that it follows, whatever it hangs from.
  const chain = [...pinsOf(source.model.joints[joint]), joint]
    .map((one) => ancestry(source, one))
    .find((above) => above.some(isPart));
  if (!chain) return null;
  const [held, his] = [chain[0]!, chain.find(isPart)!];
  const part = his === source.chest ? hero.chest : map.indexOf(his);
  const turn = turns.get(part);
  // As the part is turned while the source rests, since arms may rest otherwise.
  const resting = rotationOf(turn ? multiply(rotationOf(source.world[his]!), turn) : hero.world[part]!);
  // What follows the wrist itself is meant to be in the hand.
  const place =
    held !== joint && held === his ? (source.middle[his] ?? source.place[his]!) : source.place[held]!;
  return { part, offset: applyVector(transposed(resting), scaled(sub(place, source.place[his]!), scale)) };
}

export const anchored = (pose: readonly Matrix[], { part, offset }: Anchor): Vector =>
  apply(pose[part]!, offset);

/** The hero's joint that is nearest to where one of the source's belongs, among those that move as it does. */
export function partnerOf(pairing: Pairing, joint: number): number {
  const { hero, map } = pairing;
  const anchor = anchorOf(pairing, joint);
  if (!anchor) return -1;
  const { part, offset } = anchor;
  const toPart = invertAffine(hero.world[part]!);
  const away = (one: number) => distance(apply(toPart, hero.place[one]!), offset);
  const following = subtree(hero.model, part).filter(
    (one) => ancestry(hero, one).find((above) => above === part || map[above]! >= 0) === part,
  );
  return following.reduce((best, one) => (away(one) < away(best) ? one : best), part);
}
