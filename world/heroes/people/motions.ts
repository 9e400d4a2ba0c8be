/** What people do. A motion is a pose for every moment from 0 to 1; one that loops ends as it begins. */
import { mix, type Place, smooth } from "../surfaces.ts";
import type { Pose } from "./pose.ts";

/**
 * Describes movement as functions from a moment to a whole pose. held, gait and dance add sine
 * waves to a pose, while through eases between keyed poses. They all start from AT_EASE, so a
 * motion names only the parts it changes, and a part that is named replaces the earlier one whole.
 * MOTIONS is built once on loading from the poses above it. battleModel tells motions apart by
 * identity, so one object used in two slots becomes one animation.
 */
export type Motion = {
  /**
   * The length at 30 frames a second, as battleModel reckons it: 60 frames last two seconds.
   */
  frames: number;
  /**
   * Expects t from 0 to 1 and gives every part of the pose.
   */
  at(t: number): Pose;
  /** When the right hand lets go of its ball. */
  release?: number;
};

/**
 * One array shared by many poses, so it must not be written to. The functions here build new
 * arrays instead.
 */
const NONE: Place = [0, 0, 0];
/**
 * A sine that makes `times` full turns while t goes from 0 to 1. Only whole numbers of turns end
 * where they began, which looping needs.
 */
const wave = (t: number, times = 1) => Math.sin(t * times * 2 * Math.PI);

type Limbs = Partial<Record<"foot" | "step" | "hand" | "elbow" | "wrist", Place>>;
/**
 * Adds the side's letter to each name, so { hand } for "R" becomes { handR }. The numbers pass
 * through unchanged for either side.
 */
const limbs = (side: "R" | "L", given: Limbs): Partial<Pose> =>
  Object.fromEntries(Object.entries(given).map(([limb, place]) => [limb + side, place]));
const both = (given: Limbs): Partial<Pose> => ({ ...limbs("R", given), ...limbs("L", given) });

/**
 * The ground under every motion. It has to name every part, because through() blends just the
 * parts it finds in its keys.
 */
export const AT_EASE: Pose = {
  hips: [0, -0.004, 0],
  pelvis: NONE,
  chest: NONE,
  head: NONE,
  tail: NONE,
  footR: [0.012, 0, 0],
  footL: [0.012, 0, 0],
  stepR: [0, 0.16, 0],
  stepL: [0, 0.16, 0],
  handR: [0.075, -0.295, 0.025],
  handL: [0.075, -0.295, 0.025],
  elbowR: [0.35, 0, -1],
  elbowL: [0.35, 0, -1],
  wristR: [0, 0.1, 0.5],
  wristL: [0, 0.1, 0.5],
};

const plus = (a: Place, b: Place): Place => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];

/** A pose that is held, breathing. */
function held(given: Partial<Pose>, frames = 60): Motion {
  const pose = { ...AT_EASE, ...given };
  return {
    frames,
    // Breathing only lowers the hips, by 0 to 0.006. The head follows the chest a tenth of the
    // loop later and the tail later still; a tail in the given pose is replaced.
    at: (t) => ({
      ...pose,
      hips: plus(pose.hips, [0, -0.003 - 0.003 * wave(t), 0]),
      chest: plus(pose.chest, [0.02 * wave(t), 0, 0]),
      head: plus(pose.head, [-0.025 * wave(t - 0.1), 0, 0]),
      tail: [0.04 * wave(t - 0.2), 0, 0.05 * wave(t)],
    }),
  };
}

