import { readFileSync, writeFileSync } from "node:fs";
import { basename, join, relative } from "node:path";
import { deserialize } from "node:v8";
import type { GameId } from "../../src/settings/games.ts";
import { madeOnce, runApart } from "../cache/cache.ts";
import { fingerprint, modulesEnding, WORLD } from "../cache/sources.ts";
import { assembleDisc } from "./assemble.ts";
import type { DiscPart } from "./disc-part.ts";

const makePart = (file: string): Promise<string> =>
  madeOnce(relative(WORLD, file).replace(/[\\/]/g, "-"), fingerprint([file]), (folder) =>
    runApart(new URL("./make-part.ts", import.meta.url), file, folder),
  );

let parts: Promise<string[]> | undefined;

/**
 * The path of a game's whole disc, with all that the world's `*.disc.ts` put on it. Everyone shares this one file:
 * copy it before changing it.
 */
export async function fullDisc(game: GameId): Promise<string> {
  parts ??= Promise.all(modulesEnding(".disc.ts").map(makePart));
  const folders = await parts;
  const print = fingerprint(
    [join(import.meta.dirname, "assemble.ts")],
    folders.map((path) => basename(path)),
  );
  const made = await madeOnce(`disc-${game}`, print, async (folder) => {
    const all = folders.map((part): DiscPart => deserialize(readFileSync(join(part, game))));
    writeFileSync(join(folder, "disc.iso"), assembleDisc(game, all));
  });
  return join(made, "disc.iso");
}
