/** A model seen as a person. Whatever its joints are called, and however many there are, these are found by their places. */
import type { Triple } from "../../formats/models/model-data.ts";
import { applyVector } from "../../turntable/matrices.ts";
import type { Vector } from "../../turntable/vectors.ts";
import { subtree } from "./poser.ts";
import { ancestry, distance, pathDown, type Rest, restOf, type SkinnedModel } from "./rest.ts";
import { ORIGIN, rotationOf, transposed } from "./turns.ts";

/** The side of negative x first. */
export type Sides<Each> = [Each, Each];
export const bothSides = <Each>(each: (side: 0 | 1) => Each): Sides<Each> => [each(0), each(1)];

/** Thigh, knee and ankle, or shoulder, elbow and wrist. Here as everywhere, -1 is a joint that the body lacks. */
export type Limb = {
  upper: number;
  lower: number;
  end: number;
  /** The way it bends, in the upper joint's frame: knees to the front, elbows to the back. */
  side: Vector;
};

type Parts = {
  hips: number;
  /** Where the back bends, and what the arms hang from. */
  back: number;
  chest: number;
  /** The same two of a second spine, which some rigs have to carry the arms. */
  controls: Sides<number>;
  neck: number;
  head: number;
  legs: Sides<Limb>;
  toes: Sides<number>;
  arms: Sides<Limb>;
  collarbones: Sides<number>;
};
export type Body = Rest & Parts;

const NO_FEET =
  "This model doesn't stand on two feet: the game's moves are put on a character by its legs, and no leg with the mesh on it was found on each side of its body. Check that it stands upright, facing forward, and that each leg is weighted to its own bones (Mixamo rigs a model this way for free), then import it again.";

/** Joints nearer to each other than this share of the height have one place. */
const ONE_PLACE = 1e-3;
/** Ankles are below this share of the leg, and a foot reaches at least so far forward for the height of its ankle. */
const ANKLES = 0.4;
const FOOT_REACH = 0.8;
/** A joint in the pelvis is in its middle, or nearer to the thigh than this share of its length. */
const PELVIS = 0.5;
/** Joints this near to the middle, in shares of the height, are of a spine. */
const MIDDLE = 0.004;
/**
 * A collarbone is shorter than this share of the arm that follows. Half an upper arm may be so too, but it begins
 * further out than the leg, and the next bone isn't so many times as long.
 */
const COLLARBONE = 0.5;
const LONGER = 1.25;
/** A hand is at most so many times as long as its forearm, unless it has at least so many fingers. */
const LONG_HAND = 1.2;
const FINGERS = 3;
/** In shares of a bone, and of the upper arm. */
const SAME_LENGTH = 0.02;
const SHORT_FOREARM = 0.4;

/** In shares of the height, from the joint of the back that carries it. */
const BEHIND_BACK = 0.03;

/** The first with the most; -1 of none. */
export function most(joints: readonly number[], measure: (joint: number) => number): number {
  let [best, value] = [-1, -Infinity];
  for (const joint of joints) {
    const own = measure(joint);
    if (own > value) [best, value] = [joint, own];
  }
  return best;
}

/** One joint for each place of a chain: shoulders and hips are often two, of which the last turns the bone. */
const placesOf = ({ place, height }: Rest, chain: readonly number[]): number[] =>
  chain.filter(
    (joint, i) =>
      i === chain.length - 1 || distance(place[joint]!, place[chain[i + 1]!]!) > height * ONE_PLACE,
  );

/** How far along its chain each joint is. */
function lengthsOf({ place }: Rest, chain: readonly number[]): number[] {
  let along = 0;
  return chain.map((joint, i) => {
    if (i) along += distance(place[chain[i - 1]!]!, place[joint]!);
    return along;
  });
}