/** Poses at their frames, each laid over the first; the last frame is the motion's end. */
export function through(first: Partial<Pose>, ...later: [frame: number, pose: Partial<Pose>][]): Motion {
  // Each key is laid over `first`, not over the key before it. So {} returns to the first pose,
  // and a part held through several keys must be repeated in each.
  const keys = [[0, {}] as const, ...later].map(([frame, pose]) => ({
    frame,
    pose: { ...AT_EASE, ...first, ...pose },
  }));
  // Frames must rise from above 0, with at least one later key: two keys at the same frame would
  // divide zero by zero.
  const frames = keys.at(-1)!.frame;
  return {
    frames,
    at(t) {
      // The first key at or after the moment. At t = 0 that is key 0, which has none before it,
      // hence the 1. In nod, t = 0.5 is frame 10, between the keys at 8 and 20.
      const next = Math.max(
        1,
        keys.findIndex(({ frame }) => frame >= t * frames),
      );
      const [from, to] = [keys[next - 1]!, keys[next]!];
      // Eased on every stretch, so the body comes to rest at each key, and two equal keys in a row
      // make a hold.
      const share = smooth((t * frames - from.frame) / (to.frame - from.frame));
      const pose = { ...from.pose };
      for (const part of Object.keys(pose) as (keyof Pose)[]) {
        const axis = (i: 0 | 1 | 2) => mix(from.pose[part][i], to.pose[part][i], share);
        // A new array, since the copied pose still shares its arrays with the key.
        pose[part] = [axis(0), axis(1), axis(2)];
      }
      return pose;
    },
  };
}

type Gait = {
  frames: number;
  /**
   * Half a step's length: the foot goes from this far ahead to this far behind.
   */
  stride: number;
  down: number;
  lift: number;
  /**
   * Positive puts the hips highest in the middle of a foot's time on the ground, as in walking;
   * negative puts them lowest there, as in running.
   */
  bounce: number;
  lean: number;
  hand(swing: number): Place;
};

/** `down` is the share of the time that a foot is on the ground. */
function gait({ frames, stride, down, lift, bounce, lean, hand }: Gait): Motion {
  const side = (name: "R" | "L", t: number): Partial<Pose> => {
    // Standing fills first and then stays at 1 while swing fills. With a `down` of 0.58, t = 0.29
    // gives 0.5 and 0, and t = 0.79 gives 1 and 0.5.
    const [standing, swing] = [Math.min(1, t / down), Math.max(0, (t - down) / (1 - down))];
    // On the ground the foot moves back at an even speed, so it doesn't slide when the body
    // travels evenly. In the air it eases from -stride to +stride.
    const ahead = stride * (1 - 2 * standing + 2 * smooth(swing));
    // Lands at -0.25, lies flat from 0.25 to 0.55 of the standing time, and leaves at 0.7. The
    // swing takes it back from 0.7 to -0.25, so the two branches meet without a jump.
    const heel = swing
      ? mix(0.7, -0.25, smooth(swing))
      : 0.7 * smooth((standing - 0.55) / 0.45) - 0.25 * smooth(1 - standing / 0.25);
    // The power of 0.8 brings the foot's highest point forward to about 0.42 of the swing. The
    // hand is furthest back when its own foot is furthest ahead.
    return limbs(name, {
      foot: [-0.008, lift * Math.sin(Math.PI * swing ** 0.8), ahead - 0.02],
      step: [heel, 0.06, 0],
      hand: hand(-wave(t + 0.25)),
      wrist: [0, 0.1, 0.5 + lean * 3],
    });
  };
  return {
    frames,
    // The left side runs half a loop after the right, so the hips bounce twice a loop. The 1.5
    // keeps them below their resting height: a bounce of 0.008 moves between -0.004 and -0.02.
    at: (t) => ({
      ...AT_EASE,
      hips: [-0.006 * wave(t), -Math.abs(bounce) * 1.5 + bounce * wave(t - down / 2 + 0.125, 2), 0],
      pelvis: [0, 0.1 * wave(t + 0.25), 0],
      chest: [lean, -0.22 * wave(t + 0.25), 0],
      head: [-lean * 0.7, 0.11 * wave(t + 0.25), 0],
      tail: [lean * 2 + 0.12 * wave(t, 2), 0, 0.2 * wave(t)],
      ...side("R", t % 1),
      ...side("L", (t + 0.5) % 1),
    }),
  };
}

