import { openLauncher } from "../launcher.ts";
import { playerAt } from "../page/player.ts";
import { livedInWorld } from "./lived-in.ts";

/** A player at the window of a launcher in a lived-in world of its own. */
export async function livedInPlayer(...living: Parameters<typeof livedInWorld>) {
  const world = await livedInWorld(...living);
  const launcher = await openLauncher(world);
  return {
    world,
    ...launcher,
    ...playerAt(launcher),
    async close(): Promise<void> {
      await launcher.close();
      await world.close();
    },
  };
}
