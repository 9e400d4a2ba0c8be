/** The Pokédex draws with the HD textures that the game would load. */
import { readFile } from "node:fs/promises";
import type { ModelData } from "../formats/models/model-data.ts";
import { dataFolder } from "../main/folders.ts";
import { config } from "../main/preferences.ts";
import { givingWay } from "../main/tasks/give-way.ts";
import { pbrTextureFolder, pbrTexturesWanted, usumTextureFolder } from "../packs/models/model-textures.ts";
import { pbrWork } from "../packs/models/sources.ts";
import { findReplacement, indexFolders } from "../port/textures/texture-names.ts";
import {
  customTextureDirectory,
  dropLeftOutPbrTextures,
  texturePackFolders,
  texturePackInstalled,
} from "../port/textures/texture-packs.ts";
import type { ShownModel } from "../turntable/shown-model.ts";
import { discPokedex } from "./disc/kept-disc.ts";
import type { DiscEntry } from "./entries.ts";
import { TEXTURE_SCHEME } from "./list-images.ts";

/**
 * One index at a time; another set of folders takes its place.
 */
let kept: { key: string; index: Map<string, string> } = { key: "", index: new Map() };

function textureFolders(): string[] {
  const { settings, repo, game } = config;
  const textures = settings.textures && Boolean(repo) && texturePackInstalled(repo, game);
  // This comes before the folders are put together and indexed. It runs on each ask for the index,
  // even when the kept one is then used.
  if (pbrTexturesWanted(settings)) dropLeftOutPbrTextures(pbrWork());
  const custom = customTextureDirectory(dataFolder());
  return texturePackFolders(
    { textures },
    repo,
    custom,
    pbrTextureFolder(settings),
    usumTextureFolder(settings),
  );
}

/** The folders are read again when they are others, or when `fresh` is asked. */
export function pokedexTextureIndex(fresh = false): ReadonlyMap<string, string> {
  // The key is made of the folders' paths, not of what lies in them. A picture added to the same
  // folder is therefore found only after a `fresh` ask.
  const folders = textureFolders();
  const key = folders.join("\n");
  if (fresh || kept.key !== key) kept = { key, index: indexFolders(folders) };
  return kept.index;
}

/** A model for the page. The disc's texels stay, for an HD image that the page can't decode. */
export async function withHdTextures<Model extends ModelData>(
  model: Model,
): Promise<Omit<Model, "textures"> & ShownModel> {
  const index = pokedexTextureIndex();
  // `disc` serves to find the replacement and is left out of what the page gets.
  const textures = model.textures.map(async ({ disc, ...texture }) => {
    const found = await findReplacement(index, disc);
    // A file that was indexed but can't be read any more counts as no replacement, so one lost
    // picture doesn't fail the whole model.
    const image = found && (await readFile(found.file).catch(() => null));
    return image ? { ...texture, image } : texture;
  });
  return { ...model, textures: await Promise.all(textures) };
}

/** The entries with links in place of the sprites that have an HD image. */
export async function withHdSprites(
  rom: string,
  entries: readonly DiscEntry[],
): Promise<readonly DiscEntry[]> {
  // Asking for the list reads the folders afresh, and models drawn afterwards use that same index.
  const index = pokedexTextureIndex(true);
  // With no HD images at all, the disc's sprites needn't be fetched.
  if (!index.size) return entries;
  const { sprites } = await discPokedex(rom);
  const giveWay = givingWay();
  const linked: DiscEntry[] = [];
  for (const entry of entries) {
    await giveWay();
    const { body, shiny } = sprites.get(entry.national) ?? {};
    const link = `${TEXTURE_SCHEME}://sprite/${entry.national}`;
    // A copy, because the entries are kept for the whole run: changing them would leave HD links
    // in place after the textures are switched off. Each sprite is looked up by itself, so one may
    // get an HD link while the other keeps the disc's picture.
    linked.push({
      ...entry,
      sprite: (await findReplacement(index, body?.texture())) ? link : entry.sprite,
      spriteShiny: (await findReplacement(index, shiny?.texture())) ? `${link}/shiny` : entry.spriteShiny,
    });
  }
  return linked;
}
