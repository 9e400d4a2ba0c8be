import { writeFileSync } from "node:fs";
import type { GameId } from "../../src/settings/games.ts";
import { discImage } from "../discs/disc.ts";
import { archive, type Entry } from "../discs/fsys.ts";

/** Writes a disc of just these archives: each a battle model file alone, or entries. Answers its path. */
export function writeHeroDisc(
  path: string,
  game: GameId,
  archives: Record<string, Uint8Array | Entry[]>,
): string {
  const files = Object.entries(archives).map(([name, held]) => [
    name,
    archive(Array.isArray(held) ? held : [{ data: held }]),
  ]);
  writeFileSync(path, discImage({ game, files: Object.fromEntries(files) }));
  return path;
}
