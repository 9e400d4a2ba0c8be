import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, join, relative } from "node:path";

export const WORLD = join(import.meta.dirname, "..");
export const ROOT = join(WORLD, "..");

/** What a module imports for its work, and the files it names with `new URL("./x", import.meta.url)`. */
const NAMED = /^(?:import|export) (?!type )[^;"]*"(\.[^"]+)";|(?:import|new URL)\(\s*"(\.[^"]+)"/gm;

function gather(path: string, found: Map<string, Buffer>): void {
  if (found.has(path) || !existsSync(path)) return;
  if (statSync(path).isDirectory()) {
    for (const name of readdirSync(path)) gather(join(path, name), found);
    return;
  }
  const content = readFileSync(path);
  found.set(path, content);
  if (!path.endsWith(".ts")) return;
  for (const [, imported, named] of content.toString().matchAll(NAMED))
    gather(join(dirname(path), imported ?? named!), found);
}

/** Changes whenever one of these files and folders does, or anything that they import. */
export function fingerprint(paths: readonly string[], more: readonly string[] = []): string {
  const found = new Map<string, Buffer>();
  for (const path of paths) gather(path, found);
  const hash = createHash("sha1").update(more.join("\0"));
  for (const [path, content] of found) hash.update(relative(ROOT, path)).update(content);
  return hash.digest("hex").slice(0, 12);
}

/** The world's modules whose names end like this, in the order of their paths. */
export const modulesEnding = (ending: string): string[] =>
  readdirSync(WORLD, { recursive: true, encoding: "utf8" })
    .filter((path) => path.endsWith(ending))
    .sort()
    .map((path) => join(WORLD, path));
