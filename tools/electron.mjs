/*
 * Finds the Electron program inside the project's installed package and runs that package's
 * installer when it is missing. If this fails too, an empty note file is left, and its age holds
 * back further downloads. The caller then gets undefined and has to open something else.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { ROOT, run } from "./setup.mjs";

const PACKAGE = join(ROOT, "node_modules/electron");
const NOTE = join(ROOT, ".cache/no-electron");
const IN_BROWSER = "Electron could not be downloaded, so the launcher opens in the installed browser.";
const REST = 60 * 60 * 1000;

function installed() {
  try {
    const program = join(PACKAGE, "dist", readFileSync(join(PACKAGE, "path.txt"), "utf8"));
    return existsSync(program) ? program : undefined;
  } catch {
    return undefined;
  }
}

/** Electron's program, downloaded the first time; none where it can't be had, which is tried again after an hour. */
export async function electronProgram() {
  const found = installed();
  if (found) return found;
  const tried = statSync(NOTE, { throwIfNoEntry: false });
  if (tried && Date.now() - tried.mtimeMs < REST) {
    console.log(`${IN_BROWSER} Remove ${NOTE} to try its download again now.`);
    return undefined;
  }
  console.log("Getting Electron…");
  // The installer's exit code is ignored; whether the program exists afterwards decides.
  await run(process.execPath, [join(PACKAGE, "install.js")]);
  const program = installed();
  if (program) return program;
  mkdirSync(dirname(NOTE), { recursive: true });
  // Writing the note again renews its modification time, from which the hour counts.
  writeFileSync(NOTE, "");
  console.log(IN_BROWSER);
  return undefined;
}
