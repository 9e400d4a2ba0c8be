import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { dataFolder } from "../folders.ts";
import { writeNew } from "./atomic-file.ts";
import { attempt } from "./files.ts";
import { writeTrouble } from "./write-trouble.ts";

/** Why nothing could be kept when the launcher started, for its first window; null when all was well. */
export let dataFolderTrouble: string | null = null;

export function tryDataFolder(): void {
  const trial = join(dataFolder(), `.trial-${process.pid}`);
  try {
    mkdirSync(dataFolder(), { recursive: true });
    writeNew(trial, "");
  } catch (error) {
    dataFolderTrouble = writeTrouble(error, trial).message;
  } finally {
    attempt(() => rmSync(trial, { force: true }));
  }
}
