/** What the chamber hears of the player in a frame, and where in its beats the music is. */
import { type BeatGrid, gridMap } from "../study/grid.ts";
import type { Profile } from "../study/profile.ts";
import { bassEnergy, createBeatClock, createBeatTracker } from "./live-beat.ts";
import { wrap } from "./motion.ts";

const BINS = 512;
const SAMPLES = 1024;
const SILENCE = 128;
/** Seconds by which the analyser's window hears a beat late. */
const DETECT_DELAY = 0.03;

export type ListeningSource = {
  analyser: {
    context: { sampleRate: number };
    fftSize: number;
    frequencyBinCount: number;
    getByteFrequencyData(into: Uint8Array<ArrayBuffer>): void;
    getByteTimeDomainData(into: Uint8Array<ArrayBuffer>): void;
  };
  playing(): boolean;
  /** Seconds into the song, going round with its loop. */
  position(): number;
  id(): string | null;
  /** The seconds over which the song came in. */
  fade(): number;
  grid(): BeatGrid | null;
  intensity(): Profile | null;
  /** Seconds from the analyser to the ear. */
  latency(): number;
};

export type BeatInfo = {
  /** Where the music is, in beats. It goes on counting when the song goes round. */
  b: number;
  period: number;
  /** 0 opens the bar. */
  inBar: number;
  grid: BeatGrid | null;
  /** The beats that `b` is ahead of the grid's own count. */
  wraps: number;
  /** Seconds into the song, as it reaches the listener. */
  heard: number;
};

type News = {
  /** A song begins or resumes; `fade` is its crossfade from the song before, 0 out of silence. */
  song(fade: number): void;
  beat(count: number): void;
};

export class Ear {
  readonly bins = new Uint8Array(BINS);
  readonly wave = new Uint8Array(SAMPLES).fill(SILENCE);
  readonly beat: BeatInfo = { b: 0, period: 0.5, inBar: 0, grid: null, wraps: 0, heard: 0 };
  readonly clock = createBeatClock();
  /** Jumps to 1 on a heard beat and dies away. */
  pulse = 0;
  tempo = 0;
  private readonly tracker = createBeatTracker();
  private playing = false;
  private song: string | null = null;
  private latency = 0;
  private beats = 0;
  private lastRaw = 0;

  /** True when a song sounds. */
  listen(source: ListeningSource | null, seconds: number, news: News): boolean {
    if (!source?.playing()) {
      this.pulse = Math.max(0, this.pulse - 0.05);
      this.playing = false;
      this.bins.fill(0);
      this.wave.fill(SILENCE);
      return false;
    }
    const { analyser } = source;
    if (analyser.frequencyBinCount !== BINS || analyser.fftSize !== SAMPLES) return false;
    analyser.getByteFrequencyData(this.bins);
    analyser.getByteTimeDomainData(this.wave);

    const id = source.id();
    if (!this.playing || id !== this.song) {
      news.song(this.playing && id !== null && this.song !== null ? source.fade() : 0);
      this.song = id;
      this.tracker.reset();
      this.clock.reset();
      this.tempo = this.beats = this.lastRaw = this.beat.wraps = 0;
    }
    this.playing = true;
    this.latency = source.latency();

    const { beat, pulse, tempo } = this.tracker.push(
      bassEnergy(this.bins, analyser.context.sampleRate),
      seconds,
    );
    this.pulse = pulse;
    if (tempo) {
      this.tempo = tempo;
      this.clock.setTempo(tempo, seconds);
    }
    if (beat) {
      this.clock.onset(seconds);
      news.beat(++this.beats);
    }
    return true;
  }

  /** Brings `beat` up to date: from the song's grid when it has one, else from the live clock. */
  beatNow(source: ListeningSource | null, seconds: number): void {
    const { beat } = this;
    beat.grid = source?.grid() ?? null;
    beat.heard = source ? source.position() - source.latency() : 0;
    if (!beat.grid) {
      this.lastRaw = beat.wraps = 0;
      beat.b = this.clock.at(seconds - this.latency + DETECT_DELAY);
      beat.period = this.clock.period;
      beat.inBar = wrap(Math.floor(beat.b), 4);
      return;
    }
    const map = gridMap(beat.grid);
    const raw = map.beatAt(beat.heard);
    if (raw < this.lastRaw - 2) beat.wraps += Math.ceil(this.lastRaw - raw - 1);
    this.lastRaw = raw;
    beat.b = raw + beat.wraps;
    beat.period = map.periodAt(beat.heard);
    beat.inBar = wrap(Math.floor(raw) - (map.folded ? 0 : beat.grid.bar), 4);
  }
}
