/** Run apart: keeps the Substitute doll's pictures, which the page draws at each game's first start. */
import { renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { openLauncher } from "../launcher.ts";
import { livedInWorld } from "./lived-in.ts";

const [folder = ""] = process.argv.slice(2);
const home = join(folder, "world");
const world = await livedInWorld(home, { game: "colosseum", firstPlay: true });
try {
  const { page, close } = await openLauncher({ ...world, scale: 1 });
  const drawn = (game: string) =>
    page.waitForFunction(
      `teko.state().then(({ config, dollIconsDue }) => config.game === "${game}" && !dollIconsDue)`,
    );
  try {
    await drawn("colosseum");
    await page.locator("#choose-xd").click();
    await drawn("xd");
  } finally {
    await close();
  }
} finally {
  await world.close();
}
renameSync(join(world.data, "substitute-doll"), join(folder, "substitute-doll"));
rmSync(home, { recursive: true });
