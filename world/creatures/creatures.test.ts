/*
 * Checks the made creatures by reading them back through the program's own parsers. The first
 * group builds each game's full disc once and looks at its models, pictures and cries; the tests
 * after it call `creatureFiles` directly and need no disc.
 */
import { PNG } from "pngjs";
import { beforeAll, describe, expect, test } from "vitest";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { entries } from "../../src/formats/disc/fsys.ts";
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import { colosseumPkx } from "../../src/formats/models/xd-model.ts";
import { create } from "../../src/formats/sound/pokemon-cries.ts";
import { createSkeleton, restValues } from "../../src/turntable/skeleton.ts";
import { fullDisc } from "../discs/full-disc.ts";
import { creatureFiles } from "./creature-files.ts";
import { stemsOf } from "./disc-names.ts";
import { allSpecies, speciesIn } from "./facts/facts.ts";

describe.each(["colosseum", "xd"] as const)("the full disc of %s", (game) => {
  let rom: string;
  // Building a disc may take minutes, so the hook gets five of them instead of the runner's short
  // default.
  beforeAll(async () => {
    rom = await fullDisc(game);
  }, 300_000);

  test("has every look's model, and a picture of its own for every species and its shiny look", () => {
    withDisc(rom, (disc) => {
      // The stems come from the same function that names the archives when they are drawn;
      // "migawari" is the doll's, which belongs to no species.
      const stems = [...speciesIn(game).flatMap((species) => stemsOf(species, game)), "migawari"];
      expect(stems.filter((stem) => !disc.files.has(`pkx_${stem}.fsys`))).toEqual([]);
      const pictures = entries(disc.file("poke_body.fsys")).map((entry) =>
        Buffer.from(entry.data()).toString("latin1"),
      );
      // The bytes are compared as strings because a set tells buffers apart by identity. Two looks
      // for each species must all differ, so a single repeated picture makes the set too small.
      expect(new Set(pictures).size).toBe(2 * speciesIn(game).length);
    });
  });

  test("has models that move, blink, and between them hold all that a model can", () => {
    // Every sixth species, by its first form alone, keeps the parsing short while still giving a
    // wide sample.
    const models = withDisc(rom, (disc) =>
      allSpecies()
        .filter(({ national }) => national % 6 === 0)
        .map((species) => {
          const file = entries(disc.file(`pkx_${stemsOf(species, game)[0]}.fsys`))[0]!.data();
          // XD's file is turned into Colosseum's layout first, so that one parser serves both
          // games.
          const pkx = game === "xd" ? colosseumPkx(file) : file;
          return { ...parseModel(pkx), pkx };
        }),
    );
    for (const { motions, blink, pkx, shiny } of models) {
      // The order counts as well as the kinds.
      expect(motions.map(({ kind }) => kind)).toEqual([
        "idle",
        "special",
        "physical",
        "hit",
        "faint",
        "extra",
      ]);
      // A blink whose track held one value throughout would parse well and show nothing, hence the
      // count of distinct values.
      expect(new Set(parseClip(pkx, blink).materials[0]!.values).size).toBeGreaterThan(3);
      expect(shiny).not.toBeNull();
    }
    const [materials, joints] = [
      models.flatMap((model) => model.materials),
      models.flatMap((model) => model.joints),
    ];
    // No one model needs every feature; the sample as a whole does. Gathering the answers in one
    // object shows all that are absent in a single failure.
    expect({
      layers: materials.some(({ layers }) => layers.length > 1),
      seeThrough: materials.some(({ xlu, alpha }) => xlu && alpha < 1),
      billboards: joints.some(({ billboard }) => billboard),
      limbs: joints.some(({ constraint }) => constraint?.limb),
      skinning: models.some(({ draw }) => draw.some(({ parts }) => parts.length > 1)),
      // Only Colosseum's layout is known to carry them.
      particles: game === "xd" || models.some(({ particles }) => particles),
    }).toEqual({
      layers: true,
      seeThrough: true,
      billboards: true,
      limbs: true,
      skinning: true,
      particles: true,
    });
  });

  test("has a cry for every species", () => {
    const cries = create();
    expect(
      speciesIn(game).filter(({ national }) => !cries.tablesOf(rom).has(cries.soundOf(rom, national)!)),
    ).toEqual([]);
    // The samples start after the WAV's 44 header bytes, two bytes each. Reading past the end
    // throws, so a cry that came back shorter than it was made fails too.
    const wav = Buffer.from(cries.wav(rom, cries.soundOf(rom, 386)!)!);
    const { samples } = creatureFiles(386).cry;
    const worst = Math.max(
      ...[...samples].map((sample, i) => Math.abs(sample - wav.readInt16LE(44 + i * 2))),
    );
    // The cry need not return exactly: each sample may be off by less than 2500 of 32767, about 8
    // percent.
    expect(worst).toBeLessThan(2500);
  });
});

test("solving a leg at rest leaves its bones where the skin was bound to them", () => {
  const model = parseModel(creatureFiles(133).model);
  // Wraps every number in a matcher, so that the two poses may differ by rounding.
  const places = (matrices: number[][]) =>
    matrices.map((matrix) => matrix.map((value) => expect.closeTo(value, 2)));
  const plain = places(createSkeleton(model.joints).plainPose(restValues(model), 0));
  // Without a limb joint both poses would agree trivially and the test would prove nothing.
  expect(model.joints.filter(({ constraint }) => constraint?.limb === 1)).not.toEqual([]);
  expect(createSkeleton(model.joints).pose(restValues(model), 0)).toEqual(plain);
});

test("later generations and forms get creatures of their own", () => {
  const bodies = [creatureFiles(807), creatureFiles(479), creatureFiles(479, { form: 1 })].map(({ body }) =>
    PNG.sync.read(body),
  );
  // The decoded pixels are compared, not the files, so all three must truly look different.
  expect(new Set(bodies.map(({ data }) => data.toString("latin1"))).size).toBe(3);
  // Every fourth byte is a pixel's alpha. Counting those above zero keeps an empty drawing from
  // passing as a creature of its own.
  for (const { data } of bodies)
    expect(data.filter((value, at) => at % 4 === 3 && value).length).toBeGreaterThan(2000);
});
