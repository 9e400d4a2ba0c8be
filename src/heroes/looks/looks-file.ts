import { join } from "node:path";
import { storedRecord } from "../../main/files/stored-record.ts";
import { dataFolder } from "../../main/folders.ts";
import { type Looks, normalizeLooks } from "./looks-record.ts";

const stored = storedRecord({
  file: () => join(dataFolder(), "hero-looks.json"),
  name: "The heroes' colours",
  // The page keeps what it was told first, so a later good read must not let its defaults over the file.
  editedElsewhere: true,
});

/** The defaults in place of a file that can't be read; the next save sets that file aside. */
export const readLooks = (): Looks => normalizeLooks(stored.read());

export const { unreadFile } = stored;

/** Answers the looks as they are kept. */
export function saveLooks(looks: unknown): Looks {
  const kept = normalizeLooks(looks);
  stored.write(kept);
  return kept;
}
