/** Writes bytes as a format's description gives them: fields at places, big-endian unless said otherwise. */
export class Block {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly #data: DataView;

  constructor(size: number) {
    this.bytes = new Uint8Array(size);
    this.#data = new DataView(this.bytes.buffer);
  }

  u8(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setUint8(at + i, values[i]!);
    return this;
  }

  u16(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setUint16(at + i * 2, values[i]!);
    return this;
  }

  u32(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setUint32(at + i * 4, values[i]!);
    return this;
  }

  /** Little-endian. */
  u16le(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setUint16(at + i * 2, values[i]!, true);
    return this;
  }

  u32le(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setUint32(at + i * 4, values[i]!, true);
    return this;
  }

  f32(at: number, ...values: number[]): this {
    for (let i = 0; i < values.length; i++) this.#data.setFloat32(at + i * 4, values[i]!);
    return this;
  }

  /** Latin-1 text, without a zero byte. */
  text(at: number, text: string): this {
    return this.put(at, letters(text));
  }

  put(at: number, bytes: ArrayLike<number>): this {
    this.bytes.set(bytes, at);
    return this;
  }
}

/** A zeroed run of bytes. Negative values are written as two's complement. */
export const block = (size: number): Block => new Block(size);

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
