import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { constants } from "node:os";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";

/** Installs what a fresh machine lacks. Plain JavaScript: at this point there may be nothing but Node.js. */

export const ROOT = resolve(dirname(fileURLToPath(import.meta.url)), "..");

/**
 * Runs a program where the person can see it, and gives its exit code.
 * @param {string} program
 * @param {readonly string[]} args
 * @param {{ env?: NodeJS.ProcessEnv }} [options]
 * @returns {Promise<number>}
 */
export function run(program, args, { env = process.env } = {}) {
  // npm is a .cmd file on Windows, which only starts through a shell; its arguments here are fixed words.
  const shell = process.platform === "win32" && program === "npm";
  return new Promise((done, failed) => {
    const child = spawn(program, args, { cwd: ROOT, env, shell, stdio: "inherit" });
    child.on("error", failed);
    // As shells count it: 128 and the number of the signal that ended the program.
    child.on("exit", (code, signal) => done(code ?? 128 + constants.signals[signal ?? "SIGKILL"]));
  });
}

/** @param {string} file */
const readLock = (file) => JSON.parse(readFileSync(join(ROOT, file), "utf8")).packages;

/** npm notes what it installed; a package of another version, or none, means that the lock file moved on. */
function packagesAreInstalled() {
  if (!existsSync(join(ROOT, "node_modules/.package-lock.json"))) return false;
  const wanted = readLock("package-lock.json");
  const installed = readLock("node_modules/.package-lock.json");
  return Object.keys(wanted).every(
    (path) => !path || wanted[path].optional || installed[path]?.version === wanted[path].version,
  );
}

/** Electron's installer requires an ES module, which earlier versions can't. */
function requireNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)) return;
  fail(`The launcher needs Node.js 20.19, or 22.12 and newer. This is ${process.versions.node}.`);
}

export async function installPackages() {
  requireNode();
  if (packagesAreInstalled()) return;
  console.log("Installing the launcher's packages…");
  const status = await run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"]);
  if (status !== 0) fail("The packages could not be installed. The reason stands above.");
}

/**
 * @param {string} program
 * @param {readonly string[]} args
 */
const works = (program, ...args) => spawnSync(program, args, { stdio: "ignore" }).status === 0;

/** What the generated world is made and its game built with. */
export const FOR_WORLD = ["git", "g++", "python3", "patch", "procps"];
/** How the tool ends that could not make the world. */
export const NO_WORLD = 69;

/**
 * Installs packages where this is Debian, or one of its kin, and the person may.
 * @param {readonly string[]} names
 */
export async function installFromDebian(names) {
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get")) return;
  console.log(`Installing ${names.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  await run("apt-get", ["update", "-qq"], { env });
  await run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...names], { env });
}

/**
 * Installs the programs where it may.
 * @param {readonly string[]} names
 * @returns {Promise<string>} those that are still missing, in words
 */
export async function lackingPrograms(names) {
  // A Mac's `ps` has no --version.
  const isMissing = (/** @type {string} */ name) =>
    !(name === "procps" ? works("ps", "-p", String(process.pid)) : works(name, "--version"));
  const missing = names.filter(isMissing);
  if (missing.length) await installFromDebian(missing);
  return missing.filter(isMissing).join(" and ");
}

/** @param {readonly string[]} names */
export async function installPrograms(names) {
  const lacking = await lackingPrograms(names);
  if (lacking) fail(`Please install ${lacking}, then run this again.`);
}

/**
 * @param {string} sentence
 * @returns {never}
 */
function fail(sentence) {
  console.error(`\n${sentence}`);
  process.exit(1);
}

/**
 * Runs one of the project's TypeScript tools. What they import of Electron is the world's double, as in tests.
 * @param {string} tool
 * @param {readonly string[]} [args]
 * @param {{ env?: NodeJS.ProcessEnv }} [options]
 */
export const runTool = (tool, args = [], { env = process.env } = {}) =>
  run(process.execPath, ["--import", "tsx", tool, ...args], {
    env: { ...env, TSX_TSCONFIG_PATH: "tools/tsconfig.json" },
  });
