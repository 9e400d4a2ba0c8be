import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

/** Whether a call leaves the drive as it is: being killed before it and before the next one are the same case. */
function changesNothing(name: string, target: unknown): boolean {
  const isThere = typeof target === "string" && Boolean(fs.lstatSync(target, { throwIfNoEntry: false }));
  return name.startsWith("mkdir") ? isThere : /^(rm|unlink)/.test(name) && !isThere;
}

/**
 * Runs in a process of its own: ends it with SIGKILL just before its n-th change to the file system, as a power
 * cut or the task manager would. A write it hits gets half its bytes out first.
 */
export function dieAtChange(wanted: number): { changes: () => number } {
  let changes = 0;
  const step = (halfDone?: () => void): void => {
    changes++;
    if (changes !== wanted) return;
    halfDone?.();
    process.kill(process.pid, "SIGKILL");
  };

  type Call = (...args: unknown[]) => unknown;
  const wrap = (owner: object, names: string[]): void => {
    const functions = owner as Record<string, Call>;
    for (const name of names) {
      const original = functions[name] as Call;
      functions[name] = (...args) => {
        const [target, data] = args;
        if (changesNothing(name, target)) return original(...args);
        const half =
          typeof data === "string" || data instanceof Uint8Array ? data.slice(0, data.length / 2) : null;
        step(name === "writeFileSync" && half ? () => original(target, half) : undefined);
        return original(...args);
      };
    }
  };
  wrap(fs, ["mkdirSync", "writeFileSync", "renameSync", "copyFileSync"]);
  wrap(fs, ["rmSync", "rmdirSync", "unlinkSync", "symlinkSync"]);
  wrap(fs.promises, ["mkdir", "writeFile", "rename", "copyFile", "cp", "rm", "rmdir", "unlink", "symlink"]);
  const { open } = fs.promises;
  fs.promises.open = (path, flags, mode) => {
    // A file that is there, but empty yet.
    if (flags && flags !== "r") step(() => fs.closeSync(fs.openSync(path, flags, mode)));
    return open(path, flags, mode);
  };
  syncBuiltinESMExports();
  return { changes: () => changes };
}
