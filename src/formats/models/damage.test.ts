/*
 * Feeds broken and oversized model files to `parseModel` and `parseClip`, which must answer or
 * fail with a known sentence. The first test damages sound files at random; the others build files
 * whose parts multiply into far too much work. Those must end in the error of `damaged()`, which
 * `Dat.spend` raises once a file's allowance, 2 ** 25 plus 64 for each byte of its data block,
 * runs out.
 */
import { expect, test } from "vitest";
import { dice } from "../../../world/bytes.ts";
import {
  numberedPositions,
  oneTriangle,
  smallBody,
  smallModel,
  smallPicture,
} from "../../../world/models/bodies.ts";
import { colosseumModel } from "../../../world/models/model.ts";
import {
  type AttributeSpec,
  type ImageSpec,
  type JointSpec,
  type MeshSpec,
  PRIMITIVE,
  primitive,
  sceneFile,
} from "../../../world/models/scene.ts";
import { soon } from "../../../world/test-time.ts";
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
    // A crash such as a TypeError has a message outside the list, so this check throws out of
    // `attempt` and fails the test.
    expect(SENTENCES).toContain(message);
    return message;
  }
}

test("damaged models are read or refused, soon", () => {
  const roll = dice(11);
  const whole = { colosseum: smallModel(), xd: smallModel("xd") };
  // The data block starts at 0x60, after the 0x40 bytes in front of the scene and the scene's own
  // 0x20 byte header. Steps of 4 let a copy replace a whole pointer.
  const word = () => 0x60 + roll((whole.colosseum.length - 0x80) / 4) * 4;
  let refused = 0;
  soon(() => {
    for (let run = 0; run < 3000; run++) {
      const xd = run % 8 === 0;
      const bytes = (xd ? whole.xd : whole.colosseum).slice();
      for (let changes = run % 3 ? 3 : 50; changes; changes--) {
        // One word over another makes pointers that loop and objects that are not what they should be.
        const from = word();
        if (roll(2)) bytes.copyWithin(word(), from, from + 4);
        else bytes[roll(bytes.length)] = roll(256);
      }
      // Converting inside `attempt` holds the xd conversion to the same sentences, and gives each
      // reader a fresh result.
      const pkx = () => (xd ? colosseumPkx(bytes) : bytes);
      const results = [
        attempt(() => parseModel(pkx(), { animated: true })),
        attempt(() => parseClip(pkx(), 0)),
        attempt(() => parseClip(pkx(), 1)),
      ];
      if (results.some((result) => result !== null)) refused++;
    }
  });
  // Over a tenth of the runs must be refused, or the damage would hardly be reaching what the
  // readers use.
  expect(refused).toBeGreaterThan(300);
});

test("thousands of meshes can't each go through thousands of layers", () => {
  const body = smallBody();
  const many = <Each extends object>(one: Each) => Array.from({ length: 5000 }, () => ({ ...one }));
  body.head.drawn = [{ material: { layers: many({ image: smallPicture() }) }, meshes: many(oneTriangle) }];
  const bytes = colosseumModel({ scene: sceneFile(body) });
  expect(attempt(() => parseModel(bytes))).toBe("A model file is damaged.");
});

test.each<[string, (joint: JointSpec) => MeshSpec]>([
  [
    "a display list of a million vertices",
    () => {
      const list = new Uint8Array(0xffff * 32);
      // A strip is an opcode byte, a two-byte count of 0xffff and three bytes a vertex: 196,608
      // bytes, so ten fit into the list's 2,097,120.
      const strip = 3 + 0xffff * 3;
      for (let at = 0; at + strip <= list.length; at += strip) list.set([PRIMITIVE.strip, 255, 255], at);
      return { attributes: [{ name: "position", kind: 1, type: 0 }], list };
    },
  ],
  [
    "an envelope of a thousand joints",
    (joint) => {
      const envelope = Array.from({ length: 1000 }, () => ({ joint, weight: 0.5 }));
      const attributes: AttributeSpec[] = [{ name: "matrix", kind: 1 }, numberedPositions];
      const list = primitive(PRIMITIVE.triangles, [
        [0, 0],
        [3, 1],
        [6, 2],
      ]);
      return { attributes, list, envelopes: [envelope, envelope, envelope] };
    },
  ],
])("thousands of meshes can't each go through %s", (_, meshOn) => {
  const body = smallBody();
  const mesh = meshOn(body.head);
  body.head.drawn = [{ meshes: Array.from({ length: 5000 }, () => ({ ...mesh })) }];
  const bytes = colosseumModel({ scene: sceneFile(body) });
  expect(soon(() => attempt(() => parseModel(bytes)))).toBe("A model file is damaged.");
});

test("a small file that names one picture thousands of times can't take all memory", () => {
  const body = smallBody();
  const texels = new Uint8Array(512 * 512);
  const layers = Array.from({ length: 5000 }, () => {
    // Each layer has its own image object over the one texel array. Decoded apart, at four bytes a
    // texel, each would take 1 MiB and all 5000 about 5 GB.
    const image: ImageSpec = { format: 1, width: 512, height: 512, texels };
    return { image };
  });
  body.head.drawn![0]!.material = { layers };
  const bytes = colosseumModel({ scene: sceneFile(body) });
  expect(attempt(() => parseModel(bytes))).toBe("A model file is damaged.");
});
