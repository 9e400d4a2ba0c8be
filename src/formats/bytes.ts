/**
 * Big-endian reads from bytes that come from outside. Every read past the end fails with one sentence, so readers
 * check nothing twice. Negative and broken offsets fail the same way.
 */

/** What every reader says of bytes that point outside themselves. */
const DAMAGED = "This file of the game disc is damaged.";

export function damaged(): never {
  throw new Error(DAMAGED);
}

export function u8(bytes: Uint8Array, at: number): number {
  return bytes[at] ?? damaged();
}

export const s8 = (bytes: Uint8Array, at: number): number => (u8(bytes, at) << 24) >> 24;

export function u16(bytes: Uint8Array, at: number): number {
  const high = bytes[at];
  const low = bytes[at + 1];
  if (high === undefined || low === undefined) damaged();
  return (high << 8) | low;
}

export function s16(bytes: Uint8Array, at: number): number {
  return (u16(bytes, at) << 16) >> 16;
}

export function s32(bytes: Uint8Array, at: number): number {
  const first = bytes[at];
  const last = bytes[at + 3];
  if (first === undefined || last === undefined) damaged();
  return (first << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | last;
}

export function u32(bytes: Uint8Array, at: number): number {
  return s32(bytes, at) >>> 0;
}

/**
 * Says whether so much more work is within reason. A small damaged file can name one part again and again, and would
 * take all time or memory.
 */
export type Allowance = (more: number) => boolean;

export function allowance(work: number): Allowance {
  let left = work;
  return (more) => {
    if (!(more <= left)) return false;
    left -= more;
    return true;
  };
}

/** For what is read or written in many places. */
export const dataView = (bytes: Uint8Array): DataView =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** A view of exactly `length` bytes, not a copy. */
export function view(bytes: Uint8Array, at: number, length: number): Uint8Array {
  if (!(at >= 0 && length >= 0 && at + length <= bytes.length)) damaged();
  return bytes.subarray(at, at + length);
}

/** A copy of its own, also where `bytes` is a Buffer (whose `slice` would share the memory). */
export function copy(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return new Uint8Array(bytes);
}

/** Latin-1 text of the bytes from `from` to `to`. */
export function latin1(bytes: Uint8Array, from: number, to: number): string {
  let text = "";
  for (let i = from; i < to && i < bytes.length; i++) text += String.fromCharCode(bytes[i]!);
  return text;
}

/** Latin-1 text up to its zero byte; empty where it starts outside the bytes or no zero byte ends it within `most`. */
export function zeroEnded(bytes: Uint8Array, at: number, most = 4096): string {
  const end = at >= 0 && at < bytes.length ? bytes.subarray(at, at + most + 1).indexOf(0) : -1;
  return end < 0 ? "" : latin1(bytes, at, at + end);
}

/** Whether the letters of `mark` (Latin-1) stand at `at`. */
export function marked(bytes: Uint8Array, mark: string, at = 0): boolean {
  for (let i = 0; i < mark.length; i++) if (bytes[at + i] !== mark.charCodeAt(i)) return false;
  return true;
}
