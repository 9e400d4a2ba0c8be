/** Plays a sequence offline, as fast as it can. Every note sounds: there is no limit to the voices. */
import { allowance, damaged } from "../../bytes.ts";
import { type Bank, type ChannelSetup, samplePcm } from "./bank.ts";
import { voicesFor } from "./macro.ts";
import { addReverb } from "./reverb.ts";
import type { Sequence } from "./sequence.ts";
import { notesOf } from "./timeline.ts";
import { type Mix, mixVoice, RATE } from "./voice-mixer.ts";

/** Sounding at once, on average over the mix: far more than a true song has. A damaged one could take hours. */
const MOST_VOICES = 200;

/** The buffers hold a second more than was asked, for what rings on; the caller cuts them. */
export function render(
  bank: Bank,
  song: Sequence,
  setup: ChannelSetup[] | null,
  { seconds = 60, reverb = 0 } = {},
): Pick<Mix, "left" | "right"> & { rate: number } {
  const buffer = () => new Float32Array(Math.floor(seconds * RATE) + RATE);
  const mix: Mix = { left: buffer(), right: buffer(), sendLeft: buffer(), sendRight: buffer() };
  const affords = allowance(MOST_VOICES * mix.left.length);
  for (const note of notesOf(song, setup, seconds)) {
    const object = (note.drums ? bank.drumPages : bank.pages).get(note.program);
    for (const voice of object === undefined ? [] : voicesFor(bank, object, note)) {
      const sample = voice.sample === null ? null : samplePcm(bank, voice.sample);
      if (sample && !affords(mixVoice(mix, note, voice, sample))) damaged();
    }
  }
  addReverb(mix.left, mix.sendLeft, reverb, "left");
  addReverb(mix.right, mix.sendRight, reverb, "right");
  return { left: mix.left, right: mix.right, rate: RATE };
}
