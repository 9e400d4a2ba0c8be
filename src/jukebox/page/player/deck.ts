/** The sound graph: each song from its own source through its own fader, so that nothing starts or ends in a click. */
import type { LoopRegion, RenderedSong } from "../../../formats/sound/songs.ts";

export type Playable = { buffer: AudioBuffer; loop: LoopRegion | null };

export type Start = {
  /** Seconds into the sound; for a take-over, none. */
  place?: number;
  fade: number;
  /** The same music as what sounds, such as a whole song after its first seconds: it goes on from where that is. */
  takesOver?: boolean;
  repeats?: boolean;
  /** It has played to its end, and is still what sounds. */
  ended?(): void;
};

type Fade = { at: number; seconds: number; from: number; to: 0 | 1; straight: boolean };
type Voice = {
  sound: Playable;
  source: AudioBufferSourceNode;
  fader: GainNode;
  fade: Fade;
  offset: number;
  startedAt: number;
};

const FADE_POINTS = 48;
const PAUSE = { out: 0.08, suspendMs: 100, in: 0.1 };
/** The device works ahead of its clock. A start that it has passed comes late, and out of step with what it takes over. */
const LEAD = 0.04;
const AFTER_FADE = 0.05;
/** A start is never nearer a sound's end than this. */
const LAST_START = 0.05;
const SEAM = 0.005;
/** A stream that repeats up to its very end would else be cut off at full level when it plays out. */
const LAST_FADE = 0.05;

/**
 * A song is rendered once through, so the wave at its loop's end isn't that at the loop's start. Around the end it is
 * blended into that around the start and back: it then runs on without a step, repeating or not.
 */
function joinLoop(samples: Float32Array, start: number, end: number, reach: number): void {
  for (let k = 1 - reach; k < reach && end + k < samples.length; k++) {
    // Before a song's very start there is nothing, and its first beat doesn't belong into what rings on.
    const joined = start ? (samples[start + k] ?? 0) : 0;
    samples[end + k]! += (1 - Math.abs(k) / reach) * (joined - samples[end + k]!);
  }
}

function fadeOn(samples: Float32Array, start: number, end: number): void {
  const length = samples.length - end;
  for (let k = 0; k < length; k++) samples[end + k] = (samples[start + k] ?? 0) * (1 - k / length);
}

export function playableOf({ left, right, rate, loop }: RenderedSong): Playable {
  const reach = Math.round(SEAM * rate);
  const [start, end] = loop
    ? [Math.round(loop.start * rate), Math.min(left.length, Math.round(loop.end * rate))]
    : [0, 0];
  const repeats = end - start >= 2 * reach;
  const length = left.length + (repeats && end === left.length ? Math.round(LAST_FADE * rate) : 0);
  const buffer = new AudioBuffer({ numberOfChannels: 2, length: Math.max(1, length), sampleRate: rate });
  buffer.copyToChannel(left, 0);
  buffer.copyToChannel(right, 1);
  if (!repeats) return { buffer, loop: null };
  // The loop turns a moment early, before the beat that it starts with.
  const early = start > reach ? reach : 0;
  for (const channel of [0, 1]) {
    const samples = buffer.getChannelData(channel);
    if (length > left.length) fadeOn(samples, start, end);
    joinLoop(samples, start - early, end - early, reach);
  }
  return { buffer, loop: { start: (start - early) / rate, end: (end - early) / rate } };
}

const goneRound = (place: number, loop: LoopRegion | null): number =>
  loop && place >= loop.end ? loop.start + ((place - loop.start) % (loop.end - loop.start)) : place;

/** Two different songs keep their loudness through a crossing along a sine; the same music does along a line. */
function gainOf({ from, to, straight }: Fade, part: number): number {
  const left = to ? 1 - Math.sin((part * Math.PI) / 2) : Math.cos((part * Math.PI) / 2);
  return to + (from - to) * (straight ? 1 - part : left);
}

/** From the gain that it has by then. Ramps, because the browser refuses a curve that overlaps another. */
function fadeTo(
  voice: Voice,
  to: 0 | 1,
  { at, seconds, straight = false }: { at: number; seconds: number; straight?: boolean },
): void {
  const old = voice.fade;
  const from = gainOf(old, Math.max(0, Math.min(1, (at - old.at) / old.seconds)));
  voice.fade = { at, seconds, from, to, straight };
  const { gain } = voice.fader;
  gain.cancelAndHoldAtTime(at);
  gain.setValueAtTime(from, at);
  for (let point = 1; point < FADE_POINTS; point++) {
    const part = point / (FADE_POINTS - 1);
    gain.linearRampToValueAtTime(gainOf(voice.fade, part), at + seconds * part);
  }
}

