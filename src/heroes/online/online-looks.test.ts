/*
 * Follows players' looks from what they send to the lines for the game and the files these name,
 * with full discs and the real worker. Expected colours are worked out directly with `recolor` and
 * compared with what is read back from the made model. Each test picks its game through `choose`
 * before it asks for looks, as the disc and the game come from the shared config. The last tests
 * need no disc: they check the choice of hero and the tile encoding alone.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { canvas } from "../../../world/heroes/canvas.ts";
import { fullDisc } from "../../../world/index.ts";
import { useWorkers } from "../../../world/workers.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { useFolders } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../../main/preferences.ts";
import { textureNames } from "../../port/textures/texture-names.ts";
import type { GameId } from "../../settings/games.ts";
import { discHeroIn } from "../catalogue/catalogue.ts";
import { asPng } from "../colours/hd-images.ts";
import { prepare } from "../colours/prepare.ts";
import { paintsFor, recolor } from "../colours/recolor.ts";
import { readModelFile } from "../customize/model-files.ts";
import { readable } from "../disc-models.ts";
import { normalizeLooks } from "../looks/looks-record.ts";
import { onlineLook } from "./look.ts";
import { encodeRgba8 } from "./new-images.ts";
import { dressPlayers, makeLooks } from "./online-looks.ts";

/**
 * Vitest lifts `vi.mock` above the imports, so the object its factory answers must be lifted too.
 * Tests switch `looks` on this one object.
 */
const built = vi.hoisted(() => ({ looks: true }));
vi.mock("../../main/logs/log.ts");
vi.mock("../../port/capabilities.ts", () => ({ onlineFeatures: () => built }));

// The workers are set up while the module loads, before any test, and the answer is the clean-up
// to run at the end.
afterAll(await useWorkers(join(import.meta.dirname, "hero-bake.worker.ts")));

let data: string;
beforeEach(() => {
  // The space in the name tries every path below it with one.
  data = mkdtempSync(join(tmpdir(), "online looks "));
  useFolders({ data, resources: data });
  built.looks = true;
  return () => rmSync(data, { recursive: true });
});

async function choose(game: GameId): Promise<void> {
  useConfig({ ...readPreferences({}), game, rom: await fullDisc(game) });
}

const GREEN = { hero: "wes", colors: { coat: "#20a040", skin: "#6b4226" } } as const;
/**
 * A look's place in the arguments is its player's side.
 */
const dress = (...looks: unknown[]) => dressPlayers({ players: looks.map((look) => ({ look })) });

test.each(["colosseum", "xd"] as const)(
  "a look for %s is the same model in exactly the new colours",
  async (game) => {
    await choose(game);
    const wes = discHeroIn("wes", game)!;
    const { pkx } = readModelFile(config.rom, game, "Wes", wes.battle);
    const { textures, ...before } = parseModel(pkx, { animated: true });
    mkdirSync(join(data, "custom-textures"));
    const [bodyName] = await textureNames(textures[1]!.disc);
    // Gives the second texture a flat HD image, 300 pixels wide, which has to come out in the
    // coat's new colour.
    writeFileSync(join(data, "custom-textures", `${bodyName}.png`), asPng(canvas(300, "0d4f78")));

    const [made] = await makeLooks([GREEN]);
    const madePkx = readable(readFileSync(made!.file), wes.battle, game);
    const { textures: repainted, ...after } = parseModel(madePkx, { animated: true });
    // Only the textures were taken out, so everything else that the parser reads must be
    // unchanged.
    expect(JSON.stringify(after)).toBe(JSON.stringify(before));
    expect(parseClip(madePkx, 1).values.join()).toBe(parseClip(pkx, 1).values.join());
    const sorted = prepare(wes, textures);
    const paints = paintsFor(wes, sorted.refs, GREEN.colors);
    expect(repainted.map(({ animated }) => animated)).toEqual([undefined, undefined, undefined, true]);
    for (const [at, { rgba }] of textures.entries()) {
      // An exact comparison is possible because the new images are stored uncompressed.
      expect(Buffer.compare(repainted[at]!.rgba, recolor(rgba, sorted.textures[at]!, paints))).toBe(0);
    }

    // The file bears the name of the repainted texture. Just one is expected, as a single texture
    // had an HD image.
    const image = `${(await textureNames(repainted[1]!.disc))[0]}.png`;
    expect(readdirSync(made!.hd!)).toEqual([image]);
    const { width, rgba } = decodePng(readFileSync(join(made!.hd!, image)));
    expect([width, ...rgba.subarray(0, 4)]).toEqual([300, 0x20, 0xa0, 0x40, 255]);
  },
);

test("each side gets its line; one look is made once, also while it is being made ahead", async () => {
  await choose("colosseum");
  // Both requests start before either is done, yet they must end at the same file.
  const [[ahead], same] = await Promise.all([makeLooks([GREEN]), dress(GREEN, GREEN, GREEN)]);
  expect(same).toEqual({ lines: [`look 0 0 ${ahead!.file}`, `look 1 0 ${ahead!.file}`], folders: [] });
  // One digit of the coat differs, so side 0 gets a second folder while side 1 keeps the first.
  const { lines } = await dress({ hero: "wes", colors: { coat: "#20a041" } }, GREEN);
  expect(lines[1]).toBe(same.lines[1]);
  // The file lies in its look's folder, so two steps up is the root of them all.
  expect(readdirSync(dirname(dirname(ahead!.file)))).toHaveLength(2);

  // None of these can battle in this game, so side 0 has no line. Leaf is number 4, and the text
  // with the line break is no colour, so no model is made and nothing of it reaches the line.
  for (const hero of ["michael", "rui", "import:mine", 3]) {
    expect((await dress({ hero }, { hero: "leaf", colors: { top: "\nquit" } })).lines).toEqual(["look 1 4"]);
  }
});

test("without the disc the heroes battle in their own colours, and an older game gets no lines", async () => {
  await choose("xd");
  // The config names a disc that doesn't exist, so making the model fails. The lines still give
  // side and hero number, only without a path.
  useConfig({ ...config, rom: join(data, "gone.iso") });
  expect((await dress(GREEN, { hero: "michael" })).lines).toEqual(["look 0 0", "look 1 5"]);
  expect(vi.mocked(log).mock.lastCall?.[0]).toMatch(
    /^Online: the players' colours couldn't be made \(.+\); they/,
  );
  // With the feature off, even a look with colours gives nothing.
  built.looks = false;
  expect(await dress(GREEN)).toEqual({ lines: [], folders: [] });
});

test("the player battles as the chosen hero, else the save's, where this game has them", () => {
  // Michael isn't among the available heroes: as the choice he gives way to the save's Red, and as
  // the save's hero to Wes.
  const battler = (online: string | null, saved: string) =>
    onlineLook(normalizeLooks({ online }), saved, ["wes", "may", "red"]).hero;
  expect([battler("may", "red"), battler("michael", "red"), battler(null, "michael")]).toEqual([
    "may",
    "red",
    "wes",
  ]);
});

test("tiles past an image's edge repeat it", () => {
  // Five texels need two tiles each way, so four of 64 bytes, and the last starts at 192. Its only
  // texel inside the image is the corner, 01020304. Repeated 16 times, that gives alpha and red as
  // 0401, then green and blue as 0203.
  const { data: tiles } = encodeRgba8(canvas(5, "000000", [4, 4, 1, 1, "01020304"]));
  expect(Buffer.from(tiles.subarray(192)).toString("hex")).toBe("0401".repeat(16) + "0203".repeat(16));
});
