/** Which archive of the disc holds a Pokémon's battle model. */
import { u32 } from "../bytes.ts";
import type { Disc } from "./disc.ts";
import { entries, firstEntryId } from "./fsys.ts";
import { isXd } from "./game-tables.ts";
import { dolOffset } from "./main-program.ts";

/** The Substitute doll, on both games' discs. */
export const DOLL_ARCHIVE = "pkx_migawari.fsys";

/** Addresses of the running games. A row's second word is the id of its archive's first entry. */
const MODEL_TABLE = { rows: 0x80370bd0, size: 12 };
const XD_MODEL_TABLE = { rows: 0x8040d0a8, size: 8, count: 0x804e84f8 };
const HEAD = 0x200;

export const archiveOf = (stem: string): string => `pkx_${stem}.fsys`;

/** The stems of the model archives by the id of their first entry; of two with one id, the later. */
function modelFiles(disc: Disc): Map<number, string> {
  const stems = new Map<number, string>();
  for (const [name, { offset, size }] of disc.files) {
    if (!name.startsWith("pkx_")) continue;
    const id = firstEntryId(disc.read(offset, Math.min(size, HEAD)));
    if (id !== null) stems.set(id, name.replace(/^pkx_|\.fsys$/g, ""));
  }
  return stems;
}

/** A lookup from a species row's model id to the stem of its archive. */
export function modelStems(disc: Disc): (model: number) => string | null {
  const dol = disc.dol();
  const stems = modelFiles(disc);
  const { rows, size } = isXd(disc) ? XD_MODEL_TABLE : MODEL_TABLE;
  const start = dolOffset(dol, rows);
  const count = isXd(disc) ? u32(dol, dolOffset(dol, XD_MODEL_TABLE.count)) : Number.POSITIVE_INFINITY;
  return (model) => {
    const at = start + model * size + 4;
    return model < count && at + 4 <= dol.length ? (stems.get(u32(dol, at)) ?? null) : null;
  };
}

/** A model archive's pkx file, in the layout of the disc's game. */
export function archivedModel(disc: Disc, archive: string): Uint8Array {
  const [first] = entries(disc.file(archive));
  if (!first) throw new Error("A Pokémon's model file is damaged.");
  return first.data();
}
