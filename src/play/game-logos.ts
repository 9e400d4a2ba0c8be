import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { pngUrl } from "../formats/textures/png.ts";
import { isAsleep } from "../main/files/sleeping-drives.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { asError } from "../main/tasks/task-error.ts";
import { languageFolder } from "../port/languages/ensure-language.ts";
import { chosenFolder } from "../port/languages/language-packs.ts";
import { indexFolders } from "../port/textures/texture-names.ts";
import {
  customTextureDirectory,
  texturePackFolders,
  texturePackInstalled,
} from "../port/textures/texture-packs.ts";
import { allFields } from "../settings/game-fields.ts";
import { type GameId, get, ids, supports } from "../settings/games.ts";
import { normalizeLanguage } from "../settings/language.ts";
import { cachedLogo, hdLogoFile } from "./title-logo.ts";

/** The HD images that may stand for a game's logo. */
function logoTextureIndex(game: GameId, checkout: string): Map<string, string> {
  const { settings } = config;
  const textures =
    settings.textures &&
    Boolean(checkout) &&
    supports(game, "hdTextures") &&
    texturePackInstalled(checkout, game);
  const folders = texturePackFolders(
    { ...settings, textures },
    checkout,
    customTextureDirectory(dataFolder()),
  );
  return indexFolders(folders);
}

async function logoOf(game: GameId, rom: string, checkout: string): Promise<string> {
  const { settings } = config;
  const translated = supports(game, "languagePacks");
  const language = translated ? normalizeLanguage(settings.language) : "en";
  const packFolder = translated ? chosenFolder(settings, languageFolder(game)) : null;
  const { file, hdNames } = await cachedLogo(join(dataFolder(), "title-logos"), game, rom, {
    language,
    packFolder,
  });
  const image = (hdNames.length && hdLogoFile(logoTextureIndex(game, checkout), hdNames)) || file;
  return pngUrl(readFileSync(image));
}

/** The page asks whenever its inputs change; the same trouble is logged once. */
const told = new Set<string>();

/**
 * Each game's title logo as a data URL. Without one the page shows the game's name: the text is empty when the disc
 * has no logo to give, and null when it couldn't be read now, so that asking again may help.
 */
export async function gameLogos(): Promise<Record<GameId, string | null>> {
  const logos: Record<GameId, string | null> = { colosseum: null, xd: null };
  const fields = allFields(config);
  for (const game of ids()) {
    const { rom = "", repo = "" } = fields[game] ?? {};
    if (!rom || isAsleep(rom) || !existsSync(rom)) continue;
    try {
      logos[game] = await logoOf(game, rom, repo);
    } catch (error) {
      const { message: reason, syscall } = asError(error);
      if (!syscall) logos[game] = "";
      const trouble = [game, rom, reason].join("\n");
      if (told.has(trouble)) continue;
      told.add(trouble);
      log(
        `The ${get(game).name} logo couldn't be read from its disc, so the Play page shows its name: ${reason}`,
      );
    }
  }
  return logos;
}
