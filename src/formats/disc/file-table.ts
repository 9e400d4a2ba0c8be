/** The file system table of a GameCube disc. */
import { allowance, u8, u32, zeroEnded } from "../bytes.ts";

export type DiscFile = { offset: number; size: number };
/** Files by their lower-cased path, in the table's own order. */
export type FileMap = ReadonlyMap<string, DiscFile>;

export const DAMAGED_TABLE = "The game disc's file table appears to be damaged.";
const ENTRY = 12;
/** Letters in all paths together. No disc comes near it; damaged directories would take all memory. */
const MOST_LETTERS = 2 ** 22;

export function parseFst(bytes: Uint8Array): FileMap {
  const count = bytes.length < ENTRY ? Number.POSITIVE_INFINITY : u32(bytes, 8);
  const names = count * ENTRY;
  if (names > bytes.length) throw new Error(DAMAGED_TABLE);
  const files = new Map<string, DiscFile>();
  const affords = allowance(MOST_LETTERS);
  const open = [{ path: "", end: count }];
  for (let index = 1; index < count; index++) {
    const at = index * ENTRY;
    while (open.length && open.at(-1)!.end <= index) open.pop();
    const nameAt = u32(bytes, at) & 0xffffff;
    const path = (open.at(-1)?.path ?? "") + zeroEnded(bytes, names + nameAt);
    if (!affords(path.length)) throw new Error(DAMAGED_TABLE);
    if (u8(bytes, at) === 1) open.push({ path: `${path}/`, end: u32(bytes, at + 8) });
    else files.set(path.toLowerCase(), { offset: u32(bytes, at + 4), size: u32(bytes, at + 8) });
  }
  return files;
}
