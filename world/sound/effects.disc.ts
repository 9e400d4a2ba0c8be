/** Sound effects for both games: chimes for the menus, hits and beams for battles, steps and wings for Colosseum. */
import type { OnDisc } from "../discs/disc-part.ts";
import { glide, oneShot, TURN } from "./instruments.ts";
import { effectGroups, type SampleParts } from "./musyx-projects.ts";

const FIRST_SOUND = 200;

/** Semitones above a high C, one after the other. */
const chime = (steps: number[]): SampleParts =>
  oneShot(steps.length * 0.07 + 0.35, (time) =>
    steps.reduce((sum, step, i) => {
      // A note that has not begun must add nothing, since its decay would be growth at negative
      // times. For [0, 7] the second note starts at 0.07 s, at about 1568 Hz.
      const since = time - i * 0.07;
      return since < 0
        ? sum
        : sum + Math.sin(TURN * 1046.5 * 2 ** (step / 12) * since) * Math.exp(-since * 14);
    }, 0),
  );
/**
 * The last factor has fallen to e^-4, about 0.018, by the end, whatever the length.
 */
const hit = (seconds: number, pitch: number): SampleParts =>
  oneShot(
    seconds,
    (t, noise) =>
      (Math.sin(glide(t, pitch * 4, pitch, 0.04)) + 0.8 * noise * Math.exp(-t * 12)) *
      Math.exp((-t * 4) / seconds),
  );
/**
 * Half a sine wave shapes the loudness, from nothing up and back to nothing.
 */
const beam = (seconds: number, from: number, to: number): SampleParts =>
  oneShot(
    seconds,
    (t) =>
      Math.sin(glide(t, from, to, seconds / 2) + 2 * Math.sin(TURN * 31 * t)) *
      Math.sin((Math.PI * t) / seconds),
  );
/**
 * `t % pace` starts the glide and the decay afresh on each beat.
 */
const beats = (count: number, pace: number): SampleParts =>
  oneShot(
    count * pace,
    (t, noise) =>
      (0.25 * noise + Math.sin(glide(t % pace, 210, 70, 0.02))) * Math.exp((-(t % pace) * 6) / pace),
  );

/**
 * Under each game's id stands the project's group number there; null leaves it out of that game.
 */
const projects = () => [
  {
    base: "snd_se",
    colosseum: 6,
    xd: 2,
    samples: [
      [0],
      [0, 7],
      [7, 0],
      [0, 4, 7],
      [-12, -13],
      [0, 4, 7, 12],
      [12, 7, 12, 16],
      [0, 2, 4, 7, 9, 12],
    ].map(chime),
  },
  {
    base: "snd_se_battle",
    colosseum: 5,
    xd: 3,
    samples: [
      hit(0.3, 110),
      hit(0.5, 70),
      hit(1.4, 40),
      beam(0.6, 1800, 200),
      beam(1.1, 180, 1400),
      beam(1.8, 700, 90),
    ],
  },
  { base: "snd_se_motion", colosseum: 8, xd: null, samples: [beats(4, 0.28), beats(8, 0.13), beats(2, 0.6)] },
];

export const onDisc: OnDisc = (game) => {
  // One counter runs through the groups, and a project left out takes no numbers: Colosseum gets
  // 200 to 216, XD 200 to 213.
  let sound = FIRST_SOUND;
  const groups = projects().flatMap(({ base, samples, [game]: group }) =>
    group === null ? [] : [{ base, group, samples: samples.map((one) => ({ ...one, sound: sound++ })) }],
  );
  return effectGroups(game, groups);
};
