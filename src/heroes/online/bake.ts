/** Makes a look's files: the hero's battle model in its colours, and its HD images likewise. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { indexFolders, textureNames } from "../../port/textures/texture-names.ts";
import type { GameId } from "../../settings/games.ts";
import { BUILDER } from "../builder.ts";
import { discHeroIn } from "../catalogue/catalogue.ts";
import type { DiscHero } from "../catalogue/hero-record.ts";
import {
  asPng,
  repainter,
  replacementsOf,
  sortedPairs,
  stampsOf,
  type TextureIndex,
} from "../colours/hd-images.ts";
import { bareDat, withColosseumModel, withXdModel } from "../dat/pkx.ts";
import { readable, readStoredModel } from "../disc-models.ts";
import { madeOnce } from "../made-once.ts";
import type { Look, MadeLook } from "./look.ts";
import { encodeRgba8, type NewImage, withImages } from "./new-images.ts";

/**
 * How many looks' folders stay. One call must not ask for more different looks than this, or the
 * later ones would push out the earlier before it answers.
 */
const KEPT = 8;
const MODEL = "hero.pkx";
const HD = "hd";

/** `root` takes the looks' folders; `folders` are those of the game's HD images. */
export type Wardrobe = { rom: string; game: GameId; root: string; folders: string[] };

/**
 * Does the reading that all looks of one hero share. `stored` is kept beside the readable form
 * because it goes into the digest and is what the new model is wrapped in.
 */
async function readHero({ rom, game }: Wardrobe, hero: DiscHero, index: TextureIndex) {
  const stored = readStoredModel(rom, hero.label, hero.battle);
  const pkx = readable(stored, hero.battle, game);
  // With the images that animations swap in, or the hero would blink in the disc's colours.
  const { textures } = parseModel(pkx, { animated: true });
  return { hero, stored, dat: bareDat(pkx), textures, found: await replacementsOf(index, textures) };
}
type ReadHero = Awaited<ReturnType<typeof readHero>>;

async function makeLook({ root, game }: Wardrobe, look: Look, read: ReadHero): Promise<MadeLook> {
  const { hero, stored, dat, textures, found } = read;
  // Together with the stored model this decides the folder's name, so whatever changes the result
  // has to be in here.
  const key = {
    hero: hero.id,
    colors: sortedPairs(look.colors),
    images: stampsOf(found),
  };
  const inputs = [JSON.stringify(key), stored];
  // Runs only when no finished folder has this key.
  const folder = await madeOnce({ root, inputs, digits: 24, keep: KEPT }, async (write) => {
    const repaint = repainter(hero, look.colors, textures, found);
    const images: NewImage[] = [];
    let hd = 0;
    for (const [number, { disc }] of textures.entries()) {
      // Textures may share one image. With images A, B, A the third finds index 0, which is below
      // 2, and is skipped, so the texels are stored once.
      if (textures.findIndex((other) => other.disc.image === disc.image) < number) continue;
      const image = encodeRgba8(repaint.atDiscSize(number));
      // `withImages` points each of these descriptors to the new texels.
      images.push({ ...image, descriptors: [disc.image, ...(disc.also ?? [])] });
      const large = repaint.inHd(number);
      if (!large) continue;
      // Named by the repainted image, not the disc's, since that is the texture the new model
      // holds.
      const [name] = await textureNames(image);
      write(join(HD, `${name}.png`), asPng(large));
      hd++;
    }
    write(MODEL, (game === "xd" ? withXdModel : withColosseumModel)(stored, withImages(dat, images)));
    return { version: BUILDER, look, hd };
  });
  // The disk is asked because a folder made earlier never ran the callback. The HD folder exists
  // only if an image was written to it.
  return { file: join(folder, MODEL), hd: existsSync(join(folder, HD)) ? join(folder, HD) : null };
}

/**
 * Looks are made one after another, in the order given. The index is built once, and each hero is
 * read once however many looks wear it. One unknown hero fails the whole call.
 */
export async function bakeLooks(wardrobe: Wardrobe, looks: Look[]): Promise<MadeLook[]> {
  const index = indexFolders(wardrobe.folders);
  const heroes = new Map<string, ReadHero>();
  const made: MadeLook[] = [];
  for (const look of looks) {
    const hero = discHeroIn(look.hero, wardrobe.game);
    if (!hero) throw new Error("There's no such hero.");
    const read = heroes.get(hero.id) ?? (await readHero(wardrobe, hero, index));
    heroes.set(hero.id, read);
    made.push(await makeLook(wardrobe, look, read));
  }
  return made;
}
