/** common_rel: the relocatable module of common.fsys whose data section holds the games' tables. */
import { copy, u32 } from "../bytes.ts";
import type { Disc } from "./disc.ts";
import { type ArchiveEntry, entries } from "./fsys.ts";

const SECTION_TABLE = 0x10;
const DATA_SECTION = 4;

/** A module's data section to the module's end: a view, not a copy. */
export function relData(module: Uint8Array): Uint8Array {
  const section = u32(module, u32(module, SECTION_TABLE) + DATA_SECTION * 8);
  // The lowest bit is a flag.
  const start = section - (section % 2);
  u32(module, start);
  return module.subarray(start);
}

/** common_rel's data section from the entries of common.fsys. */
export function dataSection(common: ArchiveEntry[]): Uint8Array {
  const module = common.find(({ name }) => name === "common_rel");
  if (!module) throw new Error("The game disc has no Pokémon data.");
  return relData(module.data());
}

/** A copy of common_rel's data section from an open disc. */
export function relOf(disc: Disc): Uint8Array<ArrayBuffer> {
  return copy(dataSection(entries(disc.file("common.fsys"))));
}
