import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";
import useScratch from "../world/scratch.ts";
import { buildLauncher } from "./build.ts";
import { SHOTS } from "./taking.ts";

/**
 * `npm run shots`: pictures of every page, settings tab and dialog into `shots`. Each file of tools/shots is a
 * scene, played in a folder of its own; names after `--` play only those.
 */

type Scene = { scene(folder: string): Promise<void> };

const scenes = join(import.meta.dirname, "shots");
const wanted = process.argv.slice(2);

await buildLauncher();
const removeScratch = useScratch();
for (const file of readdirSync(scenes)) {
  if (wanted.length && !wanted.includes(basename(file, ".ts"))) continue;
  const { scene }: Scene = await import(pathToFileURL(join(scenes, file)).href);
  const folder = mkdtempSync(join(tmpdir(), "scene-"));
  await scene(folder);
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
removeScratch();
console.log(`The pictures are in ${SHOTS}.`);
