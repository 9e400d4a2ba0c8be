/*
 * Tests the hero reader on a made disc of each game: whose motion a hero plays, what is refused,
 * and how models and textures come out. Both readers share one temporary folder, where an imported
 * character is also stored. Most tests call a reader directly; the last goes through the worker
 * thread. Since readers remember what they read, the tests of one game work on the same kept
 * files.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { canvas } from "../../../world/heroes/canvas.ts";
import { characterGlb } from "../../../world/heroes/own/character.ts";
import { apart } from "../../../world/heroes/watching.ts";
import { fullDisc } from "../../../world/index.ts";
import { useWorkers } from "../../../world/workers.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { textureNames } from "../../port/textures/texture-names.ts";
import { placeOf } from "../../turntable/matrices.ts";
import { discHeroesFor, discHeroIn, setImported } from "../catalogue/catalogue.ts";
import { modelFor, motionsOf } from "../catalogue/motions.ts";
import { asPng } from "../colours/hd-images.ts";
import { asPkx } from "../dat/pkx.ts";
import { convert } from "../import/convert/convert.ts";
import { characterStore } from "../import/store.ts";
import { storyFolder } from "../import/story/story-folder.ts";
import { worlds } from "../pose/poser.ts";
import { createReader } from "./hero-reader.ts";
import { modelFile, readModelFile } from "./model-files.ts";
import { heroStopWorker, trainerModel } from "./reader-thread.ts";

const roms = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };
/**
 * Serves as the readers' user data folder and as the character store's, which is how a reader
 * finds the character that a test saves.
 */
const folder = mkdtempSync(join(tmpdir(), "hero-reader-"));
const readers = {
  colosseum: createReader(roms.colosseum, "colosseum", folder),
  xd: createReader(roms.xd, "xd", folder),
};
afterAll(() => rmSync(folder, { recursive: true }));
afterAll(await useWorkers(join(import.meta.dirname, "hero-look.worker.ts")));

test.each(["colosseum", "xd"] as const)(
  "in %s every hero's motions fit the model they play on",
  async (game) => {
    // Vehicles are left out because the reader gives them no clip.
    for (const { id } of discHeroesFor(game).filter(({ vehicle }) => !vehicle)) {
      const joints: Record<string, number> = {};
      for (const motion of motionsOf(id, game)) {
        const kind = modelFor(id, motion.id, game);
        // Each kind of model is read once per hero, then its joint count is reused for the other
        // motions that play on it.
        joints[kind] ??= (await readers[game].hero(id, kind, new Map())).model.joints.length;
        const { clip } = readers[game].clip(id, motion.id);
        // A clip holds nine values per joint per frame, so a model of 50 joints needs 450 a frame.
        // A missing clip fails here too, as null is no number.
        expect(clip && clip.values.length / clip.frames, `${id} ${motion.id}`).toBe(joints[kind] * 9);
        expect(clip?.values.every(Number.isFinite)).toBe(true);
      }
    }
  },
);

// The last column is who lent the clip: "own" when `from` is null, "none" when there is no clip at
// all. Brendan throws by himself in Colosseum but has to borrow the snag. In XD Michael isn't lent
// his own clips, so asking for his run with Wes's moves gives nothing.
test.each([
  ["colosseum", "wes", "walk", true, "own"],
  ["colosseum", "brendan", "walk", false, "own"],
  ["colosseum", "brendan", "walk", true, "wes"],
  ["colosseum", "brendan", "throw", false, "own"],
  ["colosseum", "brendan", "snag", false, "wes"],
  ["colosseum", "rui", "idle", true, "own"],
  ["colosseum", "rui", "walk", false, "none"],
  ["colosseum", "bike", "idle", false, "none"],
  ["xd", "wes", "walk", false, "michael"],
  ["xd", "brendan", "idle", false, "own"],
  ["xd", "brendan", "idle", true, "michael"],
  ["xd", "michael", "run", false, "own"],
  ["xd", "michael", "run", true, "none"],
  ["xd", "michael", "idle", true, "wes"],
] as const)("in %s %s's %s, with Wes's moves %s, is: %s", (game, id, motion, wesMoves, whose) => {
  const { clip, from } = readers[game].clip(id, motion, { wesMoves });
  expect(clip ? (from ?? "own") : "none").toBe(whose);
});

test("what the game hasn't is refused", async () => {
  // `hero` is async and rejects, while `clip` throws at once, hence the two ways of expecting an
  // error.
  await expect(readers.colosseum.hero("michael", "stand", new Map())).rejects.toThrow(
    "There's no such hero.",
  );
  // A hero the game lacks and a motion nobody has give the same message from `clip`.
  expect(() => readers.xd.clip("rui", "idle")).toThrow("There's no such motion.");
  expect(() => readers.xd.clip("wes", "cartwheel")).toThrow("There's no such motion.");
});

