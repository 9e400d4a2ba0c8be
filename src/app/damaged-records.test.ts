/*
 * Checks that the readers of the launcher's small files cope with damaged input. Each entry in
 * `KINDS` pairs sound bytes with the function that reads them, and `standsDamage` puts that
 * function through its trials. The function either writes the bytes to the place where the reader
 * looks or decodes them to text. All entries share one temporary folder, filled while the module
 * loads, so the order of the statements matters: folders are registered before anything reads from
 * them, and the backup exists before its manifest is taken as an example.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { builtParties } from "../../world/creatures/built-parties.ts";
import { standsDamage, type Trial } from "../../world/damage.ts";
import { gamePak, gbaBios } from "../../world/handheld/gba.ts";
import { makeZip } from "../../world/port/downloads.ts";
import { writeProgram } from "../../world/port/windows-program.ts";
import { colosseumSave, gciFile } from "../../world/saves/saves.ts";
import { everythingEdited, worldStory } from "../../world/story/test-story.ts";
import { unzipEntry } from "../formats/zip.ts";
import { characterStore } from "../heroes/import/store.ts";
import { readLooks } from "../heroes/looks/looks-file.ts";
import { presetText, readPreset } from "../heroes/looks/presets.ts";
import { normalize as changelogOf } from "../integrations/changelog/changelog.ts";
import { splitChange } from "../integrations/changelog/changelog-text.ts";
import { steamAccounts } from "../integrations/steam/steam-folders.ts";
import { normalizeAll } from "../jukebox/playlists.ts";
import { readRecord } from "../main/files/files.ts";
import { useFolders } from "../main/folders.ts";
import { readPreferences, savedPreferences } from "../main/preferences.ts";
import { take } from "../play/game-settings.ts";
import { readBios, readGamePak } from "../pokemon/gba/dumps.ts";
import { localPacks } from "../port/languages/language-packs.ts";
import { imports } from "../port/versions/windows-imports.ts";
import { backupSaves } from "../saves/backups/backups.ts";
import { restoreBackup } from "../saves/backups/restore.ts";
import { readGci } from "../saves/dolphin/dolphin.ts";
import { playedLists } from "../story/edits/played-shadows.ts";
import { parseRunTeams } from "../story/runs/run-teams.ts";
import { parseSpoilerShadows, spoilerText } from "../story/runs/spoilers.ts";
import { shownVersions } from "../story/versions/editor-state.ts";
import { normalizeVersion } from "../story/versions/normalize.ts";
import { exportVersion, importVersion } from "../story/versions/shared-file.ts";

/** The small files of all features: those the launcher keeps, and those that players and the game hand to it. */

vi.mock("../main/logs/log.ts");

const folder = mkdtempSync(join(tmpdir(), "damaged-records-"));
afterAll(() => rmSync(folder, { recursive: true }));
// Several readers, such as `readLooks`, are called without a path and find their file through
// these folders. Pointing both at the temporary one makes them read what `put` writes.
useFolders({ data: folder, resources: folder });

/**
 * Creates the folders on the way, so names such as `languages/de/pack.json` work, and replaces the
 * file if it exists. Each trial therefore reads its own bytes and not those of the one before. The
 * returned path is what `asFile` passes on to a reader.
 */
function put(name: string, bytes: Uint8Array): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, bytes);
  return file;
}
/**
 * Writes first, reads second. A reader may ignore the path it is given and look in the registered
 * folders, so the name has to be exactly the one it looks for: under another name it would miss
 * the damaged bytes, and the trial would prove nothing.
 */
const asFile = (name: string, read: (file: string) => unknown) => (bytes: Uint8Array) =>
  read(put(name, bytes));
/**
 * Decoding as UTF-8 doesn't fail on broken bytes but puts replacement characters in their place,
 * so the reader under test gets a string in every trial.
 */
const asText = (read: (text: string) => unknown) => (bytes: Uint8Array) =>
  read(Buffer.from(bytes).toString());
const json = (record: object) => Buffer.from(JSON.stringify(record));

/**
 * Awaiting `worldStory` gives a function, and calling that gives the story. The entries for story
 * versions, added Shadow Pokémon and shared versions all read against this one.
 */
