import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { open, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isHeld, renameRetrying, SCANNED, textWhenFree } from "../../main/files/busy-files.ts";
import { attempt, isThere, namesIn } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { followed } from "../../main/portable.ts";
import { outOfSpace } from "../../main/programs/failure-lines.ts";
import { retrying, sleep } from "../../main/retry.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { recordOf } from "../../rules/values.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { noteMade } from "./added-files.ts";
import { carryRoms, removeKeepingRoms } from "./keep-discs.ts";
import { type BuildRecord, identity, matchesSource } from "./versions.ts";

/**
 * A build that fails, or that the launcher doesn't live to see end, leaves the game as it was: the old
 * build waits beside the new one, and a journal says so until one of them is whole and in place.
 */

type Journal = { directory: string; previous: string };

type Options = {
  /** The folder for save backups. */
  backups: string;
  source: GameRelease;
  /** The tool set the build runs with; null for the player's own tools. */
  toolFolder: string | null;
  /** Renames the build folder, keeping a memory card that lies inside it in its place. */
  moveBuild: (build: string, destination: string, saveDir: string, backups: string) => Promise<unknown>;
};

export const buildFolder = (root: string) => join(root, "build");
const journalFile = (root: string) => join(root, "build.launcher-transaction.json");

/** Writes a file through to the drive, so that it holds when the power goes in the next moment. */
async function writeThrough(file: string, text: string, flags: "w" | "wx"): Promise<void> {
  const handle = await open(file, flags);
  try {
    await handle.writeFile(text);
    await handle.sync();
  } finally {
    await handle.close();
  }
}

async function startJournal(root: string, journal: Journal): Promise<void> {
  const file = journalFile(root);
  try {
    await writeThrough(file, JSON.stringify(journal), "wx");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") {
      // A full drive leaves half a journal, which would stop every later build.
      await rm(file, { force: true });
      throw error;
    }
    throw new Error(
      "An earlier build in this folder was interrupted. Restart the launcher to get that game back, then try again.",
      { cause: error },
    );
  }
}

/** A virus scanner that looks at a fresh file must not undo the build. */
const endJournal = (root: string): Promise<void> =>
  retrying(() => rm(journalFile(root), { force: true }), SCANNED);

/** Runs `compile` so that a failure gives the old build back. */
export async function buildSafely<T>(
  root: string,
  saveDir: string,
  compile: () => Promise<T>,
  { backups, source, toolFolder, moveBuild }: Options,
): Promise<T> {
  const build = buildFolder(root);
  const previous = `${build}.previous-${randomUUID()}`;
  const hadBuild = isThere(build);
  if (hadBuild) await startJournal(root, { directory: build, previous });
  try {
    if (hadBuild) {
      await moveBuild(build, previous, saveDir, backups);
      await carryRoms(previous, build).catch(() => {});
    }
    const result = await compile();
    const program = binaryPath(root, process.platform, source.game);
    if (!existsSync(program)) {
      throw new Error("Setup finished without a playable game. Please retry.");
    }
    if (!matchesSource(root, source)) throw new Error("Game files changed during setup. Please retry.");
    await flush(program);
    await writeRecord(build, {
      ...identity(process.platform, process.arch, source),
      toolRoot: toolFolder,
      builtAt: new Date().toISOString(),
    });
    await noteMade(build);
    await endJournal(root);
    return result;
  } catch (error) {
    if (hadBuild) {
      // The journal stays then, and the next start brings the old build back.
      await bringBack(root, previous, "failed").catch((reason: Error) =>
        log(`Your previous game comes back when the launcher next starts: ${reason.message}`),
      );
    } else if (outOfSpace(asError(error))) {
      // Half a game gives its room back: on a full drive no program could save.
      await removeKeepingRoms(build).catch(() => {});
    }
    throw error;
  }
}

async function sync(file: string): Promise<void> {
  const handle = await open(file, process.platform === "win32" ? "r+" : "r");
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/**
 * When the power goes, the record must not be there without the game it tells of. A program that something
 * else keeps open all the while is good all the same.
 */
export async function flush(program: string, write = sync, wait = sleep): Promise<void> {
  try {
    await retrying(() => write(program), { ...SCANNED, wait, permanent: (error) => !isHeld(error) });
  } catch (error) {
    if (!isHeld(error as NodeJS.ErrnoException)) throw error;
  }
}

async function writeRecord(build: string, record: BuildRecord): Promise<void> {
  const file = join(build, "launcher-build.json");
  await writeThrough(`${file}.tmp`, JSON.stringify(record, null, 2), "w");
  await renameRetrying(`${file}.tmp`, file);
}

/** Puts the old build in its place again, keeping the new output beside it, and only then ends the journal. */
async function bringBack(root: string, previous: string, why: "failed" | "interrupted"): Promise<void> {
  const build = buildFolder(root);
  if (isThere(previous)) {
    if (isThere(build)) {
      await carryRoms(build, previous).catch(() => {});
      await renameRetrying(build, `${build}.${why}-${randomUUID()}`);
    }
    await renameRetrying(previous, build);
  }
  await endJournal(root);
}

/**
 * Undoes a build that an ended launcher left half done, also one begun where the portable folder was then;
 * whether there was one.
 */
export async function recoverBuild(root: string, portable: string | null = null): Promise<boolean> {
  const file = journalFile(root);
  if (!isThere(file)) return false;
  const build = buildFolder(root);
  const text = textWhenFree(file);
  const journal: unknown = attempt(() => JSON.parse(text));
  if (journal === null) return recoverWithoutJournal(root);
  const { directory, previous } = recordOf(journal);
  const ours =
    typeof directory === "string" &&
    typeof previous === "string" &&
    [directory, followed(directory, portable)].includes(build) &&
    previous.startsWith(`${directory}.previous-`) &&
    dirname(previous) === dirname(directory);
  if (!ours) throw new Error("The recovery record is invalid.");
  await bringBack(root, join(dirname(build), basename(previous)), "interrupted");
  return true;
}

/** Nothing moves before the journal is whole on the drive, so after a cut one the build is as it was. */
async function recoverWithoutJournal(root: string): Promise<true> {
  const build = buildFolder(root);
  const waiting = namesIn(root).filter((name) => name.startsWith("build.previous-"));
  if (!isThere(build) && waiting.length === 1) await renameRetrying(join(root, waiting[0]!), build);
  await endJournal(root);
  return true;
}
