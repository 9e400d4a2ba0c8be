import { basename, join, parse } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { attempt, isThere, namesIn } from "../../main/files/files.ts";
import { readSmallFile } from "../handheld/chosen-file.ts";
import { DUMP_SIZE, readCard, type StadiumCard, type TrainerCard } from "./card.ts";
import { panels } from "./panels.ts";

/** A folder of the player's card dumps. */

export type TrainerListing = Omit<TrainerCard, "row" | "column"> & {
  /** For each level. */
  won: boolean[];
  /** The first level not won. */
  next: number | null;
};
export type EcardListing = (TrainerListing | StadiumCard) & { file: string };

export const isDumpName = (name: string): boolean => /\.raw$/i.test(name);

/** Cameras call their photos ".raw" too. */
const dumpAt = (file: string): Uint8Array | null => attempt(() => readSmallFile(file, DUMP_SIZE));

/** `plain` is the Colosseum save's body. */
export function list(folder: string, plain: Uint8Array | undefined): EcardListing[] {
  const saved = panels(plain);
  const names = namesIn(folder).filter((name) => isDumpName(name) && !name.startsWith("."));
  return names.sort().flatMap((file): EcardListing[] => {
    const dump = dumpAt(join(folder, file));
    const card = dump && readCard(dump);
    if (card?.kind !== "trainer") return card ? [{ file, ...card }] : [];
    const { row, column, ...facts } = card;
    const won = card.levelNames.map((_, level) => saved.get(card.series)?.(level, row, column) ?? false);
    return [{ file, ...facts, won, next: won.includes(false) ? won.indexOf(false) : null }];
  });
}

/** Under any other name the folder wouldn't list it. */
const listedName = (name: string): string => (isDumpName(name) ? name : `${name}.raw`).replace(/^\./, "_");

/** Dumping tools give every card the same name. A new dump of a card takes the old one's place. */
function nameFor(dump: Uint8Array, wanted: string, folder: string): string {
  const { name: stem, ext } = parse(wanted);
  for (let number = 1; ; number++) {
    const name = number === 1 ? wanted : `${stem}-${number}${ext}`;
    if (!isThere(join(folder, name))) return name;
    const known = dumpAt(join(folder, name));
    if (known && isDeepStrictEqual(readCard(known), readCard(dump))) return name;
  }
}

export function importCards(
  files: readonly string[],
  folder: string,
): { imported: string[]; skipped: string[] } {
  const imported: string[] = [];
  const skipped: string[] = [];
  for (const file of files) {
    const dump = dumpAt(file);
    if (dump && readCard(dump)) {
      const name = nameFor(dump, listedName(basename(file)), folder);
      writeWhole(join(folder, name), dump);
      imported.push(name);
    } else skipped.push(basename(file));
  }
  return { imported, skipped };
}
