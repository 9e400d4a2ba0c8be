/** Packs come from strangers: only files of known names and sane sizes are read, and none outside the packs folder. */
import { existsSync, readdirSync, realpathSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { readWhenFree } from "../../main/files/busy-files.ts";
import { attempt, inside, isThere } from "../../main/files/files.ts";
import { asError, type TaskError } from "../../main/tasks/task-error.ts";
import { ENTRY_FILE } from "../pack-pokemon.ts";

const MB = 1024 * 1024;
const MOST_JSON_MB = 1;
const LEADS_OUT = "is a link that leads out of the packs folder";

/** Whether a path, with all its links followed, is still in the packs folder. */
export const staysIn = (root: string, path: string): boolean =>
  inside(realpathSync(root), realpathSync(path));

export const linkedOut = (): string => `This folder ${LEADS_OUT}.`;

/** Does something with a file, and puts its name in front of the reason when that fails. */
export function withFile<Result>(file: string, use: () => Result): Result {
  try {
    return use();
  } catch (thrown) {
    const { code, message }: TaskError = asError(thrown);
    throw new Error(`${basename(file)} ${code ? `can't be read (${code})` : message}.`);
  }
}

/** Null where there is no such file. */
export function readPackFile(root: string, file: string, mostMb: number): Buffer | null {
  return withFile(file, () => {
    if (!isThere(file)) return null;
    if (!staysIn(root, file)) throw new Error(LEADS_OUT);
    const found = statSync(file);
    if (!found.isFile()) throw new Error("isn't a file");
    if (found.size > mostMb * MB) throw new Error(`is over ${mostMb} MB`);
    return readWhenFree(file);
  });
}

export function readPackJson(root: string, file: string): unknown {
  const bytes = readPackFile(root, file, MOST_JSON_MB);
  if (!bytes) return undefined;
  try {
    // The decoder drops the mark that Notepad begins a file with.
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch (error) {
    throw new Error(`${basename(file)} isn't valid JSON (${asError(error).message}).`);
  }
}

/** By name, the same on every computer. A folder that can't be listed fails: it isn't empty. */
export function foldersIn(folder: string): string[] {
  if (!isThere(folder)) return [];
  return readdirSync(folder)
    .filter((name) => !name.startsWith(".") && attempt(() => statSync(join(folder, name)).isDirectory()))
    .sort();
}

export const entriesIn = (pack: string): string[] =>
  foldersIn(pack).filter((name) => existsSync(join(pack, name, ENTRY_FILE)));
