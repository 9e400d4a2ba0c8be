import { statSync } from "node:fs";
import { join } from "node:path";
import { attempt, namesIn } from "../../main/files/files.ts";
import { pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";

const timeOf = (path: string): number => attempt(() => statSync(path).mtimeMs) ?? 0;

/** Changes when a pack comes or goes, and when a Pokémon does inside one. */
export function packsTimes(): number[] {
  const folder = pokemonPacksDirectory();
  return [
    folder,
    ...namesIn(folder)
      .sort()
      .map((pack) => join(folder, pack)),
  ].map(timeOf);
}
