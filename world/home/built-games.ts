/** Run apart: has the launcher itself set up and build both games, and keeps them and their port in a folder. */
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makeWorld } from "../first-start.ts";
import { isElectrons, openLauncher } from "../launcher.ts";
import { filesOf, pack } from "./furnishing.ts";

const [folder = ""] = process.argv.slice(2);
const root = filesOf(folder);
const world = await makeWorld(root);
const preferences = join(world.data, "preferences.json");
try {
  writeFileSync(
    preferences,
    JSON.stringify({ rom: world.discs.colosseum, games: { xd: { rom: world.discs.xd } } }),
  );
  const launcher = await openLauncher(world);
  try {
    // The install and setup calls name no game, so each game has to be selected first and the
    // steps awaited one by one.
    await launcher.page.evaluate(`(async () => {
      await teko.setupGuideSeen();
      for (const game of ["xd", "colosseum"]) {
        await teko.selectGame(game);
        await teko.installPort();
        await teko.setupGame();
      }
    })()`);
  } finally {
    await launcher.close();
  }
} catch (error) {
  // Keeps the bare reason: of "page.evaluate: Error: No tools. See the activity log" it leaves "No
  // tools."
  const [reason] = (error as Error).message.replace(/^.*Error: /, "").split(/ See the activity log|\n/);
  console.error(`The generated world's game can't be built here. ${reason}`);
  // Sets the code without exiting yet, so that the world is still closed; the exit comes after
  // that, before anything is packed.
  process.exitCode = 1;
} finally {
  await world.close();
}
if (process.exitCode) process.exit();

const { installId: _ownToEach, ...chosen } = JSON.parse(readFileSync(preferences, "utf8"));
const data = join(root, "launcher");
const leftOver = readdirSync(data).filter(
  (name) => isElectrons(name) || ["preferences.json", "logs", "game-link", "title-logos"].includes(name),
);
const samples = readdirSync(root, { recursive: true, encoding: "utf8" }).filter((name) =>
  name.endsWith(".sample"),
);
for (const path of [
  ...leftOver.map((name) => join("launcher", name)),
  ...samples,
  "home",
  "app",
  "resources",
])
  rmSync(join(root, path), { recursive: true, force: true });
// The port leaves the files before pack lists them, so unpack doesn't copy it with the rest;
// livedInWorld copies it from here afresh each time.
renameSync(join(root, "port"), join(folder, "port"));
pack(folder, chosen);
