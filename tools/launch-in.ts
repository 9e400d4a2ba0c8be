import { homedir } from "node:os";
import { join } from "node:path";
import type { World } from "../world/index.ts";
import { launch } from "./launch.mjs";

/** Opens the launcher in a world, with this tool's own arguments, and gives its exit code. */
export const launchIn = (world: World): Promise<number> =>
  launch({
    app: world.app,
    args: [`--user-data-dir=${world.data}`, ...world.args, ...process.argv.slice(2)],
    // X's key to the display is looked for in the home, and the world has another.
    env: { XAUTHORITY: join(homedir(), ".Xauthority"), ...process.env, ...world.env },
  });
