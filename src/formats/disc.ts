/**
 * The player's own GameCube disc image, read in place: a plain image (.iso, .gcm) or a CISO one, which leaves out
 * blocks that hold no data. Nothing beyond the headers is read until it is asked for.
 */
import { latin1, marked, u8, u32 } from "./bytes.ts";
import { DAMAGED_TABLE, type FileMap, parseFst } from "./file-table.ts";
import { type ImageFile, openImageFile } from "./image-file.ts";
import { dolSize } from "./main-program.ts";

export { type DiscFile, type FileMap, parseFst } from "./file-table.ts";

export type Disc = {
  gameId: string;
  files: FileMap;
  /** Exactly `length` bytes of the disc. */
  read(offset: number, length: number): Uint8Array<ArrayBuffer>;
  /** A whole file by its path, in any letter case. */
  file(name: string): Uint8Array<ArrayBuffer>;
  /** The main program, as a disc extractor writes main.dol. */
  dol(): Uint8Array<ArrayBuffer>;
  /** Where the last byte the game reads ends. */
  dataEnd(): number;
  /** How long the image file must be to hold the disc up to `end`. */
  storedSize(end: number): number;
  /** Exactly `length` bytes of the image file itself. */
  readRaw(offset: number, length: number): Uint8Array<ArrayBuffer>;
  close(): void;
};

const ENDED_EARLY = "The game disc file ended early.";
const DAMAGED_PROGRAM = "The game disc's main.dol appears to be damaged.";
const HEADER = 0x440;
const APPLOADER = 0x2440;
const PROGRAM_HEADER = 0x100;
/** No file table or main program is larger. */
const LARGEST = 0x1000000;
const FULL_DISC = 1_459_978_240;

const CISO = { map: 8, blocks: 0x7ff8, data: 0x8000, smallest: 0x20, largest: 0x200000 };

function littleEndian(bytes: Uint8Array, at: number): number {
  return (
    (u8(bytes, at) | (u8(bytes, at + 1) << 8) | (u8(bytes, at + 2) << 16) | (u8(bytes, at + 3) << 24)) >>> 0
  );
}

/** The image file as the disc it holds. */
type Layout = Pick<Disc, "read" | "storedSize">;

function readExactly(image: ImageFile, offset: number, length: number): Uint8Array<ArrayBuffer> {
  // Sizes come from the disc: what the file can't hold must not take memory first.
  if (!(offset >= 0 && length >= 0 && offset + length <= image.size)) throw new Error(ENDED_EARLY);
  const bytes = new Uint8Array(length);
  if (image.fill(bytes, offset) < length) throw new Error(ENDED_EARLY);
  return bytes;
}

function cisoLayout(image: ImageFile, blockSize: number): Layout {
  if (!blockSize) throw new Error("This CISO file is damaged.");
  const map = readExactly(image, CISO.map, CISO.blocks);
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
          const from = CISO.data + place * blockSize + within;
          if (image.fill(bytes.subarray(done, done + part), from) < part) throw new Error(ENDED_EARLY);
        }
        done += part;
      }
      return bytes;
    },
    storedSize(end) {
      let block = Math.min(Math.floor((end - 1) / blockSize), places.length - 1);
      while (block >= 0 && places[block]! < 0) block--;
      if (block < 0) return CISO.data;
      return CISO.data + places[block]! * blockSize + Math.min(blockSize, end - block * blockSize);
    },
  };
}