const story = (await worldStory("xd"))();
const edits = everythingEdited(story, { level: 9 });
/**
 * Normalized up front, so the example starts out in the form that the story's readers work with.
 * Its id `a` is the one that the record in `story-edits.json` names as active.
 */
const version = normalizeVersion({ id: "a", name: "Hard", ...edits }, story);
/**
 * Keeps the first three entries of a record. A version with everything edited is large, and these
 * few still show the shape of an entry while leaving less to damage and read again in each trial.
 */
const few = (all: object) => Object.fromEntries(Object.entries(all).slice(0, 3));
/**
 * Trainers and shadows are cut down; the other parts of the version stay whole.
 */
const smallVersion = { ...version, trainers: few(version.trainers), shadows: few(version.shadows) };
/**
 * Serves two entries: as part of the saved looks and as the content of a preset.
 */
const colors = { wes: { coat: "#20a040" }, michael: { jeans: "#102030" } };

// These two stay empty throughout. The trials replace other files near them: `loginusers.vdf` for
// the Steam accounts, and `info.json` beside the model.
put("steam/userdata/1/config/localconfig.vdf", Buffer.alloc(0));
put("imported-models/juniper/model.pkx", Buffer.alloc(0));
/**
 * `put` returns the path of the save, and its folder is the memory card that is backed up here and
 * restored to in the manifest's trials.
 */
const card = dirname(put("card/pokemon_colosseum.dat", Buffer.from("a save")));
const backups = join(folder, "backups");
const backup = backupSaves(card, backups);
/**
 * The result of a backup may come without an id, so the type has to be narrowed. With an empty id
 * the path would be `backups/manifest.json`, outside any backup's own folder. The path is relative
 * because both `put` and the example's `readFileSync` join it to the temporary folder.
 */
const manifest = join("backups", "id" in backup ? backup.id : "", "manifest.json");

