/*
 * Saves and shows story versions through the same functions as the editor's page, against a real
 * file in a temporary folder, and carries versions over to shared files and back. Several tests
 * damage or replace the file between two saves, to prove that edits then come from memory and that
 * the unreadable file is kept under another name. Others pair one game's edits with the other
 * game's story, or with a disc that lacks tables. Each test gets a new folder, while the two
 * stories are made once and shared, so a test that needs a different story must copy it.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { everythingEdited, worldStory } from "../../../world/story/test-story.ts";
import { useFolders } from "../../main/folders.ts";
import { uniqueName } from "../edit-rules.ts";
import { saveVersions, shownVersions } from "./editor-state.ts";
import { normalizeVersion } from "./normalize.ts";
import { exportVersion, importVersion, sharedFileName } from "./shared-file.ts";

const [colosseum, xd] = [(await worldStory("colosseum"))(), (await worldStory("xd"))()];
let folder = "";
const file = () => join(folder, "story-edits.json");
/**
 * `active` is "a" whether or not a version has that id; where none has, the saved entry comes out
 * with null.
 */
const entry = (game: string, ...versions: object[]) => ({ game, active: "a", versions });
/**
 * The store puts hyphens for the colons of the time, and this pattern needs no more than the date
 * and the "T".
 */
const setAside = () => readdirSync(folder).filter((name) => /\.damaged-\d{4}-\d\d-\d\dT/.test(name));

// The folder must be set before a test touches the store, which works out its path anew at each
// use.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "story-versions-"));
  useFolders({ data: folder });
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});

