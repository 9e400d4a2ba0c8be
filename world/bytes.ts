/** Writes bytes as a format's description gives them: fields at places, big-endian unless said otherwise. */
export type Block = {
  bytes: Uint8Array<ArrayBuffer>;
  u8(at: number, ...values: number[]): Block;
  u16(at: number, ...values: number[]): Block;
  u32(at: number, ...values: number[]): Block;
  /** Little-endian. */
  u32le(at: number, ...values: number[]): Block;
  f32(at: number, ...values: number[]): Block;
  /** Latin-1 text, without a zero byte. */
  text(at: number, text: string): Block;
  put(at: number, bytes: ArrayLike<number>): Block;
};

/** A zeroed run of bytes. Negative values are written as two's complement. */
export function block(size: number): Block {
  const bytes = new Uint8Array(size);
  const data = new DataView(bytes.buffer);
  const each = (width: number, set: (at: number, value: number) => void) => {
    return (at: number, ...values: number[]) => {
      for (const [i, value] of values.entries()) set(at + i * width, value);
      return made;
    };
  };
  const made: Block = {
    bytes,
    u8: each(1, (at, value) => data.setUint8(at, value)),
    u16: each(2, (at, value) => data.setUint16(at, value)),
    u32: each(4, (at, value) => data.setUint32(at, value)),
    u32le: each(4, (at, value) => data.setUint32(at, value, true)),
    f32: each(4, (at, value) => data.setFloat32(at, value)),
    text: (at, text) => made.put(at, letters(text)),
    put(at, source) {
      bytes.set(source, at);
      return made;
    },
  };
  return made;
}

export function letters(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(text, (letter) => letter.charCodeAt(0));
}

export function join(...parts: ArrayLike<number>[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

export const roundUp = (value: number, unit: number): number => Math.ceil(value / unit) * unit;

/** The same "random" numbers from 0 up to `below` at every run. */
export function dice(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}
