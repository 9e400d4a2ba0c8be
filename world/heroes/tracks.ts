import type { TrackSpec } from "../models/scene.ts";

/** The track types of X, Y and Z. */
export const TRACKS = { rotation: [1, 2, 3], translation: [5, 6, 7], scale: [8, 9, 10] } as const;

const LINEAR = 2;
const LONGEST_WAIT = 127;

/** A key on every frame, but for those in the middle of a standstill. */
export function track(type: number, values: readonly number[]): TrackSpec {
  const still = (frame: number) =>
    [-1, 1].every((by) => Math.abs(values[frame + by]! - values[frame]!) < 1e-7);
  const frames = [...values.keys()].filter((frame) => frame % LONGEST_WAIT === 0 || !still(frame));
  const keys = new DataView(new ArrayBuffer(frames.length * 6));
  for (const [i, frame] of frames.entries()) {
    keys.setUint8(i * 6, LINEAR);
    keys.setFloat32(i * 6 + 1, values[frame]!, true);
    keys.setUint8(i * 6 + 5, (frames[i + 1] ?? frame) - frame);
  }
  return { type, keys: new Uint8Array(keys.buffer) };
}

/** Three tracks from each frame's X, Y and Z. */
export const tracksOf = (kind: keyof typeof TRACKS, frames: readonly (readonly number[])[]): TrackSpec[] =>
  TRACKS[kind].map((type, axis) =>
    track(
      type,
      frames.map((values) => values[axis]!),
    ),
  );
