import type { DiscPart, OnDisc } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { heroFiles } from "./hero-files.ts";

/** The entry ids and archive numbers of the heroes' battle models. */
const FIRST_ID = 0x0b000000;
const FIRST_NUMBER = 2000;

export const onDisc: OnDisc = (game) => {
  const part: Required<Pick<DiscPart, "files" | "entries" | "listed">> = {
    files: {},
    entries: {},
    listed: [],
  };
  for (const { archives, id, make } of heroFiles(game)) {
    const data = make();
    for (const file of archives) {
      if (id) {
        part.entries[file] = [...(part.entries[file] ?? []), { id, data }];
        continue;
      }
      const count = part.listed.length;
      const entry = {
        id: FIRST_ID + (count << 16),
        name: file.replace(/^pkx_|\.fsys$/g, ""),
        data,
        packed: true,
      };
      part.files[file] = archive([entry], { number: FIRST_NUMBER + count });
      part.listed.push([file, FIRST_NUMBER + count]);
    }
  }
  return part;
};