const FIST: Place = [0, 0.1, 1.7];
const ON_HIP: Limbs = { hand: [0.035, -0.215, 0.025], elbow: [1, 0, -0.35], wrist: [0, 0.5, 1.2] };
const READY: Partial<Pose> = {
  hips: [0, -0.028, 0],
  pelvis: [0, -0.3, 0],
  chest: [0.08, 0.1, 0],
  head: [-0.05, 0.2, 0],
  footL: [0.04, 0, 0.085],
  footR: [0.05, 0, -0.085],
  stepL: [0, 0, 0],
  stepR: [0, 0.6, 0],
  handL: [0.06, -0.2, 0.16],
  handR: [0.07, -0.24, 0.07],
  ...both({ wrist: FIST }),
};
const SHOWN: Partial<Pose> = {
  handL: [-0.01, -0.02, 0.22],
  elbowL: [0.3, -1, 0],
  wristL: [-1.3, 0, 0.7],
  head: [0.1, 0.4, 0],
};

/** The wind-up and the cast of one arm; `x` is 1 for the left. */
function cast(side: "R" | "L", x: number): [Partial<Pose>, Partial<Pose>] {
  // The chest and head turn by `x`, so either arm can throw: winding up, the chest turns -0.4 for
  // the right and 0.8 for the left. Both throws push off with the right foot, which READY puts
  // behind.
  return [
    {
      hips: [0, -0.03, -0.05],
      chest: [-0.15, x * 0.6 + 0.2, 0],
      head: [0.05, 0.1 - x * 0.55, 0],
      ...limbs(side, { hand: [0.14, 0.15, -0.08], elbow: [1, -0.6, 0.1], wrist: [0, -0.3, 1] }),
    },
    {
      hips: [0, -0.055, 0.06],
      chest: [0.3, 0.3 - x * 0.45, 0],
      head: [-0.25, x * 0.4, 0],
      stepR: [0.5, 0.5, 0],
      tail: [0.5, 0, 0],
      ...limbs(side, { hand: [0.1, 0.06, 0.28], elbow: [0.7, -1, 0], wrist: [0.9, 0.1, 0.1] }),
    },
  ];
}

/**
 * The ball leaves at frame 25, just before the arm is fully forward at 27. The release is a share
 * of the whole, so its 56 must change with the last key.
 */
function ballThrow(): Motion {
  const [back, forward] = cast("R", -1);
  return {
    ...through(READY, [16, back], [19, back], [27, forward], [40, forward], [56, {}]),
    release: 25 / 56,
  };
}

/** The ball is shown until that frame, and then thrown with the left hand. */
export function snagThrow(shownUntil: number): Motion {
  // Must start from a shownUntil above 0. The last key names READY again, because {} would go back
  // to showing the ball.
  const [back, forward] = cast("L", 1);
  return through(
    { ...READY, ...SHOWN },
    [shownUntil, {}],
    [shownUntil + 14, back],
    [shownUntil + 22, forward],
    [shownUntil + 32, forward],
    [shownUntil + 46, { ...AT_EASE, ...READY }],
  );
}

/**
 * leanIn ends in this pose, push starts and ends in it and letGo starts from it, so the three can
 * follow one another without a jump.
 */
const PUSHING: Partial<Pose> = {
  hips: [0, -0.05, 0.02],
  chest: [0.4, 0, 0],
  head: [-0.3, 0, 0],
  footL: [0.01, 0, 0.09],
  footR: [0.01, 0, -0.17],
  stepR: [0.5, 0.1, 0],
  ...both({ hand: [0.02, 0.05, 0.25], elbow: [0.6, -1, 0], wrist: [1.2, -0.9, 0] }),
};
const CROUCHED: Partial<Pose> = {
  hips: [0, -0.13, -0.04],
  chest: [0.45, 0, 0],
  head: [-0.25, 0, 0],
  ...both({ hand: [0.1, -0.24, -0.08] }),
};
const IN_THE_AIR: Partial<Pose> = {
  hips: [0, 0.15, 0],
  ...both({ foot: [0.02, 0.21, -0.02], step: [0.5, 0.1, 0], hand: [0.24, 0.08, 0.08] }),
};
const waving = (out: number): Partial<Pose> => ({
  handR: [out, 0.17, 0.07],
  elbowR: [1, -1, 0],
  wristR: [-0.2, 0, 0],
  head: [0, 0, 0.1],
});

