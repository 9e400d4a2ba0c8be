import { statSync } from "node:fs";
import { join } from "node:path";
import { attempt, fileState, namesIn } from "../../main/files/files.ts";
import { ENTRY_FILE, pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";

const timeOf = (path: string): number => attempt(() => statSync(path).mtimeMs) ?? 0;

const pathsIn = (folder: string): string[] =>
  namesIn(folder)
    .sort()
    .map((name) => join(folder, name));

/** Changes when a pack comes or goes, and when a Pokémon does inside one or is edited there. */
export function packsTimes(): number[] {
  const folder = pokemonPacksDirectory();
  const packs = pathsIn(folder);
  const pokemon = packs.flatMap(pathsIn).map((entry) => join(entry, ENTRY_FILE));
  return [folder, ...packs, ...pokemon].map(timeOf);
}

/** Changes with every file of a pack's Pokémon too: one whose picture or model can't be read isn't there to play. */
export function packsState(): string[] {
  const folder = pokemonPacksDirectory();
  const packs = pathsIn(folder);
  return [folder, ...packs, ...packs.flatMap(pathsIn).flatMap(pathsIn)].map(fileState);
}
