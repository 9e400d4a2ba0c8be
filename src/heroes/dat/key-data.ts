/** A channel's values as the fewest straight lines that stay within a tolerance. */

const OP_LINEAR = 2;

/**
 * From each key, the line goes on for as long as it passes every frame before its end closely enough. Each frame
 * passed narrows the slopes that still do, so no frame is looked at twice.
 */
export function keyFrames(values: ArrayLike<number>, tolerance: number): number[] {
  // A single key doesn't set a track's value.
  if (values.length < 2) return [0, 1];
  const keys = [0];
  let from = 0;
  let least = -Infinity;
  let most = Infinity;
  for (let frame = 1; frame < values.length; frame++) {
    const slope = (values[frame]! - values[from]!) / (frame - from);
    if (frame > from + 1 && !(slope >= least && slope <= most)) {
      from = frame - 1;
      keys.push(from);
      least = -Infinity;
      most = Infinity;
    }
    const rise = values[frame]! - values[from]!;
    least = Math.max(least, (rise - tolerance) / (frame - from));
    most = Math.min(most, (rise + tolerance) / (frame - from));
  }
  keys.push(values.length - 1);
  return keys;
}

function pushLeb128(out: number[], value: number): void {
  let rest = value;
  for (; rest > 0x7f; rest >>= 7) out.push((rest & 0x7f) | 0x80);
  out.push(rest);
}

const float = new DataView(new ArrayBuffer(4));

export function encodeTrack(values: ArrayLike<number>, tolerance: number): Uint8Array<ArrayBuffer> {
  const keys = keyFrames(values, tolerance);
  const more = keys.length - 1;
  const out = [OP_LINEAR | ((more & 7) << 4) | (more > 7 ? 0x80 : 0)];
  if (more > 7) pushLeb128(out, more >> 3);
  for (const [i, frame] of keys.entries()) {
    float.setFloat32(0, values[Math.min(frame, values.length - 1)] ?? 0);
    // The one thing in these files that is stored low byte first.
    for (let byte = 3; byte >= 0; byte--) out.push(float.getUint8(byte));
    pushLeb128(out, (keys[i + 1] ?? frame) - frame);
  }
  return Uint8Array.from(out);
}