/** The place that splits a limb most evenly, and how unevenly that is. */
function bendOf(lengths: readonly number[]): { bend: number; uneven: number } {
  const whole = lengths.at(-1)!;
  const uneven = (i: number) => Math.abs(2 * lengths[i]! - whole) / whole;
  const bend = most([...lengths.keys()].slice(1, -1), (i) => -uneven(i));
  return { bend, uneven: bend < 0 ? Infinity : uneven(bend) };
}

function limbOf({ world }: Rest, [upper, lower, end]: Triple, front: 1 | -1): Limb {
  const side = upper < 0 ? ORIGIN : applyVector(transposed(rotationOf(world[upper]!)), [0, 0, front]);
  return { upper, lower, end, side };
}

/** Thighs and shins may be any number of bones. `skinned` ends at the lowest that moves the mesh. */
function legOf(rest: Rest, pelvis: number, skinned: readonly number[]): { limb: Limb; toes: number } {
  const { place, ground, height, middle, model, vertices } = rest;
  const over = (joint: number) => place[joint]![1] - ground;
  const last = skinned.at(-1)!;
  // A shin may have the foot's mesh, and the foot's bones none.
  const isFoot = over(last) < over(skinned[0]!) * ANKLES;
  const lowest = isFoot ? last : most(subtree(model, last), (joint) => -over(joint));
  const places = placesOf(rest, [...skinned, ...pathDown(rest, last, lowest)]);
  const bone = (i: number) => distance(place[places[i]!]!, place[places[i + 1] ?? places[i]!]!);
  // The leg only begins where it goes down: a joint in the pelvis leads to the side. So does the thigh of who crouches.
  const down = places.findIndex((joint, i) => {
    const next = place[places[i + 1] ?? joint]!;
    const isDown = Math.abs(next[0] - place[joint]![0]) <= Math.abs(next[1] - place[joint]![1]);
    const isBeside = Math.abs(place[joint]![0] - place[pelvis]![0]) > height * MIDDLE;
    return isDown || (isBeside && bone(i) > bone(i + 1) * PELVIS);
  });
  const leg = places.slice(down);
  const ahead = (joint: number): number => {
    const foot = subtree(model, joint);
    const skin = new Set(foot.filter((below) => middle[below]));
    const bones = skin.size ? [] : foot.map((below) => place[below]![2]);
    const front = vertices.reduce(
      (far, one) => (skin.has(one.joint) ? Math.max(far, one.place[2]) : far),
      Math.max(...bones),
    );
    return front - place[joint]![2];
  };
  const ankles = leg.slice(1).filter((joint) => over(joint) < over(leg[0]!) * ANKLES);
  const ankle = ankles.find((joint) => ahead(joint) > over(joint) * FOOT_REACH) ?? ankles.at(-1) ?? -1;
  const bones = ankle < 0 ? leg : leg.slice(0, leg.indexOf(ankle) + 1);
  const { bend } = bendOf(lengthsOf(rest, bones));
  return {
    limb: limbOf(rest, [leg[0]!, bones[ankle < 0 ? 1 : bend] ?? -1, bend < 0 ? -1 : ankle], 1),
    toes: ankle < 0 ? -1 : (leg[leg.indexOf(ankle) + 1] ?? -1),
  };
}

/**
 * Whether upper arm and forearm are two equal bones each, as in rigs that twist them. The forearm may be short then. The
 * third and fourth bone may also be a hand and a finger, but these aren't so long.
 */
function inHalves([, first = 0, second = 0, third = 0, fourth = 0]: readonly number[]): boolean {
  const isMiddle = (from: number, middle: number, to: number) =>
    Math.abs(from + to - 2 * middle) < (to - from) * SAME_LENGTH;
  return (
    isMiddle(0, first, second) && isMiddle(second, third, fourth) && fourth - second > second * SHORT_FOREARM
  );
}

const hasFingers = ({ parent, middle }: Rest, hand: number): boolean =>
  parent.filter((above, joint) => above === hand && middle[joint]).length >= FINGERS;

