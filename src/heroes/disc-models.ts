/** The heroes' model files on an open disc. */
import { type Disc, withDisc } from "../formats/disc/disc.ts";
import { type ArchiveEntry, entries } from "../formats/disc/fsys.ts";
import { colosseumPkx } from "../formats/models/xd-model.ts";
import type { GameId } from "../settings/games.ts";
import type { ModelReference } from "./catalogue/hero-record.ts";
import {
  MICHAEL_BATTLE,
  MICHAEL_FIELD,
  MICHAEL_MORE,
  MICHAEL_SNAG,
  PEOPLE_ARCHIVE,
} from "./catalogue/hero-table.ts";
import { asPkx } from "./dat/pkx.ts";

/** An archive's entries; null where the disc has no such archive. */
export type ReadArchive = (name: string) => ArchiveEntry[] | null;

/** Lists each archive once, however often it is asked for. */
export function archivesOf(disc: Disc): ReadArchive {
  const listed = new Map<string, ArchiveEntry[] | null>();
  return (name) => {
    if (!listed.has(name)) listed.set(name, disc.files.has(name) ? entries(disc.file(name)) : null);
    return listed.get(name) ?? null;
  };
}

export const entryOf = (archive: ArchiveEntry[] | null, id: number): Uint8Array | undefined =>
  archive?.find((entry) => entry.id === id)?.data();

/** A battle model file, in the layout of the disc's game. */
export function battleFile(disc: Disc, archive: string): Uint8Array {
  const [first] = entries(disc.file(archive));
  if (!first) throw new Error(`The game disc's ${archive} holds no model.`);
  return first.data();
}

/** A model file as the disc holds it, where it has one. */
export function storedModel(archives: ReadArchive, { file, entry }: ModelReference): Uint8Array | undefined {
  return entry === undefined ? archives(file)?.[0]?.data() : entryOf(archives(file), entry);
}

/** As the model reader takes it. */
export function readable(stored: Uint8Array, { entry }: ModelReference, game: GameId): Uint8Array {
  if (entry !== undefined) return asPkx(stored);
  return game === "xd" ? colosseumPkx(stored) : stored;
}

/** Someone's model file from a disc image, as the disc holds it. */
export function readStoredModel(rom: string, label: string, model: ModelReference): Uint8Array {
  const stored = withDisc(rom, (disc) => storedModel(archivesOf(disc), model));
  if (!stored) throw new Error(`${label}'s model isn't on this disc.`);
  return stored;
}

/** All that XD's disc has of Michael's motions: bare field models, and battle model files in XD's layout. */
export type MichaelFiles = { field: Uint8Array; more: Uint8Array[]; snagXd: Uint8Array; throwXd: Uint8Array };

export function michaelFiles(disc: Disc): MichaelFiles {
  const people = entries(disc.file(PEOPLE_ARCHIVE));
  const field = entryOf(people, MICHAEL_FIELD);
  if (!field) throw new Error("Michael's field model isn't on this disc.");
  return {
    field,
    more: MICHAEL_MORE.flatMap((id) => entryOf(people, id) ?? []),
    snagXd: battleFile(disc, MICHAEL_SNAG),
    throwXd: battleFile(disc, MICHAEL_BATTLE),
  };
}
