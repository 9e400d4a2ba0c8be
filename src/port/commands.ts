import { existsSync, mkdirSync } from "node:fs";
import { cpus } from "node:os";
import { dirname, join } from "node:path";
import { prependWindowsPath } from "../main/programs/windows-path.ts";
import { refused } from "../main/tasks/task-error.ts";
import { binaryPath } from "../settings/game-paths.ts";
import { get } from "../settings/games.ts";
import { availableMemory, converterJobs } from "./jobs.ts";
import { launcherScript } from "./launcher-scripts.ts";
import { systemLibdrmAmdgpu, withSystemLibdrmAmdgpu } from "./libdrm.ts";
import {
  pbrTextureDirectory,
  pbrTexturePack,
  type TexturePack,
  texturePack,
  texturePackDirectory,
} from "./textures/texture-packs.ts";
import { requireRoom } from "./textures/texture-room.ts";

type Environment = NodeJS.ProcessEnv;

/** An outside program as the child runner starts it: without a shell, in exactly this environment. */
type Command = { command: string; args: string[]; cwd: string; env: Environment };

const msysRoot = (env: Environment): string => env.MSYS2_ROOT || "C:\\msys64";

/** Needed only by a Windows game that was built without its libraries linked in. */
const gameRuntimeFolders = (env: Environment): string[] => [`${msysRoot(env)}\\mingw64\\bin`];

/** The environment MSYS2's programs need; fails where its shell is missing. */
function msysEnvironment(env: Environment): Environment {
  const msys = msysRoot(env);
  if (!existsSync(`${msys}\\usr\\bin\\bash.exe`)) {
    throw new Error(`The Windows build tools are missing. Install them at ${msys} or set MSYS2_ROOT.`);
  }
  const found = prependWindowsPath(env, [`${msys}\\mingw64\\bin`, `${msys}\\usr\\bin`]);
  return { ...found, MSYSTEM: "MINGW64", CHERE_INVOKING: "1" };
}

function pythonCommand(platform: NodeJS.Platform, args: string[], cwd: string, env: Environment): Command {
  if (platform !== "win32") return { command: "python3", args, cwd, env };
  const command = `${msysRoot(env)}\\mingw64\\bin\\python.exe`;
  return { command, args, cwd, env: msysEnvironment(env) };
}

/** The environment with what this game's build is told; Colosseum is the port's own default. */
function gameBuildEnvironment(env: Environment, game?: unknown): Environment {
  const { TEKO_GAME: _, ...others } = env;
  return { ...others, ...get(game).buildEnv };
}

export function buildCommand(
  root: string,
  platform: NodeJS.Platform,
  env: Environment,
  game?: unknown,
): Command {
  const script = launcherScript("build-colosseum.sh");
  const buildEnv = gameBuildEnvironment(env, game);
  if (platform !== "win32") return { command: "/bin/sh", args: [script, root], cwd: root, env: buildEnv };
  // Not among the arguments: MSYS2's shell takes the apostrophe in C:\Users\O'Brien for a quotation mark.
  const paths = { TEKO_BUILD_SCRIPT: script, TEKO_BUILD_ROOT: root };
  // The shell stays to the end: MSYS2 lists a program that took its place under another process, and Stop
  // would no longer find the build there.
  const inMsys = 'sh "$(cygpath -u "$TEKO_BUILD_SCRIPT")" "$(cygpath -u "$TEKO_BUILD_ROOT")"; exit';
  return {
    command: `${msysRoot(env)}\\usr\\bin\\bash.exe`,
    args: ["-c", inMsys],
    cwd: root,
    env: { ...msysEnvironment(buildEnv), ...paths },
  };
}

/** The game itself, never through a shell: MSYS2's would hide why it crashed behind its own exit code. */
export function gameRunCommand(
  root: string,
  disc: string,
  platform: NodeJS.Platform,
  env: Environment,
  libdrmAmdgpu?: string | null,
  game?: unknown,
): Command {
  const command = { command: binaryPath(root, platform, game), args: [disc], cwd: root };
  if (platform === "win32") return { ...command, env: prependWindowsPath(env, gameRuntimeFolders(env)) };
  if (platform !== "linux") return { ...command, env };
  const library = libdrmAmdgpu === undefined ? systemLibdrmAmdgpu() : libdrmAmdgpu;
  return { ...command, env: withSystemLibdrmAmdgpu(env, library) };
}

export function textureCommand(
  root: string,
  platform: NodeJS.Platform,
  env: Environment,
  game?: unknown,
): Command {
  const pack = texturePack(game);
  if (!pack) throw refused(`${get(game).name} has no HD texture pack yet.`);
  return pythonCommand(platform, installerWords(texturePackDirectory(root), pack), root, env);
}

/** Installs the HD textures of Battle Revolution's models, or of the 3DS ones when given their pack. */
export function pbrTextureCommand(
  work: string,
  platform: NodeJS.Platform,
  env: Environment,
  pack: TexturePack | null = pbrTexturePack(),
): Command {
  if (!pack) throw refused("These models have no HD texture pack yet.");
  mkdirSync(work, { recursive: true });
  return pythonCommand(platform, installerWords(pbrTextureDirectory(work), pack), work, env);
}

function installerWords(directory: string, pack: TexturePack): string[] {
  requireRoom(directory, pack);
  const [first, ...others] = pack.parts ?? [{ url: pack.url ?? "", sha256: pack.sha256, size: pack.size }];
  const words = (archive?: { url: string; sha256: string; size: number }) =>
    archive ? [archive.url, archive.sha256, String(archive.size)] : [];
  const patch = pack.patch ? ["--patch", ...words(pack.patch)] : [];
  const script = launcherScript("install-textures.py");
  return [script, directory, ...words(first), pack.folder, ...others.flatMap(words), ...patch];
}

export const pbrModelsScript = (root: string): string => join(root, "tools", "pbr2pkx", "make_models.py");
export const usumModelsScript = (): string => launcherScript("3ds2pkx/make_models.py");
export const itemIconsScript = (): string => launcherScript("3ds2pkx/item_icons.py");

/** How many workers a converter runs at once, unless the player has said. */
function withJobs(env: Environment, name: string, platform: NodeJS.Platform): Environment {
  if (env[name]) return env;
  return { ...env, [name]: String(converterJobs(cpus().length, availableMemory(platform))) };
}

export function pbrModelsCommand(
  root: string,
  disc: string,
  work: string,
  numbers: number[],
  platform: NodeJS.Platform,
  env: Environment,
  gamecube?: string | null,
): Command {
  const script = pbrModelsScript(root);
  const found = { ...withJobs(env, "PBR2PKX_JOBS", platform) };
  if (gamecube) found.PBR2PKX_GAMECUBE_DISC = gamecube;
  return pythonCommand(platform, [script, disc, work, ...numbers.map(String)], dirname(script), found);
}

export function usumModelsCommand(
  rom: string,
  work: string,
  numbers: number[],
  platform: NodeJS.Platform,
  env: Environment,
): Command {
  const script = usumModelsScript();
  const found = withJobs(env, "USUM2PKX_JOBS", platform);
  return pythonCommand(platform, [script, rom, work, ...numbers.map(String)], dirname(script), found);
}

export function itemIconsCommand(
  rom: string,
  out: string,
  platform: NodeJS.Platform,
  env: Environment,
): Command {
  const script = itemIconsScript();
  return pythonCommand(platform, [script, rom, out], dirname(script), env);
}
