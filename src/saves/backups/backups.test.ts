/*
 * Runs backups, their list, restores and moved builds on real files in a temporary home that is
 * made before every test and removed after it. `write` and `read` work on one Colosseum card
 * there, and `backUp` saves that card into `backups`, from which the list and the restores then
 * read. The list keeps state in its module and in a notes file, so several tests change files
 * behind its back, move the clock or load the module anew to see what it notices. Where the system
 * matters, a test hands over a made-up `computer` with its own environment and platform.
 */
import { createHash } from "node:crypto";
import fs, {
  appendFileSync,
  Dirent,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join, relative } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cardsHome } from "../../../world/saves/cards.ts";
import { useFolders } from "../../main/folders.ts";
import { running } from "../../port/running/running.ts";
import { buildSafely } from "../../port/versions/build-transaction.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { cardAccess } from "../access/card-access.ts";
import { cardFiles, isCardFile } from "../belongings.ts";
import { type Computer, slotDirectory } from "../card-folders.ts";
import { replaceFiles } from "../files/replace-files.ts";
import { holdCardsInside, moveBuildKeepingSaves } from "../slots/move-saves.ts";
import { moveSharedXdSave } from "../slots/shared-xd-save.ts";
import { backupsOf, forgetEmptied, listBackups, readBackupsAhead } from "./backup-list.ts";
import { type Backup, backupFolder, backupRoot, backupSaves } from "./backups.ts";
import { restoreBackup } from "./restore.ts";

let place: ReturnType<typeof cardsHome>;
afterEach(() => {
  // Restoring comes first, so that `remove` works with the real file functions. It puts them back
  // on fs's default export alone; the sync after it brings them to the named imports.
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  place.remove();
});
let card: string;
let backups: string;
beforeEach(() => {
  place = cardsHome();
  // The notes of manifests that were read go below this test's home, not into the player's own
  // data folder.
  useFolders({ data: join(place.home, "launcher") });
  ({ backups } = place);
  card = join(place.cards.colosseum, "card-a");
  mkdirSync(card, { recursive: true });
});

const write = (name: string, text = name) => writeFileSync(join(card, name), text);
const read = (name: string) => readFileSync(join(card, name), "utf8");
/**
 * `backupSaves` can also answer that the card is empty. The cast hides that, so a test of an empty
 * card matches on `empty` instead.
 */
const backUp = (folder = card) => backupSaves(folder, backups) as Backup;

test.each(["mkdirSync", "fsyncSync"] as const)(
  "a drive that is full by the backup's %s is named by the folder that the player knows",
  (step) => {
    write("a.dat");
    // The error looks like Node's own: for "fsyncSync" its syscall is "fsync".
    vi.spyOn(fs, step).mockImplementation(() => {
      throw Object.assign(new Error("no space"), { code: "ENOSPC", syscall: step.replace("Sync", "") });
    });
    // Without this the modules that import these functions by name would go on calling the real
    // ones, and nothing would fail.
    syncBuiltinESMExports();
    expect(() => backUp()).toThrow(`The drive holding ${backups} is full.`);
  },
);

test("a backup holds the card's own files and proves them", () => {
  const names = ["a.dat", "a.stat", "index.txt", "pokemon-packs.json", "x.boxes", "x.boxes2"];
  // The first six belong to the card. The rest is what systems, synchronisers and others leave
  // there, and has to stay out of both the count and the copy.
  for (const name of [
    ...names,
    "save-info.txt",
    ".DS_Store",
    "Thumbs.db",
    "._a.dat",
    "~syncthing~a.dat.tmp",
  ]) {
    write(name);
  }
  // A hidden folder is passed over, while one with a plain name stops the backup, as the next test
  // shows.
  mkdirSync(join(card, ".stversions"));
  const { id, directory, count } = backUp();
  expect(count).toBe(names.length);
  // `names` is written in sorted order, so it can be compared as it stands.
  expect(readdirSync(join(directory, "files")).sort()).toEqual(names);
  const manifest = JSON.parse(readFileSync(join(directory, "manifest.json"), "utf8"));
  expect(manifest).toMatchObject({ version: 1, reason: "manual", source: card });
  // `write` gives a file its own name as its text, so this is the digest of the five letters and
  // signs "a.dat".
  const hash = createHash("sha256").update("a.dat").digest("hex");
  expect(manifest.files).toContainEqual({ name: "a.dat", hash });
  // The id starts with the time, its largest unit first. That is why the list can sort ids as
  // plain text to have the newest first.
  expect(id).toMatch(/^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-[0-9a-f]{6}$/);
});

