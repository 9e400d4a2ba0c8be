/** common_rel, the module that holds the games' tables, and its archive common.fsys. */
import { block } from "../bytes.ts";
import { archive, type Entry } from "./fsys.ts";

/** Where the data section begins in the module. */
const DATA = 0x200;
/** As long as the discs' own, so that every table has its true place. Nearly all of it is zeros. */
const SIZE = 0x150000;

/** Bytes at their places in the data section. */
export type Places = Iterable<readonly [offset: number, bytes: Uint8Array]>;

export function dataSection(places: Places, size = SIZE): Uint8Array<ArrayBuffer> {
  const data = block(size);
  for (const [offset, bytes] of places) data.put(offset, bytes);
  return data.bytes;
}

function commonRel(data: Uint8Array): Uint8Array<ArrayBuffer> {
  return (
    block(DATA + data.length)
      // Section 4 of the table at 0x40; its offset's lowest bit is a flag.
      .u32(0x0c, 8, 0x40)
      .u32(0x40 + 4 * 8, DATA + 1, data.length)
      .put(DATA, data).bytes
  );
}

/** common.fsys with these tables and any further entries. */
export function commonArchive(places: Places, more: Entry[] = []): Uint8Array<ArrayBuffer> {
  return archive([{ name: "common_rel", id: 0x1000, data: commonRel(dataSection(places)) }, ...more]);
}
