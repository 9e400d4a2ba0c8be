/** The geometry and timing that dancers are posed with. A whole beat position is a beat. */
import { clamp } from "../study/spectrum.ts";

export const TURN = 2 * Math.PI;

export const clamp01 = (value: number): number => clamp(value, 0, 1);
/** The remainder that is never negative. */
export const wrap = (value: number, length: number): number => ((value % length) + length) % length;
/** `from`, moved by a share of the way to `to`, and never past it. */
export const toward = (from: number, to: number, share: number): number =>
  from + (to - from) * Math.min(1, share);

/** Turns the shorter way. */
export const angleLerp = (a: number, b: number, t: number): number =>
  a + (wrap(b - a + Math.PI, TURN) - Math.PI) * t;

/** `yaw` turns a model that faces +z to the middle. */
export type Spot = { x: number; z: number; yaw: number };

export function ring(count: number, radius: number, start = 0): Spot[] {
  return Array.from({ length: count }, (_, i) => {
    const angle = (i / count) * TURN + start;
    const [x, z] = [Math.sin(angle) * radius, Math.cos(angle) * radius];
    return { x, z, yaw: Math.atan2(-x, -z) };
  });
}

export type Bounce = { y: number; roll: number; yawOffset: number; squash: number };
export const NO_BOUNCE: Readonly<Bounce> = { y: 0, roll: 0, yawOffset: 0, squash: 1 };

type Moment = {
  seconds: number;
  pulse?: number;
  /** Seconds a beat. */
  tempo?: number;
  /** A dancer's place in a wave: 1 is half a beat ahead. */
  dancer?: number;
  /** Which way it leans first, 1 or -1. */
  side?: number;
  beat?: number;
  accent?: number;
};

/** A body's bounce: it lands on every beat and sways once in four. Fills `into`, which a frame keeps. */
export function move(
  { seconds, pulse = 0, tempo = 0, dancer = 0, side = 1, beat, accent = 1 }: Moment,
  into: Bounce = { ...NO_BOUNCE },
): Bounce {
  const spacing = tempo > 0.2 && tempo < 1.5 ? tempo : 0.5;
  const phase = (beat ?? seconds / spacing) + dancer * 0.5;
  const hop = Math.abs(Math.sin(phase * Math.PI));
  const lean = side * Math.sin((phase * Math.PI) / 2);
  into.y = hop * (0.08 + 0.2 * pulse) * accent;
  into.roll = lean * (0.05 + 0.07 * pulse);
  into.yawOffset = lean * (0.05 + 0.12 * pulse);
  into.squash = 1 - (1 - hop) * 0.04 * (0.5 + pulse);
  return into;
}

/** A move on every other bar, neighbours taking turns; -1 is the idle. */
export function pickMove({
  beats,
  moves,
  dancer = 0,
  bar = 4,
}: {
  beats: number;
  moves: number;
  dancer?: number;
  bar?: number;
}): number {
  if (!moves || !(bar > 0)) return -1;
  const number = Math.floor(beats / bar);
  return wrap(number + dancer, 2) ? -1 : wrap(Math.floor(number / 2) + dancer, moves);
}

export const highest = (values: readonly number[]): number =>
  values.reduce((a, b) => Math.max(a, b), -Infinity);
export const lowest = (values: readonly number[]): number =>
  values.reduce((a, b) => Math.min(a, b), Infinity);

/** The first and the last frame in the air. */
export type Airborne = { take: number; land: number };

export function airborne(heights: readonly number[], share = 0.3, least = 1): Airborne | null {
  const base = heights[0];
  const top = highest(heights);
  if (base === undefined || !(top - base >= least)) return null;
  const up = (height: number) => height > base + (top - base) * share;
  return { take: heights.findIndex(up), land: heights.findLastIndex(up) };
}

/** The frames at which a looping motion is at the bottom of a hop. */
export function landings(heights: readonly number[], { share = 0.3, least = 0.4, gap = 4 } = {}): number[] {
  const count = heights.length;
  const low = lowest(heights);
  const range = highest(heights) - low;
  if (count < 4 || !(range >= least)) return [];
  const at = (frame: number) => heights[wrap(frame, count)]!;
  const found: number[] = [];
  for (const [frame, height] of heights.entries()) {
    if (height > Math.min(low + range * share, at(frame - 1), at(frame + 1))) continue;
    const last = found.at(-1);
    if (last === undefined || frame - last >= gap) found.push(frame);
    else if (height < at(last)) found[found.length - 1] = frame;
  }
  const [first = 0, last = 0] = [found[0], found.at(-1)];
  if (found.length < 2 || first + count - last >= gap) return found;
  return at(last) < at(first) ? found.slice(1) : found.slice(0, -1);
}

/** The frame to show at a beat position, so that a landing falls on every `perHop` beats. */
export function warp(landing: readonly number[], frames: number, position: number, perHop = 1): number {
  if (!landing.length) return 0;
  const hops = position / perHop;
  const hop = Math.floor(hops);
  const from = landing[wrap(hop, landing.length)]!;
  const next = landing[wrap(hop + 1, landing.length)]!;
  const to = next <= from ? next + frames : next;
  return (from + (hops - hop) * (to - from)) % frames;
}