test("a card with something unexpected in it is never half backed up", () => {
  expect(backupSaves(join(card, "none"), backups)).toMatchObject({ empty: true });
  // Without a save there is nothing to bring back.
  write("pokemon-packs.json");
  expect(backUp()).toMatchObject({ empty: true });
  write("a.dat");
  // This folder is removed again before the link is made, so that each refusal has one cause.
  mkdirSync(join(card, "folder"));
  expect(() => backUp()).toThrow("Memory card contains an unexpected folder: folder");
  rmSync(join(card, "folder"), { recursive: true });
  // Even a link to a file of the same card is refused.
  symlinkSync("a.dat", join(card, "b.dat"));
  expect(() => backUp()).toThrow("Memory card contains a symbolic link: b.dat");
  expect(() => cardFiles(join(card, "a.dat"))).toThrow("Memory card path is not a folder:");
  expect(listBackups(backups)).toEqual([]);
});

test("what OneDrive looks after, which Windows lists as links, is backed up and listed", () => {
  write("a.dat");
  // The methods are replaced on the prototype, so every entry of every folder claims to be a link.
  // The backup must then ask the file system itself, since a real link is still refused in the
  // test above.
  vi.spyOn(Dirent.prototype, "isFile").mockReturnValue(false);
  vi.spyOn(Dirent.prototype, "isDirectory").mockReturnValue(false);
  vi.spyOn(Dirent.prototype, "isSymbolicLink").mockReturnValue(true);
  const { id } = backUp();
  expect(listBackups(backups)).toMatchObject([{ id, count: 1 }]);
});

test("ids that aren't the launcher's own name no folder", () => {
  // The folder needn't exist: the id is checked for its form and joined to the root.
  expect(backupFolder("2024-05-01T10-20-30-123Z-0a1b2c", "/b")).toBe("/b/2024-05-01T10-20-30-123Z-0a1b2c");
  // Among these are a way out of the root, capital hex digits, a wrong time and values that aren't
  // text, as a page could send them.
  for (const id of ["../x", "2024-05-01T10-20-30-123Z-0A1B2C", "2024.05-0a1b2c", "", undefined, 5]) {
    expect(() => backupFolder(id, "/b")).toThrow("Invalid backup selection.");
  }
});

test("the list has every backup, also one that arrives or goes while the launcher runs", () => {
  write("a.dat");
  const first = backUp();
  mkdirSync(join(backups, "GBA saves"));
  mkdirSync(join(backups, ".hidden"));
  mkdirSync(join(backups, "later"));
  // A manifest of another version counts as none, so "later" stays among the `others` that are
  // looked at again.
  writeFileSync(join(backups, "later", "manifest.json"), JSON.stringify({ version: 2, files: [] }));
  const ids = () => listBackups(backups).map(({ id }) => id);
  expect(ids()).toEqual([first.id]);

  // Nothing changed, and no manifest is read again.
  expect(listBackups(backups)).toBe(listBackups(backups));
  // This changes the time of "GBA saves" but not that of `backups`. The list notices it because it
  // looks again into folders that had no manifest.
  writeFileSync(join(backups, "GBA saves", "manifest.json"), JSON.stringify({ version: 1, files: [] }));
  // The order is that of text, downwards: "G" comes after the digit "2", so this id stands before
  // the dated one.
  expect(ids()).toEqual(["GBA saves", first.id]);
  // The page is drawn from this list, so it never fails.
  expect([listBackups(join(card, "a.dat")), listBackups(join(card, "none"))]).toEqual([[], []]);
});

