import { activeGame, supports } from "../main/preferences.ts";
import { hdVisualsInstalled } from "./texture-packs.ts";

/** Whether the chosen game has all the HD visuals its settings ask for. */
export const hdVisualsReady = (root: string, settings: { textures?: unknown }): boolean =>
  !supports("hdTextures") || hdVisualsInstalled(root, settings, activeGame().id);
