import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import fc from "fast-check";
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { standsDamage } from "../../world/damage.ts";
import { dialog } from "../../world/electron.ts";
import { type Files, under, writeFiles } from "../../world/files.ts";
import { fullDisc } from "../../world/index.ts";
import { creatureFolder, orrePack, packPokemon } from "../../world/packs/packs.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { decodeStandalone } from "../formats/textures/gx-texture.ts";
import { png } from "../formats/textures/png.ts";
import { activityLog, startNewLog } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { newRun } from "../play/run.ts";
import { findReplacement, indexFolders } from "../port/textures/texture-names.ts";
import { build } from "../rules/later/build.ts";
import { binaryPath } from "../settings/game-paths.ts";
import type { GameId } from "../settings/games.ts";
import { writeChunks } from "./expansion/chunks.ts";
import { requireBattleDiscs } from "./expansion/play-packs.ts";
import { keepRows, rowsFor } from "./folder/kept-rows.ts";
import { makePokemonPack } from "./make-pack.ts";
import { formLooks, formModelFile } from "./models/form-looks.ts";
import { pokemonPacksDirectory, problemText } from "./pack-pokemon.ts";
import { packAdditions } from "./play-additions.ts";
import { withFairyType } from "./playable-settings.ts";
import { pokedexEntries } from "./pokedex-entries.ts";
import { readPokemonPacks } from "./pokemon-packs.ts";
import { buildRow } from "./rows/build-row.ts";
import { describeRow } from "./rows/describe-row.ts";
import { evolutionBytes } from "./rows/evolution-bytes.ts";
import { targetOf } from "./rows/target.ts";
import { packTables } from "./tables.ts";

const ALL = { battleRules: 7, generation4Pokemon: true, generation6Pokemon: true, generation7Pokemon: true };

let rom: string;
let creature: Files;
let place: ReturnType<typeof installedGames>;
beforeAll(async () => {
  rom = await fullDisc("colosseum");
  creature = creatureFolder(387);
}, 180_000);
beforeEach(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  open();
  startNewLog();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  place.remove();
});

const open = (settings: object = {}, game: GameId = "colosseum") => place.open(game, { rom, settings });
const putPacks = (files: Files) => writeFiles(pokemonPacksDirectory(), files);
const read = () => readPokemonPacks(rom, config.settings);
const logged = () =>
  activityLog
    .snapshot()
    .map(({ text }) => text)
    .join("\n");
const targetFor = (settings: object) => targetOf(packTables(rom), build(packTables(rom), settings));

/** Prepares a play, and has the world's game say what it finds, also of the rows asked about. */
async function played(rows: number[] = [], rules?: object) {
  const run = newRun({ battle: rules && { port: 1, looks: [], rules } });
  await packAdditions.expansion(run);
  await packAdditions.hdSprites(run);
  place.tell(...rows.map((row) => `pokemon ${row}`), "exit 0");
  const env = { ...place.env, ...run.variables, TEKO_NOCARD: "1" };
  const output = execFileSync(binaryPath(run.root, process.platform, run.game.id), { env, encoding: "utf8" });
  return { run, said: [...output.matchAll(/^expansion: (.*)$/gm)].map(([, line]) => line) };
}

