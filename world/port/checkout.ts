import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Writes files into a folder, its sub-folders with them. */
export function writeFiles(folder: string, files: Record<string, string>): string {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

/** A folder that holds a game's setup files, and with `built` its executable: no port's history, nothing to run. */
export function makeCheckout(root: string, { game = "colosseum", built = false } = {}): string {
  return writeFiles(root, {
    "build.sh": "",
    "run.sh": "",
    "tools/befix.py": "",
    [`deps/${game}-decomp/configure.py`]: "",
    ...(built && { [`build/${game}`]: "the game" }),
  });
}
