import { tmpdir } from "node:os";
import { join } from "node:path";
import { makeWorld, putFullDiscs } from "../world/index.ts";
import useScratch from "../world/scratch.ts";
import { buildLauncher } from "./build.ts";
import { launchIn } from "./launch-in.ts";

/** `npm run world`: the launcher at its very first start in a generated world, where every button can be pressed. */

await buildLauncher();
const removeScratch = useScratch();
const world = await makeWorld(join(tmpdir(), "world"));
await putFullDiscs(world);
console.log(`The discs of this world lie in ${join(world.home, "Discs")}.`);
process.exitCode = await launchIn(world);
await world.close();
removeScratch();
