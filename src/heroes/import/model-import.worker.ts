/*
 * Does the heavy work on imported models away from the main process, which calls it through the
 * type of the operations object. An import reads the file, converts it, checks the result and
 * saves it, in that order, so a conversion that throws leaves nothing in the store.
 */
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { answerWith } from "../../main/workers/answer.ts";
import type { CharacterEntry } from "./character.ts";
import { checkStands, convert } from "./convert/convert.ts";
import { turnRound } from "./current-model.ts";
import { characterStore, labelOf } from "./store.ts";
import { storyFolder } from "./story/story-folder.ts";

/** The reading and the keeping are done here too: a model can be many megabytes. */
function importCharacter(file: string, data: string): Promise<CharacterEntry> {
  const glb = readFileSync(file);
  const conversion = checkStands(convert(glb));
  return characterStore(data).save({ label: labelOf(basename(file)), glb, ...conversion });
}

const operations = { importCharacter, storyFolder, turnRound };
export type ImportOperations = typeof operations;

answerWith(operations);
