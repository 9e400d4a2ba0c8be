/*
 * Makes whole Pokédex lists from discs built by the test world, then asks for the models, cries
 * and pictures that those lists point to. The discs are shared by all tests, while each test gets
 * an empty data folder of its own, into which it puts packs, models and textures as real files.
 * The settings and the registry of packs are shared by the whole module, so a look or cry is
 * answered for the list made last. That is why each test makes its list before it asks for
 * anything from it.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { fullDisc } from "../../../world/index.ts";
import { largeModel } from "../../../world/models/bodies.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { wav } from "../../formats/sound/wav.ts";
import { png, pngUrl } from "../../formats/textures/png.ts";
import { useFolders } from "../../main/folders.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { textureNames } from "../../port/textures/texture-names.ts";
import { pokedexCry } from "../cries.ts";
import { discPokedex, pkxIn } from "../disc/kept-disc.ts";
import { saveDollIcons } from "../doll-pictures.ts";
import { listImageBytes } from "../list-images.ts";
import { lookFiles, lookModel } from "../look-models.ts";
import { hdSpriteResponse } from "../texture-scheme.ts";
import { pokedexList } from "./pokedex-list.ts";

const discs = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };
const root = mkdtempSync(join(tmpdir(), "pokedex-list-"));
/**
 * Its two joints tell this model apart from the disc's when a test counts them.
 */
const pkx = largeModel({ joints: 2, vertices: 1000, clips: 1 });
/**
 * 8 × 8 pixels of 4 bytes are the 256 bytes filled here. Another shade gives other bytes, so a
 * test can tell which picture it was served.
 */
const picture = (shade: number) => png(8, 8, new Uint8Array(256).fill(shade));
/**
 * Replaced before each test, so the helpers below must read it when they are called, not keep a
 * path made from it.
 */
let data = "";

