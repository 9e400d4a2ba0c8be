import { expect, test } from "vitest";
import { dice } from "../../../world/bytes.ts";
import { oneTriangle, smallBody, smallModel, smallPicture } from "../../../world/models/bodies.ts";
import { colosseumModel } from "../../../world/models/model.ts";
import { type ImageSpec, type MeshSpec, PRIMITIVE, sceneFile } from "../../../world/models/scene.ts";
import { workedMs } from "../../../world/test-time.ts";
import { parseClip, parseModel } from "./hsd-model.ts";
import { colosseumPkx } from "./xd-model.ts";

/** Every sentence that a damaged model file may fail with. */
const SENTENCES = [
  "A model file ended early.",
  "A model file is damaged.",
  "A Pokémon's model file is damaged.",
  "A Pokémon's model file has no scene.",
  "A Pokémon's model file has no model.",
  "A Pokémon's model has nothing to draw.",
  "That animation isn't in this Pokémon's model.",
];

/** Runs a reader on damaged bytes: it answers, or fails with one of the sentences. */
function attempt(read: () => unknown): string | null {
  try {
    read();
    return null;
  } catch (error) {
    const { message } = error as Error;
    expect(SENTENCES).toContain(message);
    return message;
  }
}

test("damaged models are read or refused, soon", () => {
  const roll = dice(11);
  const whole = { colosseum: smallModel(), xd: smallModel("xd") };
  const word = () => 0x60 + roll((whole.colosseum.length - 0x80) / 4) * 4;
  const start = workedMs();
  let refused = 0;
  for (let run = 0; run < 3000; run++) {
    const xd = run % 8 === 0;
    const bytes = (xd ? whole.xd : whole.colosseum).slice();
    for (let changes = run % 3 ? 3 : 50; changes; changes--) {
      // One word over another makes pointers that loop and objects that are not what they should be.
      const from = word();
      if (roll(2)) bytes.copyWithin(word(), from, from + 4);
      else bytes[roll(bytes.length)] = roll(256);
    }
    const pkx = () => (xd ? colosseumPkx(bytes) : bytes);
    const results = [
      attempt(() => parseModel(pkx(), { animated: true })),
      attempt(() => parseClip(pkx(), 0)),
      attempt(() => parseClip(pkx(), 1)),
    ];
    if (results.some((result) => result !== null)) refused++;
  }
  expect(refused).toBeGreaterThan(300);
  expect(workedMs() - start).toBeLessThan(10_000);
});

test("thousands of meshes can't each go through thousands of layers", () => {
  const body = smallBody();
  const many = <Each extends object>(one: Each) => Array.from({ length: 5000 }, () => ({ ...one }));
  body.head.drawn = [{ material: { layers: many({ image: smallPicture() }) }, meshes: many(oneTriangle) }];
  const bytes = colosseumModel({ scene: sceneFile(body) });
  expect(attempt(() => parseModel(bytes))).toBe("A model file is damaged.");
});

test("a display list of a million vertices can't be drawn over and over", () => {
  const list = new Uint8Array(0xffff * 32);
  const [strip, vertices] = [3 + 0xffff * 3, 0xffff];
  for (let at = 0; at + strip <= list.length; at += strip)
    list.set([PRIMITIVE.strip, vertices >> 8, 255], at);
  const body = smallBody();
  const mesh: MeshSpec = { attributes: [{ name: "position", kind: 1, type: 0 }], list };
  body.head.drawn = [{ meshes: Array.from({ length: 50 }, () => ({ ...mesh })) }];
  const bytes = colosseumModel({ scene: sceneFile(body) });
  const start = workedMs();
  expect(attempt(() => parseModel(bytes))).toBe("A model file is damaged.");
  expect(workedMs() - start).toBeLessThan(1000);
});

test("a small file that names one picture thousands of times can't take all memory", () => {
  const body = smallBody();
  const texels = new Uint8Array(512 * 512);
  const layers = Array.from({ length: 5000 }, () => {
    const image: ImageSpec = { format: 1, width: 512, height: 512, texels };
    return { image };
  });
  body.head.drawn![0]!.material = { layers };
  const bytes = colosseumModel({ scene: sceneFile(body) });
  expect(attempt(() => parseModel(bytes))).toBe("A model file is damaged.");
});
