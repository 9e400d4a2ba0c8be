import { join, resolve } from "node:path";
import { removeFolder } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { ccacheIn, type PrepareCcache, prepareCcache } from "./ccache.ts";
import { removeDamaged, trimUnits } from "./unit-cache.ts";

/**
 * Every game version builds in a folder of its own. These caches, shared by all of them, spare compiling the
 * whole game each time: the port's own for the game's code, and ccache for the renderer.
 */

type Environment = NodeJS.ProcessEnv;

const directory = (data: string, env: Environment = process.env): string =>
  env.TEKO_COMPILER_CACHE_DIR || join(data, "compiler-cache");

const unitDirectory = (data: string, env?: Environment): string => join(directory(data, env), "units");

export const executable = (
  data: string,
  platform: string = process.platform,
  env: Environment = process.env,
): string => ccacheIn(directory(data, env), platform);

const without = (env: Environment, dropped: (name: string) => boolean): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !dropped(name)));

const isCcacheSetting = (name: string): boolean => /^CCACHE_/i.test(name);

type Place = { userData: string; root: string; platform?: string };

/** A build's environment with the caches in; without ccache the game's own alone. */
export function environment(env: Environment, program: string | null, place: Place): Environment {
  const { userData, root, platform = process.platform } = place;
  const forward = (path: string) => (platform === "win32" ? path.replaceAll("\\", "/") : path);
  const folder = directory(userData, env);
  // The player's own settings could switch ccache off, or have it write elsewhere.
  const clean = without(env, isCcacheSetting);
  const units = { TEKO_UNIT_CACHE: forward(join(folder, "units")) };
  if (!program) return { ...clean, ...units };
  return {
    ...clean,
    ...units,
    CMAKE_C_COMPILER_LAUNCHER: forward(program),
    CMAKE_CXX_COMPILER_LAUNCHER: forward(program),
    CCACHE_DIR: join(folder, "files"),
    CCACHE_CONFIGPATH: join(folder, "ccache.conf"),
    CCACHE_MAXSIZE: "1G",
    // Paths below the game's folder count from there, so that another version's folder finds the same.
    CCACHE_BASEDIR: forward(resolve(root)),
    CCACHE_NOHASHDIR: "1",
    // Every version's headers are new files with the same content.
    CCACHE_SLOPPINESS: "pch_defines,time_macros,include_file_mtime,include_file_ctime",
    // The compiler called is a wrapper that stays as it is when Xcode updates what is behind it.
    ...(platform === "darwin" && { CCACHE_COMPILERCHECK: "%compiler% --version" }),
  };
}

const CACHE_VARIABLES = new Set([
  "TEKO_UNIT_CACHE",
  "CMAKE_C_COMPILER_LAUNCHER",
  "CMAKE_CXX_COMPILER_LAUNCHER",
]);

export const withoutCaches = (env: Environment): Environment =>
  without(env, (name) => isCcacheSetting(name) || CACHE_VARIABLES.has(name));

export const trim = (data: string, { env, maxBytes }: { env?: Environment; maxBytes?: number } = {}) =>
  trimUnits(unitDirectory(data, env), maxBytes);

const removeDamagedUnits = (data: string, { env }: { env?: Environment } = {}): Promise<number> =>
  removeDamaged(unitDirectory(data, env));

/** Empties both caches; the ccache program stays. */
export async function clear(data: string, env?: Environment): Promise<void> {
  await removeFolder(join(directory(data, env), "files"));
  await clearUnits(data, env);
}

export const clearUnits = (data: string, env?: Environment): Promise<void> =>
  removeFolder(unitDirectory(data, env));

/** A game build's environment with the caches in, after a look for damage in them. It never fails. */
export async function withBuildCaches(
  env: Environment,
  root: string,
  options: Partial<PrepareCcache> = {},
): Promise<Environment> {
  // A folder of the player's own, or empty for no cache at all.
  if (process.env.TEKO_UNIT_CACHE !== undefined) return env;
  const userData = dataFolder();
  try {
    const removed = await removeDamagedUnits(userData, { env });
    if (removed === 1) log("Removed a damaged file from the compiler cache.");
    else if (removed) log(`Removed ${removed} damaged files from the compiler cache.`);
  } catch (error) {
    log(`Could not check the compiler cache: ${(error as Error).message}`);
  }
  const place = { userData, root, platform: options.platform };
  try {
    const program = await prepareCcache(directory(userData, env), { log, ...options });
    return environment(env, program, place);
  } catch (error) {
    const clause = (error as Error).message.replace(/\.$/, "");
    log(`Building the renderer without the compiler cache: ${clause}.`);
    return environment(env, null, place);
  }
}
