/** The heroes' colours as a texture pack: the game takes its images wherever it would draw the disc's. */
import { withDisc } from "../../formats/disc/disc.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import type { ModelTexture } from "../../formats/models/model-data.ts";
import { indexFolders, textureNames } from "../../port/textures/texture-names.ts";
import type { GameId } from "../../settings/games.ts";
import { BUILDER } from "../builder.ts";
import type { DiscHero, HeroColors } from "../catalogue/hero-record.ts";
import {
  asPng,
  repainter,
  replacementsOf,
  sortedPairs,
  stampsOf,
  type TextureIndex,
} from "../colours/hd-images.ts";
import { archivesOf, type ReadArchive, readable, storedModel } from "../disc-models.ts";
import type { Looks } from "../looks/looks-record.ts";
import { madeOnce } from "../made-once.ts";
import { paintedHeroes, STORY_MODELS, type StoryModel } from "./story-models.ts";

const KEPT = 4;

/** `folders` are those of the game's HD images. */
export type PackOrder = {
  rom: string;
  game: GameId;
  colors: Looks["colors"];
  root: string;
  folders: string[];
};

type ReadModel = Pick<StoryModel, "textureIndices"> & { pkx: Uint8Array };
type Image = { names: Set<string>; png: Uint8Array };

/** Without those that the disc lacks. */
const readModels = (archives: ReadArchive, game: GameId, { id }: DiscHero): ReadModel[] =>
  (STORY_MODELS[game][id] ?? []).flatMap((model) => {
    const stored = storedModel(archives, model);
    return stored ? { pkx: readable(stored, model, game), textureIndices: model.textureIndices } : [];
  });

/**
 * With indices, the result is numbered anew: for [20, 21], the scene's texture 20 becomes 0.
 * Numbers that the model lacks are dropped.
 */
function storyTextures({ pkx, textureIndices }: ReadModel): ModelTexture[] {
  const { textures } = parseModel(pkx, { animated: true });
  return textureIndices?.flatMap((number) => textures[number] ?? []) ?? textures;
}

/**
 * Paints one hero's textures. The same texture can occur in several models; its first name is the
 * key, and the first model to give a changed image for it wins.
 */
async function heroImages(
  hero: DiscHero,
  models: ReadModel[],
  chosen: HeroColors,
  index: TextureIndex,
): Promise<Image[]> {
  const images = new Map<string, Image>();
  for (const model of models) {
    const textures = storyTextures(model);
    // `found` and `repaint` are both made from this same list, so `number` below means the same
    // texture in each.
    const found = await replacementsOf(index, textures);
    const repaint = repainter(hero, chosen, textures, found);
    for (const [number, { disc, rgba }] of textures.entries()) {
      const names = await textureNames(disc);
      if (!names[0] || images.has(names[0])) continue;
      const small = repaint.atDiscSize(number);
      // `Buffer.compare` gives 0 for equal bytes: a texture that the colours leave alone stays out
      // of the pack.
      if (!Buffer.compare(small.rgba, rgba)) continue;
      const png = asPng(repaint.inHd(number) ?? small);
      // Under every name: the game tries them in order, and would else find the HD pack's image first.
      images.set(names[0], { names: new Set([found[number]?.name ?? names[0], ...names]), png });
    }
  }
  return [...images.values()];
}

/**
 * Takes all it needs from the disc first, then works out the digest's inputs, and paints only if
 * `madeOnce` calls for it.
 */
export async function makeStoryPack({ rom, game, colors, root, folders }: PackOrder): Promise<string> {
  const heroes = withDisc(rom, (disc) => {
    const archives = archivesOf(disc);
    return paintedHeroes({ colors }, game).map((hero) => ({
      hero,
      chosen: colors[hero.id] ?? {},
      models: readModels(archives, game, hero),
    }));
  });
  const index = indexFolders(folders);
  // Sorted, so that the same colours chosen in another order lead to the same pack.
  const choices = heroes.map(({ hero, chosen }) => [hero.id, sortedPairs(chosen)]);
  const inputs: (string | Uint8Array)[] = [JSON.stringify([game, choices])];
  for (const model of heroes.flatMap(({ models }) => models)) {
    // Only HD images that replace these very textures count, so an unrelated one doesn't cause a
    // new pack. With no images at all, the models needn't be parsed here.
    const stamps = index.size ? stampsOf(await replacementsOf(index, storyTextures(model))) : [];
    // The indices belong to the inputs, since the same file with others gives different images.
    inputs.push(model.pkx, JSON.stringify([model.textureIndices, stamps]));
  }
  return madeOnce({ root, inputs, digits: 24, keep: KEPT }, async (write) => {
    let textures = 0;
    for (const { hero, chosen, models } of heroes) {
      for (const { names, png } of await heroImages(hero, models, chosen, index)) {
        for (const name of names) write(`${name}.png`, png);
        // Counts images, not files: one written under two names adds one.
        textures++;
      }
    }
    return { version: BUILDER, game, heroes: heroes.map(({ hero }) => hero.id), textures };
  });
}
