/** The player's own GameCube disc image, read in place. Nothing beyond the headers is read until it is asked for. */
import { latin1, marked, u32 } from "../bytes.ts";
import { CISO_DATA, type DiscLayout, isCiso, isSoundCiso, layoutOf } from "./disc-layout.ts";
import { DAMAGED_TABLE, type FileMap, parseFst } from "./file-table.ts";
import { type ImageFile, openImageFile } from "./image-file.ts";
import { dolSize } from "./main-program.ts";

export { type DiscFile, parseFst } from "./file-table.ts";

export type Disc = DiscLayout & {
  gameId: string;
  files: FileMap;
  /** A whole file by its path, in any letter case. */
  file(name: string): Uint8Array<ArrayBuffer>;
  /** The main program, as a disc extractor writes main.dol. */
  dol(): Uint8Array<ArrayBuffer>;
  /** Where the last byte the game reads ends. */
  dataEnd(): number;
  close(): void;
};

const DAMAGED_PROGRAM = "The game disc's main.dol appears to be damaged.";
const HEADER = 0x440;
const APPLOADER = 0x2440;
const PROGRAM_HEADER = 0x100;
/** No file table or main program is larger. */
const LARGEST = 0x1000000;

function openOn(image: ImageFile): Disc {
  const layout = layoutOf(image);
  const { read } = layout;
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
    ...layout,
    gameId: latin1(header, 0, 6),
    files,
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

type OtherFormat = "rvz" | "wia" | "gcz" | "wbfs" | "zip" | "7z" | "rar" | "wii" | "damaged-ciso" | "unknown";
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
    if (isCiso(head) && head.length >= 9) {
      if (!isSoundCiso(head)) return { format: "damaged-ciso", size };
      format = "ciso";
      head = startOf(image, CISO_DATA);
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
