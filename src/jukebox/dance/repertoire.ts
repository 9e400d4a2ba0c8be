/** Which of a battle model's motions are danced, and what each is good for, found by measuring them. */
import type { BakedClip, ModelData } from "../../formats/models/model-data.ts";
import { JOINT_VALUES } from "../../turntable/skeleton.ts";
import type { Role } from "./hall.ts";
import { type Airborne, airborne, highest, landings, lowest, warp } from "./motion.ts";

const MOVES = ["physical", "extra"] as const;
const MOST_STEPS = 5;
const SHORTEST_MOTION = 20;
/** A motion whose joints turn less than this in all, in radians, is a slight one. */
const SLIGHT = 30;
/** What the star's flip must at least have: frames in the air, and its rise in the model's units. */
const FLIP = { frames: 12, rise: 15 };

export const ROTATION = [3, 4, 5];
const TRANSLATION_Y = 7;

/** Animation numbers, or their clips. */
export type Motions<Each> = { idle: Each | undefined; moves: Each[]; hop?: Each };

export function motionsToDance(
  role: Role,
  model: Pick<ModelData, "motions" | "animations">,
): Motions<number> {
  const all = model.motions.length
    ? model.motions
    : model.animations
        .flatMap((frames, index) => (frames >= SHORTEST_MOTION ? [index] : []))
        .map((index, i) => ({ index, kind: i ? "extra" : "idle" }));
  const idle = (all.find(({ kind }) => kind === "idle") ?? all[0])?.index;
  const others = all.filter(({ index }) => index !== idle);
  if (role === "star") {
    const steps = others.filter(({ kind }) => kind !== "faint").slice(0, MOST_STEPS);
    return { idle, moves: steps.map(({ index }) => index) };
  }
  const first = (wanted: string) => others.find(({ kind }) => kind === wanted)?.index;
  return { idle, moves: MOVES.flatMap((kind) => first(kind) ?? []), hop: first("special") };
}

export type Leap = Airborne & { clip: BakedClip };

export type Repertoire = {
  idle: BakedClip | null;
  /** The idle's frames that fall on beats. */
  landing: number[];
  moves: BakedClip[];
  /** The ring's hop or the star's flip, when it leaves the floor. */
  leap: Leap | null;
  /** The star's other moves: the wide ones, widest first, and the slight ones. */
  strikes: BakedClip[];
  slights: BakedClip[];
};

const spread = (values: readonly number[]): number => (values.length ? highest(values) - lowest(values) : 0);

/** One of the nine values through all frames, for each joint. */
function channel({ frames, values }: BakedClip, which: number): number[][] {
  const stride = values.length / frames;
  return Array.from({ length: stride / JOINT_VALUES }, (_, joint) =>
    Array.from({ length: frames }, (_, frame) => values[frame * stride + joint * JOINT_VALUES + which]!),
  );
}

/** The game's motions have no single root: the joint that rises most stands for the body. */
const bounceHeights = (clip: BakedClip): number[] =>
  channel(clip, TRANSLATION_Y).reduce(
    (best, heights) => (spread(heights) > spread(best) ? heights : best),
    [],
  );

const swing = (clip: BakedClip): number =>
  ROTATION.flatMap((axis) => channel(clip, axis)).reduce((sum, angles) => sum + spread(angles), 0);

function leapOf(clip: BakedClip): Leap | null {
  const span = airborne(bounceHeights(clip));
  return span && { ...span, clip };
}

function sortSteps(moves: readonly BakedClip[]): Pick<Repertoire, "leap" | "strikes" | "slights"> {
  const measured = moves.map((clip) => ({
    clip,
    leap: leapOf(clip),
    rise: spread(bounceHeights(clip)),
    swing: swing(clip),
  }));
  const [flip] = measured
    .filter(({ leap, rise }) => leap && leap.land - leap.take >= FLIP.frames && rise > FLIP.rise)
    .sort((a, b) => b.rise - a.rise);
  const others = measured.filter((one) => one !== flip);
  return {
    leap: flip?.leap ?? null,
    strikes: others
      .filter((one) => one.swing >= SLIGHT)
      .sort((a, b) => b.swing - a.swing)
      .map(({ clip }) => clip),
    slights: others.filter((one) => one.swing < SLIGHT).map(({ clip }) => clip),
  };
}

const counts = (clip?: BakedClip): clip is BakedClip =>
  Boolean(clip && clip.frames > 0 && clip.values.length);

export function repertoireOf(role: Role, { idle, moves, hop }: Motions<BakedClip>): Repertoire {
  const danced = moves.filter(counts);
  const landing = counts(idle) ? landings(bounceHeights(idle)) : [];
  return {
    idle: counts(idle) ? idle : null,
    landing: landing.length ? landing : [0],
    moves: danced,
    ...(role === "star"
      ? sortSteps(danced)
      : { leap: counts(hop) ? leapOf(hop) : null, strikes: [], slights: [] }),
  };
}

/** A beat from landing to landing; an idle with only one takes two. */
export const idleFrame = ({ idle, landing }: Repertoire, b: number): number =>
  idle ? Math.floor(warp(landing, idle.frames, b, landing.length > 1 ? 1 : 2)) % idle.frames : 0;
