/** The HD textures of the models made from a Battle Revolution disc and a 3DS ROM; one pack serves both games. */
import {
  pbrTextureFolder as folderIn,
  pbrTexturePack,
  pbrTexturesInstalled,
  usumTexturePack,
} from "../../port/textures/texture-packs.ts";
import { madeNumbers } from "./made-numbers.ts";
import { pbrWork, usumWork, wantedFrom } from "./sources.ts";

type Settings = { textures?: unknown };
type TextureSource = "pbr" | "3ds";

export const TEXTURES = {
  pbr: { work: pbrWork, pack: pbrTexturePack },
  "3ds": { work: usumWork, pack: usumTexturePack },
} as const;

/** Nobody downloads textures for models that they haven't got. */
export const texturesWanted = (source: TextureSource, settings: Settings): boolean =>
  Boolean(settings.textures) &&
  TEXTURES[source].pack() !== null &&
  madeNumbers(source, wantedFrom(source), 1).length > 0;

export const texturesInstalled = (source: TextureSource): boolean =>
  pbrTexturesInstalled(TEXTURES[source].work(), TEXTURES[source].pack());

function textureFolder(source: TextureSource, settings: Settings): string | null {
  const { work, pack } = TEXTURES[source];
  return texturesInstalled(source) && texturesWanted(source, settings) ? folderIn(work(), pack()) : null;
}

export const pbrTexturesWanted = (settings: Settings): boolean => texturesWanted("pbr", settings);
export const pbrTextureFolder = (settings: Settings): string | null => textureFolder("pbr", settings);
export const usumTextureFolder = (settings: Settings): string | null => textureFolder("3ds", settings);