function openOn(image: ImageFile): Disc {
  const readRaw = (offset: number, length: number) => readExactly(image, offset, length);
  const start = readRaw(0, 0x20);
  const { read, storedSize } = marked(start, "CISO")
    ? cisoLayout(image, littleEndian(start, 4))
    : { read: readRaw, storedSize: (end: number) => end };

  const header = read(0, HEADER);
  const program = u32(header, 0x420);
  const table = { offset: u32(header, 0x424), size: u32(header, 0x428) };
  if (table.size > LARGEST) throw new Error(DAMAGED_TABLE);
  const files = parseFst(read(table.offset, table.size));

  const checkedDolSize = () => {
    const size = dolSize(read(program, PROGRAM_HEADER));
    if (size > LARGEST) throw new Error(DAMAGED_PROGRAM);
    return size;
  };
  return {
    gameId: latin1(header, 0, 6),
    files,
    read,
    readRaw,
    storedSize,
    file(name) {
      const file = files.get(name.toLowerCase());
      if (!file) throw new Error(`The game disc has no ${name}.`);
      return read(file.offset, file.size);
    },
    dol: () => read(program, checkedDolSize()),
    dataEnd() {
      const apploader = read(APPLOADER, 0x20);
      let end = Math.max(
        APPLOADER + 0x20 + u32(apploader, 0x14) + u32(apploader, 0x18),
        program + checkedDolSize(),
        table.offset + table.size,
      );
      for (const { offset, size } of files.values()) end = Math.max(end, offset + size);
      return end;
    },
    close: () => image.close(),
  };
}

/** Opens an image; whoever opens it closes it, also after a failure. */
export function Disc(path: string): Disc {
  const image = openImageFile(path);
  try {
    return openOn(image);
  } catch (error) {
    image.close();
    throw error;
  }
}

/** Opens a disc for as long as `use` runs. */
export function withDisc<Result>(path: string, use: (disc: Disc) => Result): Result {
  const disc = Disc(path);
  try {
    return use(disc);
  } finally {
    disc.close();
  }
}

export type OtherFormat =
  "rvz" | "wia" | "gcz" | "wbfs" | "zip" | "7z" | "rar" | "wii" | "damaged-ciso" | "unknown";
export type DiscDescription =
  | { format: OtherFormat; size: number }
  | {
      format: "iso" | "ciso";
      size: number;
      gameId?: string;
      revision?: number;
      title?: string;
      /** How long the file must be to hold all the game reads; null where that can't be worked out. */
      needed: number | null;
    };

/** Other kinds of file by their first bytes. */
export const OTHER_FORMATS: readonly (readonly [OtherFormat, string])[] = [
  ["rvz", "RVZ\x01"],
  ["wia", "WIA\x01"],
  ["gcz", "\x01\xc0\x0b\xb1"],
  ["wbfs", "WBFS"],
  ["zip", "PK\x03\x04"],
  ["7z", "7z\xbc\xaf\x27\x1c"],
  ["rar", "Rar!"],
];

function sizeNeeded(path: string): number | null {
  try {
    return withDisc(path, (disc) => disc.storedSize(disc.dataEnd()));
  } catch {
    return null;
  }
}

function startOf(image: ImageFile, offset: number): Uint8Array {
  const bytes = new Uint8Array(HEADER);
  return bytes.subarray(0, image.fill(bytes, offset));
}

/** What an image file holds, from its headers alone. */
export function describe(path: string): DiscDescription {
  const image = openImageFile(path);
  let head: Uint8Array;
  let format: "iso" | "ciso" = "iso";
  const { size } = image;
  try {
    head = startOf(image, 0);
    if (marked(head, "CISO") && head.length >= 9) {
      const blockSize = littleEndian(head, 4);
      if (blockSize < CISO.smallest || blockSize > CISO.largest || head[CISO.map] !== 1) {
        return { format: "damaged-ciso", size };
      }
      format = "ciso";
      head = startOf(image, CISO.data);
      if (head.length < HEADER) return { format, size, needed: null };
    }
  } finally {
    image.close();
  }
  const other = OTHER_FORMATS.find(([, mark]) => marked(head, mark));
  if (other) return { format: other[0], size };
  if (head.length >= 0x20 && u32(head, 0x18) === 0x5d1c9ea3) return { format: "wii", size };
  if (head.length < 0x20 || u32(head, 0x1c) !== 0xc2339f3d) return { format: "unknown", size };
  const titleEnd = head.indexOf(0, 0x20);
  return {
    format,
    size,
    gameId: latin1(head, 0, 6),
    revision: head[7]!,
    title: latin1(head, 0x20, titleEnd < 0 ? head.length : titleEnd).trim(),
    needed: sizeNeeded(path),
  };
}