test("the list has every backup also on a drive that never changes a folder's time", () => {
  // Puts the folder's times back after the change, so that the list can't learn of it from them.
  const unchanged = (change: () => void) => {
    const { atime, mtime } = statSync(backups);
    change();
    utimesSync(backups, atime, mtime);
    return listBackups(backups).length;
  };
  write("a.dat");
  const first = backUp();
  // Fills the list that the next two calls have to find outdated.
  expect(unchanged(() => {})).toBe(1);
  // Time and clock say that nothing happened; the count of backups made is what gives the new one
  // away.
  expect(unchanged(() => void backUp())).toBe(2);
  // What others change there shows a little later.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 11_000);
  // Deleting by hand doesn't raise that count. With the clock 11,000 ms on, the list is past the
  // 10,000 ms for which it is kept, and the folder is read again.
  expect(unchanged(() => rmSync(first.directory, { recursive: true }))).toBe(1);
  clock.mockRestore();
});

test("the next start reads only the manifests that are new to it", async () => {
  const notes = join(place.home, "save-backups.jsonl");
  useFolders({ data: place.home });
  // A reset gives the list module an empty memory, as after a start, so what it knows comes from
  // the notes. The new copy of the folders module has to be told the data folder again.
  const startedAnew = async () => {
    vi.resetModules();
    const { useFolders: use } = await import("../../main/folders.ts");
    use({ data: place.home });
    return (await import("./backup-list.ts")).listBackups(backups);
  };
  write("a.dat");
  const [gone, first] = [backUp(), backUp()];
  // Listing is what writes the notes, so both backups must be listed before their files are
  // touched.
  const before = listBackups(backups);
  expect(before).toHaveLength(2);
  // As no launcher does: it shows that the file isn't looked at again.
  writeFileSync(join(first.directory, "manifest.json"), "");
  // Its note stays behind. Notes alone put nothing on the list: the folder has to be there too.
  rmSync(gone.directory, { recursive: true });
  // Nobody has listed this one yet, so the next start must read its manifest and note it.
  const second = backUp();
  // A power cut in the middle of a line costs that line alone.
  appendFileSync(notes, '\n{"version":1,"fil');
  const listed = await startedAnew();
  expect(listed.map(({ id }) => id)).toEqual([second.id, first.id]);
  expect(listed[1]).toEqual(before.find(({ id }) => id === first.id));
  // Now its note has to do. It was added after the half line and can be read because a note begins
  // with a line break of its own.
  writeFileSync(join(second.directory, "manifest.json"), "");
  expect(await startedAnew()).toEqual(listed);
});

test("a backup whose files are gone leaves the list though its folder stays, and comes back with them", async () => {
  useFolders({ data: place.home });
  write("a.dat");
  const [emptied, kept] = [backUp(), backUp()];
  const ids = () => listBackups(backups).map(({ id }) => id);
  expect(ids()).toEqual([kept.id, emptied.id]);
  const [manifest, aside] = [join(emptied.directory, "manifest.json"), join(place.home, "aside")];
  // Its folder stays, and so does the note that the listing above wrote.
  renameSync(manifest, aside);
  // Adds a later note for this id that makes no backup, and drops the list in memory. The next
  // listing finds no manifest either and puts the id among the `others`.
  await forgetEmptied(backups);
  expect(ids()).toEqual([kept.id]);
  renameSync(aside, manifest);
  // As one of the `others` it is looked at again, so it returns at once without waiting for the
  // list to age.
  expect(ids()).toEqual([kept.id, emptied.id]);
});

