/** The models, pictures and cry in the folder of a pack's Pokémon, each tried before the game gets it. */
import { join } from "node:path";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { fileMemory } from "../../main/files/file-memory.ts";
import { attempt, isThere } from "../../main/files/files.ts";
import { readCry } from "../cry.ts";
import { type LookFiles, looksOf } from "../models/made-looks.ts";
import { FILES, type Looks } from "../pack-pokemon.ts";
import { readPackFile, withFile } from "./pack-files.ts";

function tryModel(bytes: Uint8Array): void {
  if (!attempt(() => parseModel(bytes))) throw new Error("isn't a battle model in Colosseum's layout");
}

const KINDS = {
  pkx: { mostMb: 16, check: tryModel },
  png: { mostMb: 8, check: decodePng },
  wav: { mostMb: 2, check: readCry },
};

/** Every list and every play asks for all packs anew. */
const passed = fileMemory<boolean>();

function isGood(root: string, file: string): boolean {
  if (!isThere(file)) return false;
  return passed(file, () => {
    const { mostMb, check } = KINDS[file.slice(-3) as keyof typeof KINDS];
    const bytes = readPackFile(root, file, mostMb);
    if (bytes) withFile(file, () => check(bytes));
    return bytes !== null;
  });
}

/** Shiny and female files are variants: the game would never show one without the usual file. */
const NEEDS = {
  modelShiny: "model",
  modelFemale: "model",
  modelFemaleShiny: "modelFemale",
  bodyShiny: "body",
  faceShiny: "face",
} as const;

/** The folder's own looks over those it `inherits`. */
export function packLooks(root: string, folder: string, inherits: Looks): Looks {
  const files: LookFiles = Object.fromEntries(
    Object.entries(FILES)
      .map(([key, name]) => [key, join(folder, name)] as const)
      .filter(([, file]) => isGood(root, file)),
  );
  for (const key of Object.keys(NEEDS) as (keyof typeof NEEDS)[])
    if (files[key] && !files[NEEDS[key]])
      throw new Error(`${FILES[key]} needs a ${FILES[NEEDS[key]]} beside it.`);
  const own = looksOf(files);
  const { body, bodyShiny } = files.body ? own.pictures : inherits.pictures;
  const { face, faceShiny } = files.face ? own.pictures : inherits.pictures;
  return {
    ...(files.model ? own : inherits),
    pictures: { body, bodyShiny, face, faceShiny },
    cry: own.cry ?? inherits.cry,
  };
}
