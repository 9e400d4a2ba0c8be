import { attempt } from "../../main/files/files.ts";
import { answerWith } from "../../main/workers/answer.ts";
import { type SpriteSet, spriteStore } from "./sprite-store.ts";

const operations = {
  /** A bad picture is passed over: the main process meets it again, and knows whose it is. */
  keep(folder: string, all: SpriteSet["sprites"][]): void {
    const store = spriteStore(folder);
    for (const sprites of all) attempt(() => store(sprites));
  },
};

export type SpriteOperations = typeof operations;

answerWith(operations);
