/** The curves of effect files. One that doesn't lie whole in the file counts as none. */
import type { Triple } from "../../formats/models/model-data.ts";
import { clamp } from "../vectors.ts";

export type Curve = (t: number) => number;
/** Red, green and blue from 0 to 255, or null where the curve has no colour. */
export type ColourCurve = (t: number) => Triple | null;

const HEADER = 0x0c;
/**
 * The low two bits of the flags choose the kind. Kind 0 makes no curve, and 3 falls through to the
 * cubic when there are more than two keys.
 */
const LINEAR = 1;
const STEP = 2;
const BELOW_ZERO = 4;

export function readCurve(file: DataView, at: number): Curve | null {
  if (!at || at + HEADER > file.byteLength) return null;
  const flags = file.getUint8(at);
  const kind = flags & 3;
  const keys = file.getUint8(at + 1);
  if (!kind) return null;
  if (keys < 2) return () => 1;
  const gaps = keys - 1;
  // One value per key is followed by four lists with one entry per gap, so three keys take 3 + 2 *
  // 4 = 11 floats. The function returned below reads the file anew at every call and relies on
  // this check.
  if (at + HEADER + (keys + gaps * 4) * 4 > file.byteLength) return null;
  const list = (start: number) => (i: number) => file.getFloat32(at + HEADER + (start + i) * 4);
  const value = list(0);
  const duration = list(keys);
  const inverse = list(keys + gaps);
  const slopeOut = list(keys + gaps * 2);
  const slopeIn = list(keys + gaps * 3);

  return (t) => {
    if (t <= 0) return value(0);
    if (t >= 1) return value(gaps);
    // Two keys need no durations, and kind 3 is a straight line here too. A rise from 2 to 4 gives
    // 2 + 0.5 * 2 = 3 half way.
    if (keys === 2) return kind === STEP ? value(1) : value(0) + t * slopeOut(0);
    let i = 0;
    let left = t;
    // Durations are lengths of gaps, not times, so `left` becomes the time since key `i`. A curve
    // whose gaps add up to less than `t` gives 1.
    while (duration(i) < left) {
      left -= duration(i);
      if (++i === gaps) return 1;
    }
    // A step takes the value of the key at the gap's end, not at its start.
    if (kind === STEP) return value(i + 1);
    const u = left * inverse(i);
    if (kind === LINEAR) return value(i) + u * slopeOut(i);
    const next = u * u * (3 - 2 * u);
    const slopes = u * (u - 1) * ((u - 1) * slopeOut(i) + u * slopeIn(i));
    // Slopes are per unit of `t`, hence the factor of the duration. Values 0.2 and 0.6, slopes 2
    // and -1 and a gap of 0.5 give 0.4 + 0.5 * 0.375 = 0.5875 in the middle.
    const hermite = (1 - next) * value(i) + next * value(i + 1) + duration(i) * slopes;
    return clamp(hermite, flags & BELOW_ZERO ? -1 : 0, 1);
  };
}

export function readColourCurve(file: DataView, at: number): ColourCurve | null {
  if (!at || at + HEADER > file.byteLength) return null;
  const keys = file.getUint8(at);
  // Of two keys only the colours are read.
  const size = keys > 2 ? keys * 12 - 4 : keys * 4;
  if (at + HEADER + size > file.byteLength) return null;
  const time = (i: number) => file.getFloat32(at + HEADER + (keys + i) * 4);
  const inverse = (i: number) => file.getFloat32(at + HEADER + (keys * 2 + i) * 4);
  const between = (from: number, to: number, u: number): Triple => {
    const channel = (c: number) => {
      const first = file.getUint8(at + HEADER + from * 4 + c);
      // The result is cut to a whole number, then wrapped to a byte rather than clamped: a third
      // of the way from 100 to 251 gives 150.
      return Math.trunc(first + u * (file.getUint8(at + HEADER + to * 4 + c) - first)) & 255;
    };
    return [channel(0), channel(1), channel(2)];
  };

  return (t) => {
    if (keys < 2) return null;
    if (t <= 0) return between(0, 0, 0);
    if (t >= 1) return between(keys - 1, keys - 1, 0);
    if (keys === 2) return between(0, 1, t);
    let i = 0;
    // Unlike the gaps of `readCurve`, these are times from the start of the curve. Past the last
    // key's time there is no colour.
    while (i + 1 < keys && time(i + 1) < t) i++;
    return i + 1 < keys ? between(i, i + 1, (t - time(i)) * inverse(i)) : null;
  };
}
