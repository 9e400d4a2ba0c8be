import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { makeWorld } from "../world/index.ts";
import { buildLauncher, buildShell } from "./build.ts";
import { launch } from "./launch.mjs";

/** `npm run world`: the launcher in a generated world, where every button can be pressed without a disc. */

await Promise.all([buildLauncher(), buildShell()]);
const folder = mkdtempSync(join(tmpdir(), "launcher-world-"));
const world = await makeWorld(folder);
console.log(`The discs of this world lie in ${join(world.home, "Discs")}.`);
process.exitCode = await launch({
  app: world.app,
  args: [`--user-data-dir=${world.data}`, ...world.args, ...process.argv.slice(2)],
  env: { ...process.env, ...world.env },
});
await world.close();
rmSync(folder, { recursive: true, force: true });
