/*
 * Runs the language packs through their whole life: download, checking, unpacking, listing and the
 * folder the game is told to use. Each test gets an empty temporary folder as both the data folder
 * and the shipped resources, and its own local server to download from. Packs and zips are built
 * by helpers, so a case can damage exactly one thing and expect the exact message for it. The
 * later tests skip the server and call the zip reader, the file check or the listing directly.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { makeLanguagePack, makeZip, sha256 } from "../../../world/port/downloads.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { useFolders } from "../../main/folders.ts";
import { install, packFiles, unzip } from "./language-install.ts";
import { choices, chosenFolder, environment, folder, localPacks, needsInstall } from "./language-packs.ts";

let data: string;
let server: WorldServer;
beforeEach(async () => {
  data = mkdtempSync(join(tmpdir(), "languages-"));
  // catalogFor now reads the shipped catalogs from the same folder, so a test can write its own
  // under `data/`.
  useFolders({ resources: data });
  server = await startServer();
});
afterEach(async () => {
  await server.close();
  rmSync(data, { recursive: true });
});

function write(name: string, content: string): void {
  mkdirSync(dirname(join(data, name)), { recursive: true });
  writeFileSync(join(data, name), content);
}

test("a pack is downloaded, checked and put in place whole; a newer one replaces it", async () => {
  const languages = folder(data);
  const pack = makeLanguagePack(server);
  const settings = { language: "fr" };
  expect(needsInstall(settings, languages, [pack])).toBe(pack);
  const progress: number[][] = [];
  await install(languages, pack, (have, size) => progress.push([have, size]));
  expect(progress.at(-1)).toEqual([pack.size, pack.size]);
  expect(needsInstall(settings, languages, [pack])).toBeNull();
  expect(environment(settings, languages)).toEqual({ TEKO_LANGUAGE: join(languages, "fr") });
  // needsInstall compares only the checksum in this marker with the catalog's; the version in it
  // plays no part there.
  const marker = `{"version":"1.0","sha256":"${pack.sha256}"}\n`;
  expect(readFileSync(join(languages, "fr/.release"), "utf8")).toBe(marker);

  // Other contents under the same code give another checksum, so the installed pack no longer
  // matches the marker.
  const newer = makeLanguagePack(server, "fr", { "text.txt": "Salut" });
  expect(needsInstall(settings, languages, [newer])).toBe(newer);
  await install(languages, newer);
  // One folder only: a pack that the launcher installed is replaced, not set aside, and no working
  // folder stays behind.
  expect(readdirSync(languages)).toEqual(["fr"]);
  expect(readdirSync(join(languages, "fr")).sort()).toEqual([".release", "text.txt"]);
});

test("the player's own folder of the same name is kept beside the downloaded pack", async () => {
  const languages = folder(data);
  // Without a `.release` marker this folder is the player's own, so install has to move it away
  // and report where it went.
  write("languages/fr/text.txt", "my translation");
  const { aside } = await install(languages, makeLanguagePack(server));
  expect(aside).toBe(join(languages, "fr (yours)"));
  expect(readFileSync(join(languages, "fr (yours)/text.txt"), "utf8")).toBe("my translation");
  expect(localPacks(languages)).toEqual([]);
});

test("a download that fails, is cut short or falls silent writes nothing, after one try", async () => {
  const languages = folder(data);
  const pack = makeLanguagePack(server);
  // As long as the real pack but all zeros, so a check of the length alone would let it pass.
  const body = Buffer.alloc(pack.size);
  const cases: [object, string][] = [
    [{ status: 404 }, "The language pack download returned HTTP 404."],
    [{ body }, "The Français language pack download was incomplete or changed. Try again."],
    [{ body, stallAfter: 10 }, "the download stopped answering"],
  ];
  for (const [answer, message] of cases) {
    server.serve("/fr.zip", answer);
    // The server counts on through the cases, so one try shows as a difference of one.
    const before = server.count("/fr.zip");
    await expect(install(languages, pack, () => {}, 100)).rejects.toThrow(message);
    expect(server.count("/fr.zip")).toBe(before + 1);
  }
  // Not even the languages folder is made for a download that fails.
  expect(existsSync(languages)).toBe(false);
});

test("zip files are read whatever their comment, and refused in words when they can't be", async () => {
  const files = { "fr/": "", "fr/text.txt": "Bonjour" };
  // 65535 bytes is the longest comment a zip's 16-bit length field can state. The end record lies
  // before it, so the reader has to search back that far.
  for (const options of [{}, { stored: true }, { comment: "c".repeat(65535) }]) {
    // The entry `fr/` is a folder and isn't returned, which leaves `others` empty.
    const [file, ...others] = await unzip(makeZip(files, options));
    expect([file?.name, String(file?.data), others]).toEqual(["fr/text.txt", "Bonjour", []]);
  }
  const damaged = makeZip(files);
  // Breaks the signature of the first entry in the zip's central directory.
  damaged.write("XX", damaged.indexOf("PK\x01\x02"));
  const outside = makeZip(files, { stored: true });
  // Byte 20 of a central directory entry is its compressed size. 9999 makes the last entry,
  // `fr/text.txt`, reach past the end of the file.
  outside.writeUInt32LE(9999, outside.lastIndexOf("PK\x01\x02") + 20);
  const cases: [Uint8Array, string][] = [
    [Buffer.concat([makeZip(files), Buffer.alloc(65536)]), "The language pack download is not a zip file."],
    [Buffer.from("PK"), "The language pack download is not a zip file."],
    [damaged, "The language pack zip is damaged."],
    [outside, "The language pack zip is damaged."],
    [
      makeZip(files, { method: 12 }),
      "The language pack zip has an entry the launcher can't read (fr/text.txt).",
    ],
  ];
  for (const [bytes, message] of cases) await expect(unzip(bytes)).rejects.toThrow(message);
});

test.each(["de/text.txt", "fr/../text.txt", "fr//text.txt", "fr/a\\b", "fr/C:x", "fr"])(
  "a pack with %s is refused",
  (name) => {
    // The first entry is a good one, so the refusal can only come from the second name.
    const files = ["fr/text.txt", name].map((entry) => ({ name: entry, data: Buffer.alloc(0) }));
    expect(() => packFiles(files, "fr")).toThrow(
      `The language pack has a file outside its folder (${name}).`,
    );
  },
);

test("a pack without a text is refused", () => {
  // The text has to lie directly in the pack's folder; one in a subfolder doesn't count.
  expect(() => packFiles([{ name: "fr/a/text.txt", data: Buffer.alloc(0) }], "fr")).toThrow(
    "The language pack has no text.",
  );
});

test("each game lists its own packs, and the chosen language whatever became of it", () => {
  const catalog = [
    { code: "fr", name: "Français", version: "1", url: "", sha256: sha256(Buffer.alloc(0)), size: 0 },
  ];
  write("data/language-packs.json", JSON.stringify({ packs: catalog }));
  // Neither a marker nor a pack.json: choices calls it not installed, yet chosenFolder accepts it
  // for its text.txt.
  write("languages/fr/text.txt", "");
  write("languages/pt/pack.json", '{"name":" Português "}');
  write("languages/nl/pack.json", '{"name":"","game":"GC6E01"}');
  write("languages/xx/pack.json", '{"game":"GXXE01"}');
  write("languages/not a code/pack.json", "{}");
  // A pack that names no game is Colosseum's, so it is left out of the XD folder.
  write("languages-xd/pt/pack.json", "{}");
  write("languages-xd/sv/pack.json", '{"game":"GXXE01"}');

  // English comes first, then the catalog, then local packs by name. The blank name falls back to
  // `nl`, and `xx` is missing because it names the other game.
  expect(choices(folder(data), catalog, "en")).toEqual([
    { code: "en", name: "English", builtIn: true },
    { code: "fr", name: "Français", installed: false },
    { code: "nl", name: "nl", installed: true, local: true },
    { code: "pt", name: "Português", installed: true, local: true },
  ]);
  const xd = folder(data, "xd");
  // With an empty XD catalog, the chosen `fr` is added at the end, its name taken from Colosseum's
  // shipped catalog.
  expect(choices(xd, [], "fr").slice(1)).toEqual([
    { code: "sv", name: "sv", installed: true, local: true },
    { code: "fr", name: "Français", missing: true },
  ]);
  const played = (language: string, languages: string) => chosenFolder({ language }, languages) !== null;
  expect([played("pt", folder(data)), played("fr", folder(data)), played("sv", xd)]).toEqual([
    true,
    true,
    true,
  ]);
  expect([played("xx", folder(data)), played("pt", xd), played("en", xd)]).toEqual([false, false, false]);
});
