/** Make a pack: one of the game's Pokémon as a pack to change by hand. */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { discLooks } from "../formats/disc/sprites.ts";
import { create } from "../formats/sound/pokemon-cries.ts";
import { renameOver } from "../main/files/busy-files.ts";
import { attempt, isThere } from "../main/files/files.ts";
import { writeForPlayer } from "../main/files/write-for-player.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, config, requireFeature } from "../main/preferences.ts";
import { validateRom } from "../port/disc-check.ts";
import { LATER_GENERATIONS } from "../rules/generations.ts";
import { numberOf } from "../rules/values.ts";
import { filesIn, isMade, modelsFolder } from "./models/made-looks.ts";
import { modelSources } from "./models/sources.ts";
import { ENTRY_FILE, FILES, PACK_FILE, pokemonPacksDirectory } from "./pack-pokemon.ts";
import { targetUnder } from "./pokemon-packs.ts";
import { buildRow } from "./rows/build-row.ts";
import { describeRow } from "./rows/describe-row.ts";
import { packsDisc } from "./tables.ts";

export type MadePack = { key: string; name: string; folder: string };

/** Windows keeps these names for devices. */
const RESERVED = /^(con|prn|aux|nul|com\d|lpt\d)$/;

const readme = (name: string, source: string): string =>
  [
    `These are ${name}'s own files, from ${source}. The launcher doesn't read this folder.`,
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

function freeName(folder: string, name: string): string {
  let free = name;
  for (let count = 2; isThere(join(folder, free)); count++) free = `${name}-${count}`;
  return free;
}

/** Each [level, move] on a line of its own. */
const asJson = (value: object): string =>
  `${JSON.stringify(value, null, 2).replace(/\[\s+(\d+),\s+(.+)\s+\]/g, "[$1, $2]")}\n`;

function writeOriginals(folder: string, files: Originals, about: string): void {
  const names = Object.keys(FILES) as (keyof typeof FILES)[];
  if (!names.some((name) => files[name])) return;
  mkdirSync(folder);
  writeFileSync(join(folder, "README.txt"), about);
  for (const name of names) if (files[name]) writeFileSync(join(folder, FILES[name]), files[name]);
}

type Originals = Partial<Record<keyof typeof FILES, Uint8Array | null>>;

function discOriginals(rom: string, national: number): Originals {
  const cries = create();
  return {
    ...discLooks(rom, national),
    cry: attempt(() => cries.wav(rom, cries.soundOf(rom, national) ?? 0)),
  };
}

/** What the converters have made of a later generation's Pokémon; nothing while it is a Substitute doll. */
function madeOriginals(national: number): Originals {
  const folder = modelsFolder(modelSources(), national);
  if (!folder || !isMade(folder)) return {};
  return Object.fromEntries(
    Object.entries(filesIn(folder)).map(([key, file]) => [key, attempt(() => readFileSync(file))]),
  );
}

type Described = ReturnType<typeof describeRow>;

/**
 * A later Pokémon with what other rules than today's would give it, so that its copy gains that too once they are
 * turned on. The game passes over what its rules lack.
 */
async function withLaterRules(rom: string, national: number, today: Described): Promise<Partial<Described>> {
  const machines = new Set(today.tmMoves);
  let latest = today;
  for (const battleRules of LATER_GENERATIONS) {
    const target = await targetUnder(rom, { battleRules, generationPokemon: LATER_GENERATIONS });
    latest = describeRow(today.base, buildRow({ base: national }, target), target);
    for (const move of latest.tmMoves) machines.add(move);
  }
  // Types that the Fairy type changes are left unsaid, and so stay the original's.
  const types = String(latest.types) === String(today.types) ? today.types : undefined;
  return { ...today, types, abilities: latest.abilities, tmMoves: [...machines] };
}

/** The game's own or a later one: XD's disc has two of the later ones, which Colosseum's tables lack. */
async function chosenPokemon(rom: string, given: unknown) {
  const national = typeof given === "boolean" ? 0 : numberOf(given);
  const target = await targetUnder(rom, config.settings);
  const origin = attempt(() => target.origin("base", national));
  if (!origin) throw new Error("Choose one of the game's Pokémon to make a pack of.");
  const own = "own" in origin;
  const name = own ? origin.own.name : target.later().species(national)!.name;
  const today = describeRow(name, buildRow({ base: national }, target), target);
  return {
    name,
    json: own ? today : await withLaterRules(rom, national, today),
    originals: own ? discOriginals(rom, national) : madeOriginals(national),
    source: own ? "your disc" : "your Battle Revolution disc or 3DS ROM",
  };
}

export async function makePokemonPack(given: unknown): Promise<MadePack> {
  requireFeature("pokemonPacks", "Pokémon packs");
  const rom = packsDisc(validateRom(config.rom, activeGame().id), "Pokémon packs are made");
  const { name, json, originals, source } = await chosenPokemon(rom, given);
  const stem = stemOf(name);
  if (!stem || RESERVED.test(stem)) throw new Error(`${name} can't be made into a pack folder.`);

  const root = pokemonPacksDirectory();
  const pack = await writeForPlayer("The pack", root, () => {
    mkdirSync(root, { recursive: true });
    // No pack's name begins with a dot, so a half-made one is never read.
    const staging = mkdtempSync(join(root, ".making-"));
    try {
      mkdirSync(join(staging, stem));
      writeFileSync(join(staging, PACK_FILE), asJson({ name: `${name} copy`, author: "", credits: "" }));
      writeFileSync(join(staging, stem, ENTRY_FILE), asJson(json));
      writeOriginals(join(staging, stem, "originals"), originals, readme(name, source));
      const free = freeName(root, `${stem}-copy`);
      renameOver(staging, join(root, free));
      return free;
    } finally {
      rmSync(staging, { recursive: true, force: true });
    }
  });
  const folder = `${pack}/${stem}`;
  log(
    `Made a pack of ${name} in the packs folder: ${folder}. Change its pokemon.json, then press Refresh in the Pokédex.`,
  );
  return { key: `pack:${folder}`, name, folder };
}
