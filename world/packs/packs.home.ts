import { under, writeFiles } from "../files.ts";
import type { Furnish } from "../home/furnishing.ts";
import { orrePack } from "./packs.ts";
import { cardRom, wiiDisc } from "./wii-and-3ds.ts";

/** A disc and a ROM to choose, and a pack to move into the packs folder. None is in use yet. */
export const furnish: Furnish = ({ downloads }) => {
  writeFiles(downloads, {
    "Battle Revolution.iso": wiiDisc({ numbers: [387, 388, 389, 390, 393, 448] }),
    "Ultra Sun.3ds": cardRom({ numbers: [495, 498, 501, 722, 725, 728] }),
    ...under("Pokémon packs", orrePack()),
  });
  return undefined;
};
