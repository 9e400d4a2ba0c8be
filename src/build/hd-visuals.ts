import { trustedCertificatesFile } from "../main/certificates.ts";
import { log } from "../main/logs/log.ts";
import { proxyFor } from "../main/outside.ts";
import { activeGame, config, supports } from "../main/preferences.ts";
import { launch } from "../main/programs/child-runner.ts";
import { textureCommand } from "../port/commands.ts";
import {
  hdVisualsInstalled,
  type TexturePack,
  texturePack,
  texturePackInstalled,
} from "../port/textures/texture-packs.ts";
import { ensureBuildTools, requireRepo, toolEnv } from "./tools/prepare-tools.ts";

/** Whether the chosen game has all the HD visuals its settings ask for. */
export const hdVisualsReady = (root: string, settings: { textures?: unknown }): boolean =>
  !supports("hdTextures") || hdVisualsInstalled(root, settings, activeGame().id);

/**
 * What the textures' installer runs in: Python learns of the system's proxy and certificates only here, and speaks no
 * SOCKS.
 */
export async function installerEnv(pack: TexturePack | null): Promise<NodeJS.ProcessEnv> {
  const tools = toolEnv();
  const address = pack?.parts?.[0]?.url ?? pack?.url;
  if (!address) return tools;
  const proxy = await proxyFor(address);
  const trusted = await trustedCertificatesFile(tools.SSL_CERT_FILE);
  return {
    // A player's own setting wins.
    ...(proxy?.startsWith("http") && { HTTPS_PROXY: proxy }),
    ...tools,
    ...(trusted && { SSL_CERT_FILE: trusted }),
  };
}

/** Installs the HD texture pack into a game version, when the settings ask for it. */
export async function installTextures(root: string = requireRepo()): Promise<{ installed: true }> {
  if (!supports("hdTextures")) return { installed: true };
  const { id } = activeGame();
  if (config.settings.textures) {
    if (texturePackInstalled(root, id)) log("HD textures are already installed.");
    else {
      await ensureBuildTools();
      const tools = await installerEnv(texturePack(id));
      const { command, args, cwd, env } = textureCommand(root, process.platform, tools, id);
      await launch(command, args, { cwd, env }, "textures", "Install HD textures");
      if (!texturePackInstalled(root, id)) {
        throw new Error("Texture installer finished without a usable texture pack.");
      }
    }
  }
  log("HD visuals are ready for the next game launch.");
  return { installed: true };
}