function dance(t: number): Pose {
  // A foot lifts only while its own arm is down, and the arms take opposite waves, so one foot is
  // always on the ground. The hips sway toward that foot.
  const arm = (side: "R" | "L", up: number) =>
    limbs(side, {
      hand: [0.15, 0.02 + 0.17 * up, 0.12],
      elbow: [0.6, -1, -0.3],
      wrist: FIST,
      foot: [0.05, 0.035 * Math.max(0, -up) ** 2, 0],
      step: [0.4 * Math.max(0, -up), 0.3, 0],
    });
  return {
    ...AT_EASE,
    hips: [0.045 * wave(t), -0.04 + 0.02 * wave(t + 0.0625, 4), 0],
    pelvis: [0, 0.2 * wave(t), 0.07 * wave(t)],
    chest: [0.04, -0.1 * wave(t), -0.18 * wave(t)],
    head: [0.08 * wave(t, 4), 0, 0.16 * wave(t)],
    tail: [0.2, 0, 0.4 * wave(t - 0.15)],
    ...arm("L", wave(t)),
    ...arm("R", -wave(t)),
  };
}

export const MOTIONS = {
  stand: held({}),
  walk: gait({
    frames: 32,
    stride: 0.15,
    down: 0.58,
    lift: 0.04,
    bounce: 0.008,
    lean: 0.04,
    hand: (swing) => [0.065, -0.285 + 0.02 * Math.max(0, swing), 0.02 + 0.1 * swing],
  }),
  run: gait({
    frames: 20,
    stride: 0.2,
    down: 0.36,
    lift: 0.15,
    bounce: -0.022,
    lean: 0.24,
    hand: (swing) => [0.06, -0.17 + 0.04 * swing, 0.07 + 0.13 * swing],
  }),
  wave: through({}, [10, waving(0.1)], [17, waving(0.2)], [24, waving(0.1)], [31, waving(0.2)], [44, {}]),
  nod: through({}, [8, { head: [0.4, 0, 0], chest: [0.06, 0, 0] }], [20, {}]),
  leanIn: through({}, [12, PUSHING]),
  push: through(PUSHING, [15, { hips: [0, -0.06, 0.06] }], [30, {}]),
  letGo: through(PUSHING, [12, AT_EASE]),
  jump: through({}, [7, CROUCHED], [15, IN_THE_AIR], [23, CROUCHED], [32, {}]),
  dance: { frames: 60, at: dance },
  stance: held(READY, 48),
  throw: ballThrow(),
  wide: held({
    hips: [0, -0.02, 0],
    chest: [-0.06, 0, 0],
    ...both({ ...ON_HIP, foot: [0.085, 0, 0], step: [0, 0.35, 0] }),
  }),
  lean: held({
    hips: [0.035, -0.006, 0],
    pelvis: [0, 0.15, 0.08],
    chest: [0, 0, -0.16],
    head: [0, -0.1, 0.14],
    footR: [0.05, 0, 0.06],
    stepR: [0, 0.5, 0],
    ...limbs("L", ON_HIP),
  }),
  guard: held(
    {
      ...READY,
      hips: [0, -0.07, 0],
      chest: [0.2, 0.2, 0],
      ...both({ hand: [-0.02, -0.03, 0.16], elbow: [0.4, -1, 0] }),
    },
    40,
  ),
  tall: held({
    chest: [-0.1, 0, 0],
    head: [-0.08, 0, 0],
    ...both({ foot: [-0.008, 0, 0], hand: [0, -0.24, -0.11], elbow: [1, 0, -0.5] }),
  }),
  ready: through(READY, [24, SHOWN], [60, SHOWN]),
  turn: through(
    READY,
    [8, { chest: [0, 0.75, 0], head: [0, 0.6, 0], handL: [0.2, -0.18, 0] }],
    [22, { chest: [0, 0.7, 0], head: [0, 0.55, 0] }],
    [36, {}],
  ),
  headDown: through(
    READY,
    [24, { chest: [0.35, 0.2, 0], head: [0.5, 0, 0], ...both({ hand: [0.04, -0.28, 0.11] }) }],
    [50, { chest: [0.38, 0.2, 0], head: [0.55, 0, 0], ...both({ hand: [0.04, -0.28, 0.12] }) }],
  ),
} satisfies Record<string, Motion>;
