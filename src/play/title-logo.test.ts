/*
 * Checks how a game's title logo is read from a disc, cached as a PNG with a JSON record beside
 * it, and given to the page as a data URL. The discs are made by the world helpers and lie
 * directly under one temporary root, while each test gets its own cache folder below it. The split
 * matters because tests list what the cache folder holds, and a disc written there would change
 * the result. The last test also points the launcher's shared folders and preferences at its own
 * files.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeEach, expect, test } from "vitest";
import { writeDisc } from "../../world/discs/disc.ts";
import { archive } from "../../world/discs/fsys.ts";
import { logoTexture, titleArchive, titleScene } from "../../world/discs/title-screen.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { readPreferences, useConfig } from "../main/preferences.ts";
import { gameLogos } from "./game-logos.ts";
import { cachedLogo, packLogoFile, readLogo } from "./title-logo.ts";

const root = mkdtempSync(join(tmpdir(), "logos-"));
afterAll(() => rmSync(root, { recursive: true }));
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(root, "cache-"));
});

/**
 * The name becomes the path, which is part of the cache key, so the same game under a second name
 * counts as another disc.
 */
const discOf = (game: "colosseum" | "xd", name: string, gameId?: string) =>
  writeDisc(join(root, name), { game, gameId, files: { "title.fsys": titleArchive(game) } });

/** Width and height as the PNG's header gives them. */
const sizeOf = (png: Buffer) => [png.readUInt32BE(16), png.readUInt32BE(20)];

test("a logo is read once, and kept as one picture for each game", async () => {
  const rom = discOf("colosseum", "a.iso");
  const first = await cachedLogo(folder, "colosseum", rom);
  expect(sizeOf(readFileSync(first.file))).toEqual([160, 60]);
  expect(first.hdNames[0]).toMatch(/^tex1_160x60_[0-9a-f]{16}_6$/);
  await cachedLogo(folder, "xd", discOf("xd", "xd.iso"));
  // The kept picture answers, whatever it is, also without its record.
  writeFileSync(first.file, "kept");
  expect(await cachedLogo(folder, "colosseum", rom)).toEqual(first);
  // Until here the names came from this record. A second read of the disc would bring them back,
  // so the empty list shows that the picture alone is enough to skip it.
  rmSync(first.file.replace(".png", ".json"));
  expect(await cachedLogo(folder, "colosseum", rom)).toEqual({ file: first.file, hdNames: [] });

  const moved = await cachedLogo(folder, "colosseum", discOf("colosseum", "b.iso"));
  expect(moved.file).not.toBe(first.file);
  const names = readdirSync(folder);
  // Storing the new Colosseum logo removed the old one, which leaves a picture and a record for
  // each game: 2 of 4 files. XD's pair stays because the removal goes by the game's prefix.
  expect([names.filter((name) => name.startsWith("colosseum-")).length, names.length]).toEqual([2, 4]);
});

test("a language pack's own scene is Colosseum's logo, and a new one is read again", async () => {
  const rom = discOf("colosseum", "pack.iso");
  const packFolder = join(folder, "pack");
  const own = packLogoFile(packFolder)!;
  mkdirSync(dirname(own), { recursive: true });
  // The pack has no scene file yet, so the key holds null for its time and the logo comes from the
  // disc. Writing the file below puts its modification time in the key, which changes the name
  // though disc and language stay the same.
  const plain = await cachedLogo(folder, "colosseum", rom, { language: "de", packFolder });
  writeFileSync(own, titleScene([logoTexture(90, 30)]));
  const translated = await cachedLogo(folder, "colosseum", rom, { language: "de", packFolder });
  expect(translated.file).not.toBe(plain.file);
  // The pack's scene is 90 by 30 and the disc's 160 by 60, so the size tells which one was read.
  expect(sizeOf(readFileSync(translated.file))).toEqual([90, 30]);
});

test("a disc without its logo says what it lacks, and nothing is kept", async () => {
  const withTitle = (name: string, game: "colosseum" | "xd", entry: string) =>
    writeDisc(join(root, name), {
      game,
      files: { "title.fsys": archive([{ name: entry, data: titleScene([]) }]) },
    });
  // Read directly, not through the cache, so the folder is still empty for the last check.
  expect(readLogo("colosseum", discOf("colosseum", "pal.iso", "GC6P01"))).toMatchObject({ width: 160 });
  const cases = [
    ["xd", discOf("colosseum", "other.iso"), "The disc isn't Pokémon XD: Gale of Darkness (it is GC6E01)."],
    ["colosseum", writeDisc(join(root, "bare.iso")), "The game disc has no title.fsys."],
    ["colosseum", withTitle("1.iso", "colosseum", "cloud"), "The disc's title screen has no logo scene."],
    [
      "colosseum",
      withTitle("2.iso", "colosseum", "logo_demo"),
      "The disc's title screen has no logo picture.",
    ],
    ["xd", withTitle("3.iso", "xd", "other"), "The disc's title screen has no title menu."],
  ] as const;
  for (const [game, rom, message] of cases)
    await expect(cachedLogo(folder, game, rom)).rejects.toThrow(message);
  // Reading fails before the cache folder is made or cleared, so a bad disc leaves no file behind.
  expect(readdirSync(folder)).toEqual([]);
});

test("the page gets both games' logos, the player's own picture first, and one line for each trouble", async () => {
  useFolders({ data: folder, resources: folder });
  const [colosseum, xd] = [
    discOf("colosseum", "c.iso"),
    writeDisc(join(root, "no-logo.iso"), { game: "xd" }),
  ];
  useConfig(readPreferences({ rom: colosseum, games: { xd: { rom: xd } } }));
  // Fetched first to learn the texture names that the player's pictures below must bear.
  const { hdNames } = await cachedLogo(join(folder, "title-logos"), "colosseum", colosseum);
  const logos = await gameLogos();
  // A PNG's signature starts with iVBOR in base64.
  expect(logos.colosseum).toMatch(/^data:image\/png;base64,iVBOR/);
  expect(logos.xd).toBe("");

  mkdirSync(join(folder, "custom-textures"));
  writeFileSync(join(folder, "custom-textures", `${hdNames[0]}.png`), "mine");
  expect((await gameLogos()).colosseum).toBe(
    `data:image/png;base64,${Buffer.from("mine").toString("base64")}`,
  );
  // The logo goes by more than one texture name, and a picture under the second serves as well.
  rmSync(join(folder, "custom-textures", `${hdNames[0]}.png`));
  writeFileSync(join(folder, "custom-textures", `${hdNames[1]}.png`), "other");
  expect((await gameLogos()).colosseum).toBe(
    `data:image/png;base64,${Buffer.from("other").toString("base64")}`,
  );
  // The logos were asked for three times by now, yet the trouble is logged once.
  const lines = activityLog.snapshot().filter(({ text }) => text.includes("logo couldn't be read"));
  expect(lines.map(({ text }) => text)).toEqual([
    "The Pokémon XD: Gale of Darkness logo couldn't be read from its disc, so the Play page shows its name: " +
      "The game disc has no title.fsys.",
  ]);
});