/** `chain` may begin with a collarbone and end in fingers or in what the hand holds. */
function armOf(rest: Rest, chain: readonly number[], hips: number, { upper: thigh }: Limb) {
  const { place, middle } = rest;
  const places = placesOf(rest, chain);
  const out = (joint: number) => Math.abs(place[joint]![0] - place[hips]![0]);
  const [first, last = first] = [places[0], places.at(-1)];
  if (first === undefined || last === undefined)
    return { limb: limbOf(rest, [-1, -1, -1], -1), collarbone: -1 };
  const along = lengthsOf(rest, places);
  const [, toSecond = 0, toThird = toSecond] = along;
  // The last joint's skin may be a hand, a whole arm or a sword.
  const tip = 2 * distance(place[last]!, middle[last] ?? place[last]!);
  const after = along.at(-1)! - toSecond + Math.min(tip, toThird - toSecond || Infinity);
  const hasCollarbone =
    toSecond > 0 &&
    toSecond < after * COLLARBONE &&
    (out(first) < out(thigh) || toSecond * LONGER < toThird - toSecond);

  const arm = hasCollarbone ? places.slice(1) : places;
  const lengths = lengthsOf(rest, arm);
  let [elbow, wrist, best] = inHalves(lengths) ? [2, 4, 0] : [1, -1, Infinity];
  for (let end = 2; end < arm.length; end++) {
    const { bend, uneven } = bendOf(lengths.slice(0, end + 1));
    const [forearm, hand] = [lengths[end]! - lengths[bend]!, lengths.at(-1)! - lengths[end]!];
    const isWrist = hand < forearm * LONG_HAND || hasFingers(rest, arm[end]!);
    if (uneven < best && isWrist) [wrist, elbow, best] = [end, bend, uneven];
  }
  return {
    limb: limbOf(rest, [arm[0] ?? -1, arm[elbow] ?? -1, arm[wrist] ?? -1], -1),
    collarbone: hasCollarbone ? first : -1,
  };
}

export function medianOf(values: Iterable<number>): number {
  const sorted = Float64Array.from(values).sort();
  const half = sorted.length / 2;
  return ((sorted[Math.floor(half)] ?? 0) + (sorted[Math.ceil(half) - 1] ?? 0)) / 2;
}

/**
 * How far to the side the middle of a person is. Every joint counts once: a weapon in one hand may be as wide as its
 * bearer, and have more vertices.
 */
export const centreLine = (middle: Rest["middle"]): number =>
  medianOf(middle.flatMap((place) => place?.[0] ?? []));

/** The joint with the lowest skin on each side. What carries both is no foot: a shadow may hang from the root. */
export function feetOf({ parent, middle }: Pick<Rest, "parent" | "middle">): Sides<number> {
  const centre = centreLine(middle);
  const skinned = [...middle.keys()].filter((joint) => middle[joint]);
  const beside = bothSides((side) =>
    skinned.filter((joint) => (middle[joint]![0] - centre) * (side ? 1 : -1) > 0),
  );
  const carrying = beside.map((joints) => new Set(joints.flatMap((joint) => ancestry({ parent }, joint))));
  return bothSides((side) =>
    most(
      beside[side].filter((joint) => !carrying[1 - side]!.has(joint)),
      (joint) => -middle[joint]![1],
    ),
  );
}

