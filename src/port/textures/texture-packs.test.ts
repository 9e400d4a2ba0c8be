/*
 * Checks when a pack counts as installed, which of its images are removed, and which folders the
 * game reads. The resources folder is the temporary one, so the pin written there is what the code
 * takes for the shipped one. The first test goes through one installation step by step, and each
 * check relies on the files the earlier ones left.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { useFolders } from "../../main/folders.ts";
import {
  customTexturesPresent,
  dropLeftOutTextures,
  hdVisualsInstalled,
  texturePackFolders,
  texturePackInstalled,
} from "./texture-packs.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "packs-"));
  useFolders({ resources: folder });
});
afterAll(() => rmSync(folder, { recursive: true }));

function write(name: string, content = ""): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

test("a pack counts as installed with the pinned release and patch; then its wrong images go", () => {
  const patch = { version: "2", url: "u", sha256: "p", size: 1 };
  // One that is there, one that isn't, and one that leads out of the pack's folder: the last must
  // be passed over even though its file exists.
  const leaveOut = ["wrong.png", "gone.png", "../other.png"];
  const pin = { folder: "pack", url: "u", sha256: "s", patch, leaveOut };
  write("data/texture-pack.json", JSON.stringify(pin));
  const root = join(folder, "game");
  // Empty, and the CRC-32 of no bytes is 0, which is the checksum that .files lists for it below.
  const wrong = write("game/mods/textures/pack/wrong.png");
  const other = write("game/mods/textures/other.png");
  // What was unpacked, with its checksum.
  write("game/mods/textures/pack/.files", "00000000 wrong.png\n");

  // The right pack without its patch isn't installed yet, so nothing is removed from it.
  write("game/mods/textures/pack/.release", '{"sha256":"s"}');
  expect(texturePackInstalled(root)).toBe(false);
  expect(hdVisualsInstalled(root, { textures: false })).toBe(true);
  expect(dropLeftOutTextures(root)).toEqual([]);

  write("game/mods/textures/pack/.release", '{"sha256":"s","patch":"p"}');
  expect(hdVisualsInstalled(root, { textures: true })).toBe(true);
  expect(dropLeftOutTextures(root)).toEqual(["wrong.png"]);
  expect([existsSync(wrong), existsSync(other)]).toEqual([false, true]);
  // The name is still listed, but the checksum no longer matches, so the image counts as the
  // player's.
  write("game/mods/textures/pack/wrong.png", "the player's own in its place");
  expect(dropLeftOutTextures(root)).toEqual([]);

  // As an older launcher has installed it.
  rmSync(join(root, "mods/textures/pack/.files"));
  const later = new Date(Date.now() + 2 * 3_600_000);
  utimesSync(wrong, later, later);
  expect(dropLeftOutTextures(root)).toEqual([]);
  // An old modification time alone proves nothing: setting it renews the change time to now, and
  // the later of the two counts. Now is within an hour of .release, so the image is the pack's.
  utimesSync(wrong, 0, 0);
  expect(dropLeftOutTextures(root)).toEqual(["wrong.png"]);
  expect(texturePackInstalled(root, "xd")).toBe(false);
});

test("the player's own images come first, wherever a link leads to them", () => {
  const custom = join(folder, "custom");
  write("custom/read me.txt");
  // Named like an image but leading nowhere, so it doesn't count as one.
  symlinkSync(join(folder, "nowhere"), join(custom, "tex1_dead.png"));
  expect(customTexturesPresent(custom)).toBe(false);
  expect(texturePackFolders({ textures: false }, "/g", custom)).toEqual([]);

  // Capitals and DDS files count here, whereas `indexFolders` takes PNG files alone.
  write("elsewhere/TEX1_8x8_a_6.DDS");
  symlinkSync(join(folder, "elsewhere"), join(custom, "linked"));
  expect(texturePackFolders({ textures: true }, "/g", custom, "/pbr", "/usum")).toEqual([
    custom,
    "/g/mods/textures",
    "/pbr",
    "/usum",
  ]);
});
