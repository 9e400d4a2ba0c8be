/** The chamber's dancers, straight from their files on the disc: the Pokédex's list need not be read for them. */
import { withDisc } from "../formats/disc/disc.ts";
import { isXd } from "../formats/disc/game-tables.ts";
import { imageStamp } from "../formats/disc/image-file.ts";
import { archivedModel } from "../formats/disc/model-archives.ts";
import { parseClip, parseModel } from "../formats/models/hsd-model.ts";
import type { BakedClip } from "../formats/models/model-data.ts";
import { colosseumPkx } from "../formats/models/xd-model.ts";
import { config } from "../main/preferences.ts";
import { withHdTextures } from "../pokedex/hd-textures.ts";
import { numberOf } from "../rules/values.ts";
import type { ShownModel } from "../turntable/shown-model.ts";
import { jukeboxRom } from "./lanes.ts";

/**
 * The file names are keyed by the values of `config.game`, which picks one directly.
 */
const DANCERS = {
  ludicolo: { name: "Ludicolo", colosseum: "pkx_runpappa.fsys", xd: "pkx_runpappa.fsys" },
  miror: { name: "Miror B.", colosseum: "pkx_boss555_a1.fsys", xd: "pkx_mirrabo_0101.fsys" },
};
type Dancer = keyof typeof DANCERS;

/** Both dancers of both games. */
const MOST_KEPT = 4;
/**
 * Holds model bytes, not parsed models, so each call parses anew. Setting a key again doesn't move
 * it, so the entry that goes first is the one added first, not the one least used.
 */
const kept = new Map<string, Uint8Array>();

function dancerPkx(dancer: Dancer): Uint8Array | null {
  const rom = jukeboxRom();
  const file = DANCERS[dancer][config.game];
  // Ludicolo's file has the same name in both games, so the name alone couldn't tell one image's
  // bytes from another's.
  const key = `${imageStamp(rom)}|${file}`;
  const pkx =
    kept.get(key) ??
    withDisc(rom, (disc) => {
      // A missing file gives null, which isn't kept: the disc is asked again next time.
      if (!disc.files.has(file)) return null;
      const model = archivedModel(disc, file);
      // Converted before it is kept, so both parsers below get the same kind of bytes from either
      // game.
      return isXd(disc) ? colosseumPkx(model) : model;
    });
  if (pkx) kept.set(key, pkx);
  const [oldest = ""] = kept.keys();
  if (kept.size > MOST_KEPT) kept.delete(oldest);
  return pkx;
}

export async function dancerModel(dancer: Dancer): Promise<ShownModel | null> {
  const pkx = dancerPkx(dancer);
  return pkx && withHdTextures(parseModel(pkx));
}

/**
 * Unlike `dancerModel`, which answers null, this throws when the dancer's file is missing.
 */
export function dancerClip(dancer: Dancer, index: unknown): BakedClip {
  const pkx = dancerPkx(dancer);
  if (!pkx) throw new Error(`${DANCERS[dancer].name} isn't on this disc.`);
  return parseClip(pkx, numberOf(index));
}
