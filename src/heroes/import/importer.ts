/** The imported characters as the main process reaches them. */
import { dataFolder } from "../../main/folders.ts";
import { jobWorker } from "../../main/workers/workers.ts";
import { setImported } from "../catalogue/catalogue.ts";
import type { CharacterEntry } from "./character.ts";
import type { ImportOperations } from "./model-import.worker.ts";
import { characterStore } from "./store.ts";

export const characters = () => characterStore(dataFolder());

/** Also tells the catalogue of them: the looks may name one. */
export function importedCharacters(): CharacterEntry[] {
  const imported = characters().list();
  setImported(imported);
  return imported;
}

export const importer = jobWorker<ImportOperations>({
  name: "model-import",
  ended: "The work on the model stopped before it was done. It may be too large for this computer's memory.",
});
