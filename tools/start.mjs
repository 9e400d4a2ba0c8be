import { readFileSync } from "node:fs";
import { join } from "node:path";
import { FOR_WORLD, installPackages, lackingPrograms, NO_WORLD, ROOT, runTool } from "./setup.mjs";

/**
 * `npm start`: opens the launcher, also on a machine where nothing is installed yet. While no release of the games is
 * pinned it could build nothing, so it opens in the generated world; `--real` keeps it on this computer's own folders.
 */

const given = process.argv.slice(2);
const args = given.filter((arg) => arg !== "--real");

const isPinned = () =>
  ["game-release.json", "xd-release.json"].some(
    (name) => JSON.parse(readFileSync(join(ROOT, "src/settings/data", name), "utf8")).commit,
  );

/** @param {string} why */
function sayWhyReal(why) {
  console.log(`${why}, so the launcher opens on this computer's own folders.`);
}

/** @returns {Promise<number | undefined>} how the launcher ended, unless there is no world to open it in */
async function openInWorld() {
  if (process.platform !== "linux")
    return void sayWhyReal("The generated world's game is built on Linux only");
  const lacking = await lackingPrograms(FOR_WORLD);
  if (lacking) return void sayWhyReal(`The generated world's game can't be built without ${lacking}`);
  const code = await runTool("tools/lived-in.ts", args);
  return code === NO_WORLD ? void sayWhyReal("The generated world could not be made") : code;
}

await installPackages();
const ended = given.includes("--real") || isPinned() ? undefined : await openInWorld();
process.exitCode = ended ?? (await runTool("tools/launch.ts", args));