describe("a row", () => {
  test("is made again by the pokemon.json that Make a pack writes, for every Pokémon and from any base", () => {
    const built = build(packTables(rom), { battleRules: 7, generationPokemon: [4, 6, 7] });
    const [target, withoutLater] = [targetOf(packTables(rom), built), targetFor({})];
    const later = built.species.map(({ number }) => ({
      number,
      name: target.later().species(number)!.name,
    }));
    const own = target.tables.species.map(({ national, name }) => ({ number: national, name }));
    const fields = ({ row, more }: ReturnType<typeof buildRow>) => [
      ...[0, 0x30, 0x84, 0xba].flatMap((at, i) => [...row.subarray(at, [0x0e, 0x6e, 0x9c, 0x10a][i])]),
      more.moves,
    ];
    for (const { number, name } of [...own, ...later]) {
      const made = buildRow({ base: number }, target);
      // The disc gives three Pokémon their one ability twice, a pack names it once.
      if (made.row[0x32] === made.row[0x33]) made.row[0x33] = 0;
      const json = JSON.parse(JSON.stringify(describeRow(name, made, target)));
      const again = buildRow(json, target);
      expect([name, again.row, again.more]).toEqual([name, made.row, made.more]);
      expect(() => buildRow(json, withoutLater)).not.toThrow();
      expect([name, fields(buildRow({ ...json, base: "Ditto" }, target))]).toEqual([name, fields(made)]);
    }
  });

  test.each([
    [{ into: "Raichu", item: "thunderstone" }, {}, [7, 0, 0, 96, 0, 26]],
    [{ into: "Treecko", level: 20, gender: "female" }, {}, [19, 0, 0, 20, 1, 21]],
    [{ into: 26, heldItem: "Moon Stone", level: 53 }, {}, [20, 53, 0, 94, 0, 26]],
    [{ into: 26, friendship: true, knowsType: "Fairy" }, {}, [21, 0, 0, 18, 0, 26]],
    [{ into: 26, trade: true, tradeFor: "Mew" }, {}, [23, 0, 0, 151, 0, 26]],
    [{ into: 26, trade: "Protector" }, {}, [4, 0, 0, 45, 0, 26]],
    [{ into: 26, trade: "Protector" }, { battleRules: 4 }, [6, 0, 2, 105, 0, 26]],
    [{ into: "Lucario", level: 9 }, { generationPokemon: [4] }, [4, 0, 0, 9, 1, 218]],
    [{ into: "generation:448", level: 9 }, {}, null],
    [{ into: 26, knowsMove: "Aura Sphere" }, {}, null],
  ])("takes the evolution %j under %j", (way, settings, bytes) =>
    expect(evolutionBytes(way, targetFor(settings))).toEqual(bytes && Uint8Array.from(bytes)),
  );

  test("is made of any pokemon.json, or refused with a sentence that names the field", () => {
    const target = targetFor({ generationPokemon: [4] });
    const sound = describeRow("Mew", buildRow({ base: "Mew" }, target), target);
    const names = fc.constantFrom("constructor", "__proto__", "Mew", "generation:448", "Dusk Stone", "Fairy");
    const value = fc.oneof(
      fc.jsonValue({ maxDepth: 2 }),
      names,
      fc.integer({ min: -1, max: 900 }),
      fc.boolean(),
    );
    const ways = ["level", "item", "heldItem", "friendship", "knowsMove", "withPokemon", "trade"];
    const way = fc
      .tuple(value, fc.constantFrom(...ways), value)
      .map(([into, key, how]) => [{ into, [key]: how }]);
    const field = fc.constantFrom(...Object.keys(sound), "cry", "form", "national");
    const change = fc.oneof(
      fc.tuple(field, fc.oneof(value, fc.array(value), fc.array(fc.tuple(value, value)))),
      fc.tuple(fc.constant("evolutions"), way),
    );
    fc.assert(
      fc.property(change, ([key, given]) => {
        try {
          buildRow({ ...sound, [key]: given }, target);
        } catch (error) {
          expect(String(error)).toMatch(new RegExp(`^Error: "${key}\\b`));
        }
      }),
      { numRuns: 1000, seed: 1 },
    );
  });

  test("falls back where the settings lack a later base, type, ability or move", () => {
    const json = {
      base: "Lucario",
      types: ["Fairy"],
      abilities: ["Technician"],
      moves: [
        [9, "Growl"],
        [5, "Aura Sphere"],
      ],
    };
    const [plain, later] = [{}, { battleRules: 6 }].map((settings) => buildRow(json, targetFor(settings)));
    const shown = ({ row, national }: typeof plain & object) => [
      national,
      row[0x85],
      row[0x30],
      row[0x32] === 101,
      row[0xba],
    ];
    expect([shown(plain!), shown(later!)]).toEqual([
      [448, 70, 0, false, 9],
      [448, 70, 18, true, 5],
    ]);
  });
});

