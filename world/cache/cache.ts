/** What is slow to make is made once and kept, until its makers change. Any number of processes may ask at once. */
import { execFile } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { ROOT } from "./sources.ts";

/** An older make stays this long after it was made: a test that began before the change may still read it. */
const KEPT_MS = 15 * 60_000;

const cacheFolder = (): string => process.env.WORLD_CACHE ?? join(ROOT, ".cache", "world");
const remove = (path: string): void => rmSync(path, { recursive: true, force: true });
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

function takeLock(lock: string): boolean {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
  }
  try {
    const holder = Number(readFileSync(lock, "utf8"));
    if (holder) process.kill(holder, 0);
  } catch (error) {
    if (codeOf(error) === "ESRCH") remove(lock);
  }
  return false;
}

function removeOlder(name: string): void {
  for (const entry of readdirSync(cacheFolder())) {
    if (!entry.startsWith(`${name}@`)) continue;
    const path = join(cacheFolder(), entry);
    if (Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > KEPT_MS) remove(path);
  }
}

/** The folder that `make` has filled for this fingerprint. It is filled under another name, so it is whole or absent. */
export async function madeOnce(
  name: string,
  print: string,
  make: (folder: string) => Promise<unknown>,
): Promise<string> {
  const made = join(cacheFolder(), `${name}@${print}`);
  const lock = `${made}.lock`;
  mkdirSync(cacheFolder(), { recursive: true });
  while (!existsSync(made)) {
    if (!takeLock(lock)) {
      await pause(50);
      continue;
    }
    const making = `${made}.${process.pid}`;
    try {
      if (existsSync(made)) break;
      removeOlder(name);
      mkdirSync(making);
      await make(making);
      renameSync(making, made);
    } finally {
      remove(making);
      remove(lock);
    }
  }
  return made;
}

/** Runs a maker in a process of its own: several work at once, and who finds all made never loads one. */
export async function runApart(script: URL, ...args: string[]): Promise<void> {
  const call = ["--import", "tsx", fileURLToPath(script)];
  const env = { ...process.env, TSX_TSCONFIG_PATH: "tools/tsconfig.json" };
  await promisify(execFile)(process.execPath, [...call, ...args], { cwd: ROOT, env }).catch((error) => {
    throw new Error(error.stderr?.trim() || error.message, { cause: error });
  });
}