test("a store that can't be read is set aside before the next save, and takes nothing from the page", () => {
  writeFileSync(file(), '{"xd": {"versions": [');
  expect(shownVersions(xd)).toMatchObject({ versions: [], unreadFile: file() });
  expect(saveVersions(entry("xd", { id: "a" }), xd)?.unreadFile).toBe(join(folder, setAside()[0]!));
  expect(setAside().map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([
    '{"xd": {"versions": [',
  ]);

  // A directory in the file's place makes reading fail in another way than broken JSON does. The
  // versions saved before must still be shown. Once the file is back, the next save, which empties
  // the list, has to put the whole file aside instead of writing over it.
  const whole = readFileSync(file(), "utf8");
  rmSync(file());
  mkdirSync(file());
  expect(shownVersions(xd).versions).toMatchObject([{ id: "a" }]);
  rmSync(file(), { recursive: true });
  writeFileSync(file(), whole);
  saveVersions(entry("xd"), xd);
  expect(setAside().map((name) => readFileSync(join(folder, name), "utf8"))).toContain(whole);
});

test("versions are filed under the game that the page shows, whichever is chosen", () => {
  saveVersions(entry("colosseum", { id: "a", shops: { 0: [1] } }), colosseum);
  // The edits name XD while the story passed along is Colosseum's. They are filed under XD, and
  // the answer is null because the page has moved on to another game.
  expect(
    saveVersions(entry("xd", { id: "a", ...everythingEdited(xd, { level: 99 }) }), colosseum),
  ).toBeNull();
  expect(shownVersions(colosseum)).toMatchObject({
    active: "a",
    versions: [{ summary: { shops: 1, trainers: 0 } }],
  });
  expect(shownVersions(xd).versions[0]!.summary).toMatchObject({ shadows: 83, trainers: xd.trainers.length });
  // The three lack, in turn, everything, the game and the versions.
  for (const junk of [null, { versions: [] }, { game: "xd" }])
    expect(() => saveVersions(junk, xd)).toThrow("These are no story edits.");
});

test("versions that haven't changed are saved by their ids, also once the file can't be read any more", () => {
  const [a, b] = ["a", "b"].map((id) => ({ id, name: id, shops: { 0: [1] } }));
  saveVersions(entry("colosseum", a!, b!), colosseum);
  // From here on the file is useless, so the edits of "b", which the next change names by id
  // alone, can come from memory only.
  writeFileSync(file(), "{");
  // A string stands for a version as it was last saved, and an object replaces one. The order sent
  // is the order kept, so "b" now comes first. The answer lists just "a", the one that was sent
  // whole.
  const change = { game: "colosseum", active: "b", versions: ["b", { ...a, shops: {} }] };
  expect(saveVersions(change, colosseum)).toMatchObject({ active: "b", versions: [{ id: "a" }] });
  expect(shownVersions(colosseum).versions).toMatchObject([
    { id: "b", shops: { 0: [1] } },
    { id: "a", shops: {} },
  ]);
  // No saved version has the id "c", so there is nothing that the string could stand for.
  expect(() => saveVersions({ ...change, versions: ["c"] }, colosseum)).toThrow("These are no story edits.");
});

test("a look at the story with another disc of the game takes nothing from the versions", () => {
  saveVersions(entry("xd", { id: "a", ...everythingEdited(xd, { level: 99 }) }, { id: "b" }), xd);
  const { summary } = shownVersions(xd).versions[0]!;
  // A hacked image, which lacks the trainers and shops.
  const other = { ...xd, trainers: [], shops: [] };
  // The summary counts what fits the disc at hand, so it drops to 0 here. Saving "a" by its id
  // must not write that loss down: with the full story its first summary returns.
  expect(shownVersions(other).versions[0]!.summary).toMatchObject({ trainers: 0, shops: 0 });
  saveVersions({ game: "xd", active: "a", versions: ["a", { id: "b", name: "renamed" }] }, other);
  expect(shownVersions(xd).versions).toMatchObject([{ summary }, { name: "renamed" }]);
});

test("a change to one game's versions keeps the other's, also once the file can't be read any more", () => {
  saveVersions(entry("colosseum", { id: "a", name: "Mine" }), colosseum);
  saveVersions(entry("xd", { id: "a" }), xd);
  writeFileSync(file(), "{");
  // Both games share one file, so this save must write Colosseum's entry again although it can't
  // be read from the disk.
  saveVersions(entry("xd", { id: "b" }), xd);
  expect(JSON.parse(readFileSync(file(), "utf8"))).toMatchObject({
    colosseum: { active: "a", versions: [{ name: "Mine" }] },
    xd: { versions: [{ id: "b" }] },
  });
});

test("a game keeps fifty versions, each with an id of its own", () => {
  // Sixty copies of one version are cut to fifty. The first keeps the id "b" and the rest get new
  // ones. No version is called "a", so `active` becomes null, and a name of a space and a control
  // character gives way to "My edits".
  const saved = saveVersions({ ...entry("xd", ...Array(60).fill({ id: "b", name: " \u0007" })) }, xd)!;
  expect(new Set(saved.versions.map(({ id }) => id)).size).toBe(50);
  expect(saved).toMatchObject({ active: null, versions: { 0: { id: "b", name: "My edits" } } });
});

test("a shared file brings the same edits under a name of its own", () => {
  const version = normalizeVersion({ name: "x".repeat(40), ...everythingEdited(xd, { level: 9 }) }, xd);
  const taken = [version.name];
  // The eleven rounds add the endings (2) to (12), so the import gets (13). Its five characters
  // push the 40 letters back to 35, which keeps the name at 40.
  for (let i = 0; i < 11; i++) taken.push(uniqueName(version.name, taken));
  const { id, name, trainers, shadows } = importVersion(exportVersion(version, "xd"), xd, taken);
  expect({ trainers, shadows, name }).toEqual({
    trainers: version.trainers,
    shadows: version.shadows,
    name: `${"x".repeat(35)} (13)`,
  });
  expect(id).not.toBe(version.id);
  expect(uniqueName(version.name, [`${"x".repeat(35)} copy`], " copy")).toBe(`${"x".repeat(31)} copy (2)`);
  // The direction mark at the front is dropped. The family is one visible character made of
  // several code points; it doesn't fit after 37 letters and goes as a whole, leaving no broken
  // part.
  const named = { ...version, name: `\u202e${"x".repeat(37)}👨‍👩‍👧` };
  expect(importVersion(`\uFEFF${exportVersion(named, "xd")}`, xd, []).name).toBe("x".repeat(37));
  expect(["Hard mode!", "../?"].map((one) => sharedFileName(one, "xd"))).toEqual([
    "Hard-mode.xd-edits.json",
    "story-edits.xd-edits.json",
  ]);
});

// The rows fail one check later each time: parsing, the format's version, then the game. A string
// given to toThrow needs to be just a part of the message, so the second row can leave out the
// advice that follows.
test.each([
  ["{", "That file isn't a set of story edits."],
  ['{"format":"quarn-story-edits","formatVersion":"2"}', "That file was made by a newer launcher."],
  [
    '{"format":"quarn-story-edits","game":"xd"}',
    "That file's edits are for Pokémon XD. Switch to that game to import them.",
  ],
])("%s is refused", (text, sentence) => {
  expect(() => importVersion(text, colosseum, [])).toThrow(sentence);
});
