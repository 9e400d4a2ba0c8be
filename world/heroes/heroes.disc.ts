/*
 * Makes each hero model of a game once, then files it under its archives: as an entry if it has an
 * id, or else by name through modelArchives.
 */
import type { OnDisc } from "../discs/disc-part.ts";
import type { Entry } from "../discs/fsys.ts";
import { modelArchives } from "../models/model-archives.ts";
import { heroFiles } from "./hero-files.ts";

export const onDisc: OnDisc = (game) => {
  const models: Record<string, Uint8Array> = {};
  const entries: Record<string, Entry[]> = {};
  for (const { archives, id, make } of heroFiles(game)) {
    const data = make();
    for (const file of archives) {
      // "pkx_ken_a1.fsys" is kept as "ken_a1".
      if (id) entries[file] = [...(entries[file] ?? []), { id, data }];
      else models[file.replace(/^pkx_|\.fsys$/g, "")] = data;
    }
  }
  return { entries, ...modelArchives({ id: 0x0b000000, number: 2000 }, models) };
};
