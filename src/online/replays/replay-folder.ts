import { existsSync, readdirSync, rmSync, statSync, unlinkSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { textWhenFree } from "../../main/files/busy-files.ts";
import { fileMemory } from "../../main/files/file-memory.ts";
import { attempt, isSyncMetadata } from "../../main/files/files.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { recordIn } from "../../rules/strangers-json.ts";
import type { AnyRecord } from "../../rules/values.ts";
import type { Recorder } from "./recorder.ts";
import {
  EXTENSION,
  fileName,
  KIND,
  MAX_BYTES,
  NO_REPLAY,
  parse,
  type Replay,
  type ReplaySummary,
  summary,
} from "./replay-file.ts";

/** The replays folder: the newest battles, and all that the player keeps. */

/** How many replays stay that the player hasn't kept. */
export const KEEP = 50;

export type ReplayRow = { file: string; name: string } & (
  | (ReplaySummary & { savedAt: string })
  | { error: string; savedAt?: string }
);

const write = (file: string, replay: object): void => writeWhole(file, `${JSON.stringify(replay)}\n`);
const jsonIn = (file: string): AnyRecord => recordIn(textWhenFree(file));

export function read(file: string): Replay {
  const found = attempt(() => statSync(file));
  if (!found) throw new Error("That replay is no longer there.");
  // Reading a pipe or a device would never end.
  if (!found.isFile()) throw new Error(NO_REPLAY);
  if (found.size > MAX_BYTES) throw new Error("That file is too large to be a replay.");
  const replay = parse(textWhenFree(file));
  if ("error" in replay) throw new Error(replay.error);
  return replay;
}

/** The list is read after every battle and every change to it. */
const summaries = fileMemory<ReplaySummary>();

function rowsOf(file: string): ReplayRow[] {
  const row: { file: string; name: string; savedAt?: string } = { file, name: basename(file) };
  try {
    const found = statSync(file);
    if (!found.isFile()) return [];
    row.savedAt = found.mtime.toISOString();
    if (found.size > MAX_BYTES) throw new Error("Too large to be a replay.");
    const told = summaries(file, () => summary(read(file)));
    return [{ ...row, ...told, savedAt: told.savedAt ?? row.savedAt }];
  } catch (error) {
    return [{ ...row, error: asError(error).message }];
  }
}

const filesIn = (folder: string): string[] =>
  (attempt(() => readdirSync(folder)) ?? [])
    .filter((name) => name.endsWith(EXTENSION) && !isSyncMetadata(name))
    .map((name) => join(folder, name));

/** Has `list` remember the replays, which would hold the window when it reads them all at once. */
export async function readAhead(folder: string): Promise<void> {
  const giveWay = givingWay();
  for (const file of filesIn(folder)) {
    await giveWay();
    rowsOf(file);
  }
}

/** Newest first. */
export const list = (folder: string): ReplayRow[] =>
  filesIn(folder)
    .flatMap(rowsOf)
    .sort(({ savedAt: a = "" }, { savedAt: b = "" }) => Number(a < b) - Number(a > b));

/** From while the clock was ahead: as the newest for good, such replays would have every later one deleted at once. */
const isAhead = ({ savedAt = "" }: ReplayRow): boolean => savedAt > new Date().toISOString();

/** Gives the files it deleted. One that can't be read is left for the player to judge. */
const prune = (folder: string, keep = KEEP): string[] =>
  list(folder)
    .filter((row) => !("error" in row) && !row.kept)
    .sort((a, b) => Number(isAhead(a)) - Number(isAhead(b)))
    .slice(keep)
    .map(({ file }) => file)
    .filter((file) => attempt(() => rmSync(file)) !== null);

function freeFile(folder: string, name: string): string {
  let file = join(folder, name);
  for (let number = 2; existsSync(file); number++) {
    file = join(folder, `${name.slice(0, -EXTENSION.length)} (${number})${EXTENSION}`);
  }
  return file;
}

/** Gives the file, or null when there is nothing to keep yet. */
export function save(folder: string, recorder: Recorder, keep = KEEP): string | null {
  const replay = recorder.replay();
  if (!replay) return null;
  const file = recorder.file ?? freeFile(folder, fileName(replay));
  // The player may have kept it while its set went on, also one that can't be read now.
  write(file, { ...replay, kept: existsSync(file) && attempt(() => jsonIn(file).kept) !== false });
  recorder.file = file;
  prune(folder, keep);
  return file;
}

export function inFolder(folder: string, file: string): string | null {
  const path = resolve(file);
  return dirname(path) === resolve(folder) && path.endsWith(EXTENSION) ? path : null;
}

function ownFile(folder: string, file: string): string {
  const path = inFolder(folder, file);
  if (!path) throw new Error("That replay isn't in the replays folder.");
  return path;
}

export function setKept(folder: string, file: string, kept: boolean): void {
  const path = ownFile(folder, file);
  const replay = jsonIn(path);
  if (replay.kind !== KIND) throw new Error(NO_REPLAY);
  write(path, { ...replay, kept });
}

export function remove(folder: string, file: string): void {
  const path = ownFile(folder, file);
  // `rmSync` takes a file that it may not remove for a folder, and fails with words about that.
  if (existsSync(path)) unlinkSync(path);
}

/** A battle is told by its games, as text. */
const battleOf = (replay: AnyRecord): string => JSON.stringify(replay.games);

/** Gives what brings one file after another into the folder, which is listed only once for all of them. */
export function importing(folder: string): (source: string) => { file: string; added: boolean } {
  let rows: ReplayRow[] | undefined;
  /** Joins the folder kept, unless its battle is there already. */
  return (source) => {
    const checked = read(source);
    const replay = jsonIn(source);
    rows ??= list(folder);
    // Only those that went alike are read whole.
    const told = JSON.stringify(summary(checked).games);
    const known = rows.find(
      (row) =>
        !("error" in row) &&
        JSON.stringify(row.games) === told &&
        battleOf(jsonIn(row.file)) === battleOf(replay),
    );
    if (known) {
      if (jsonIn(known.file).kept !== true) setKept(folder, known.file, true);
      return { file: known.file, added: false };
    }
    const file = freeFile(folder, fileName(checked));
    write(file, { ...replay, kept: true });
    rows.push(...rowsOf(file));
    return { file, added: true };
  };
}
