/** The expansion file's container; docs/formats.md lays it out. */
import { closeSync, mkdirSync, openSync, readSync, rmSync } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";
import { refused } from "../../main/tasks/task-error.ts";

const MAGIC = 0x43504b4d;
const VERSION = 1;
/** The game uses models and textures where they lie, and its graphics want them aligned. */
const ALIGN = 32;
/** Linux writes a new file several times more slowly in pieces of four. */
const PIECE = 1024 * 1024;

/** Models come to hundreds of megabytes, so they go from file to file. */
export type Stored = { file: string; length: number };
export type Chunk = {
  tag: string;
  body: Uint8Array | Stored;
  species?: number;
  form?: number;
  shiny?: boolean;
};

const aligned = (size: number): number => Math.ceil(size / ALIGN) * ALIGN;

export const fileSize = (chunks: readonly Chunk[]): number =>
  chunks.reduce((size, { body }) => size + ALIGN + aligned(body.length), ALIGN);

function* partsOf(chunks: readonly Chunk[]): Generator<Chunk["body"]> {
  const head = Buffer.alloc(ALIGN);
  head.writeUInt32BE(MAGIC, 0);
  head.writeUInt32BE(VERSION, 4);
  head.writeUInt32BE(chunks.length, 8);
  head.writeUInt32BE(fileSize(chunks), 12);
  yield head;
  for (const { tag, body, species = 0, form = 0, shiny = false } of chunks) {
    head.fill(0).write(tag, "latin1");
    head.writeUInt32BE(body.length, 4);
    head.writeUInt16BE(species, 8);
    head.writeUInt16BE(form, 10);
    head.writeUInt8(Number(shiny), 12);
    yield head;
    yield body;
    yield head.fill(0).subarray(0, aligned(body.length) - body.length);
  }
}

function readInto(target: Uint8Array, { file }: Stored, from: number): void {
  const read = attempt(() => {
    const handle = openSync(file, "r");
    try {
      return readSync(handle, target, 0, target.length, from);
    } finally {
      closeSync(handle);
    }
  });
  if (read === target.length) return;
  throw refused(
    `${file} changed while the file with this game's Pokémon was written, so it wasn't started. Play again.`,
  );
}

/** The file in pieces. Two buffers take turns, so a piece holds until the one after the next is asked for. */
function* piecesOf(chunks: readonly Chunk[]): Generator<Uint8Array> {
  let [piece, spare] = [Buffer.allocUnsafe(PIECE), Buffer.allocUnsafe(PIECE)];
  let filled = 0;
  for (const part of partsOf(chunks)) {
    for (let from = 0; from < part.length; ) {
      const target = piece.subarray(filled, filled + part.length - from);
      if ("file" in part) readInto(target, part, from);
      else target.set(part.subarray(from, from + target.length));
      from += target.length;
      filled += target.length;
      if (filled < PIECE) continue;
      yield piece;
      [piece, spare, filled] = [spare, piece, 0];
    }
  }
  yield piece.subarray(0, filled);
}

/** `writeFile` would come back to this thread for every half megabyte, while it is busy reading. */
async function writeAll(handle: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let done = 0; done < bytes.length; ) done += (await handle.write(bytes, done)).bytesWritten;
}

/** Whole or not at all. It is made anew for every play, so it isn't flushed to the drive. */
export async function writeChunks(file: string, chunks: readonly Chunk[]): Promise<void> {
  const temporary = `${file}.tmp`;
  mkdirSync(dirname(file), { recursive: true });
  const handle = await open(temporary, "w");
  let writing: Promise<void> = Promise.resolve();
  try {
    try {
      // Each piece is read while the one before is written.
      for (const piece of piecesOf(chunks)) {
        await writing;
        writing = writeAll(handle, piece);
      }
    } finally {
      await writing.finally(() => handle.close());
    }
    await renameRetrying(temporary, file);
  } catch (error) {
    attempt(() => rmSync(temporary, { force: true }));
    throw error;
  }
}
