import {
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beganAt } from "./processes.ts";

/**
 * One launcher a data folder. The lock names its process and when that began, so a killed launcher's lock
 * counts for nothing, even when its number has been given to another program.
 */

type Owner = { pid: number; began: string };

function ownerOf(file: string): Owner | undefined {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as Owner;
  } catch {
    return undefined;
  }
}

const lives = (owner: Owner | undefined): boolean =>
  owner !== undefined && owner.began !== "" && beganAt(owner.pid) === owner.began;

const lockIn = (dataFolder: string): string => join(dataFolder, "single-instance", "lock");

export const isLocked = (dataFolder: string): boolean => lives(ownerOf(lockIn(dataFolder)));

type Call = { args: string[]; folder: string };

/**
 * Takes the lock, or leaves word with the launcher that has it. The holder hears of each later start
 * through `called`.
 */
export function takeLock(dataFolder: string, called: (call: Call) => void): boolean {
  const folder = join(dataFolder, "single-instance");
  const lock = lockIn(dataFolder);
  mkdirSync(folder, { recursive: true });
  const mine = join(folder, `${process.pid}.new`);
  writeFileSync(mine, JSON.stringify({ pid: process.pid, began: beganAt(process.pid) } satisfies Owner));
  try {
    for (let tries = 0; tries < 5; tries++) {
      try {
        // Linking fails when the lock is there, so only one process can ever make it.
        linkSync(mine, lock);
        listen(folder, called);
        return true;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      }
      if (lives(ownerOf(lock))) {
        const call: Call = { args: process.argv, folder: process.cwd() };
        const note = join(folder, `${process.pid}.call`);
        writeFileSync(`${note}.new`, JSON.stringify(call));
        renameSync(`${note}.new`, note);
        return false;
      }
      takeAway(lock, join(folder, `${process.pid}.stale`));
    }
    return false;
  } finally {
    rmSync(mine, { force: true });
  }
}

/** Two starts may find the same dead lock; the slower one must not take away the other's new one. */
function takeAway(lock: string, aside: string): void {
  try {
    renameSync(lock, aside);
    if (lives(ownerOf(aside))) linkSync(aside, lock);
  } catch {
    // Another start was faster.
  }
  rmSync(aside, { force: true });
}

function listen(folder: string, called: (call: Call) => void): void {
  const read = (): void => {
    for (const name of readdirSync(folder).filter((entry) => entry.endsWith(".call"))) {
      const file = join(folder, name);
      try {
        const call = JSON.parse(readFileSync(file, "utf8")) as Call;
        rmSync(file);
        called(call);
      } catch {
        // Read already, or the folder is going.
      }
    }
  };
  for (const old of readdirSync(folder))
    if (old.endsWith(".call")) rmSync(join(folder, old), { force: true });
  watch(folder, { persistent: false }, () => {
    try {
      read();
    } catch {
      // The data folder is gone, and with it whoever could call.
    }
  }).on("error", () => {});
}

export function releaseLock(dataFolder: string): void {
  const lock = lockIn(dataFolder);
  if (ownerOf(lock)?.pid === process.pid) rmSync(lock, { force: true });
}
