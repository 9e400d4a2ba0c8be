import { join } from "node:path";
import { environmentAtRoot } from "../build/tools/build-environment.ts";
import { toolEnv } from "../build/tools/prepare-tools.ts";
import { dataFolder } from "../main/folders.ts";
import { config, portableRoot, supports } from "../main/preferences.ts";
import { randomizerCapabilities } from "../port/capabilities.ts";
import { bindingsEnvironment, promptDirectory } from "../port/controls-files.ts";
import { languageFolder } from "../port/languages/ensure-language.ts";
import { environment as languageEnvironment } from "../port/languages/language-packs.ts";
import type { GameLink } from "../port/running/game-link.ts";
import { linkFile } from "../port/running/game-note.ts";
import { buildEnvironment } from "../port/settings-environment.ts";
import { customTextureDirectory } from "../port/textures/texture-packs.ts";
import { toolRoot } from "../port/versions/versions.ts";
import { gameDataEnvironment } from "../saves/card-folders.ts";
import { spoilerFile } from "../saves/stamps/run-stamp.ts";
import { gameSettingsFile } from "./game-settings.ts";
import { playFolder, type Run } from "./run.ts";

type Environment = Record<string, string>;

/** What the settings give, as far as this version of the game can do it. */
function settingsEnvironment({ settings, disc, root, game, options }: Run): Environment {
  return buildEnvironment(settings, disc, root, {
    customTextures: customTextureDirectory(dataFolder()),
    ...randomizerCapabilities(root, false, game.id),
    ...options,
    // XD ignores the bit, and a save stamped with it would never equal the planned run.
    ...(game.id === "xd" && { packPokemon: false }),
    game: game.id,
  });
}

/** Names the e-Reader card that the game's next scan gives. */
export const ecardNextFile = (): string => join(dataFolder(), "ecard-next.txt");

function ownVariables({ game, own, battle }: Run, link: GameLink | null): Environment {
  const inPlayFolder = (name: string) => join(playFolder(), name);
  const shaders = game.id === "colosseum" ? "gx-programs.bin" : `gx-programs-${game.id}.bin`;
  return {
    ...(supports("quickMoves") && { ZRN_BUTTON_PROMPT_DIR: promptDirectory() }),
    ...(!battle &&
      supports("ecard") &&
      config.ecardFolder && {
        TEKO_ECARD: config.ecardFolder,
        TEKO_ECARD_NEXT: ecardNextFile(),
      }),
    ...(supports("randomizer") && { TEKO_RANDOMIZER_LOG: spoilerFile(game.id) }),
    ZRN_GX_SHADER_CACHE: inPlayFolder(shaders),
    ZRN_TEXTURE_PACK_CACHE: inPlayFolder("texture-mips"),
    TEKO_SETTINGS_SAVE: gameSettingsFile(),
    ...(link && { ...link.environment(), TEKO_LINK_FILE: linkFile(), TEKO_SOFT_RESET: "restart" }),
    ...(battle && { TEKO_ONLINE: String(battle.port), TEKO_SKIP_MOVIES: "1", TEKO_NOCARD: "1" }),
    ...(own.discordPresence && supports("discordPresence") && { TEKO_PRESENCE: "1" }),
    // Unless the pictures are there.
    TEKO_ITEM_SPRITES: "0",
  };
}

/** The HD texture folders, "0" for none. A battle's looks repaint HD images, so they need some. */
function textureFolders(list: string | undefined, { battle, texturesFirst, texturesLast }: Run): string {
  const packs = [...(list && list !== "0" ? [list] : []), ...texturesLast];
  const looks = packs.length && battle ? battle.looks : [];
  return [...texturesFirst, ...looks, ...packs].join(";") || "0";
}

/** The environment of a run, around the tools that its version of the game was built with. */
export function gameEnvironment(run: Run, link: GameLink | null): NodeJS.ProcessEnv {
  const environment: Environment = {
    ...settingsEnvironment(run),
    ...gameDataEnvironment(),
    ...bindingsEnvironment(run.settings),
    ...(supports("languagePacks") && languageEnvironment(run.settings, languageFolder(run.game.id))),
    ...ownVariables(run, link),
    ...run.variables,
  };
  environment.ZRN_TEXTURE_PACKS = textureFolders(environment.ZRN_TEXTURE_PACKS, run);
  const tools = toolRoot(run.root, portableRoot());
  return tools ? environmentAtRoot(tools, environment) : toolEnv(environment);
}
