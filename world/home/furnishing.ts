/** A piece of a lived-in world, made once and copied into each world that wants it. */
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join, relative } from "node:path";
import type { Places } from "../world.ts";

export type Preferences = Record<string, unknown>;

/**
 * What every `*.home.ts` of the world exports as `furnish`: it writes into the player's home and the launcher's data
 * folder, and answers what it adds to the preferences. Paths in those and in text files move with the world.
 */
export type Furnish = (places: Places) => Preferences | undefined | Promise<Preferences | undefined>;

type Packed = { madeIn: string; preferences: Preferences; texts: string[]; links: string[] };

/** The files of the furnishing in a folder, laid out as a world's. */
export const filesOf = (folder: string): string => join(folder, "files");
const noteOf = (folder: string): string => join(folder, "furnishing.json");

/** Notes which of its files name the place where they were made. */
export function pack(folder: string, preferences: Preferences = {}): void {
  const madeIn = filesOf(folder);
  const packed: Packed = { madeIn, preferences, texts: [], links: [] };
  for (const entry of readdirSync(madeIn, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isSymbolicLink() && readlinkSync(path).startsWith(madeIn))
      packed.links.push(relative(madeIn, path));
    if (!entry.isFile()) continue;
    const content = readFileSync(path);
    if (content.includes(madeIn) && !content.includes(0)) packed.texts.push(relative(madeIn, path));
  }
  writeFileSync(noteOf(folder), JSON.stringify(packed));
}

const inJson = (text: string): string => JSON.stringify(text).slice(1, -1);

/** Copies a furnishing into a world's folder, and gives its preferences. */
export function unpack(folder: string, world: string): Preferences {
  const { madeIn, preferences, texts, links }: Packed = JSON.parse(readFileSync(noteOf(folder), "utf8"));
  const moved = (text: string) => text.split(madeIn).join(world);
  const movedJson = (text: string) => text.split(inJson(madeIn)).join(inJson(world));
  mkdirSync(world, { recursive: true });
  cpSync(filesOf(folder), world, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
  for (const path of texts.map((name) => join(world, name)))
    writeFileSync(path, (path.endsWith(".json") ? movedJson : moved)(readFileSync(path, "utf8")));
  for (const path of links.map((name) => join(world, name))) {
    const target = moved(readlinkSync(path));
    rmSync(path);
    symlinkSync(target, path);
  }
  return JSON.parse(movedJson(JSON.stringify(preferences)));
}
