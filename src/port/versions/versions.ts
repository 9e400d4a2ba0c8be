import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { readWhenFree } from "../../main/files/busy-files.ts";
import { readRecord } from "../../main/files/files.ts";
import { relocated } from "../../main/portable.ts";
import type { PreviousInstall } from "../../settings/game-fields.ts";
import { binaryPath, dependencyPaths } from "../../settings/game-paths.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { type GameId, ofSource } from "../../settings/games.ts";
import { normalizeSettings, type Settings } from "../../settings/settings.ts";
import { launcherScript } from "../launcher-scripts.ts";
import { gitRevision } from "./git-revision.ts";
import { assetFor, platformId, publishedAsset, toolsetFor } from "./tool-catalog.ts";
import { unresolved } from "./windows-imports.ts";

/**
 * A game version: the port and its decompilation at one commit each, patched and built in a folder of its
 * own. A played version is never changed in place, so the player always has one that works.
 */

/** What a version is made from. A build is current while this is still what would be made now. */
type Identity = {
  schema: 1;
  /** Absent for Colosseum, whose record keeps the form it had before there were two games. */
  game?: GameId;
  gameVersion: string;
  commit: string;
  decomp: string;
  renderer: string | null;
  /** Digest of the launcher's patches to the port. */
  portPatch: string | null;
  platform: string;
  hostArch: string;
  toolVersion: string | null;
  toolSha256: string;
};

export type BuildRecord = Identity & {
  /** The tool set the game was built with and loads libraries from; null for the player's own tools. */
  toolRoot: string | null;
  builtAt: string;
};

export const LIBC_PATCH = "port-launcher-libc.patch";

function patchHash({ portPatch }: GameRelease): string | null {
  if (!portPatch) return null;
  const hash = createHash("sha256");
  for (const name of [portPatch, LIBC_PATCH]) hash.update(readWhenFree(launcherScript(name)));
  return hash.digest("hex");
}

export function identity(platform: string, arch: string, source: GameRelease): Identity {
  const { id } = ofSource(source);
  return {
    schema: 1,
    ...(id !== "colosseum" && { game: id }),
    gameVersion: source.version,
    commit: source.commit,
    decomp: source.decomp,
    renderer: source.renderer?.commit ?? null,
    portPatch: patchHash(source),
    platform,
    hostArch: arch,
    toolVersion: toolsetFor(platform, arch),
    toolSha256: assetFor(platform, arch).sha256,
  };
}

/** Whether the port and all it is built from are at the source's commits. */
export function matchesSource(root: string, source: GameRelease): boolean {
  const { decomp, renderer } = dependencyPaths(root, source.game);
  return (
    gitRevision(root) === source.commit &&
    gitRevision(decomp) === source.decomp &&
    (!source.renderer || gitRevision(renderer) === source.renderer.commit)
  );
}

/** Where an update is built: a short name, since Windows can't build in paths of 260 characters. */
export function snapshotPath(base: string, source: GameRelease): string {
  const parts = [
    source.decomp,
    source.renderer?.commit ?? "",
    patchHash(source) ?? "",
    platformId(),
    publishedAsset()?.sha256 ?? "",
  ];
  const digest = createHash("sha256").update(parts.join("|")).digest("hex");
  return join(`${base}.releases`, `${source.commit.slice(0, 7)}-${digest.slice(0, 4)}`);
}

/** The record of what was built in a version folder. */
export const installed = (root: string): BuildRecord | null =>
  readRecord(join(root, "build", "launcher-build.json")) as BuildRecord | null;

/** The tools a version was built with, moved along with the portable folder `base`. */
export function toolRoot(root: string, base: string | null): string | null {
  const recorded = installed(root)?.toolRoot;
  return typeof recorded === "string" && recorded ? relocated(recorded, base) : null;
}

/** On Windows a game may hold all its libraries; elsewhere it loads some from the tools it was built with. */
export function playsWithoutTools(
  root: string,
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  game?: unknown,
): boolean {
  if (platform !== "win32") return false;
  const program = binaryPath(root, platform, game);
  return unresolved(program, [dirname(program)], { environment: env })?.length === 0;
}

/** Whether the version in `root` is what building the source would give, and can be played. */
export function isCurrent(root: string, source: GameRelease, base: string | null): boolean {
  const record = installed(root);
  if (!record || !existsSync(binaryPath(root, process.platform, source.game))) return false;
  let expected: Identity;
  try {
    expected = identity(process.platform, process.arch, source);
  } catch {
    return false; // Nothing to build it with is published, or a patch of the launcher's is gone.
  }
  const same = Object.entries(expected).every(([name, value]) => record[name as keyof Identity] === value);
  if (!same || !matchesSource(root, source)) return false;
  const tools = toolRoot(root, base);
  return !tools || existsSync(tools) || playsWithoutTools(root, process.platform, process.env, source.game);
}

type PlayableInstall = { repo: string; settings: Settings; rom?: string; saveDirectory: string | null };

/** A saved install that can still be played, with its settings as this launcher reads them. */
export function playableInstall(
  saved: (PreviousInstall & { saveDirectory?: string | null }) | null | undefined,
  platform: NodeJS.Platform,
  game?: unknown,
): PlayableInstall | null {
  if (!saved?.repo || !saved.settings || !existsSync(binaryPath(saved.repo, platform, game))) return null;
  return {
    ...saved,
    settings: normalizeSettings(saved.settings),
    saveDirectory: saved.saveDirectory ?? null,
  };
}
