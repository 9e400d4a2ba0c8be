import { launch } from "./launch.mjs";
import { installPackages, runTool } from "./setup.mjs";

/** `npm start`: opens the launcher, also on a machine where nothing is installed yet. */

await installPackages();
process.exitCode = (await runTool("tools/build.ts")) || (await launch({ args: process.argv.slice(2) }));
