/*
 * Works out the text of the learnset files, the generation files, the Fairy file and the
 * TypeScript tables. `madeFiles` first makes the learnsets of four generations, from which all the
 * rest follows, and returns texts by path without writing. Only running the module as a program
 * writes them, so a test can import it and compare.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { GenerationFile, Learnset, Table } from "../src/generations/data-types.ts";
import { jsonLines } from "./data/json-lines.ts";
import { fairyLearnsets, LEARNSET_GENERATIONS, makeLearnsets } from "./data/learnset-files.ts";
import { makeTables } from "./data/learnset-tables.ts";
import { ROOT } from "./setup.mjs";

/** `npm run data`: makes again everything that says which moves a Pokémon can know. */

const DATA = "src/generations/data";
const SOURCE = "Pokémon Showdown's data, through @pkmn/dex (MIT; see NOTICE.txt). Made by `npm run data`.";

const readData = <Content>(name: string): Content => JSON.parse(readFileSync(join(ROOT, DATA, name), "utf8"));

/** A generation file repeats its learnset file's machine and tutor moves. */
function withTaughtMoves(file: GenerationFile, learnsets: Table<Learnset>): GenerationFile {
  const species = Object.entries(file.species).map(([number, entry]) => {
    // A species without taught moves gets empty lists, which replace whatever its entry held
    // before.
    const { tm = [], tutor = [] } = learnsets[number] ?? {};
    return [number, { ...entry, tm, tutor }];
  });
  return { ...file, species: Object.fromEntries(species) };
}

/** What each made file should hold, by its path in the project. */
export async function madeFiles(): Promise<Record<string, string>> {
  const learnsets = {
    3: await makeLearnsets(3),
    4: await makeLearnsets(4),
    6: await makeLearnsets(6),
    7: await makeLearnsets(7),
  };
  const fairy = fairyLearnsets(learnsets[6]);
  // Only `levelUp` and `learnsets` are replaced; the file's other keys are read back and kept.
  const files: Record<string, string> = {
    [`${DATA}/fairy.json`]: jsonLines({ ...readData<object>("fairy.json"), ...fairy }),
  };
  for (const generation of LEARNSET_GENERATIONS) {
    const species = learnsets[generation];
    files[`${DATA}/gen${generation}-learnsets.json`] = jsonLines({ source: SOURCE, species });
    const name = `gen${generation}.json`;
    // Generation 3 has no file of its own to update, only learnsets.
    if (generation > 3) files[`${DATA}/${name}`] = jsonLines(withTaughtMoves(readData(name), species));
  }
  for (const [name, text] of Object.entries(makeTables(learnsets, fairy))) {
    files[`src/learnsets/tables/${name}-learnsets.ts`] = text;
  }
  return files;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? "").href) {
  const files = Object.entries(await madeFiles());
  for (const [path, text] of files) writeFileSync(join(ROOT, path), text);
  console.log(`Made ${files.length} files.`);
}
