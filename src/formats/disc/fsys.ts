/** FSYS archives: nearly every file of both games' discs is one. */
import { marked, u32, zeroEnded } from "../bytes.ts";
import { lzss } from "./lzss.ts";

export type ArchiveEntry = {
  id: number;
  name: string;
  type: number;
  /** As they lie in the archive, packed or not. */
  stored: Uint8Array;
  /**
   * The entry's bytes, unpacked anew at each call. An entry that isn't packed gives a view of the archive's own
   * bytes: copy it to keep or change it.
   */
  data(): Uint8Array;
};

const SMALLEST = 0x40;
const PACKED = 0x80000000;
const LONGEST_NAME = 255;

const isArchive = (bytes: Uint8Array) => bytes.length >= SMALLEST && marked(bytes, "FSYS");

/** Every entry in the archive's order. Nothing is unpacked until an entry's data is asked for. */
export function entries(archive: Uint8Array): ArchiveEntry[] {
  if (!isArchive(archive)) throw new Error("This file of the game disc isn't an archive.");
  const count = u32(archive, 0x0c);
  const found: ArchiveEntry[] = [];
  if (!count) return found;
  const list = u32(archive, u32(archive, 0x18));
  for (let i = 0; i < count; i++) {
    const record = u32(archive, list + i * 4);
    const offset = u32(archive, record + 0x04);
    const packed = u32(archive, record + 0x0c) >= PACKED;
    const size = u32(archive, record + (packed ? 0x14 : 0x08));
    const stored = archive.subarray(offset, offset + size);
    found.push({
      id: u32(archive, record),
      type: u32(archive, record + 0x20),
      name: zeroEnded(archive, u32(archive, record + 0x24), LONGEST_NAME),
      stored,
      data: () => (packed ? lzss(stored) : stored),
    });
  }
  return found;
}

/** The id of an archive's first entry from its first bytes, or null where they don't reach it. */
export function firstEntryId(head: Uint8Array): number | null {
  if (!isArchive(head)) return null;
  let at = 0x18;
  // The header leads to the list, the list to the first record, and the record begins with its id.
  for (let step = 0; step < 4; step++) {
    if (at + 4 > head.length) return null;
    at = u32(head, at);
  }
  return at;
}