beforeEach(() => {
  data = mkdtempSync(join(root, "data-"));
  useFolders({ data, resources: join(import.meta.dirname, "../../port") });
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Names are relative to the data folder. Missing folders are made and an existing file is
 * overwritten.
 */
function put(files: Record<string, string | Uint8Array>): void {
  for (const [name, bytes] of Object.entries(files)) {
    mkdirSync(dirname(join(data, name)), { recursive: true });
    writeFileSync(join(data, name), bytes);
  }
}

/**
 * The game's folder lies inside the data folder, so a test can put files under "game/" to change
 * what the game is taken to support.
 */
function listWith(settings: object = {}) {
  useConfig(readPreferences({ rom: discs.colosseum, repo: join(data, "game"), settings }));
  return pokedexList(discs.colosseum);
}

/**
 * Gives the bytes, or the status number when refused, so one comparison can check for either.
 */
async function served(url: string | null | undefined): Promise<Buffer | number> {
  const response = await hdSpriteResponse({ url: String(url) });
  return response.ok ? Buffer.from(await response.arrayBuffer()) : response.status;
}

test("a pack's Pokémon has its own looks and cry or else its base's, until it is gone", async () => {
  const cry = wav(new Int16Array(800), 8000);
  put({
    "game/host/packcries.c": "",
    "mods/pokemon/mine/plain/pokemon.json": JSON.stringify({ base: "Pikachu", name: "Plain" }),
    "mods/pokemon/mine/own/pokemon.json": JSON.stringify({ base: "Pikachu", name: "Own" }),
    "mods/pokemon/mine/own/model.pkx": pkx,
    "mods/pokemon/mine/own/cry.wav": cry,
    "mods/pokemon/mine/broken/pokemon.json": "{",
  });
  const { species, packs, problems } = await listWith();
  // The list runs by National number from 1, so index 24 is number 25, Pikachu, the base of both
  // packs.
  const { forms, sprite } = species[24]!;
  // The unreadable pack is reported by its folder, and the other two are listed all the same.
  expect(problems).toEqual([expect.stringMatching(/^mine\/broken: /)]);
  expect(packs).toMatchObject([
    { key: "pack:mine/own", forms: [{ id: "model", label: "Normal" }], hasCry: true },
    { key: "pack:mine/plain", forms, sprite, hasCry: true },
  ]);
  // The colon and slash of the label don't reach the file name.
  expect(await lookFiles("pack:mine/own", "model", "Own: A/B")).toEqual([{ name: "Own A B.pkx", data: pkx }]);
  expect((await lookFiles("pack:mine/plain", "pikachu", ""))[0]?.name).toBe("pkx_pikachu.fsys");
  // A shiny model is a look that packs can have, but this one has no file for it, and the base's
  // must not be shown in its place.
  await expect(lookModel("pack:mine/own", "modelShiny")).rejects.toThrow("That Pokémon has no such model.");
  expect(pokedexCry("pack:mine/own")).toEqual(cry);
  // The list isn't made again here: the file is read when the cry is asked for, and one that isn't
  // a sound gives way to Pikachu's.
  put({ "mods/pokemon/mine/own/cry.wav": "noise" });
  expect(Buffer.compare(pokedexCry("pack:mine/own"), pokedexCry("25"))).toBe(0);

  // Only a new list drops the key from the registry, so it has to be made before the look is
  // refused.
  rmSync(join(data, "mods"), { recursive: true });
  await listWith();
  await expect(lookModel("pack:mine/own", "model")).rejects.toThrow(
    "That Pokémon isn't in your packs any more.",
  );
});

test("later generations join the disc's families, and leave the kept entries as they were", async () => {
  // Compared with a third list at the end. The lists change their entries in place, and a change
  // that reached the kept disc entries would show there.
  const before = await listWith();
  const { species, packs, problems } = await listWith({
    battleRules: 7,
    generationPokemon: [4, 6, 7],
    chooseStarters: false,
  });
  expect(problems).toEqual([]);
  expect(species[34]).toMatchObject({
    name: "Clefairy",
    types: ["Fairy"],
    hiddenAbility: expect.any(String),
  });
  // Index 132 is Eevee. Leafeon and Glaceon come with generation 4 and Sylveon with 6, so both
  // chosen generations must have reached the same entry.
  expect(species[132]?.evolutions).toEqual(
    expect.arrayContaining([470, 471, 700].map((into) => `pack:generation:${into}`)),
  );
  // With neither starters to choose nor a randomizer nothing gives Turtwig, so it is locked; with
  // no model made for it, the doll is its only look.
  expect(packs[0]).toMatchObject({ name: "Turtwig", forms: [{ id: "doll" }], status: { locked: true } });
  expect((await lookModel(packs[0]!.key, "doll")).shapes).not.toEqual([]);
  expect(await listWith()).toEqual(before);
});

test("XD alone has its own Pokémon, no packs to make, and says what later ones need", async () => {
  // No Colosseum disc is set here, unlike in `play` below.
  const listAlone = (settings: object) => {
    useConfig(readPreferences({ game: "xd", games: { xd: { rom: discs.xd } }, settings }));
    return pokedexList(discs.xd);
  };
  const needed = [expect.stringMatching(/^XD's later generations are made from Pokémon Colosseum's disc\./)];
  // The missing disc is a problem only when later generations are wanted; the plain list below has
  // none.
  expect((await listAlone({ generationPokemon: [4] })).problems).toEqual(needed);
  const { species, ...rest } = await listAlone({});
  expect(rest).toEqual({ packs: [], problems: [], canMakePacks: false });
  // Compares the offenders with an empty list, so a failure shows which Pokémon lack a cry or a
  // picture.
  expect(
    species.filter(({ hasCry, sprite }) => !hasCry || !sprite?.startsWith("teko-texture://image/")),
  ).toEqual([]);
});

/**
 * Both discs are set whichever game is played, so XD can have its later generations made.
 */
function play(game: "colosseum" | "xd") {
  const settings = { generationPokemon: [4, 7] };
  useConfig(readPreferences({ game, rom: discs.colosseum, games: { xd: { rom: discs.xd } }, settings }));
  return pokedexList(discs[game]);
}

test("XD's own Bonsly and Munchlax aren't listed again as later Pokémon", async () => {
  // One after the other, since each call replaces the shared settings that the list reads as it
  // goes.
  const [colosseum, xd] = [await play("colosseum"), await play("xd")];
  const own = ["Bonsly", "Munchlax"];
  const names = ({ packs }: typeof xd) => packs.map(({ name }) => name);
  expect(names(colosseum)).toEqual(expect.arrayContaining(own));
  // Nothing but the two may be missing, and the order must be the same.
  expect(names(xd)).toEqual(names(colosseum).filter((name) => !own.includes(name)));
  expect(xd.species.filter(({ name }) => own.includes(name))).toHaveLength(own.length);
});

test("a list of the game that was left, done late, takes nothing from the one that is shown", async () => {
  await play("colosseum");
  // Not awaited on purpose: the settings change to Colosseum while this list is still being made.
  // It is finished only after the newer one, and its registry must not replace the one that is
  // shown.
  const left = play("xd");
  const { packs } = await play("colosseum");
  await left;
  expect((await lookModel(packs[0]!.key, "doll")).shapes).not.toEqual([]);
});

test("the player's own models take the place of the disc's, with their forms after them", async () => {
  const models = "usum-models/models";
  const forms = JSON.stringify({ forms: [{ folder: "mega", form: 1, label: "Mega", note: "Big." }] });
  // Number 3 has no other forms on the disc, while 201, Unown, has many, so the two take different
  // paths through the form looks.
  for (const national of [3, 201]) {
    put({
      [`${models}/${national}/model.pkx`]: pkx,
      [`${models}/${national}/forms/forms.json`]: forms,
      [`${models}/${national}/forms/mega/model.pkx`]: pkx,
    });
  }
  put({ "game/host/packlooks.c": "", [`${models}/3/forms/mega/body.png`]: picture(1) });
  const { species } = await listWith({ ownModels: "3ds" });
  // The disc's normal and shiny looks have both made room, though only a normal model was put
  // there.
  expect(species[2]?.forms.map(({ id }) => id)).toEqual(["3ds-model", "form:mega"]);
  // The one own model and 56 looks of the disc. With more than two looks already, the mega form
  // isn't added.
  expect(species[200]?.forms).toHaveLength(57);
  expect((await lookModel("3", "form:mega")).joints).toHaveLength(2);
  // This look is known but its file is missing, so it is refused rather than answered with the
  // disc's shiny model.
  await expect(lookModel("3", "3ds-model-shiny")).rejects.toThrow("That Pokémon's 3DS model isn't made yet.");
  await expect(lookModel("3", "form:../mega")).rejects.toThrow("That Pokémon has no such form.");
  // Only the form's normal picture exists, and it serves for the shiny link too.
  expect(await served("teko-texture://form/3/mega/shiny")).toEqual(picture(1));
  // In turn: a form in the wrong case, a number that no Pokémon has, a path that climbs out of the
  // folder, an unknown variant, a number that isn't one, one beyond the list, and an unknown kind
  // of link.
  const refused = [
    "form/3/Mega/normal",
    "form/0/mega/normal",
    "form/3/..%2fforms%2fmega/normal",
    "sprite/25/other",
    "sprite/abc",
    "sprite/999",
    "other/1",
  ];
  for (const path of refused) expect(await served(`teko-texture://${path}`), path).toBe(404);
});

test("HD images stand in for sprites and textures, and a link outlives its image", async () => {
  // Listed before the HD images are put there, to have the disc's own links to compare with.
  const plain = (await listWith()).species[0]!;
  const sprite = (await discPokedex(discs.colosseum)).sprites.get(1)!.body!.texture()!;
  const texture = parseModel(pkxIn(discs.colosseum, "pkx_bulbasaur.fsys")).textures[0]!.disc;
  // Each image is named after the texture it replaces. The different shades show that sprite and
  // model texture aren't mixed up.
  put({
    [`custom-textures/${(await textureNames(sprite))[0]}.png`]: picture(2),
    [`custom-textures/${(await textureNames(texture))[0]}.png`]: picture(3),
  });
  const hd = (await listWith()).species[0]!;
  // Only the normal sprite has an HD image, so the shiny one keeps its link.
  expect(hd).toMatchObject({ sprite: "teko-texture://sprite/1", spriteShiny: plain.spriteShiny });
  expect(await served(hd.sprite)).toEqual(picture(2));
  const [first] = (await lookModel("1", "bulbasaur")).textures;
  expect(first?.image).toEqual(picture(3));
  expect(first).not.toHaveProperty("disc");
  // The link handed out earlier must still work, now with the disc's picture.
  rmSync(join(data, "custom-textures"), { recursive: true });
  expect(await served(hd.sprite)).toEqual(listImageBytes(plain.sprite));
});

test("the doll's pictures are kept only when both are small PNGs", () => {
  useConfig(readPreferences({}));
  const face = pngUrl(picture(1));
  const large = pngUrl(png(520, 520, new Uint8Array(0), 0));
  // Too large, not a PNG inside, a space after a good link, not text, and missing.
  for (const body of [large, pngUrl(Buffer.from("text")), `${face} `, 5, undefined]) {
    expect(() => saveDollIcons({ face, body })).toThrow("The Substitute doll's pictures couldn't be made.");
  }
  // The face was good each time, so nothing may be written before both pictures have passed.
  expect(readdirSync(data)).toEqual([]);
  saveDollIcons({ face, body: face });
  expect(readdirSync(join(data, "substitute-doll/colosseum"))).toEqual(["body.png", "face.png"]);
});
