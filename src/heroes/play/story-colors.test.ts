/*
 * Runs the story's colouring from saved looks to finished texture pack, with the real worker, and
 * checks the pack's images, its marker and the log. One temporary folder serves as data folder,
 * resources and game root, so custom textures written there are found by the next play. `play`
 * saves the colours first, because the code under test reads them from the looks file.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { canvas } from "../../../world/heroes/canvas.ts";
import { writeHeroDisc } from "../../../world/heroes/hero-disc.ts";
import { heroBattle } from "../../../world/heroes/hero-files.ts";
import { fullDisc } from "../../../world/index.ts";
import { useWorkers } from "../../../world/workers.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { useFolders } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { textureNames } from "../../port/textures/texture-names.ts";
import { GAMES, type GameId } from "../../settings/games.ts";
import { asPng } from "../colours/hd-images.ts";
import { saveLooks } from "../looks/looks-file.ts";
import { markerOf } from "../made-once.ts";
import { storyColors } from "./story-colors.ts";

vi.mock("../../main/logs/log.ts");

afterAll(await useWorkers(join(import.meta.dirname, "hero-story.worker.ts")));

let data: string;
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "story-colours-"));
  useFolders({ data, resources: data });
  return () => rmSync(data, { recursive: true });
});

/**
 * `pack` is undefined where none was made; `toEqual` passes over undefined keys, so such a play
 * equals an object with `logged` alone.
 */
async function play(game: GameId, disc: string, colors: object) {
  saveLooks({ colors });
  vi.mocked(log).mockClear();
  const texturesFirst: string[] = [];
  await storyColors({ game: GAMES[game], disc, root: data, settings: { textures: true }, texturesFirst });
  return { pack: texturesFirst[0], logged: vi.mocked(log).mock.calls.flat() };
}

const wes = heroBattle("wes", "colosseum");
const discOf = (pkx: Uint8Array) =>
  writeHeroDisc(join(data, "disc.iso"), "colosseum", { "pkx_ken_a1.fsys": pkx });
const COAT = { wes: { coat: "#20a040" } };

test("the pack has the textures that the colours touch, under all their names, and follows colours and HD images", async () => {
  const disc = discOf(wes);
  // The coat's texture goes by two names, and so gives two files with the same image.
  const names = (await textureNames(parseModel(wes).textures[1]!.disc)).map((name) => `${name}.png`);
  const widths = (pack = "") => names.map((name) => decodePng(readFileSync(join(pack, name))).width);
  const first = await play("colosseum", disc, COAT);
  expect(first.logged).toEqual(["The story shows the heroes in their Customize colours."]);
  expect(widths(first.pack)).toEqual([256, 256]);
  // The coat's colour leaves the face as it was, so the pack must not hold it.
  const [face] = await textureNames(parseModel(wes).textures[0]!.disc);
  expect(readdirSync(first.pack!)).not.toContain(`${face}.png`);
  expect(await play("colosseum", disc, COAT)).toEqual(first);
  // One step of blue, 40 to 41, is enough for another digest and so another folder.
  expect((await play("colosseum", disc, { wes: { coat: "#20a041" } })).pack).not.toBe(first.pack);

  mkdirSync(join(data, "custom-textures"));
  // The HD image lies under the second name only, yet both files must come out 300 wide.
  const image = join(data, "custom-textures", names[1]!);
  writeFileSync(image, asPng(canvas(300, "0d4f78")));
  expect(widths((await play("colosseum", disc, COAT)).pack)).toEqual([300, 300]);
  // An image that can't be decoded falls back to the disc's size, 256.
  writeFileSync(image, "no picture");
  expect(widths((await play("colosseum", disc, COAT)).pack)).toEqual([256, 256]);
});

test.each([
  ["colosseum", ["rui", "bike"]],
  ["xd", ["michael"]],
] as const)("%s paints its own heroes", async (game, heroes) => {
  // Colours for heroes of both games at once: each game must take its own and pass over the rest.
  const colors = { michael: { jacket: "#102030" }, rui: { boots: "#102030" }, bike: { body: "#102030" } };
  const { pack } = await play(game, await fullDisc(game), colors);
  expect(markerOf(pack!)).toMatchObject({ game, heroes });
  expect(markerOf(pack!).textures).toBeGreaterThanOrEqual(heroes.length);
});

test("without colours for this game nothing is made or said; a damaged model is said, and the play goes on", async () => {
  const disc = discOf(wes.subarray(0, 4000));
  // Michael has no models in Colosseum, so the call returns before any work is asked for.
  expect(await play("colosseum", disc, { michael: { jacket: "#102030" } })).toEqual({ logged: [] });
  // The ending "it shows their own" is used only for errors marked `inMaking`, so this also proves
  // that the mark survives the way back from the worker.
  expect(await play("colosseum", disc, COAT)).toEqual({
    logged: [
      expect.stringMatching(
        /^The heroes' colours couldn't be made for the story \(.*damaged.\); it shows their own\.$/,
      ),
    ],
  });
});