export class Deck {
  /** Fed at full level whatever the volume, and not heard. */
  readonly analyser: AnalyserNode;
  paused = false;
  private readonly master: GainNode;
  private voice: Voice | null = null;
  private readonly leaving = new Set<Voice>();
  private suspending: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly context: AudioContext,
    volume: number,
  ) {
    this.analyser = new AnalyserNode(context, { fftSize: 1024, smoothingTimeConstant: 0.5 });
    this.master = new GainNode(context, { gain: volume / 100 });
    this.master.connect(context.destination);
  }

  get repeats(): boolean {
    return this.voice?.source.loop ?? false;
  }

  setVolume(volume: number): void {
    this.master.gain.setTargetAtTime(volume / 100, this.context.currentTime, 0.01);
  }

  /** The seconds into the sound. */
  place(at = this.context.currentTime): number {
    if (!this.voice) return 0;
    const { offset, startedAt, sound, source } = this.voice;
    return goneRound(offset + Math.max(0, at - startedAt), source.loop ? sound.loop : null);
  }

  /** Starts a sound, silent while paused, and lets what sounded go over the same fade. */
  start(sound: Playable, { place = 0, fade, takesOver = false, repeats = false, ended }: Start): void {
    const { context } = this;
    const { buffer, loop } = sound;
    const at = context.currentTime + LEAD;
    // Past the loop's end the browser would begin at its start, and the place told would be off from then on.
    const wanted = goneRound(takesOver ? this.place(at) : place, repeats ? loop : null);
    const offset = Math.max(0, Math.min(wanted, buffer.duration - LAST_START));
    const source = new AudioBufferSourceNode(context, {
      buffer,
      loop: repeats && loop !== null,
      loopStart: loop?.start ?? 0,
      loopEnd: loop?.end ?? 0,
    });
    const fader = new GainNode(context, { gain: 0 });
    source.connect(fader).connect(this.master);
    fader.connect(this.analyser);
    const voice: Voice = {
      sound,
      source,
      fader,
      offset,
      startedAt: at,
      fade: { at, seconds: fade, from: 0, to: 0, straight: false },
    };
    source.addEventListener("ended", () => {
      source.disconnect();
      fader.disconnect();
      this.leaving.delete(voice);
      if (this.voice !== voice) return;
      this.voice = null;
      ended?.();
    });
    source.start(at, offset);
    const timing = { at, seconds: fade, straight: takesOver };
    if (!this.paused) fadeTo(voice, 1, timing);
    this.letGo(timing);
    this.voice = voice;
  }

  private letGo(timing: Parameters<typeof fadeTo>[2]): void {
    const { voice } = this;
    if (!voice) return;
    this.voice = null;
    this.leaving.add(voice);
    fadeTo(voice, 0, timing);
    // On the device's clock, which a pause holds.
    voice.source.stop(timing.at + timing.seconds + AFTER_FADE);
  }

  silence(seconds: number): void {
    const timing = { at: this.context.currentTime, seconds };
    for (const voice of this.leaving)
      if (voice.fade.at + voice.fade.seconds > timing.at + seconds) fadeTo(voice, 0, timing);
    this.letGo(timing);
  }

  setRepeats(repeats: boolean): void {
    const { voice } = this;
    if (!voice?.sound.loop) return;
    voice.offset = this.place();
    voice.startedAt = Math.max(voice.startedAt, this.context.currentTime);
    voice.source.loop = repeats;
  }

  pause(): void {
    this.paused = true;
    for (const voice of [this.voice, ...this.leaving])
      if (voice) fadeTo(voice, 0, { at: this.context.currentTime, seconds: PAUSE.out });
    clearTimeout(this.suspending);
    this.suspending = setTimeout(() => void this.context.suspend().catch(() => {}), PAUSE.suspendMs);
  }

  /** Pauses before anything sounds. */
  async hold(): Promise<void> {
    this.paused = true;
    await this.context.suspend();
  }

  /** Has the device running. A pause of a moment ago must not suspend it afterwards. */
  async wake(): Promise<void> {
    clearTimeout(this.suspending);
    this.paused = false;
    await this.context.resume();
  }

  resume(): Promise<void> {
    if (this.voice) fadeTo(this.voice, 1, { at: this.context.currentTime, seconds: PAUSE.in });
    return this.wake();
  }
}
