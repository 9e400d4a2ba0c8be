/** The smallest music that shows a point: plain tones whose pitch and level can be measured, and a disc around them. */
import { assembleDisc } from "../discs/assemble.ts";
import { TURN } from "./instruments.ts";
import { type MusicParts, type SampleParts, STEPS } from "./musyx-projects.ts";
import { type Sequenced, sequencedMusic } from "./sequenced.ts";

const sample = (length: number, at: (i: number) => number, loopStart?: number): SampleParts => ({
  wave: new Float32Array(length).map((_, i) => at(i)),
  rate: 32000,
  rootKey: 60,
  loopStart,
  plain: true,
});

/** By program: a sine of 500 Hz at key 60, a steady level, and that level for half a second. All at half of full scale. */
export const [SINE, STEADY, ONE_SHOT] = [0, 1, 2];

export function plainTones(more: Partial<MusicParts> = {}): MusicParts {
  const samples = [
    sample(64, (i) => 0.5 * Math.sin((TURN * i) / 64), 0),
    sample(8, () => 0.5, 0),
    sample(16000, () => 0.5),
  ];
  return {
    samples,
    macros: samples.map((_, id) => [STEPS.startSample(id)]),
    pages: [0, 1, 2],
    setups: [{}],
    ...more,
  };
}

export const musicDisc = (songs: Sequenced[], instruments = plainTones()): Uint8Array =>
  assembleDisc("colosseum", [sequencedMusic(songs, instruments)]);