describe("packs", () => {
  test.each(["pack.json", "duneling/pokemon.json"])("a damaged %s costs only a sentence", async (name) => {
    const words = Object.entries(orrePack()).filter(([path]) => path.endsWith(".json"));
    putPacks(Object.fromEntries(words));
    const file = join(pokemonPacksDirectory(), "orre-wilds", name);
    async function readAll(bytes: Uint8Array): Promise<void> {
      writeFileSync(file, bytes);
      const { pokemon, problems, tables } = await read();
      pokedexEntries(pokemon, tables);
      for (const { message } of problems)
        expect(message).not.toMatch(/Cannot |is not (a function|iterable)|\[object /);
    }
    await standsDamage({ bytes: readFileSync(file), read: readAll, runs: 40 }, /^$/);
  });

  test("a fault costs one Pokémon, and names pack, entry and field", async () => {
    const good = {
      base: "Eevee",
      evolutions: [
        { into: "stats", level: 5 },
        { into: "Mew", level: 6 },
      ],
    };
    putPacks({
      ...packPokemon("p/good", good),
      ...packPokemon("p/stats", { base: "Eevee", stats: { hp: 256 } }),
      ...packPokemon("p/typo", { base: "Eevee", stat: {} }),
      ...packPokemon("p/move", { base: "Eevee", moves: [[1, "Tickle Fight"]] }),
      ...packPokemon("p/name", { base: "Eevee", name: "<script>" }),
      ...packPokemon("p/way", { base: "Eevee", evolutions: [{ into: "good", level: 5, item: "Sun Stone" }] }),
      ...packPokemon("p/model", good, { "model.pkx": creature["model.pkx"]!.slice(0, 999) }),
      ...packPokemon("p/picture", good, { "face.png": "GIF89a" }),
      ...packPokemon("p/cry", good, { "cry.wav": "OggS" }),
      ...packPokemon("p/link", good),
      ...packPokemon("unpacked/inner/x", good),
      "loose/pokemon.json": JSON.stringify(good),
      "p/json/pokemon.json": "{",
    });
    writeFiles(place.home, { "secret.png": creature["body.png"]!, ...packPokemon("outside/x", good) });
    symlinkSync(join(place.home, "secret.png"), join(pokemonPacksDirectory(), "p/link/body.png"));
    symlinkSync(join(place.home, "outside"), join(pokemonPacksDirectory(), "q"));
    const { pokemon, problems, tables } = await read();
    expect(pokedexEntries(pokemon, tables)).toMatchObject([
      { packId: 252, name: "Eevee", evolutions: [151] },
    ]);
    expect(problems.map(problemText)).toEqual([
      "loose: this is a Pokémon, not a pack. Put it into a folder of its own.",
      "q: This folder is a link that leads out of the packs folder.",
      "unpacked: no Pokémon found. Its folders may lie one level too deep.",
      "p/cry: cry.wav isn't a WAV file.",
      expect.stringMatching(/^p\/json: pokemon.json isn't valid JSON/),
      "p/link: body.png is a link that leads out of the packs folder.",
      "p/model: model.pkx isn't a battle model in Colosseum's layout.",
      `p/move: "moves[0]" names "Tickle Fight", which isn't a move.`,
      `p/name: "name" must be 1 to 10 letters of the game's font.`,
      "p/picture: face.png isn't a PNG image.",
      'p/stats: "stats.hp" must be a whole number from 1 to 255.',
      'p/typo: "pokemon.json" has no field "stat".',
      'p/way: "evolutions[0]" has no field "item".',
    ]);
  });

  test("a Pokémon keeps its row while its pack is away, on every card, and nobody else gets it", async () => {
    const rows = async () => (await read()).pokemon.map(({ key, id }) => `${key} ${id}`);
    place.save(join(place.cards.colosseum, "card-a-2"));
    putPacks(packPokemon("m/one", { base: "Mew" }));
    await played();
    const [here, away] = [join(pokemonPacksDirectory(), "m"), join(place.home, "m")];
    renameSync(here, away);
    for (let n = 10; n < 35; n++) putPacks(packPokemon(`a/${n}`, { base: "Mew" }));
    await played();
    renameSync(away, here);
    rmSync(join(place.cards.colosseum, "card-a"), { recursive: true });
    writeFileSync(join(place.cards.colosseum, "card-slot"), "2");
    expect((await rows()).slice(-3)).toEqual(["a/33 276", "a/34 1100", "m/one 252"]);
  });

  test("a Pokémon keeps its row and its evolution, whichever way a Mac or a USB stick writes the é in its folder", async () => {
    const macs = (name: string) => name.normalize("NFD");
    putPacks({
      ...packPokemon(macs("Fakémon/Flambé"), { base: "Mew", evolutions: [{ into: "Rosé", level: 5 }] }),
      ...packPokemon(macs("Fakémon/Rosé"), { base: "Mew" }),
    });
    const found = await read();
    const evolvesInto = pokedexEntries(found.pokemon, found.tables).map(({ evolutions }) => evolutions);
    expect(evolvesInto).toEqual([["Fakémon/Rosé"], []]);
    await played();
    const folder = (name: string) => join(pokemonPacksDirectory(), name);
    renameSync(folder(macs("Fakémon")), folder("Fakémon"));
    putPacks(packPokemon("A/new", { base: "Mew" }));
    expect((await read()).pokemon.map(({ id }) => id)).toEqual([254, 252, 253]);
  });

  test("a fault in a Pokémon that the save has is asked about before the game starts without it", async () => {
    putPacks({ ...packPokemon("m/one", { base: "Mew" }), ...packPokemon("m/two", { base: "Ditto" }) });
    place.save(join(place.cards.colosseum, "card-a"), "colosseum", { party: [{ species: 252 }] });
    await played();
    putPacks(packPokemon("m/two", { base: "Nobody" }));
    await played();
    putPacks(packPokemon("m/one", { base: "Nobody" }));
    await expect(played()).rejects.toThrow('m/one: "base" names "Nobody", which isn\'t a Pokémon.');
  });

  test("no story begins or starts again without Pokémon of its save unless the player agrees, once for each play", async () => {
    const asked = vi.spyOn(dialog, "showMessageBox");
    const expansion = (changes: object = {}) => packAdditions.expansion({ ...newRun({}), ...changes });
    putPacks(packPokemon("m/one", { base: "Mew" }));
    const save = { party: [{ species: 474 }, { species: 810 }], dayCare: { species: 252 } };
    place.save(join(place.cards.colosseum, "card-a"), "colosseum", save);
    open({ generation4Pokemon: true, generation7Pokemon: true });
    await expansion();
    expect(asked).not.toHaveBeenCalled();

    open({ generation4Pokemon: true });
    await expect(expansion({ restarted: true })).rejects.toThrow("turn their generations on under Settings");
    await expansion({ shared: true, guest: true });
    asked.mockResolvedValueOnce({ response: 1, checkboxChecked: false });
    await expansion();
    await expansion({ restarted: true });
    rmSync(pokemonPacksDirectory(), { recursive: true });
    await expect(expansion({ restarted: true })).rejects.toThrow("put their packs back");
    expect(asked).toHaveBeenCalledTimes(3);
  });

  test("a save that was begun inside the game has the rows that the game had then, whatever backup is restored", () => {
    const keys = ["m/one", "m/two"];
    const put = (card: string, files: Files) => writeFiles(join(place.cards.colosseum, card), files);
    const play = (slot: number) => {
      put("", { "card-slot": `${slot}` });
      const rows = rowsFor("colosseum", keys);
      keepRows("colosseum", rows);
      return keys.map((key) => rows.get(key));
    };
    put("card-a-4", { "index.txt": "" });
    expect(play(1)).toEqual([252, 253]);
    put("card-a-2", { "pokemon_colosseum.dat": "" });
    const elsewhere = { "m/one": 253, "m/two": 252 };
    put("card-a", { "pokemon-packs.json": JSON.stringify({ version: 1, rows: elsewhere }) });
    expect(play(1)).toEqual([253, 252]);
    for (const card of ["card-a-3", "card-a-4"]) put(card, { "pokemon_colosseum.dat": "" });
    expect([play(2), play(3), play(4), play(1)]).toEqual([
      [252, 253],
      [253, 252],
      [253, 252],
      [253, 252],
    ]);
  });

  test("an unreadable list of rows is never begun afresh, and the later generations still play", async () => {
    open({ generation4Pokemon: true });
    putPacks(packPokemon("m/one", { base: "Mew" }));
    const list = join(place.cards.colosseum, "card-a", "pokemon-packs.json");
    const kept = rowsFor("colosseum", ["m/one", "m/two"]);
    writeFileSync(list, "{");
    await expect(read()).rejects.toThrow("Restore a backup");
    expect((await played()).said.at(-1)).toBe("107 Pokemon added, 107 of them dolls; 0 models");
    expect(logged()).toContain("Pokémon packs weren't loaded: ");
    expect(readFileSync(list, "utf8")).toBe("{");

    const bytes = Buffer.from(JSON.stringify({ version: 1, rows: Object.fromEntries(kept) }));
    function readRows(damaged: Uint8Array) {
      writeFileSync(list, damaged);
      return rowsFor("colosseum", ["m/one", "m/new"]);
    }
    await standsDamage({ bytes, read: readRows, runs: 40 }, /can't be read, and your save knows/);
  });

  test("a packs folder that can't be listed is not taken for an empty one", async () => {
    writeFiles(place.data, { "mods/pokemon": "a file in its place" });
    await expect(read()).rejects.toThrow();
    await played();
    expect(logged()).toContain("Pokémon packs weren't loaded: ");
  });

  test("sprites that can't be kept for the next play still reach this one", async () => {
    putPacks(packPokemon("p/x", { base: "Mew" }, creature));
    writeFiles(place.data, { "game-cache/sprites": "a file in its place" });
    expect((await played()).said[1]).toMatch(/^row 252 is MEW .* 3 sprites/);
  });

  test("Make a pack never writes over one, and its originals are good files for a pack", async () => {
    for (const key of ["pack:nidoran-f-copy/nidoran-f", "pack:nidoran-f-copy-2/nidoran-f"])
      expect(await makePokemonPack(29)).toMatchObject({ key });
    const folder = join(pokemonPacksDirectory(), "nidoran-f-copy/nidoran-f");
    for (const name of readdirSync(join(folder, "originals")))
      renameSync(join(folder, "originals", name), join(folder, name));
    expect((await played()).said[1]).toMatch(
      /^row 252 is NIDORAN\? on 29.* has [12] models, 3 sprites, 1 cries/,
    );
    for (const junk of [1.5, "x", 0, null])
      await expect(makePokemonPack(junk)).rejects.toThrow("Choose one of the game's");
  });

  test("the copy of a later Pokémon gains what the original does when other rules are turned on", async () => {
    open({ generation4Pokemon: true });
    for (const number of [448, 468]) {
      const { folder } = await makePokemonPack(number);
      const json = JSON.parse(readFileSync(join(pokemonPacksDirectory(), folder, "pokemon.json"), "utf8"));
      for (const battleRules of [3, 4, 6, 7]) {
        const target = targetFor({ battleRules, generationPokemon: [4] });
        const [copy, original] = [json, { base: number }].map((one) =>
          describeRow("", buildRow(one, target), target),
        );
        expect(copy!.types).toEqual(original!.types);
        for (const field of ["abilities", "tmMoves"] as const)
          expect(copy![field]).toEqual(expect.arrayContaining(original![field]));
      }
    }
  });

  test("Make a pack takes a later generation's Pokémon with its converted files, and says where it can't write", async () => {
    open({ generation4Pokemon: true });
    writeFiles(place.data, under("battle-revolution/models/448", creature));
    const { folder } = await makePokemonPack(448);
    expect(folder).toBe("lucario-copy/lucario");
    expect(readdirSync(join(pokemonPacksDirectory(), folder, "originals"))).toContain("model.pkx");
    expect((await played()).said).toContainEqual(
      expect.stringMatching(/^row 252 is LUCARIO on .*, #448, types 1\/8, HP 70, .* has 2 models, 3 sprites/),
    );
    rmSync(join(place.data, "battle-revolution"), { recursive: true });
    const { pokemon, tables } = await read();
    expect(pokedexEntries(pokemon, tables)[0]?.status.note).toMatch(/ It is a Substitute doll until/);

    rmSync(pokemonPacksDirectory(), { recursive: true });
    writeFiles(place.data, { "mods/pokemon": "a file in its place" });
    await expect(makePokemonPack(448)).rejects.toThrow(/^The pack couldn't be written in .*free space/);
  });
});

describe("the game reads", () => {
  test.each(["colosseum", "xd"] as const)(
    "every generation, a pack and what the converters made, in %s",
    async (game) => {
      place.open(game, {
        games: { colosseum: { rom }, xd: { repo: place.checkouts.xd } },
        rom,
        settings: ALL,
      });
      putPacks(orrePack());
      const forms = JSON.stringify({
        forms: [
          { folder: "alola", form: 1, label: "Alola" },
          { folder: "../..", form: 2 },
        ],
      });
      writeFiles(place.data, {
        ...under("battle-revolution/models/387", creature),
        ...under("battle-revolution/models/388", { ...creature, "face.png": "broken" }),
        ...under("usum-models/models/37/forms", { "forms.json": forms, ...under("alola", creature) }),
        ...under(`substitute-doll/${game}`, {
          "face.png": creature["face.png"]!,
          "body.png": creature["body.png"]!,
        }),
      });
      const { said } = await played([413, 414, 415, 779, 37, 133, 0]);
      const none = "0 more moves, 0 more evolutions";
      expect(said).toEqual([
        ...(game === "colosseum" ? ["Move Relearner"] : []),
        expect.stringMatching(/^rules of generation 7, features [1-9a-f]/),
        expect.stringMatching(/^19 types, 18 Pokemon and 3 moves/),
        expect.stringMatching(/^3\d\d moves, from ROOST/),
        "386 of the game's own rows changed",
        expect.stringMatching(/^\d+ with other stats/),
        expect.stringMatching(/^\d+ with other experience/),
        "54 form rows",
        `row 252 is DUNEFLARE on 28, #28, types 4/10, HP 75, evolves into 0, has 2 models, 3 sprites, 1 cries, ${none}`,
        `row 253 is DUNELING on 27, #27, types 4/10, HP 50, evolves into 252, has 2 models, 3 sprites, 1 cries, ${none}`,
        "477 Pokemon added, 452 of them dolls; 10 models",
        `row 413 is TURTWIG on 277, #387, types 12/12, HP 55, evolves into 414, has 2 models, 3 sprites, 1 cries, ${none}`,
        expect.stringMatching(/^row 414 is GROTLE on .* has 2 models, 0 sprites, 1 cries/),
        expect.stringMatching(/^row 415 is TORTERRA \(doll\)/),
        expect.stringMatching(/^row 779 is VULPIX on 37, #37, types 15\/15.* has 2 models/),
        `row 37 has 0 models, 0 sprites, 0 cries, ${none}`,
        expect.stringMatching(/^row 133 .* 3 more evolutions$/),
        `row 0 has 0 models, 2 sprites, 0 cries, ${none}`,
      ]);
      expect(logged()).toContain("Left out: generation-4/388: face.png isn't a PNG image.");
      const vulpix = join(place.data, "usum-models/models/37");
      expect(formLooks(vulpix).map(({ id }) => id)).toEqual(["form:alola", "form:alola:shiny"]);
      expect(() => formModelFile(vulpix, "form:../..")).toThrow("That Pokémon has no such form.");
    },
  );

  test("a room's rules and not the player's, and never a pack", async () => {
    open({ ...ALL, ownModels: "pbr", moveRelearner: false });
    putPacks(orrePack());
    writeFiles(place.data, under("battle-revolution/models/252", creature));
    const { said } = await played([], { battleRules: 4 });
    expect([said[0], said.at(-1)]).toEqual([
      expect.stringMatching(/^rules of generation 4/),
      "107 Pokemon added, 107 of them dolls; 2 models",
    ]);
    expect((await played([277], {})).said).toEqual([
      "0 Pokemon added, 0 of them dolls; 2 models",
      expect.stringMatching(/^row 277 has 2 models/),
    ]);
  });

  test("the Move Relearner without a disc's tables, and no file for nothing", async () => {
    place.open("colosseum", { settings: { generation4Pokemon: true } });
    const { said, run } = await played();
    expect([said, run.options.laterGenerations]).toEqual([["Move Relearner"], false]);
    expect(logged()).toContain("Later generations weren't loaded: ");
    open({ moveRelearner: false });
    expect((await played()).run.variables).toEqual({});
  });

  test("a changed picture, with its finer image under the name that the game looks for", async () => {
    for (const colour of [
      [200, 10, 30, 255],
      [5, 90, 250, 128],
    ]) {
      const flat = png(
        192,
        192,
        Uint8Array.from({ length: 192 * 192 * 4 }, (_, at) => colour[at % 4]!),
        0,
      );
      putPacks(packPokemon("p/x", { base: "Mew" }, { "body.png": flat }));
      // An archive can give every file the same date, and the picture unpacked over another have its size too.
      utimesSync(join(pokemonPacksDirectory(), "p/x/body.png"), 0, 0);
      const { run } = await played();
      const file = readFileSync(run.variables.TEKO_POKEMON_PACKS!);
      const sprite = decodeStandalone(file.subarray(file.indexOf("SPRT") + 64))!;
      expect([...sprite.rgba.subarray(-4)]).toEqual(colour);
      const finer = await findReplacement(indexFolders(run.texturesLast), sprite.disc);
      expect(readFileSync(finer!.file).readUInt32BE(16)).toBe(192);
    }
    expect(readdirSync(join(place.data, "game-cache/sprites"))).toHaveLength(1);
  });
});

test("without Colosseum's disc a battle or co-op by later rules is refused, and a story whose save needs it asked about", async () => {
  const words = /^XD's later generations are made from Pokémon Colosseum's disc/;
  place.open("xd", { rom: "", settings: { generation4Pokemon: true } });
  await expect(played([], { battleRules: 6 })).rejects.toThrow(words);
  await expect(packAdditions.expansion({ ...newRun({}), shared: true })).rejects.toMatchObject({
    message: expect.stringMatching(words),
    noReport: true,
  });
  expect(() => requireBattleDiscs({ battleRules: 6 })).toThrow(words);
  requireBattleDiscs({});
  expect((await played([], {})).said).toEqual([]);

  const asked = vi.spyOn(dialog, "showMessageBox");
  place.save(join(place.cards.xd, "card-a"), "xd", { party: [{ species: 413 }, { species: 25 }] });
  await played();
  expect(asked).not.toHaveBeenCalled();
  place.save(join(place.cards.xd, "card-a"), "xd", { party: [{ species: 415 }, { species: 25 }] });
  await expect(played()).rejects.toThrow(words);
  asked.mockResolvedValueOnce({ response: 1, checkboxChecked: false });
  await played();
  expect(asked).toHaveBeenLastCalledWith(
    expect.objectContaining({
      detail: expect.stringMatching(/^Your save has 1 of them, which the game won't know\. XD's/),
    }),
  );
});

test.each([
  ["colosseum", 358, 0x224],
  ["xd", 375, 0x252],
] as const)(
  "%s's save with a move and an item of rules that are off is asked about",
  async (game, move, item) => {
    const asked = vi.spyOn(dialog, "showMessageBox");
    const party = [
      { species: 25, moves: [33, move] },
      { species: 26, item },
      { species: 1, moves: [354], item: 200 },
    ];
    place.save(join(place.cards[game], "card-a"), game, { party });
    open({ battleRules: 4 }, game);
    await played();
    expect(asked).not.toHaveBeenCalled();
    place.open(game, { settings: {} });
    await expect(played()).rejects.toThrow("turn their generations and battle rules on");
    expect(asked).toHaveBeenLastCalledWith(
      expect.objectContaining({
        detail: expect.stringMatching(
          /^2 of your save's Pokémon know moves or hold items that the game doesn't have/,
        ),
      }),
    );
  },
);

test("a file that is too large or can't be written stops the play", async () => {
  mkdirSync(join(place.data, "game-cache/pokemon-packs-colosseum.bin.tmp"), { recursive: true });
  await expect(played()).rejects.toThrow("couldn't be written");
  writeFiles(place.home, { "model.pkx": "cut short" });
  const shrunk = { tag: "MODL", body: { file: join(place.home, "model.pkx"), length: 99 } };
  await expect(writeChunks(join(place.data, "x.bin"), [shrunk])).rejects.toThrow(/pkx changed while/);
  writeFileSync(join(place.checkouts.colosseum, "host/teko.h"), "#define TEKO_PACKS_FILE_MIB 0\n");
  await expect(played()).rejects.toThrow(
    "come to 1 MB, more than the 0 MB the game can read, so it wasn't started",
  );
});

test.each([
  ["online: Fairy type %u Pokemon have later base stats, %u a hidden ability", 7, true],
  ["online: Fairy type", 4, true],
  ["%u Pokemon have later base stats, %u a hidden ability", 7, false],
  ["", 4, false],
])("a game that says %j plays the seventh's rules as %i", (program, battleRules, fairyType) => {
  writeFileSync(binaryPath(config.repo, process.platform, "colosseum"), program);
  expect(withFairyType({ battleRules: 7, textures: true })).toMatchObject({
    battleRules,
    fairyType,
    textures: true,
  });
});
