/** How an image file holds its disc: as it is (.iso, .gcm), or as CISO, which leaves out blocks without data. */
import { marked, u8 } from "../bytes.ts";
import type { ImageFile } from "./image-file.ts";

export type DiscLayout = {
  /** Exactly `length` bytes of the disc. */
  read(offset: number, length: number): Uint8Array<ArrayBuffer>;
  /** Exactly `length` bytes of the image file itself. */
  readRaw(offset: number, length: number): Uint8Array<ArrayBuffer>;
  /** How long the image file must be to hold the disc up to `end`. */
  storedSize(end: number): number;
};

const ENDED_EARLY = "The game disc file ended early.";
const FULL_DISC = 1_459_978_240;
const BLOCK_MAP = { offset: 8, size: 0x7ff8 };
/** Where a CISO image's stored blocks begin. */
export const CISO_DATA = 0x8000;

export const isCiso = (start: Uint8Array): boolean => marked(start, "CISO");

/** The one number of a CISO header, and of all a disc image, that is little-endian. */
function blockSizeOf(start: Uint8Array): number {
  return (u8(start, 4) | (u8(start, 5) << 8) | (u8(start, 6) << 16) | (u8(start, 7) << 24)) >>> 0;
}

/** Whether a CISO header is one that a game's image can have: its first block is always there. */
export function isSoundCiso(start: Uint8Array): boolean {
  const blockSize = blockSizeOf(start);
  return blockSize >= 0x20 && blockSize <= 0x200000 && start[BLOCK_MAP.offset] === 1;
}

function readExactly(image: ImageFile, offset: number, length: number): Uint8Array<ArrayBuffer> {
  // Sizes come from the disc: what the file can't hold must not take memory first. An empty file may stand anywhere.
  const isHeld = offset >= 0 && length >= 0 && (length === 0 || offset + length <= image.size);
  if (!isHeld) throw new Error(ENDED_EARLY);
  const bytes = new Uint8Array(length);
  if (image.fill(bytes, offset) < length) throw new Error(ENDED_EARLY);
  return bytes;
}

function cisoLayout(image: ImageFile, blockSize: number): Pick<DiscLayout, "read" | "storedSize"> {
  if (!blockSize) throw new Error("This CISO file is damaged.");
  const map = readExactly(image, BLOCK_MAP.offset, BLOCK_MAP.size);
  let stored = 0;
  const places = Int32Array.from(map, (isStored) => (isStored ? stored++ : -1));
  return {
    read(offset, length) {
      if (!(offset >= 0 && length >= 0 && length <= FULL_DISC)) throw new Error(ENDED_EARLY);
      const bytes = new Uint8Array(length);
      let done = 0;
      while (done < length) {
        const block = Math.floor((offset + done) / blockSize);
        if (block >= places.length) break;
        const within = (offset + done) % blockSize;
        const part = Math.min(length - done, blockSize - within);
        const place = places[block]!;
        if (place >= 0) {
          const from = CISO_DATA + place * blockSize + within;
          if (image.fill(bytes.subarray(done, done + part), from) < part) throw new Error(ENDED_EARLY);
        }
        done += part;
      }
      return bytes;
    },
    storedSize(end) {
      let block = Math.min(Math.floor((end - 1) / blockSize), places.length - 1);
      while (block >= 0 && places[block]! < 0) block--;
      if (block < 0) return CISO_DATA;
      return CISO_DATA + places[block]! * blockSize + Math.min(blockSize, end - block * blockSize);
    },
  };
}

export function layoutOf(image: ImageFile): DiscLayout {
  const readRaw: DiscLayout["readRaw"] = (offset, length) => readExactly(image, offset, length);
  const start = readRaw(0, 0x20);
  if (isCiso(start)) return { readRaw, ...cisoLayout(image, blockSizeOf(start)) };
  return { readRaw, read: readRaw, storedSize: (end) => end };
}
