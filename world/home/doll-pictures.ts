/** Run apart: keeps the Substitute doll's pictures, which the page draws at each game's first start. */
import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { openLauncher } from "../launcher.ts";
import { livedInWorld } from "./lived-in.ts";

const [folder = ""] = process.argv.slice(2);
const home = join(folder, "world");
const world = await livedInWorld(home, { game: "colosseum", firstPlay: true });
const pictures = join(world.data, "substitute-doll");

/** The state record names none as due also while it doesn't know the disc yet, so the last of them is waited for. */
async function drawn(game: string): Promise<void> {
  for (const until = Date.now() + 60_000; !existsSync(join(pictures, game, "body.png")); ) {
    if (Date.now() > until) throw new Error(`The doll of ${game} wasn't drawn.`);
    await setTimeout(20);
  }
}

try {
  const { page, close } = await openLauncher({ ...world, scale: 1 });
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
renameSync(pictures, join(folder, "substitute-doll"));
rmSync(home, { recursive: true });
