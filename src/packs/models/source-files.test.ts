import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { CONTAINERS, cardRom, wiiDisc } from "../../../world/packs/wii-and-3ds.ts";
import { wavFile } from "../../../world/sound/wav-file.ts";
import { readCry } from "../cry.ts";
import { checkPbrDisc } from "./pbr-disc.ts";
import { checkUsumRom } from "./usum-rom.ts";

const folder = mkdtempSync(join(tmpdir(), "sources-"));
afterAll(() => rmSync(folder, { recursive: true }));

function saved(bytes: Uint8Array, name = "any name"): string {
  writeFileSync(join(folder, name), bytes);
  return join(folder, name);
}

test.each(Object.entries(CONTAINERS))("a disc in a .%s file is told by its bytes", async (kind, wrap) => {
  const bytes = wrap(wiiDisc({ id: "RPBP01" }));
  expect(checkPbrDisc(saved(bytes)).description).toBe(
    `Pokémon Battle Revolution (Europe, ${kind.toUpperCase()})`,
  );
  const other = wrap(wiiDisc({ id: "RMCE01", title: "Kart" }));
  expect(() => checkPbrDisc(saved(other))).toThrow(
    /^It is another Wii game's disc \(Kart, RMCE01\)\. Choose/,
  );
  if (kind !== "iso")
    expect(() => checkPbrDisc(saved(bytes.subarray(0, kind === "ciso" ? -0x4001 : -1)))).toThrow("cut short");
  await standsDamage(
    { bytes, read: (one) => checkPbrDisc(saved(one)), runs: 100, most: 2 ** 28 },
    /^(It is|The file is)/,
  );
});

test("a split WBFS file counts with its other parts", () => {
  const bytes = CONTAINERS.wbfs!(wiiDisc());
  saved(bytes.subarray(0x1000), "split.wbf1");
  expect(checkPbrDisc(saved(bytes.subarray(0, 0x1000), "split.wbfs")).warning).toBe("");
});

test.each([
  [
    checkPbrDisc,
    wiiDisc({ id: "GC6E01", title: "Colosseum", gamecube: true }),
    "It is a GameCube disc (Colosseum, GC6E01)",
  ],
  [checkPbrDisc, cardRom(), "It is a Nintendo 3DS ROM, not a Wii disc."],
  [checkPbrDisc, Buffer.from("PK\x03\x04"), "It is a .zip archive. Unpack it"],
  [checkUsumRom, wiiDisc(), "It isn't a Nintendo 3DS ROM. Choose"],
  [checkUsumRom, cardRom({ encrypted: true }), "It is Pokémon Ultra Sun, but still encrypted."],
  [checkUsumRom, cardRom({ encrypted: true, flagged: true }), "its files are damaged"],
  [
    checkUsumRom,
    cardRom({ title: 0x0004000000055d00n, product: "CTR-P-EKJA" }),
    "another 3DS game's ROM (CTR-P-EKJA)",
  ],
  [checkUsumRom, cardRom({ title: 0x0004000e001b5000n }), "a game's update"],
  [checkUsumRom, cardRom().subarray(0x4000), "(.cxi)"],
  [checkUsumRom, cardRom().subarray(0, -1), "cut short"],
])("refusal %# says what the file is", (check, bytes, words) =>
  expect(() => check(saved(bytes))).toThrow(words),
);

test("a ROM decrypted by an older tool passes, and Moon's with a warning", async () => {
  const bytes = cardRom({ flagged: false });
  expect(checkUsumRom(saved(bytes))).toEqual({ description: "Pokémon Ultra Sun, decrypted", warning: "" });
  expect(checkUsumRom(saved(cardRom({ title: 0x0004000000175e00n }))).warning).toMatch(/^Pokémon Moon lacks/);
  await standsDamage({ bytes, read: (one) => checkUsumRom(saved(one)) }, /^(It is|The file is)/);
});

test("a cry is short PCM", async () => {
  const sound = { rate: 48000, channels: 2, bits: 8 };
  expect(readCry(wavFile(new Uint8Array(256000), sound))).toEqual({ ...sound, samples: 128000 });
  expect(() => readCry(wavFile(new Uint8Array(256002), sound))).toThrow("is longer than 128000 samples");
  expect(() => readCry(wavFile(new Uint8Array(8), { format: 3, bits: 32 }))).toThrow("must be PCM");
  expect(() => readCry(wavFile(new Uint8Array()))).toThrow("holds no sound");
  await standsDamage({ bytes: wavFile(new Uint8Array(40)), read: readCry }, /^(is|must|holds)/);
});
