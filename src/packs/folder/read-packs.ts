/** The player's packs: mods/pokemon/<pack>/<Pokémon>/pokemon.json. What is wrong with one Pokémon costs only that one. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { dataView } from "../../formats/bytes.ts";
import { FIRST_FORM } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { recordOf } from "../../rules/values.ts";
import type { Gathered } from "../generation-pokemon.ts";
import { bodyImages, dollPictures, laterLooks, madeLooks, NO_LOOKS } from "../models/made-looks.ts";
import type { LooksOptions } from "../models/sources.ts";
import { ENTRY_FILE, type Looks, PACK_FILE, type Pack, type PackProblem } from "../pack-pokemon.ts";
import { buildRow } from "../rows/build-row.ts";
import { record, text, whole } from "../rows/fields.ts";
import { ROW } from "../rows/row-layout.ts";
import type { Target } from "../rows/target.ts";
import type { Rows } from "./kept-rows.ts";
import { entriesIn, foldersIn, linkedOut, readPackJson, staysIn } from "./pack-files.ts";
import { packLooks } from "./pack-looks.ts";

type Found = { pack: Pack; folder: string; key: string };

/** By its folders. Macs and USB sticks write the same é in two ways, and a save may come from either. */
export const keyOf = (pack: string, folder: string): string => `${pack}/${folder}`.normalize("NFC");
type Reading = { target: Target; looks: LooksOptions; rowsFor(keys: string[]): Rows };

/** Whether any pack holds a Pokémon, good or bad; `unreadable` where a folder can't be listed. */
export const hasPackEntries = (root: string, { unreadable = false } = {}): boolean =>
  attempt(() => foldersIn(root).some((pack) => entriesIn(join(root, pack)).length)) ?? unreadable;

function packWords(root: string, id: string): Pack {
  const json = record(PACK_FILE, readPackJson(root, join(root, id, PACK_FILE)) ?? {}, [
    "name",
    "author",
    "credits",
  ]);
  const words = (field: string, most: number) => text(field, json[field] ?? "", most);
  return { id, name: words("name", 60) || id, author: words("author", 60), credits: words("credits", 500) };
}

/** What is wrong with a pack that was unpacked one folder too high or too deep. */
function misplaced(pack: string): string | null {
  if (existsSync(join(pack, ENTRY_FILE)))
    return "this is a Pokémon, not a pack. Put it into a folder of its own.";
  return foldersIn(pack).some((folder) => entriesIn(join(pack, folder)).length)
    ? "no Pokémon found. Its folders may lie one level too deep."
    : null;
}

function findEntries(root: string, problems: PackProblem[]): Found[] {
  return foldersIn(root).flatMap((id) => {
    if (!staysIn(root, join(root, id))) {
      problems.push({ pack: id, message: linkedOut() });
      return [];
    }
    let pack: Pack = { id, name: id, author: "", credits: "" };
    try {
      pack = packWords(root, id);
    } catch (error) {
      problems.push({ pack: id, message: asError(error).message });
    }
    const folders = entriesIn(join(root, id));
    const slip = folders.length ? null : misplaced(join(root, id));
    if (slip) problems.push({ pack: id, message: slip });
    return folders.map((folder) => ({ pack, folder, key: keyOf(id, folder) }));
  });
}

/** A pack names its own Pokémon by their folders, and another pack's by "<pack>/<folder>", which may be away. */
function forPack(target: Target, { id }: Pack, rows: Rows): Target {
  return {
    ...target,
    species(field, wanted) {
      if (typeof wanted !== "string") return target.species(field, wanted);
      if (wanted.includes("/")) return rows.get(wanted.normalize("NFC")) ?? 0;
      return rows.get(keyOf(id, wanted)) ?? target.species(field, wanted);
    },
  };
}

/** The game has its own Pokémon's looks, unless the player has given them others. */
function looksNamed(field: string, wanted: unknown, { target, looks }: Reading): Looks {
  const origin = target.origin(field, wanted);
  if ("own" in origin) return (looks.sources && madeLooks(looks.sources, origin.own.national)) ?? NO_LOOKS;
  const { national, rowNational = national } = origin.later;
  return laterLooks(looks, national, rowNational);
}

function readEntry(root: string, { pack, folder }: Found, reading: Reading, rows: Rows) {
  const place = join(root, pack.id, folder);
  const json = readPackJson(root, join(place, ENTRY_FILE));
  buildRow(json, forPack(reading.target, pack, rows));
  const { base, cry = base, national = 1 } = recordOf(json);
  // Numbers from there on are the later generations' forms.
  whole("national", national, 1, FIRST_FORM - 1);
  const voice = looksNamed("cry", cry, reading);
  const looks = packLooks(root, place, { ...looksNamed("base", base, reading), cry: voice.cry });
  return { json, looks, silent: looks.doll && voice.doll };
}

export async function readPacks(root: string, reading: Reading): Promise<Gathered & { rows: Rows }> {
  const giveWay = givingWay();
  const problems: PackProblem[] = [];
  const found = findEntries(root, problems);
  // Tried first with no row for any of them: only the good ones get one, and evolutions into the others are left out.
  const noRows: Rows = new Map(found.map(({ key }) => [key, 0]));
  const good = [];
  for (const entry of found) {
    await giveWay();
    try {
      good.push({ ...entry, ...readEntry(root, entry, reading, noRows) });
    } catch (error) {
      problems.push({ pack: entry.pack.id, entry: entry.folder, message: asError(error).message });
    }
  }
  const rows: Rows = good.length ? reading.rowsFor(good.map(({ key }) => key)) : new Map();
  const present = new Map([...noRows, ...good.map(({ key }) => [key, rows.get(key)!] as const)]);
  const pokemon = good.map(({ json, looks, silent, ...entry }) => {
    const built = buildRow(json, forPack(reading.target, entry.pack, present));
    if (silent) dataView(built.row).setUint16(ROW.voice, 0);
    const shown = looks.doll && !looks.pictures.body ? dollPictures() : looks.pictures;
    return {
      ...built,
      ...looks,
      ...entry,
      id: rows.get(entry.key)!,
      images: bodyImages(reading.looks.listing ? shown : {}),
    };
  });
  return { pokemon, problems, rows };
}
