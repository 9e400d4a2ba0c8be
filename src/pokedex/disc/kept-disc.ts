/** What the run keeps of a disc: the discs' Pokémon, and the last model. */
import { withDisc } from "../../formats/disc/disc.ts";
import { isXd } from "../../formats/disc/game-tables.ts";
import { imageStamp } from "../../formats/disc/image-file.ts";
import { archivedModel, archiveOf } from "../../formats/disc/model-archives.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import type { DiscEntry } from "../entries.ts";
import { SHINY_FILTER } from "./disc-forms.ts";
import { type DiscPokedex, readPokedex } from "./read-pokedex.ts";

let keptModel: { stamp: string; archive: string; pkx: Uint8Array } | null = null;
/** By its image. Whoever plays both games, or XD with later generations, asks for both discs in turns. */
const lists = new Map<string, { stamp: string; read: Promise<DiscPokedex> }>();

/** The same objects on every ask: HD names are kept with the textures. Copy an entry before changing it. */
export function discPokedex(rom: string): Promise<DiscPokedex> {
  const stamp = imageStamp(rom);
  const known = lists.get(rom);
  if (known?.stamp === stamp) return known.read;
  const read = readPokedex(rom);
  lists.set(rom, { stamp, read });
  read.catch(() => lists.get(rom)?.read === read && lists.delete(rom));
  return read;
}

/** The disc's own Pokémon. */
export const discList = async (rom: string): Promise<readonly DiscEntry[]> =>
  (await discPokedex(rom)).entries;

/** The archive of one of a disc Pokémon's looks. */
export async function lookArchive(rom: string, national: number, look: string): Promise<string> {
  const entry = (await discList(rom)).find((one) => one.national === national);
  if (!entry?.forms.some(({ id }) => id === look))
    throw new Error("That Pokémon has no such model on this disc.");
  return archiveOf(look.startsWith(SHINY_FILTER) ? look.slice(SHINY_FILTER.length) : look);
}

/** An archive's model in Colosseum's layout. */
export function pkxIn(rom: string, archive: string): Uint8Array {
  const stamp = imageStamp(rom);
  if (keptModel?.stamp !== stamp || keptModel.archive !== archive) {
    const pkx = withDisc(rom, (disc) => {
      const file = archivedModel(disc, archive);
      return isXd(disc) ? colosseumPkx(file) : file;
    });
    keptModel = { stamp, archive, pkx };
  }
  return keptModel.pkx;
}
