import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { appendFile, mkdir, readdir, readFile, rmdir, unlink, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { readWhenFree, renameRetrying } from "../../main/files/busy-files.ts";
import { isEmptyFolder, isSyncMetadata, namesIn, removeFolder } from "../../main/files/files.ts";
import { withoutLogins } from "../../main/logs/redact.ts";
import type { Launch } from "../../main/programs/child-runner.ts";
import { errorLines, forkFailed, offline, outOfSpace } from "../../main/programs/failure-lines.ts";
import { retrying, sleep } from "../../main/retry.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { taskProgress } from "../../main/tasks/task-slots.ts";
import { dependencyPaths } from "../../settings/game-paths.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { launcherScript } from "../launcher-scripts.ts";
import { gitRevision } from "../versions/git-revision.ts";
import { removeKeepingRoms } from "../versions/keep-discs.ts";
import { isNamedOwn } from "../versions/own-files.ts";
import { LIBC_PATCH } from "../versions/versions.ts";
import { type Capture, GIT_PERMANENT, unattended, withGitSettings, withOrigin } from "./source.ts";

type Options = {
  git: string;
  /** Starts a labelled child and fails with its output. */
  run: Launch;
  capture: Capture;
  env: NodeJS.ProcessEnv;
  source: GameRelease;
  /** Its answer tells whether the player has pressed Stop since. */
  watchStop: () => () => boolean;
  wait?: (ms: number) => Promise<void>;
  platform?: NodeJS.Platform;
};

const TRIES = 3;
/** What `tools/link.py` holds when the port names one distribution's C library. */
const ONE_LIBC = "'/lib/x86_64-linux-gnu/libc.so.6'";

/** What had come of a version when its connection broke, for the next try. */
export const keptDownload = (root: string): string => `${root}.download-part`;

/** Whether a folder lies in what has come of a download. */
export const isUnfinished = (folder: string): boolean =>
  /\.download-(part|[\da-f-]{36})([\\/]|$)/.test(folder);

/** Removes what came of a download, but for what a player who took it for the game has put into it. */
export async function removeDownload(folder: string): Promise<void> {
  const own = namesIn(folder).filter(isNamedOwn);
  await removeKeepingRoms(folder, { keep: own.map((name) => join(folder, name)) });
}

/** Downloads a game version. The folder appears only when it is complete. */
export async function checkout(root: string, given: Options): Promise<void> {
  // Git refuses a folder that isn't its user's own, as all are on many a shared or external drive.
  const options = {
    ...given,
    // What is read of its index later is in its common format.
    env: withGitSettings(unattended(given.env), { "safe.directory": "*", "index.version": "2" }),
  };
  const { source } = options;
  const parent = dirname(root);
  await mkdir(parent, { recursive: true });
  await removeAbandoned(parent, basename(root));
  const temporary = `${root}.download-${randomUUID()}`;
  const kept = keptDownload(root);
  if (gitRevision(kept) === source.commit) await renameRetrying(kept, temporary);
  else await removeDownload(kept);
  const { decomp, renderer } = dependencyPaths(temporary, source.game);
  try {
    await shallowCheckout(temporary, source.repository, source.commit, "port source", options);
    await shallowCheckout(decomp, source.decompRepository, source.decomp, "decomp source", options);
    if (source.renderer) {
      const { repository, commit, decompRepository, decomp: headers } = source.renderer;
      await shallowCheckout(renderer, repository, commit, "renderer source", options);
      await shallowCheckout(join(renderer, "decomp"), decompRepository, headers, "renderer headers", options);
    }
    await applyPatches(temporary, options);
    // Neither is part of the port's own history.
    await mkdir(join(temporary, ".git", "info"), { recursive: true });
    await appendFile(join(temporary, ".git", "info", "exclude"), "/deps/\n/launcher-source.json\n");
    await writeFile(join(temporary, "launcher-source.json"), JSON.stringify(withoutLogins(source), null, 2));
    if (isEmptyFolder(root)) await removeEmpty(root).catch(() => {});
    await renameRetrying(temporary, root, { platform: options.platform });
  } catch (error) {
    // Git can't go on within a repository, but the next try needs none that has come whole.
    const worthKeeping = offline(asError(error)) && gitRevision(temporary) === source.commit;
    if (worthKeeping) await renameRetrying(temporary, kept).catch(() => {});
    throw error;
  } finally {
    await removeDownload(temporary).catch(() => {});
  }
}

/** Downloads of this folder that a launcher left when it was ended; only one task runs at a time. */
async function removeAbandoned(parent: string, name: string): Promise<void> {
  const prefix = `${name}.download-`;
  const abandoned = (await readdir(parent)).filter(
    (entry) => entry.startsWith(prefix) && /^[0-9a-f-]{36}$/.test(entry.slice(prefix.length)),
  );
  for (const entry of abandoned) await removeDownload(join(parent, entry)).catch(() => {});
}

/**
 * Windows doesn't rename over a folder, not even an empty one, nor a Mac over one that the Finder has shown. A folder
 * in it stays: Syncthing keeps old versions of the player's files in one.
 */
async function removeEmpty(folder: string): Promise<void> {
  for (const name of (await readdir(folder)).filter(isSyncMetadata)) await unlink(join(folder, name));
  await rmdir(folder);
}

/**
 * A repository that holds just this one commit, however long its history is. No path is among git's words:
 * MSYS2's git takes the apostrophe in C:\Users\O'Brien for a quotation mark.
 */
async function shallowCheckout(
  folder: string,
  repository: string,
  commit: string,
  label: string,
  options: Options,
): Promise<void> {
  const { git, run, capture, env } = options;
  const inFolder = (words: string[], step: string) => run(git, words, { cwd: folder, env }, "source", step);
  if (gitRevision(folder) === commit) return;
  await removeFolder(folder);
  await mkdir(folder, { recursive: true });
  await inFolder(["init", "-q"], `Prepare ${label}`);
  await inFolder(["config", "core.longpaths", "true"], `Prepare ${label}`);
  // Scripts with Windows' line ends don't run.
  await inFolder(["config", "core.autocrlf", "false"], `Prepare ${label}`);
  const fetch = ["fetch", "--depth", "1", "--progress", "origin", commit];
  const reaching = { ...options, env: await withOrigin(env, repository, options) };
  await download(fetch, folder, `Download ${label}`, reaching);
  await inFolder(["checkout", "-q", "--detach", "FETCH_HEAD"], `Select ${label}`);
  if ((await capture(git, ["rev-parse", "HEAD"], folder, env)) !== commit) {
    throw new Error("The downloaded game files did not match this release. Please retry.");
  }
}

async function download(words: string[], folder: string, label: string, options: Options): Promise<void> {
  const { git, run, env, watchStop, wait = sleep, platform = process.platform } = options;
  const pause = async (ms: number) => {
    taskProgress("The download broke off. Trying again…");
    await wait(ms);
    taskProgress("Starting…");
  };
  const wasStopped = watchStop();
  await retrying(
    (n) => {
      if (n === 1) return run(git, words, { cwd: folder, env }, "source", label);
      // The resets that drop long downloads don't happen over HTTP/1.1.
      const plain = ["-c", "http.version=HTTP/1.1", ...words];
      return run(git, plain, { cwd: folder, env }, "source", `${label} (try ${n} of ${TRIES})`);
    },
    {
      tries: TRIES,
      wait: pause,
      delay: (n) => n * 3000,
      permanent: (error) =>
        wasStopped() ||
        errorLines(error).some((line) => GIT_PERMANENT.test(line)) ||
        outOfSpace(error) ||
        forkFailed(error, platform),
    },
  );
}

/** The launcher's own changes to the port, unless the port has them already. */
async function applyPatches(folder: string, { git, run, env, source }: Options): Promise<void> {
  if (!source.portPatch || existsSync(join(folder, "tools", "unit_cache.py"))) return;
  const patch = ".git/launcher.patch";
  const apply = async (name: string) => {
    await writeFile(join(folder, patch), readWhenFree(launcherScript(name)));
    await run(
      git,
      ["apply", "--whitespace=nowarn", patch],
      { cwd: folder, env },
      "source",
      "Prepare port source",
    );
  };
  await apply(source.portPatch);
  const link = await readFile(join(folder, "tools", "link.py"), "utf8").catch(() => "");
  if (link.includes(ONE_LIBC)) await apply(LIBC_PATCH);
}