test("the window goes on while the backups of years are read for the first time", async () => {
  write("a.dat");
  for (let made = 0; made < 5; made++) backUp();
  let now = performance.now();
  // Every look at the clock finds 20 ms gone, so the reading seems slow however fast the drive is.
  vi.spyOn(performance, "now").mockImplementation(() => (now += 20));
  let isRead = false;
  const reading = readBackupsAhead(backups).then(() => {
    isRead = true;
  });
  let turns = 0;
  // Counts the turns of the event loop until the reading ends. One that never gave way would be
  // over within the first turn; five backups have to take at least five.
  for (; !isRead; turns++) await nextTurn();
  await reading;
  expect(turns).toBeGreaterThan(4);
  expect(listBackups(backups)).toHaveLength(5);
});

test("backups stay with their card when the portable folder moves to another drive", () => {
  const portable = join(place.home, "Teko-Launcher-Portable");
  const moved = join(portable, "saves", "teko-port", "card-a-2");
  // It was copied, and the stick that it came from is still there.
  const stick = join(place.home, "stick", "Teko-Launcher-Portable", "saves", "teko-port", "card-a-2");
  for (const folder of [moved, stick]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "a.dat"), "");
  }
  backUp(stick);
  const manifest = join(backUp(moved).directory, "manifest.json");
  const record = JSON.parse(readFileSync(manifest, "utf8"));
  record.source = "E:\\Games\\Teko-Launcher-Portable\\saves\\teko-port\\card-a-2";
  // Must come before the first listing, as a manifest that was read isn't read again.
  writeFileSync(manifest, JSON.stringify(record));
  // `choose` gets the path at which a card lies on this computer. Giving nothing for other paths
  // leaves the backups that are taken to be of `moved`.
  const ofMoved = (computer?: Computer) =>
    backupsOf((card, all) => (card === moved ? all : []), backups, computer);
  // Without the portable launcher's environment neither recorded path leads to `moved`.
  expect(ofMoved()).toEqual([]);
  // Also once the save is deleted, folder and all: this is what brings it back.
  rmSync(moved, { recursive: true });
  const there = { env: { PORTABLE_EXECUTABLE_DIR: place.home }, platform: "win32" };
  // The two sources, one with slashes and one with backslashes, are separate groups that now lead
  // to the same card. Both end in "card-a-2", hence slot 2.
  expect(ofMoved(there)).toMatchObject([{ slot: 2 }, { slot: 2 }]);
});

test("backups stay with their card under each name that a linked home has", () => {
  write("a.dat");
  backUp();
  const link = `${place.home} linked`;
  symlinkSync(place.home, link);
  // The link lies beside the home, not in it, so it is removed by itself. This takes the link and
  // leaves the folder that it points to.
  onTestFinished(() => rmSync(link));
  const there = { env: { HOME: link, XDG_DATA_HOME: join(link, "data") }, platform: "linux" };
  const own = slotDirectory("colosseum", 1, there);
  // The backup recorded the real path, while `own` goes through the link. They have to be taken
  // for one card.
  expect(backupsOf((card, all) => (card === own ? all : []), backups, there)).toHaveLength(1);
});

test("a restore backs up the card first and keeps what the backup lacks", () => {
  write("a.dat", "old");
  const { id } = backUp();
  write("a.dat", "new");
  write("b.boxes");
  const { restored, previous } = restoreBackup(id, card, backups);
  // One file was put back, since the backup held just "a.dat"; "b.boxes" came later and stays.
  expect([restored, read("a.dat"), read("b.boxes")]).toEqual([1, "old", "b.boxes"]);
  expect(readFileSync(join(previous!, "files", "a.dat"), "utf8")).toBe("new");
  // No temporary file is left on the card.
  expect(readdirSync(card).sort()).toEqual(["a.dat", "b.boxes"]);

  rmSync(card, { recursive: true });
  // The folder is made again. With no card there was nothing to back up first, so `previous` is
  // null.
  expect(restoreBackup(id, card, backups)).toEqual({ restored: 1, previous: null });
  expect(read("a.dat")).toBe("old");
});

