import { installPackages, runTool } from "./setup.mjs";

/** `npm run package`, which needs neither a compiler nor a browser. */

await installPackages();
process.exitCode = await runTool("tools/package.ts");
