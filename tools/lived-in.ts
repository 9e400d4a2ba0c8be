import { existsSync } from "node:fs";
import { join } from "node:path";
import { buildLauncher } from "./build.ts";
import { hasDisplay } from "./display.mjs";
import { NO_WORLD, ROOT } from "./setup.mjs";

/** The launcher in the lived-in world that is kept between runs; LAUNCHER_WORLD names another folder for it. */

const folder = process.env.LAUNCHER_WORLD ?? join(ROOT, ".world");

// The world's modules load while the launcher is built.
const [{ livedInWorld }, { launchIn }, { default: useScratch }] = await Promise.all([
  import("../world/home/lived-in.ts"),
  import("./launch-in.ts"),
  import("../world/scratch.ts"),
  buildLauncher(),
]);
if (!existsSync(folder))
  console.log("Making a world with two discs, their games and saves. That takes a moment, once.");
const removeScratch = useScratch();
const world = await livedInWorld(folder, { firstPlay: true }).catch((error: Error) => {
  console.error(error.message);
  process.exit(NO_WORLD);
});
console.log(
  `No release of the games is pinned yet, so the launcher opens in a generated world, kept in ${folder} (npm start -- --real opens it on this computer's own folders). Its games have no window: press Stop game to end one.`,
);
try {
  if (hasDisplay()) process.exitCode = await launchIn(world);
  else await (await import("./tour.ts")).tour(world);
} finally {
  await world.close();
  removeScratch();
}