test("files go onto a card all or none", () => {
  write("a.dat", "old");
  // Nothing takes the place of a folder, which is found only once the first files are in theirs.
  mkdirSync(join(card, "c.dat"));
  const files = ["a.dat", "b.dat", "c.dat"].map((name) => ({ name, data: Buffer.from("new") }));
  expect(() => replaceFiles(card, files, { purpose: "restore", notPutBack: (reason) => reason })).toThrow(
    /EISDIR/,
  );
  // "a.dat" has its old text again, and "b.dat", which wasn't there before, is gone. The folder
  // that stopped the change is untouched.
  expect(read("a.dat")).toBe("old");
  expect(readdirSync(card).sort()).toEqual(["a.dat", "c.dat"]);
});

test.each([
  ["a folder part", { name: "../a.dat" }],
  ["a Windows folder part", { name: "x\\a.dat" }],
  ["another kind of file", { name: "notes.txt" }],
  ["another digest", { name: "a.dat", hash: "0".repeat(64) }],
])("a backup whose manifest names %s is refused", (_, changed) => {
  write("a.dat");
  const { id, directory } = backUp();
  const manifest = join(directory, "manifest.json");
  const record = JSON.parse(readFileSync(manifest, "utf8"));
  // Replaces just the fields that a case gives: the last one keeps the right name and spoils the
  // digest alone.
  Object.assign(record.files[0], changed);
  writeFileSync(manifest, JSON.stringify(record));
  // Differs from the backup, so the last line of this test can tell that no refused restore wrote
  // to the card.
  write("a.dat", "now");
  expect(() => restoreBackup(id, card, backups)).toThrow(`Backup verification failed for ${changed.name}.`);
  writeFileSync(manifest, JSON.stringify({ ...record, files: [] }));
  expect(() => restoreBackup(id, card, backups)).toThrow("Backup manifest is invalid.");
  // The list asks less of a manifest than a restore does and still shows this one. That there is
  // one entry also means that the refusals came before any backup of the card was made.
  expect(listBackups(backups)).toHaveLength(1);
  rmSync(manifest);
  expect(() => restoreBackup(id, card, backups)).toThrow("Backup manifest is invalid.");
  expect(read("a.dat")).toBe("now");
});

test("an XD save leaves the card both games once shared, once", () => {
  place.save(card);
  place.save(card, "xd");
  write("pokemon-packs.json");
  const own = join(place.cards.xd, "card-a");
  const moved = moveSharedXdSave(backups, place.computer);
  expect(moved).toMatchObject({ from: card, to: own });
  // The packs file ends up on both cards, since it isn't one game's alone.
  expect(readdirSync(card).sort()).toEqual([
    "pokemon-packs.json",
    "pokemon_colosseum.dat",
    "pokemon_colosseum.stat",
  ]);
  expect(readdirSync(own).sort()).toEqual(["PokemonXD.dat", "PokemonXD.stat", "pokemon-packs.json"]);
  // Two files of each game and the packs: the whole shared card was backed up, not just what
  // moved.
  expect(readdirSync(join(moved!.backup!, "files"))).toHaveLength(5);
  // XD's own save is never replaced.
  place.save(card, "xd");
  expect(moveSharedXdSave(backups, place.computer)).toBeNull();
});

