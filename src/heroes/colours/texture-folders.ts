import { dataFolder } from "../../main/folders.ts";
import { config } from "../../main/preferences.ts";
import {
  customTextureDirectory,
  texturePackFolders,
  texturePackInstalled,
} from "../../port/textures/texture-packs.ts";
import type { GameId } from "../../settings/games.ts";

/** Where a game finds HD images of its heroes: the player's own, then its pack if that is on and whole. */
export function textureFoldersOf(game: GameId, checkout: string, wanted: boolean): string[] {
  const textures = wanted && Boolean(checkout) && texturePackInstalled(checkout, game);
  return texturePackFolders({ textures }, checkout, customTextureDirectory(dataFolder()));
}

/** The chosen game's. */
export const heroFolders = (): string[] =>
  textureFoldersOf(config.game, config.repo, config.settings.textures);
