import { open } from "node:fs/promises";
import { Readable } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createGzip } from "node:zlib";

/**
 * A text of up to hundreds of megabytes, in UTF-8 and in pieces: nothing here copies it whole or works
 * on all of it at once, so the window never waits.
 */
export type LongText = readonly Buffer[];

const PIECE = 1024 * 1024;

export const sizeOf = (text: LongText): number => text.reduce((size, piece) => size + piece.length, 0);

/** The part from one byte to another. */
export function partOf(text: LongText, from: number, to = Number.POSITIVE_INFINITY): LongText {
  let at = 0;
  return text.flatMap((piece) => {
    const start = at;
    at += piece.length;
    return at <= from || start >= to ? [] : [piece.subarray(Math.max(0, from - start), to - start)];
  });
}

/** How far from a cut the next whole line may begin. */
export const LINE_SEARCH = 4096;

/** How many bytes on the next whole character begins. */
export const toCharacter = (next: LongText): number =>
  Math.max(
    0,
    Buffer.concat(next).findIndex((byte) => (byte & 0xc0) !== 0x80),
  );

/** How many bytes on the next line begins, or the next character of a line that goes on for long. */
export const toLine = (next: LongText): number => Buffer.concat(next).indexOf("\n") + 1 || toCharacter(next);

/** Reads a file's text, its middle left out when it is larger than the limit. */
export async function readBounded(
  file: string,
  limit: number,
  head: number,
): Promise<{ text: LongText; isWhole: boolean }> {
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    const read = async (from: number, to: number) => {
      const pieces: Buffer[] = [];
      for (let at = from; at < to; ) {
        const piece = Buffer.allocUnsafe(Math.min(PIECE, to - at));
        const { bytesRead } = await handle.read(piece, 0, piece.length, at);
        // The file became shorter meanwhile.
        if (!bytesRead) break;
        pieces.push(piece.subarray(0, bytesRead));
        at += bytesRead;
      }
      return pieces;
    };
    if (size <= limit) return { text: await read(0, size), isWhole: true };
    // Of half a path nobody could tell that it is the player's home.
    const cutAt = async (at: number) => at + toLine(await read(at, at + LINE_SEARCH));
    const [from, to] = [await cutAt(head), await cutAt(size - (limit - head))];
    const note = Buffer.from(`\n[… ${to - from} bytes of the log left out …]\n`);
    return { text: [...(await read(0, from)), note, ...(await read(to, size))], isWhole: false };
  } finally {
    await handle.close();
  }
}

/** Changes a text some lines at a time. */
export async function changeLines(text: LongText, change: (lines: string) => string): Promise<LongText> {
  const changed: Buffer[] = [];
  let begun: Buffer[] = [];
  const take = (end?: Buffer) => {
    if (end) begun.push(end);
    changed.push(Buffer.from(change(Buffer.concat(begun).toString())));
    begun = [];
  };
  for (const piece of text) {
    const end = piece.lastIndexOf("\n") + 1;
    if (end) take(piece.subarray(0, end));
    begun.push(piece.subarray(end));
    await nextTurn();
  }
  take();
  return changed;
}

/**
 * Compresses as small as gzip can, which for an evening's log takes seconds beside the event loop. More
 * than `most` bytes are counted but not kept.
 */
export async function gzip(text: LongText, most: number): Promise<{ size: number; data: Buffer | null }> {
  let size = 0;
  let kept: Buffer[] = [];
  for await (const piece of Readable.from(text).pipe(createGzip({ level: 9 }))) {
    size += piece.length;
    if (size <= most) kept.push(piece);
    else kept = [];
  }
  return { size, data: size <= most ? Buffer.concat(kept) : null };
}