test.each(["colosseum", "xd"] as const)(
  "in %s an imported character moves just as in the story",
  async (game) => {
    const glb = await characterGlb();
    const made = convert(glb);
    const store = characterStore(folder);
    const { id } = await store.save({ label: "Mine", glb, ...made });
    // Only the walk gets an animation of the character's own, so the run below has to be borrowed.
    store.setRoles(id, { walk: 1 });
    // The second entry has no file in the store; it stands for a character whose model has gone
    // missing.
    setImported([...store.list(), { id: "import:gone", joints: 0 }]);
    const { clip, hero } = readers[game];
    expect(await hero(id, "stand", new Map())).toMatchObject({ hd: 0, refs: [], textures: [] });
    // "own:1" plays the animation as it was imported. The walk is the same one fitted to the
    // game's timing, and the pace compares the steps between frames: 61 frames fitted to 31 would
    // give 60 / 30 = 2.
    const frames = clip(id, "own:1").clip!.frames;
    const walk = clip(id, "walk");
    expect(walk).toMatchObject({ from: null, own: 1, pace: (frames - 1) / (walk.clip!.frames - 1) });

    // Builds the files the story would load, so that the preview can be held against them.
    const job = { rom: roms[game], game, root: join(folder, game), data: folder, id };
    const story = await storyFolder({ ...job, roles: store.list()[0]!.roles! });
    const [field, battle] = ["field.dat", "battle.pkx"].map((name) => readFileSync(join(story, name)));
    // XD's battle file takes the same step here as in the reader's `storyBattle`; its slots are
    // read afterwards.
    const fought = game === "xd" ? colosseumPkx(battle!) : battle!;
    const { slots } = modelFile(fought);
    const native = game === "xd" ? "michael" : "wes";
    // Each row has a motion, the story file that holds it, its clip's index there, and who the
    // reader should say lent it.
    for (const [motion, file, index, from] of [
      ["walk", asPkx(field!), game === "xd" ? 5 : 2, null],
      ["run", asPkx(field!), game === "xd" ? 8 : 3, native],
      ["stance", fought, slots[0], "wes"],
      ["throw", fought, slots[1], native],
      ["snag", fought, slots[7], native],
    ] as const) {
      const shown = clip(id, motion);
      expect(shown.from, motion).toBe(from);
      const told = parseClip(file, index!);
      // The story's clips can have more joints than the character, so their count is worked out
      // from the values.
      const joints = told.values.length / told.frames / 9;
      const own = made.info.joints + 2;
      // The first frame and the middle one: frame 15 of 31.
      for (const frame of [0, told.frames >> 1]) {
        // Takes the character's joints from one frame and skips what follows them. With 52 of its
        // own among 53, frame 2 starts at 2 × 53 × 9 = 954 and ends at 1422, which is 52 × 9
        // values.
        const pose = (values: Float32Array, count: number) =>
          worlds(parseModel(made.pkx), values.subarray(frame * count * 9, (frame * count + own) * 9)).map(
            placeOf,
          );
        // Compares where each joint ends up, not the channel values, and allows a small distance.
        for (const [joint, place] of pose(shown.clip!.values, own).entries())
          expect(apart(place, pose(told.values, joints)[joint]!), `${motion} ${joint}`).toBeLessThan(0.05);
      }
    }
    // Standing still needs no file, so it works even for the missing character. The model does
    // need it and says so.
    expect(clip("import:gone", "still").clip).toBeNull();
    expect(() => clip("import:gone", "walk")).toThrow("There's no such motion.");
    await expect(hero("import:gone", "battle", new Map())).rejects.toThrow(
      "file is missing. Import it again.",
    );
  },
  60_000,
);

test("the motorcycle comes without its rider", async () => {
  const whole = readModelFile(roms.colosseum, "colosseum", "", discHeroIn("bike", "colosseum")!.battle).model;
  const { model, textures } = await readers.colosseum.hero("bike", "stand", new Map());
  expect(textures).toHaveLength(model.textures.length);
  // Nine textures belong to the rider and luggage.
  expect(model.textures.length).toBe(whole.textures.length - 9);
  expect(model.shapes.length).toBeLessThan(whole.shapes.length);
  // Dropping textures renumbers the rest, so each layer left must still point at one in the
  // shorter list.
  const used = model.shapes.flatMap(({ material }) => model.materials[material]!.layers);
  expect(used.every(({ texture }) => model.textures[texture])).toBe(true);
});

test("an HD image stands in for its texture and is sorted at its size; one that can't be read doesn't", async () => {
  const { model } = readModelFile(roms.xd, "xd", "", discHeroIn("wes", "xd")!.battle);
  const index = new Map<string, string>();
  // The first file is no PNG at all and the second is a picture 300 wide; they are indexed under
  // the names of the first two textures.
  for (const [at, bytes] of ["no picture", asPng(canvas(300, "0d4f78"))].entries()) {
    writeFileSync(join(folder, `${at}.png`), bytes);
    index.set((await textureNames(model.textures[at]!.disc))[0]!, join(folder, `${at}.png`));
  }
  const read = await readers.xd.hero("wes", "battle", index);
  expect(read.hd).toBe(1);
  // The unreadable image leaves its texture at 128, while the other takes the picture's width. The
  // mask has to follow the new size, one entry per pixel.
  expect(read.model.textures.slice(0, 2).map(({ width }) => width)).toEqual([128, 300]);
  expect(read.textures[1]!.mask).toHaveLength(300 * 300);
  expect(read.model.textures.some((texture) => "disc" in texture)).toBe(false);
});

test("a trainer is held at one frame; closing fails what waits, and the next request starts anew", async () => {
  // Deliberately not awaited: the request must still be open when the worker is ended.
  const cut = trainerModel(roms.xd, "xd", "pkx_ken_a1.fsys");
  heroStopWorker();
  await expect(cut).rejects.toThrow("Customize was closed.");
  await expect(trainerModel(roms.xd, "xd", "pkx_nobody.fsys")).rejects.toThrow(
    "This trainer's model isn't on this disc.",
  );
  // The thread starts again by itself and still reads a trainer after both the closing and the
  // failed request.
  const { model, clip } = await trainerModel(roms.xd, "xd", "pkx_ken_a1.fsys");
  expect([clip?.frames, clip?.values.length]).toEqual([1, model.joints.length * 9]);
});
