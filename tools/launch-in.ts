import { homedir } from "node:os";
import { join } from "node:path";
import { sleep } from "../src/main/retry.ts";
import { asAppImage } from "../world/desktop/app-image.ts";
import type { World } from "../world/index.ts";
import { beganAt } from "../world/processes.ts";
import { launch } from "./launch.ts";

const BETA = "0.2.0-beta.1";
const LOOK_EVERY = 500;

const open = (world: World & { program?: string }): Promise<number> =>
  launch({
    ...world,
    args: [...world.args, `--user-data-dir=${world.data}`, ...process.argv.slice(2)],
    // X's key to the display is looked for in the home, and the world has another.
    env: { XAUTHORITY: join(homedir(), ".Xauthority"), ...process.env, ...world.env },
  });

/**
 * Opens the launcher in a world, with this tool's own arguments, and gives its exit code. On Linux it runs as
 * from its AppImage, with a Steam to add to and a newer launcher on the Beta channel.
 */
export async function launchIn(world: World): Promise<number> {
  if (process.platform !== "linux") return open(world);
  const installed = await asAppImage(world);
  world.services.codeHost.publish(BETA, installed.appImage.build(BETA), "beta");
  const code = await open(installed);
  // The launcher that an update restarts into still needs its world.
  do await sleep(LOOK_EVERY);
  while (beganAt(installed.appImage.pid()));
  return code;
}
