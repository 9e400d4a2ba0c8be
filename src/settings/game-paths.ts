import { join } from "node:path";
import { get } from "./games.ts";

/** The folders of the port's checkouts, one a game version, and what lies where in them. */

export const checkoutPath = (dataFolder: string, id?: unknown): string =>
  join(dataFolder, get(id).checkoutFolder);

/** The game's executable in a checkout. */
export const binaryPath = (root: string, platform: string = process.platform, id?: unknown): string =>
  join(root, "build", `${get(id).executable}${platform === "win32" ? ".exe" : ""}`);

/** Where a checkout of the port keeps what it is built from; only an older port has its renderer apart. */
export function dependencyPaths(root: string, game?: unknown): { decomp: string; renderer: string } {
  return {
    decomp: join(root, "deps", get(game).decompFolder),
    renderer: join(root, "deps", "zrn-pc-port"),
  };
}
