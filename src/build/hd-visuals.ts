import { log } from "../main/logs/log.ts";
import { activeGame, config, supports } from "../main/preferences.ts";
import { launch } from "../main/programs/child-runner.ts";
import { textureCommand } from "../port/commands.ts";
import { hdVisualsInstalled, texturePackInstalled } from "../port/textures/texture-packs.ts";
import { ensureBuildTools, requireRepo, toolEnv } from "./tools/prepare-tools.ts";

/** Whether the chosen game has all the HD visuals its settings ask for. */
export const hdVisualsReady = (root: string, settings: { textures?: unknown }): boolean =>
  !supports("hdTextures") || hdVisualsInstalled(root, settings, activeGame().id);

/** Installs the HD texture pack into a game version, when the settings ask for it. */
export async function installTextures(root: string = requireRepo()): Promise<{ installed: true }> {
  if (!supports("hdTextures")) return { installed: true };
  const { id } = activeGame();
  if (config.settings.textures) {
    if (texturePackInstalled(root, id)) log("HD textures are already installed.");
    else {
      await ensureBuildTools();
      const { command, args, cwd, env } = textureCommand(root, process.platform, toolEnv(), id);
      await launch(command, args, { cwd, env }, "textures", "Install HD textures");
      if (!texturePackInstalled(root, id)) {
        throw new Error("Texture installer finished without a usable texture pack.");
      }
    }
  }
  log("HD visuals are ready for the next game launch.");
  return { installed: true };
}