test("every card inside a build folder stays in its place when the build moves", async () => {
  const build = join(place.home, "game", "build");
  // With the data folder set to the build, the cards of both games lie inside what is about to
  // move.
  const computer = { env: { HOME: place.home, XDG_DATA_HOME: build }, platform: "linux" };
  const saves = join(build, "teko-port");
  // This card is named in the call; the `others` have to be found by the move itself.
  const inside = place.save(join(saves, "card-a-2"));
  const others = [place.save(join(saves, "card-a")), place.save(join(saves, "xd", "card-a"), "xd")];
  writeFileSync(join(saves, "card-slot"), "2\n");
  writeFileSync(join(saves, "pokemon-packs.json"), "{}");
  const aside = `${build}.previous`;
  Object.assign(running, { adopted: true, storyGame: "xd" });
  await expect(moveBuildKeepingSaves(build, aside, inside, backups, computer)).rejects.toThrow(
    /^Close XD first/,
  );
  // `running` is shared by the whole module, so it is set back here for this move and for later
  // tests.
  Object.assign(running, { adopted: false, storyGame: null });
  const backup = await moveBuildKeepingSaves(build, aside, inside, backups, computer);
  expect(backup).toMatchObject({ count: readdirSync(inside).length });
  for (const folder of [inside, ...others]) {
    const moved = join(aside, relative(build, folder));
    // The build takes its own copy along, and the card's files are in their old place as well.
    // Other things in the folder stay with the build.
    expect(readdirSync(folder)).toEqual(readdirSync(moved).filter(isCardFile));
    for (const name of readdirSync(folder)) {
      expect(readFileSync(join(folder, name)).equals(readFileSync(join(moved, name)))).toBe(true);
    }
  }
  expect(readFileSync(join(saves, "card-slot"), "utf8")).toBe("2\n");
  expect(readFileSync(join(saves, "pokemon-packs.json"), "utf8")).toBe("{}");
  // One backup for each of the three cards, though the call gives back that of `inside` alone.
  expect(listBackups(backups).map(({ reason }) => reason)).toEqual(Array(3).fill("before-tools-change"));
  // `card` lies outside this build, so there is no backup to give.
  expect(await moveBuildKeepingSaves(aside, `${build}.gone`, card, backups)).toBeNull();
});

test("a build that fails doesn't undo a trade with a card inside its folder", async () => {
  const root = join(place.home, "game");
  const build = join(root, "build");
  const computer = { env: { HOME: place.home, XDG_DATA_HOME: build }, platform: "linux" };
  const saveDir = place.save(join(build, "teko-port", "xd", "card-a"), "xd");
  const access = cardAccess({ game: "xd", saveDir });
  const sent = access.read()!.model.party[0]!;
  let taking: Promise<unknown> | undefined;
  async function compile(): Promise<never> {
    // Kept without awaiting it: the trade may have to wait for the build to end, and then each
    // would wait for the other.
    taking = access.tradeTake(sent);
    // Lets the trade begin before the build fails.
    await nextTurn();
    throw new Error("It doesn't compile.");
  }
  const moveBuild = (from: string, to: string) => moveBuildKeepingSaves(from, to, saveDir, backups, computer);
  const options = { backups, source: {} as GameRelease, toolFolder: null, moveBuild };
  const building = holdCardsInside(build, () => buildSafely(root, saveDir, compile, options), computer);
  await expect(building).rejects.toThrow("It doesn't compile.");
  // Awaited after the build has put everything back. The Pokémon must be gone from the card that
  // lies there now, or it would exist twice.
  expect([await taking, access.has(sent)]).toMatchObject([{ ok: true }, false]);
});

test("a build whose card can't be put back comes back itself", async () => {
  const build = join(place.home, "game", "build");
  const inside = place.save(join(build, "card-a"));
  // Its temporary name is longer than a drive takes.
  const long = `${"x".repeat(245)}.dat`;
  // The name has 249 characters, which common file systems take, as their limit is 255. The longer
  // temporary name of the copy goes past it.
  writeFileSync(join(inside, long), "");
  await expect(moveBuildKeepingSaves(build, `${build}.previous`, inside, backups)).rejects.toThrow(
    /ENAMETOOLONG/,
  );
  expect(readdirSync(inside)).toContain(long);
  // No "build.previous" is left, as it has become "build" again. The second folder is kept under a
  // name that tells of the failure.
  expect(readdirSync(join(place.home, "game"))).toEqual([
    "build",
    expect.stringMatching(/^build\.restore-failed-/),
  ]);
});

test("the backups lie in the home folder, or with the portable launcher", () => {
  expect(backupRoot(place.computer)).toBe(join(place.home, "Teko Launcher Backups"));
  const env = { PORTABLE_EXECUTABLE_DIR: "/stick" };
  expect(backupRoot({ env, platform: "win32" })).toBe("/stick/Teko-Launcher-Portable/Save Backups");
});