/** What hangs from the trunk on one side and is an arm: the joints down to the tip of its longest finger. */
function armChain(rest: Rest, trunk: readonly number[], hanging: readonly number[]): number[] {
  const { place, middle } = rest;
  const all = hanging.map((joint) => {
    const from = ancestry(rest, joint).find((one) => trunk.includes(one))!;
    const chain = pathDown(rest, from, joint);
    const length = lengthsOf(rest, chain).at(-1)! + distance(place[joint]!, middle[joint]!);
    return { joint, from, chain, length, out: Math.abs(middle[joint]![0] - place[trunk[0]!]![0]) };
  });
  // Wings begin behind the back.
  const before = all.filter(
    ({ from, chain }) => place[from]![2] - place[chain[0]!]![2] < rest.height * BEHIND_BACK,
  );
  const limbs = before.length ? before : all;
  // Ears and locks of a big head may stand out further than arms that hang down.
  const longest = Math.max(...limbs.map(({ length }) => length));
  const [widest] = limbs.filter(({ length }) => length > longest / 2).sort((a, b) => b.out - a.out);
  const [arm] = limbs
    .filter(({ chain }) => chain[0] === widest?.chain[0])
    .sort((a, b) => b.length - a.length);
  return arm?.chain ?? [];
}

/** The lowest joint that carries both. */
function carrierOf(rest: Rest, one: number, other: number): number {
  const above = ancestry(rest, one);
  return ancestry(rest, other).find((joint) => above.includes(joint)) ?? 0;
}

export function bodyOf(model: SkinnedModel): Body {
  const rest = restOf(model);
  const { place, middle, vertices, height } = rest;
  const feet = feetOf(rest);
  if (feet.includes(-1)) throw new Error(NO_FEET);
  const pelvis = carrierOf(rest, ...feet);
  const legChains = bothSides((side) => pathDown(rest, pelvis, feet[side]));
  const legs = bothSides((side) => legOf(rest, pelvis, legChains[side]));

  const onLegs = legChains.flat();
  const free = [...middle.keys()].filter(
    (joint) => middle[joint] && !ancestry(rest, joint).some((one) => onLegs.includes(one)),
  );
  const top = most(free, (joint) => middle[joint]![1]);
  // In some rigs the spine hangs beside the pelvis, not from it.
  const hips = top < 0 ? pelvis : carrierOf(rest, pelvis, top);
  const spine = top < 0 || top === hips ? [] : pathDown(rest, hips, top);
  const trunk = [hips, ...spine];
  const beside = (joint: number) => most(spine, (one) => -distance(place[one]!, place[joint]!));

  const centre = centreLine(middle);
  const carried = new Set(subtree(model, hips));
  const arms = bothSides((side) => {
    const hanging = free.filter(
      (joint) =>
        carried.has(joint) && !trunk.includes(joint) && (middle[joint]![0] - centre) * (side ? 1 : -1) > 0,
    );
    const chain = armChain(rest, trunk, hanging);
    // Some rigs have a second spine of controls, which the arms hang from.
    const out = chain.findIndex((joint) => Math.abs(place[joint]![0] - place[hips]![0]) > height * MIDDLE);
    const controls = chain.slice(0, Math.max(0, out));
    const from = controls.length ? beside(controls.at(-1)!) : (rest.parent[chain[0] ?? -1] ?? -1);
    return {
      from,
      controls,
      ...armOf(rest, chain.slice(controls.length), hips, legs[side].limb),
    };
  });

  const hung = Math.max(0, ...arms.map(({ from }) => spine.indexOf(from)));
  const [neck = -1, head = -1] = spine.slice(hung + 1);
  const [onNeck = 0, onHead = 0] = [neck, head].map(
    (joint) => vertices.filter((one) => one.joint === joint).length,
  );
  // Without a neck, what follows the head is a hat.
  const neckless = head < 0 || onNeck > onHead;
  const [{ controls }] = arms;
  return {
    ...rest,
    hips,
    back: controls.length ? beside(controls[0]!) : (spine[0] ?? -1),
    chest: spine[hung] ?? -1,
    controls: [controls[0] ?? -1, controls.at(-1) ?? -1],
    neck: neckless ? -1 : neck,
    head: neckless ? neck : head,
    legs: bothSides((side) => legs[side].limb),
    toes: bothSides((side) => legs[side].toes),
    arms: bothSides((side) => arms[side].limb),
    collarbones: bothSides((side) => arms[side].collarbone),
  };
}
