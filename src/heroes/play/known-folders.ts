/**
 * A made folder's name is a digest of the disc's models, which takes a thread and many megabytes to work out. While
 * the disc image is the very same file, the folder that it led to last time is taken without that.
 */
import { mkdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { attempt, namesIn, readRecord } from "../../main/files/files.ts";
import { playFolder } from "../../play/run.ts";
import { BUILDER } from "../builder.ts";
import { isMade } from "../made-once.ts";

/** `besides` is all else that the folder is made from; `name` is the note's, where the root's own says too little. */
type Place = { rom: string; root: string; besides?: string; name?: string };

function stampOf(rom: string): string {
  const { ino, size, mtimeMs, ctimeMs } = statSync(rom);
  return [BUILDER, rom, ino, size, mtimeMs, ctimeMs].join(":");
}

export async function knownFolder(
  { rom, root, besides = "", name = basename(root) }: Place,
  find: () => Promise<string>,
): Promise<string> {
  const note = join(playFolder(), `${name}.json`);
  const stamp = attempt(() => stampOf(rom) + besides);
  const last = readRecord(note);
  const key = stamp && last?.stamp === stamp && namesIn(root).find((found) => found === last.key);
  if (key && isMade(join(root, key))) return join(root, key);

  const folder = await find();
  // Without the note the next play only takes the long way again.
  attempt(() => {
    mkdirSync(playFolder(), { recursive: true });
    writeWhole(note, JSON.stringify({ stamp, key: basename(folder) }));
  });
  return folder;
}
