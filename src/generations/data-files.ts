/** The later generations' data files, each read when it is first asked for and shared from then on. Not for the page. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { getEnvironmentData, setEnvironmentData } from "node:worker_threads";
import type {
  ColosseumFile,
  Fairy,
  FairyFile,
  Generation,
  GenerationFile,
  ItemsFile,
  Learnset,
  Table,
  TrainerSets,
  TransferFile,
} from "./data-types.ts";

const FOLDER = "generation-data";

const held = new Map<string, unknown>();

/** Names the folder for this thread and for every worker started after it. */
export function useGenerationData(folder: string): void {
  setEnvironmentData(FOLDER, folder);
  held.clear();
}

/** Run from its source, as tests and tools do, the launcher finds the files beside this module. */
export function generationDataFolder(): string {
  const named = getEnvironmentData(FOLDER);
  return typeof named === "string" ? named : join(import.meta.dirname, "data");
}

/** The files ship with the launcher, and its tests hold them to their form. */
const read = <Content>(name: string): Content =>
  JSON.parse(readFileSync(join(generationDataFolder(), name), "utf8"));

function once<Content>(name: string, make = (): Content => read(name)): Content {
  if (!held.has(name)) held.set(name, make());
  return held.get(name) as Content;
}

/** A generation's colosseum file, laid over the one it inherits. */
function loadColosseum(generation: number): ColosseumFile {
  const name = `gen${generation}-colosseum.json`;
  return once(name, () => {
    const own = read<Partial<ColosseumFile>>(name);
    const under = own.inherits === undefined ? undefined : loadColosseum(own.inherits);
    return {
      ...under,
      ...own,
      moves: { ...under?.moves, ...own.moves },
      oldMoves: { ...under?.oldMoves, ...own.oldMoves },
      abilities: { ...under?.abilities, ...own.abilities },
      evolutionItems: { ...under?.evolutionItems, ...own.evolutionItems },
      evolutionPlaces: { ...under?.evolutionPlaces, ...own.evolutionPlaces },
    };
  });
}

export function load(generation: number): Generation {
  const name = `gen${generation}.json`;
  return once(name, () => ({ ...read<GenerationFile>(name), colosseum: loadColosseum(generation) }));
}

export const loadFairy = (): Fairy =>
  once("fairy.json", () => ({ ...read<FairyFile>("fairy.json"), colosseum: read("fairy-colosseum.json") }));

/** For each new move, the name of the game's move whose trainer AI it is judged by. */
export const loadMoveAi = (): Table<string> => once<{ moves: Table<string> }>("move-ai.json").moves;

/** By National or form number, for generation 3, 4, 6 or 7. */
export const loadLearnsets = (generation: number): Table<Learnset> =>
  once<{ species: Table<Learnset> }>(`gen${generation}-learnsets.json`).species;

export const loadItems = (generation: number): ItemsFile => once(`gen${generation}-items.json`);

/** By the game's item number, from 548 on. */
export const loadItemPrices = (): Table<number> => once<{ prices: Table<number> }>("item-prices.json").prices;

export const loadTransfer = (): TransferFile => once("gen4-transfer.json");

export const loadTrainerSets = (): TrainerSets => once("trainer-sets.json");

type StoryShadow = { species: number; level: number; gauge: number; revers?: number };

/** Each game's story Shadow Pokémon by Shadow id. */
export const loadShadowStory = (): Record<"colosseum" | "xd", Table<StoryShadow>> =>
  once("shadow-story.json");
