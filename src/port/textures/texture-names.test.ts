/*
 * Checks how a disc texture gets the names that HD packs use, and how an image is found by them.
 * Expected names are rebuilt from hashes of hand-picked bytes, so a change in which bytes are
 * hashed shows up. The folder tests write empty files, as just their names and places count, and
 * share one temporary folder, each under its own subfolders.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { GX } from "../../formats/textures/gx-texture.ts";
import { findReplacement, indexFolders, textureNames, xxh64 } from "./texture-names.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "textures-"));
});
afterAll(() => rmSync(folder, { recursive: true }));

function image(name: string): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "");
  return file;
}

const hash = async (bytes: number[]) => (await xxh64(Uint8Array.from(bytes))).toString(16).padStart(16, "0");
/**
 * 256 colours of two bytes each, where a byte's value is its position modulo 256: entry 5 is the
 * bytes 10 and 11, so the expected colours below can be read off as positions.
 */
const palette = Uint8Array.from({ length: 512 }, (_, n) => n & 255);

test("a texture without a palette has a name for each mipmap setting", async () => {
  // The 99 bytes past the 64 × 64 × 4 of the first level must not change the hash; one byte too
  // few, below, gives no names.
  const texture = { data: new Uint8Array(64 * 64 * 4 + 99), format: GX.RGBA8, width: 64, height: 64 };
  expect(await textureNames(texture)).toEqual([
    "tex1_64x64_594edc66332c45ec_6",
    "tex1_64x64_m_594edc66332c45ec_6",
  ]);
  expect(await textureNames({ ...texture, data: new Uint8Array(64 * 64 * 4 - 1) })).toEqual([]);
  expect(await textureNames({ ...texture, format: 7 })).toEqual([]);
});

// The range runs from the lowest entry used to the highest. C4's 0x55 is entry 5 twice, so bytes
// 10 and 11. C8 uses 2 and 4, and the unused 3 between them counts too: bytes 4 to 9. C14X2 reads
// 0xc003, drops the top two bits and gets entry 3: bytes 6 and 7.
test.each([
  ["C4", GX.C4, new Uint8Array(32).fill(0x55), [10, 11]],
  ["C8", GX.C8, Uint8Array.from({ length: 32 }, (_, n) => (n ? 4 : 2)), [4, 5, 6, 7, 8, 9]],
  ["C14X2", GX.C14X2, Uint8Array.from({ length: 32 }, (_, n) => (n % 2 ? 3 : 0xc0)), [6, 7]],
])("a %s texture's names count only the colours it uses", async (_, format, data, colours) => {
  const names = await textureNames({ data, format, width: 4, height: 4, palette });
  const used = `${await hash([...data])}_${await hash(colours)}_${format}`;
  const any = `${await hash([...data])}_$_${format}`;
  const none = `${await hash([...data])}_${format}`;
  const endings = [used, any, none];
  expect(names).toEqual([
    ...endings.map((end) => `tex1_4x4_${end}`),
    ...endings.map((end) => `tex1_4x4_m_${end}`),
  ]);
  expect(await textureNames({ data, format, width: 4, height: 4 })).toHaveLength(2);
});

test("the first folder's image wins, found by the most exact name", async () => {
  const texture = { data: new Uint8Array(32).fill(1), format: GX.C8, width: 8, height: 4, palette };
  // With a palette there are six names: three endings, then the same three marked _m. The fourth
  // is thus the exact one with the mark.
  const [exact, any, , marked] = (await textureNames(texture)) as [string, string, string, string];
  image(`first/${any}.png`);
  image(`first/${marked}.png`);
  const best = image(`second/deep/${exact}_arb.PNG`);
  image(`second/${any}.png`);
  const index = indexFolders(["none", "first", "second"].map((name) => join(folder, name)));
  expect(index.get(any)).toBe(join(folder, "first", `${any}.png`));
  // The exact name wins from the second folder, although the first has two looser ones: names are
  // tried in order, and folder order settles just equal names.
  expect(await findReplacement(index, texture)).toEqual({ name: exact, file: best });
  expect(await findReplacement(new Map(), texture)).toBeNull();
  expect(await findReplacement(index, null)).toBeNull();
});

test("links are followed once; small levels, other files and the stars' fix are left out", () => {
  const linked = image("elsewhere/tex1_1x1_a_6.png");
  image("pack/tex1_1x1_b_6_mip1.png");
  image("pack/tex1_1x1_c_6.dds");
  image("pack/widescreen_stars_fix/tex1_1x1_d_6.png");
  symlinkSync(dirname(linked), join(folder, "pack/linked"));
  // Leads back to its own parent, so following it without remembering visited folders would go
  // round endlessly.
  symlinkSync(join(folder, "pack"), join(folder, "pack/itself"));
  symlinkSync(join(folder, "nowhere"), join(folder, "pack/dead"));
  symlinkSync("loop", join(folder, "pack/loop"));
  expect([...indexFolders([join(folder, "pack")]).keys()]).toEqual(["tex1_1x1_a_6"]);
});
