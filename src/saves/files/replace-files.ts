import { mkdirSync, rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { writeNew, writeWhole } from "../../main/files/atomic-file.ts";
import { contentOf, renameOver, whenFree } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";

export type CardFile = {
  name: string;
  data: Uint8Array;
  /** When its content was written, where that isn't now. */
  time?: Date;
};

type Options = {
  /** What is done, in the temporary names: none of them is a card file's. */
  purpose: "restore" | "import";
  /** What to say when the card couldn't be put back after a failure. */
  notPutBack: (reason: string) => string;
};

/**
 * Puts files onto a card, all or none: each is on the drive under a temporary name before the first takes its
 * place. They do so in the order given; a save's `.dat` goes last, as the game finds a save by it.
 */
export function replaceFiles(card: string, files: CardFile[], { purpose, notPutBack }: Options): void {
  mkdirSync(card, { recursive: true });
  const temporary = (name: string) => join(card, `.${name}.${purpose}-${process.pid}`);
  const replaced: { file: string; old: Uint8Array | null }[] = [];
  try {
    for (const { name, data, time } of files) {
      rmSync(temporary(name), { force: true });
      writeNew(temporary(name), data, 0o600);
      if (time) attempt(() => utimesSync(temporary(name), time, time));
    }
    for (const { name } of files) {
      const file = join(card, name);
      const old = contentOf(file);
      renameOver(temporary(name), file);
      replaced.push({ file, old });
    }
  } catch (error) {
    try {
      for (const { file, old } of replaced.reverse()) {
        if (old) writeWhole(file, old, { mode: 0o600, temporary: `${file}.${process.pid}.back` });
        else whenFree(() => rmSync(file, { force: true }));
      }
    } catch (failure) {
      throw new Error(notPutBack((failure as Error).message), { cause: error });
    }
    throw error;
  } finally {
    for (const { name } of files) attempt(() => rmSync(temporary(name), { force: true }));
  }
}