/** Without `sentences` a reader never refuses: it keeps what is sound. */
const KINDS: (Trial & { name: string; sentences?: RegExp })[] = [
  {
    name: "the preferences",
    bytes: json({
      ...readPreferences({ online: { trainer: "Wes", parties: builtParties() } }),
      gba: { bios: "/a.bin", sockets: { 2: { save: "/a.sav", rom: "/a.gba" } } },
      gameSource: { override: { port: { repository: "https://a.invalid/a", ref: "main" } }, resolved: {} },
    }),
    read: asFile("preferences.json", () => readPreferences(savedPreferences())),
  },
  {
    name: "the heroes' colours",
    bytes: json({ ...readLooks(), colors }),
    read: asFile("hero-looks.json", readLooks),
  },
  {
    name: "a colour preset",
    bytes: Buffer.from(presetText(colors)),
    read: asText(readPreset),
    sentences: /^That (isn't a hero colour preset|preset has no colours)/,
  },
  {
    name: "the playlists",
    bytes: json({ xd: ["favorites", "mine"].map((id) => ({ id, name: id, songs: ["6", "3"] })) }),
    read: asFile("playlists.json", (file) => normalizeAll(readRecord(file), ["colosseum", "xd"])),
  },
  {
    name: "the story's versions",
    bytes: json({ xd: { active: "a", versions: [smallVersion] } }),
    read: asFile("story-edits.json", () => shownVersions(story)),
  },
  {
    name: "the numbers of added Shadow Pokémon",
    bytes: json({ xd: { a: [null, { trainer: "1:1", k: 2, member: { species: 25, shadowMoves: [356] } }] } }),
    read: asFile("story-shadows.json", () => playedLists(story)),
  },
  {
    name: "a shared story version",
    bytes: Buffer.from(exportVersion(smallVersion, "xd")),
    read: asText((text) => importVersion(text, story, ["Hard"])),
    sentences: /^That file( isn't a set of story edits| was made by a newer launcher|'s edits are for)/,
  },
  {
    name: "a randomized run's teams",
    bytes: Buffer.from(
      `storyteams 1 xd deck 1\nrun 00a3f29c 19 7\nkey a b\nrow 1 ${"01".repeat(32)}\ndtnr 1 0 1 2 3 4 5 6\n`,
    ),
    read: asText(parseRunTeams),
  },
  {
    name: "a randomized run's log",
    bytes: Buffer.from(
      "seed 00A3F29C options 19 generations 7\nshadow 1 296 252 snagged\nshadow 2 153 65537\n",
    ),
    read: asText((log) => [
      parseSpoilerShadows(log),
      spoilerText(log, { species: [{ national: 252, name: "Treecko" }], packs: [] }, "colosseum"),
    ]),
  },
  {
    name: "the changelog",
    bytes: readFileSync(join(import.meta.dirname, "../../changelog.json")),
    read: asFile("changelog.json", (file) =>
      changelogOf(readRecord(file)).releases.map(({ launcher }) => launcher.map(splitChange)),
    ),
  },
  {
    name: "a language pack's description",
    bytes: json({ code: "de", name: "Deutsch", version: "1", format: 1 }),
    read: asFile("languages/de/pack.json", () => localPacks(join(folder, "languages"))),
  },
  {
    name: "the settings that the game hands back",
    bytes: json({ brightness: 120, vsync: "Adaptive", msaa: "4x", fsrMode: "Quality", sharpen: "Off" }),
    read: asFile("game-settings.json", take),
  },
  {
    name: "an imported character's description",
    bytes: json({
      label: "Juniper",
      joints: 9,
      materials: [{ name: "a" }],
      clips: [{ name: "Walk" }],
      roles: { walk: 0 },
    }),
    read: asFile("imported-models/juniper/info.json", () => characterStore(folder).list()),
  },
  {
    name: "a backup's manifest",
    bytes: readFileSync(join(folder, manifest)),
    read: asFile(manifest, (file) => restoreBackup(basename(dirname(file)), card, backups)),
    sentences: /^Backup (manifest is invalid|verification failed for .*)\.$/s,
    runs: 40,
  },
  {
    name: "a Dolphin save",
    bytes: gciFile(colosseumSave()),
    read: asFile("save.gci", readGci),
    sentences:
      /^(Choose a Pokémon Colosseum \.gci|This (save is|is not a|Pokémon Colosseum save)|The GCI block)/,
    runs: 40,
  },
  {
    name: "a Game Pak",
    bytes: gamePak().subarray(0, 0x200),
    read: asFile("a.gba", readGamePak),
    sentences: /^a\.gba isn't a GBA game\.$/,
  },
  {
    name: "a GBA BIOS",
    bytes: gbaBios(),
    read: asFile("a.bin", readBios),
    sentences: /^a\.bin isn't a GBA BIOS/,
  },
  {
    name: "a zip archive",
    bytes: makeZip({ "a.txt": "some text ".repeat(20), "b/c.txt": "more" }),
    read: asFile("a.zip", (file) => unzipEntry(file, "a.txt")),
    sentences: /^(The archive (is not a zip file|has no a\.txt)|Could not unpack a\.txt)\.$/,
  },
  {
    name: "a Windows program",
    bytes: readFileSync(writeProgram(join(folder, "game.exe"), ["SDL2.dll", "KERNEL32.dll"])),
    read: asFile("game.exe", imports),
  },
  {
    name: "Steam's list of accounts",
    bytes: Buffer.from('"users"\n{\n\t"76561197960265729"\n\t{\n\t\t"MostRecent"\t\t"1"\n\t}\n}\n'),
    read: asFile("steam/config/loginusers.vdf", () => steamAccounts(join(folder, "steam"))),
  },
];

// `sentences` is taken out here, and the rest of the entry is passed on as the trial itself.
test.each(KINDS)("$name, damaged, is read or refused with a sentence", async ({ sentences, ...kind }) => {
  // The fallback pattern matches nothing but an empty message, so a reader listed without
  // `sentences` fails the test as soon as it refuses with words.
  const said = await standsDamage(kind, sentences ?? /^$/);
  // Holds in both directions. A reader with `sentences` must have refused at least once, or its
  // pattern would never have been put to use; a reader without them must not have refused at all.
  // An entry whose reader stops refusing, or starts to, has to be changed along with it.
  expect(said.size > 0).toBe(Boolean(sentences));
});
