/** Make a pack: one of the game's Pokémon as a pack to change by hand. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { discLooks } from "../formats/disc/sprites.ts";
import { create } from "../formats/sound/pokemon-cries.ts";
import { attempt, isThere } from "../main/files/files.ts";
import { renameOver } from "../main/files/rename.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, config, requireFeature } from "../main/preferences.ts";
import { validateRom } from "../port/disc-check.ts";
import { numberOf } from "../rules/values.ts";
import { ENTRY_FILE, FILES, PACK_FILE, pokemonPacksDirectory } from "./pack-pokemon.ts";
import { describeRow } from "./rows/describe-row.ts";
import { packsDisc, packTables } from "./tables.ts";

export type MadePack = { key: string; name: string; folder: string };

/** Windows keeps these names for devices. */
const RESERVED = /^(con|prn|aux|nul|com\d|lpt\d)$/;

const readme = (name: string): string =>
  [
    `These are ${name}'s own files, from your disc. The launcher doesn't read this folder.`,
    "",
    "To give your Pokémon another model, picture or cry, put a file of the same name beside pokemon.json.",
    `Without one it looks and sounds like ${name}.`,
    "",
    "They belong to the game: delete this folder before you share your pack.",
    "",
  ].join("\r\n");

const stemOf = (name: string): string =>
  name
    .toLowerCase()
    .replace("♀", "-f")
    .replace("♂", "-m")
    .normalize("NFD")
    .replace(/[\s.]+/g, "-")
    .replace(/[^a-z0-9-]/g, "")
    .replace(/^-+|-+$/g, "");

/** Each [level, move] on a line of its own. */
const asJson = (value: object): string =>
  `${JSON.stringify(value, null, 2).replace(/\[\s+(\d+),\s+(.+)\s+\]/g, "[$1, $2]")}\n`;

function originalsOf(rom: string, national: number): [name: string, bytes: Uint8Array][] {
  const cries = create();
  const files: Partial<Record<keyof typeof FILES, Uint8Array | null>> = {
    ...discLooks(rom, national),
    cry: attempt(() => cries.wav(rom, cries.soundOf(rom, national) ?? 0)),
  };
  return (Object.keys(FILES) as (keyof typeof FILES)[]).flatMap((key) =>
    files[key] ? [[FILES[key], files[key]]] : [],
  );
}

export function makePokemonPack(given: unknown): MadePack {
  requireFeature("pokemonPacks", "Pokémon packs");
  const national = typeof given === "boolean" ? 0 : numberOf(given);
  const noSuch = new Error("Choose one of the game's Pokémon to make a pack of.");
  if (!Number.isInteger(national) || national < 1) throw noSuch;
  const rom = packsDisc(validateRom(config.rom, activeGame().id), "Pokémon packs are made");
  const tables = packTables(rom);
  const species = tables.species.find((one) => one.national === national);
  if (!species) throw noSuch;
  const { name } = species;
  const stem = stemOf(name);
  if (!stem || RESERVED.test(stem)) throw new Error(`${name} can't be made into a pack folder.`);

  const root = pokemonPacksDirectory();
  let pack = `${stem}-copy`;
  for (let count = 2; isThere(join(root, pack)); count++) pack = `${stem}-copy-${count}`;
  mkdirSync(root, { recursive: true });
  // No pack's name begins with a dot, so a half-made one is never read.
  const staging = mkdtempSync(join(root, ".making-"));
  try {
    const originals = join(staging, stem, "originals");
    mkdirSync(originals, { recursive: true });
    writeFileSync(join(staging, PACK_FILE), asJson({ name: `${name} copy`, author: "", credits: "" }));
    writeFileSync(join(staging, stem, ENTRY_FILE), asJson(describeRow(species, tables)));
    writeFileSync(join(originals, "README.txt"), readme(name));
    for (const [file, bytes] of originalsOf(rom, national)) writeFileSync(join(originals, file), bytes);
    renameOver(staging, join(root, pack));
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
  const folder = `${pack}/${stem}`;
  log(
    `Made a pack of ${name} in the packs folder: ${folder}. Change its pokemon.json, then press Reload in the Pokédex.`,
  );
  return { key: `pack:${folder}`, name, folder };
}
