import { FOR_WORLD, installPackages, installPrograms, runTool } from "./setup.mjs";

/** `node tools/run.mjs tools/<tool>.ts [arguments]`, also on a machine where nothing is installed yet. */

const [tool = "", ...args] = process.argv.slice(2);
await installPackages();
await installPrograms(FOR_WORLD);
process.exitCode = await runTool(tool, args);
