/*
 * Runs the carrying, pruning, relinking and restoring of game versions on real files in a
 * temporary folder, where `game` is the first install and `game.releases` holds the versions
 * beside it. A test lays out small files, marks the versions that may be removed, calls the
 * functions, then looks at what is left on disk and at the texts that reached the trash. Texts
 * stand for ownership here, so a file is recognised by its content wherever it ends up. Spies and
 * injected functions play the failures: a trash that refuses, a busy file, a drive without links.
 */
import { execFileSync } from "node:child_process";
import {
  closeSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import promises from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { shell, trash } from "../../../world/electron.ts";
import { killable } from "../../../world/killed/killed.ts";
import { useFolders } from "../../main/folders.ts";
import { copyOwnFiles } from "./own-files.ts";
import { pruneBuildLeftovers, pruneSnapshots } from "./prune-versions.ts";
import { carryUserFiles, relinkUserFolders, restoreUserFiles } from "./shared-folders.ts";

let folder: string;
/**
 * `updatesOf` finds the versions by adding `.releases` to this path, so `version` below has to
 * build its paths in `game.releases`.
 */
let base: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "prune-"));
  base = join(folder, "game");
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Puts a file below the test's folder, making its parents, and gives its path. An existing file is
 * overwritten, which lets a test change a version between two prunings.
 */
function write(name: string, content = "x"): string {
  const file = join(folder, name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  // Nobody is still writing it.
  utimesSync(file, 0, 0);
  return file;
}
const version = (name: string) => join(folder, "game.releases", name);
/**
 * Writes the mark that `isDownloaded` looks for. A version without it is no candidate for removal,
 * unless its name has an unfinished download's ending, so tests leave it out for folders that must
 * not be considered.
 */
const download = (name: string) => write(`game.releases/${name}/launcher-source.json`);
const textures = (root: string) => join(root, "mods/textures");
/**
 * Reads through links, so it passes for a real folder of textures and for a link to one. Tests
 * that care which it is use `lstatSync` as well.
 */
const image = (root: string) => readFileSync(join(textures(root), "pack/a.png"), "utf8");

/**
 * Gives the contents of the files in a place, not their names, because a file may get another name
 * in the trash. A missing place gives an empty list, and links themselves are not counted.
 */
const textsIn = (place: string): string[] =>
  (existsSync(place) ? readdirSync(place, { recursive: true, encoding: "utf8" }) : [])
    .map((name) => join(place, name))
    .filter((path) => lstatSync(path).isFile())
    .map((path) => readFileSync(path, "utf8"));

test("old versions go, and the textures they hold move into the version that is played", async () => {
  write("game/launcher-source.json");
  write("game/mods/textures/pack/a.png", "hd");
  for (const name of ["old", "previous", "now"]) download(name);
  await carryUserFiles(base, version("old"));
  await carryUserFiles(version("old"), version("previous"));
  await carryUserFiles(version("previous"), version("now"));
  expect(image(version("now"))).toBe("hd");

  // The order matters: `saveSharedFolders` goes through the kept versions in turn. `now` comes
  // first and receives the real folder, and `previous` then gets a link to it through `adopted`.
  const keep = [version("now"), version("previous")];
  // The first install is pushed after the updates, so it is also the last one in the result.
  expect(await pruneSnapshots(base, keep)).toEqual([version("old"), base]);
  // `lstatSync` does not follow links, so this proves that the folder itself has moved and would
  // outlive the first install.
  expect(lstatSync(textures(version("now"))).isDirectory()).toBe(true);
  expect([image(version("now")), image(version("previous"))]).toEqual(["hd", "hd"]);
  expect(readdirSync(folder)).toEqual(["game.releases"]);
});

// Each folder here stays for its own reason: `game` and `link` have no mark, `old` holds a disc,
// and `saves` holds a protected path.
test("what the player owns, chose or plays is never removed", async () => {
  write("game/build/game");
  for (const name of ["old", "saves"]) download(name);
  const disc = write("game.releases/old/build/disc.iso");
  const card = write("game.releases/saves/build/card/save");
  const linked = write("elsewhere/rom/own.gba");
  symlinkSync(join(folder, "elsewhere"), version("link"));
  write("game.releases/now/build/game");
  const kept: string[] = [];
  // Protecting the folder of the card spares all of `saves`: `holds` finds the path inside it, and
  // `remove` returns before anything is cleared. That is why only the disc of `old` is told to
  // `onKept`.
  const options = { protect: [dirname(card)], onKept: (file: string) => kept.push(file) };
  expect(await pruneSnapshots(base, [version("now")], options)).toEqual([]);
  expect(kept).toEqual([disc]);
  expect([disc, card, linked, join(base, "build/game")].every((file) => existsSync(file))).toBe(true);

  // A setup folder that the player chose has no mark of the launcher's, and a played one stays anyway.
  write("game/launcher-source.json");
  // `game` is a candidate now that it has the mark, but it is also in `keep`, and those paths are
  // spared.
  expect(await pruneSnapshots(base, [version("now"), base], options)).toEqual([]);
  // Here `game` is no longer kept, and only `shouldStop` saves it: the loop ends before its first
  // candidate.
  expect(await pruneSnapshots(base, [version("now")], { ...options, shouldStop: () => true })).toEqual([]);
  expect(existsSync(base)).toBe(true);
});

test("what is the player's in an old version alone goes to the trash, and stays where there is none", async () => {
  // Paths in the old version with their texts, each text different so that it can be found in the
  // trash. A mod counts as a whole: `pack/same.txt` is also in `now`, yet it belongs here because
  // `pack/more.txt` beside it is not.
  const own = {
    "bindings.txt": "buttons of before",
    "mods/changed.txt": "newer text",
    "mods/._off.txt": "switched off by its name",
    "mods/pack/same.txt": "same",
    "mods/pack/more.txt": "one more",
    "mods/new/a.txt": "new",
    "mods/arriving.zip": "half a download",
    "mods/textures/mine/a.png": "repainted",
    "mods/textures/copy of hd/.release": "retouched",
    "mods/textures.moving/mine/b.png": "half moved",
    "mods/textures/hd xd/own.png": "put among a pack's",
    "mods/textures/readme.txt": "on what is beside it",
    "mods/textures/.intro.part": "hidden",
    "build.zip": "the player's",
    "mods.off/switched.txt": "not played with for now",
    "build-mods/own.txt": "being built",
    "backup/kept.txt": "put beside them",
    "voices.pak": "older voices",
    "pictures/1.png": "taken in the game",
    "made/own.txt": "linked from mods",
    "deps/mine/own.txt": "linked from a mod",
  };
  // These must disappear from the old version even when the trash refuses everything: copies of
  // what `now` has, the launcher's packs and the port's own files. `copied` still counts as a copy
  // although `.DS_Store` is in the old version alone.
  const others = {
    "mods/copied/a.txt": "same",
    "mods/copied/.DS_Store": "where the icons lie",
    "mods/textures/hd/.release": "the launcher's",
    "mods/textures/.hd-new/a.png": "half unpacked",
    "build/game": "x",
    "tools/link.py": "older source",
  };
  // Two packs are described as the launcher's, `hd` and `hd xd`. `copy of hd` is in neither
  // description, so its changed `.release` is the player's.
  for (const [pin, pack] of [
    ["texture-pack", "hd"],
    ["xd-texture-pack", "hd xd"],
  ])
    write(`data/${pin}.json`, JSON.stringify({ folder: pack, sha256: "0a", url: "https://hd" }));
  useFolders({ resources: folder });
  for (const [name, text] of Object.entries({ ...own, ...others })) write(`game.releases/old/${name}`, text);
  // A ROM among the mods is neither trashed nor removed: it has to be at this same path after both
  // prunings.
  const rom = write("game.releases/old/mods/games/own.gba");
  write("game.releases/now/mods/changed.txt", "older text");
  write("game.releases/now/mods/copied/a.txt", "same");
  write("game.releases/now/mods/pack/same.txt", "same");
  write("game.releases/now/mods/textures/mine/a.png", "as it was");
  write("game.releases/now/mods/textures/readme.txt", "older");
  write("game.releases/now/mods/arriving.zip", "half a download");
  // The text equals the one in `now`, but the fresh time sets it apart from the files that `write`
  // dates to 1970. It must not pass for a finished copy.
  utimesSync(join(version("old"), "mods/arriving.zip"), new Date(), new Date());
  write("game.releases/now/mods/textures/.intro.part", "another");
  for (const pack of ["hd", "hd xd", "copy of hd"])
    write(`game.releases/now/mods/textures/${pack}/.release`, "the launcher's");
  // The texts differ, but git tracks `tools` in the old version, so its older source goes without
  // a way through the trash.
  write("game.releases/now/tools/link.py", "source");
  // `old` tracks only `tools`, while `now` tracks `backup` too. What counts as the port's is read
  // from the version that goes, so `backup` in `old` is the player's although the newer port has a
  // folder of that name.
  for (const [name, ports] of [
    ["old", "tools"],
    ["now", "tools backup"],
  ] as const) {
    write(`game.releases/${name}/backup/port.txt`);
    for (const words of ["init -q", `add ${ports}`])
      execFileSync("git", words.split(" "), { cwd: version(name) });
  }
  write("game.releases/now/voices.pak", "newer voices");
  write("game.releases/now/pictures/1.png", "another");
  write("game.releases/now/mods.off/switched.txt", "others");
  write("game.releases/previous/bindings.txt", "buttons");
  // None is a copy: they lead from a kept version into the old one, out of it, and to another place in it.
  symlinkSync(join(version("old"), "mods/new"), join(version("now"), "mods/new"));
  const linked = write("elsewhere/own.txt");
  symlinkSync(dirname(linked), join(version("old"), "mods/linked"));
  // This link stays within the old version, so the text it leads to would go with it and has to
  // reach the trash.
  symlinkSync(join(version("old"), "made"), join(version("old"), "mods/made"));
  // Seen from `mods/pack`, this leads to `deps/mine` in the old version. `deps` is normally the
  // port's, but `portPlaces` leaves out a folder that holds a place mods lead to.
  symlinkSync("../../deps/mine", join(version("old"), "mods/pack/mine"));
  const keep = [version("now"), version("previous")];
  const there = (files: object) =>
    Object.keys(files).filter((name) => existsSync(join(version("old"), name)));

  download("old");
  // With a trash that refuses, the pruning may still remove what is not the player's, but every
  // file of `own` must stay where it is.
  const broken = vi.spyOn(shell, "trashItem").mockRejectedValue(new Error("No trash here."));
  // Restores the spy also when an expectation fails, so that later tests have a working trash.
  onTestFinished(() => broken.mockRestore());
  await pruneSnapshots(base, keep);
  expect([there(own), there(others)]).toEqual([Object.keys(own), []]);

  broken.mockRestore();
  // Without the mark `old` would be no candidate, whatever the first pruning left of it.
  download("old");
  await pruneSnapshots(base, keep);
  // The ROM and the file outside the versions stay even now, when everything in `own` can go to
  // the trash.
  expect([there(own), ...[rom, linked].map(existsSync)]).toEqual([[], true, true]);
  expect(textsIn(trash)).toEqual(expect.arrayContaining(Object.values(own)));
});

// `shouldStop` is asked again and again during a removal, so it serves as a clock: each round
// saves files at a later question. The first round saves at question 0. If it counts 12 questions,
// `moments` becomes 12 and the rounds go on to question 11 at least.
test("what the player saves into an old version at any moment of its removal isn't lost", async () => {
  const mods = join(version("old"), "mods");
  const mod = join(mods, "pack/a.txt");
  let moments = 1;
  for (let moment = 0; moment < moments; moment++) {
    // Both versions are made anew with equal files. Without the save the old mods would be mere
    // copies, which makes this the case where a late change is easiest to lose.
    for (const name of ["old", "now"]) {
      download(name);
      for (const same of ["build/game", "mods/pack/a.txt", "mods/pack/b.txt"])
        write(`game.releases/${name}/${same}`);
    }
    // The number in each text keeps what an earlier round left in the trash from satisfying this
    // round.
    const saved = [`changed at ${moment}`, `added at ${moment}`, `switched off at ${moment}`] as const;
    let asked = 0;
    let late = false;
    const shouldStop = () => {
      // The counter goes up at each question, so this is true once a round at most. When the mod
      // is already gone the player has nothing left to change, and `late` stays false.
      if (asked++ === moment && existsSync(mod)) {
        writeFileSync(mod, saved[0]);
        writeFileSync(join(mods, "new.txt"), saved[1]);
        write("game.releases/old/mods.off/own.txt", saved[2]);
        late = true;
      }
      return false;
    };
    await pruneSnapshots(base, [version("now")], { shouldStop });
    moments = Math.max(moments, asked);
    // Either place will do: the texts may still be in the version or already in the trash.
    if (late)
      expect([...textsIn(version("old")), ...textsIn(trash)]).toEqual(expect.arrayContaining([...saved]));
    rmSync(version("old"), { recursive: true, force: true });
  }
  // Guards the test itself: if `shouldStop` were hardly asked, the loop would end early and prove
  // little.
  expect(moments).toBeGreaterThan(10);
});

// Open files are looked for only where the system lists them under `/proc`, so the test is skipped
// elsewhere.
test.runIf(existsSync("/proc/self/fd"))("a version stays while a program has a mod of it open", async () => {
  for (const name of ["old", "now"]) {
    download(name);
    write(`game.releases/${name}/mods/data.bin`);
  }
  // Opened for writing too. The file equals the one in `now`, so only the open descriptor can keep
  // the version.
  const editor = openSync(join(version("old"), "mods/data.bin"), "r+");
  const failures: Error[] = [];
  const onError = (error: Error) => failures.push(error);
  expect(await pruneSnapshots(base, [version("now")], { onError })).toEqual([]);
  expect(failures).toMatchObject([{ code: "EBUSY" }]);
  // The write goes through the descriptor opened before the pruning. It lands in the version
  // because that was left in place, and from then on the mod differs from the one in `now`.
  writeSync(editor, "saved later");
  closeSync(editor);
  await pruneSnapshots(base, [version("now")]);
  expect(textsIn(trash)).toContain("saved later");
});

test("a mod that another program holds for a moment comes along into the next version", async () => {
  write("game/mods/pack/a.txt", "mine");
  const held = Object.assign(new Error("busy"), { code: "EBUSY" });
  // Two refusals, then the real `cp` again, so the copy succeeds only if it is tried at least
  // three times.
  vi.spyOn(promises, "cp").mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  // Named imports of a built-in module do not see a changed property until the exports are synced.
  // The same call is needed after restoring, or the spy would stay visible to them.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  await copyOwnFiles(base, join(folder, "next"));
  expect(readFileSync(join(folder, "next/mods/pack/a.txt"), "utf8")).toBe("mine");
});

test("what the player saves in a new version while their files are copied there stays", async () => {
  write("game/bindings.txt", "older");
  write("game/mods/pack/a.txt");
  // The player's own folders with names like those of a half-made copy. They must be neither
  // reused nor cleared away.
  const own = ["pack.copying/own.txt", ".pack.copying/a.txt"].map((name) => write(`next/mods/${name}`));
  const broken = vi.spyOn(shell, "trashItem").mockRejectedValue(new Error("No trash here."));
  onTestFinished(() => broken.mockRestore());
  // Passed as `shouldStop`: each question saves a newer file into the new version, and the answer
  // is false, so the copying goes on.
  const saving = () => Boolean(write("next/bindings.txt", "newer")) && false;
  await copyOwnFiles(base, join(folder, "next"), saving);
  expect(readFileSync(join(folder, "next/bindings.txt"), "utf8")).toBe("newer");
  expect(own.map(existsSync)).toEqual([true, true]);
  // The exact list also shows that the copying leaves no folder of its own behind.
  expect(readdirSync(join(folder, "next/mods"))).toEqual([".pack.copying", "pack", "pack.copying"]);
});

test("what the player keeps elsewhere stays: the folder that mods lead to, and one beside the versions", async () => {
  const own = [write("elsewhere/textures/mine/a.png"), write("game.releases/backup/tools/own.txt")];
  download("old");
  // A checkout with git's files but without the launcher's mark, so `pruneSnapshots` does not
  // consider it at all.
  write("game.releases/backup/.git/config");
  write("game.releases/now/tools/link.py");
  // Removing the version must take away this link and not follow it into `elsewhere`.
  symlinkSync(join(folder, "elsewhere"), join(version("old"), "mods"));
  expect(await pruneSnapshots(base, [version("now")])).toEqual([version("old")]);
  expect(own.map(existsSync)).toEqual([true, true]);
});

test("a folder of textures that the player has linked to gets none of an old version's, which would go with it", async () => {
  for (const name of ["old", "now"]) download(name);
  write("game.releases/old/mods/textures/own.png", "from the old version");
  write("tried/pack.png");
  write("game.releases/now/mods/readme.txt");
  // `bringHome` returns early for a link that leads outside the kept versions, so `own.png` is not
  // moved into `tried` and goes to the trash instead.
  symlinkSync(join(folder, "tried"), textures(version("now")));
  await pruneSnapshots(base, [version("now")]);
  expect(readdirSync(join(folder, "tried"))).toEqual(["pack.png"]);
  expect(textsIn(trash)).toContain("from the old version");
});

test("mods are no copies where the player's links lead to each other's place, or to a folder that both versions have", async () => {
  for (const name of ["old", "now"]) download(name);
  const own = { "mods/pack/a.txt": "in both", "mods/pack/b.txt": "in both" };
  for (const [name, text] of Object.entries(own)) write(`game.releases/old/${name}`, text);
  mkdirSync(join(version("now"), "mods/pack"), { recursive: true });
  // The two links are crossed: `b.txt` in `now` reads the old `a.txt`, and `a.txt` reads the old
  // `b.txt`. Compared by text the packs look equal, but `now` holds no bytes of its own, and both
  // texts would go with the old version.
  symlinkSync(join(version("old"), "mods/pack/a.txt"), join(version("now"), "mods/pack/b.txt"));
  symlinkSync(join(version("old"), "mods/pack/b.txt"), join(version("now"), "mods/pack/a.txt"));
  await pruneSnapshots(base, [version("now")]);
  expect(textsIn(trash)).toContain("in both");

  download("older");
  write("game.releases/older/stuff/own.txt", "where mods lead");
  // A relative link, so `mods` leads to `stuff` in the same version. `now` has a `stuff` as well,
  // with another text, and that must not make this one look like a copy.
  symlinkSync("stuff", join(version("older"), "mods"));
  write("game.releases/now/stuff/own.txt", "newer");
  await pruneSnapshots(base, [version("now")]);
  expect(textsIn(trash)).toContain("where mods lead");
});

test("what lies among the port's own in an old version goes to the trash, if the player has put or linked it there", async () => {
  for (const name of ["old", "now"]) download(name);
  // The list of what the launcher put into the build names `game` and itself. `mods/own.txt` is
  // not on it, so it counts as added.
  write("game.releases/old/build/launcher-files.json", '["game", "launcher-files.json"]');
  write("game.releases/old/build/mods/own.txt", "beside the program");
  write("game.releases/old/deps/out/own.png", "made with the port's tools");
  write("game.releases/old/.git/hooks/bindings.c", "the port's");
  write("game.releases/now/mods/readme.txt");
  // Made in the version that is played, this link makes `deps` of the old version a place that
  // mods lead to, and its picture is kept out of what is simply removed.
  symlinkSync(join(version("old"), "deps/out"), join(version("now"), "mods/out"));
  await pruneSnapshots(base, [version("now")]);
  const own = ["beside the program", "made with the port's tools"];
  expect(textsIn(trash)).toEqual(expect.arrayContaining(own));
  expect(textsIn(trash)).not.toContain("the port's");
});

test("a version whose mods the player has linked to from the one played stays", async () => {
  const mod = write("game.releases/old/mods/own.txt");
  for (const name of ["old", "now"]) download(name);
  // `spared` includes the `mods` of each kept version. Its real path lies in `old` here, so
  // `holds` stops the removal before it begins.
  symlinkSync(dirname(mod), join(version("now"), "mods"));
  expect(await pruneSnapshots(base, [version("now")])).toEqual([]);
  expect(existsSync(mod)).toBe(true);
});

// No version is a candidate here. `finishAdoptions` does the work alone: it removes the dead link,
// then renames `textures.moving` to `textures`.
test("textures that a stopped launcher left halfway into a version take their place at the next pruning", async () => {
  write("game.releases/now/mods/textures.moving/pack/a.png", "hd");
  symlinkSync(join(folder, "gone"), textures(version("now")));
  await pruneSnapshots(base, [version("now")]);
  expect(image(version("now"))).toBe("hd");
});

test("a launcher killed at any moment of a removal leaves the textures and the player's disc", async () => {
  const atEveryChange = await killable(
    new URL("../../../world/killed/prune-work.ts", import.meta.url).pathname,
    "pruneGame",
  );
  write("game/launcher-source.json");
  write("game/build/own.iso");
  write("game/mods/textures/pack/a.png", "hd");
  for (const name of ["previous", "now"]) write(`game.releases/${name}/build/game`);
  const killed = await atEveryChange(
    () => {
      // Each run gets its own copy, because a killed removal leaves its folder half done.
      const place = mkdtempSync(join(folder, "copy-"));
      for (const name of ["game", "game.releases"])
        cpSync(join(folder, name), join(place, name), { recursive: true });
      // The links are made after copying and with this copy's path, or they would lead back to the
      // folder it was copied from.
      for (const name of ["previous", "now"]) {
        mkdirSync(join(place, "game.releases", name, "mods"));
        symlinkSync(join(place, "game/mods/textures"), textures(join(place, "game.releases", name)));
      }
      return { place, args: [place] };
    },
    async (place, again) => {
      await again();
      const versions = ["now", "previous"].map((name) => join(place, "game.releases", name));
      expect(versions.map(image)).toEqual(["hd", "hd"]);
      // The mark is gone with the rest of the first install, and only the disc and its folder
      // remain.
      expect(readdirSync(join(place, "game"), { recursive: true })).toEqual(["build", "build/own.iso"]);
    },
  );
  expect(killed).toBeGreaterThan(5);
});

test("textures that an interrupted update took along without links come back to the version played", async () => {
  write("game.releases/now/mods/notes.txt");
  symlinkSync(join(folder, "gone"), textures(version("now")));
  download("next");
  write("game.releases/next/mods/textures/pack/a.png", "hd");
  // `bringHome` removes the dead link in `now`, makes a real folder there and moves `pack` into it
  // before `next` goes.
  expect(await pruneSnapshots(base, [version("now")])).toEqual([version("next")]);
  expect(image(version("now"))).toBe("hd");

  // Played before they came back, the game has the launcher's pack again, and not the player's own.
  download("next");
  // Names are compared one by one at the top of the textures: `pack` is already in `now` and keeps
  // its text "hd", while `own` is missing there and is moved.
  write("game.releases/next/mods/textures/pack/a.png", "older");
  write("game.releases/next/mods/textures/own/b.png", "mine");
  expect(await pruneSnapshots(base, [version("now")])).toEqual([version("next")]);
  expect(image(version("now"))).toBe("hd");
  expect(readFileSync(join(textures(version("now")), "own/b.png"), "utf8")).toBe("mine");
});

test("replaced and failed builds go, but not while one may still come back", async () => {
  const id = "0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f";
  // Only a full identifier after `previous-` or `failed-` makes a leftover, so
  // `build.previous-notes` stays as a folder of the player's.
  for (const name of [`build.previous-${id}`, `build.failed-${id}`, "build.previous-notes", "build"]) {
    write(`game/${name}/file`);
  }
  // The journal belongs to the name before the ending, here `build`, and holds back both of its
  // leftovers.
  write("game/build.launcher-transaction.json");
  expect(await pruneBuildLeftovers(base)).toEqual([]);
  rmSync(join(base, "build.launcher-transaction.json"));
  // No such file is made: a protected path inside the folder is enough to spare it.
  const card = join(base, `build.failed-${id}`, "card");
  expect(await pruneBuildLeftovers(base, { protect: [card] })).toEqual([join(base, `build.previous-${id}`)]);
  expect(readdirSync(base).sort()).toEqual(["build", `build.failed-${id}`, "build.previous-notes"]);
});

test("a drive without links has the textures moved, and back when the update fails", async () => {
  write("game/mods/textures/pack/a.png", "hd");
  // As the system's own driver for exFAT says it, and the one that older Linux systems have.
  for (const code of ["ENOTSUP", "ENOSYS"]) {
    // Takes the place of the function that makes links and fails as such a drive does, so the
    // textures are moved instead.
    const noLinks = () => {
      throw Object.assign(new Error("not supported"), { code });
    };
    const moved = await carryUserFiles(base, version("next"), noLinks);
    expect([image(version("next")), existsSync(textures(base))]).toEqual(["hd", false]);
    // `carryUserFiles` gives what it moved, and that list is what undoes it. The second code then
    // starts from the same state as the first.
    await restoreUserFiles(moved);
    expect([image(base), existsSync(textures(version("next")))]).toEqual(["hd", false]);
  }

  // Only errors that mean "no links here" lead to moving. A full drive has to reach the caller.
  const broken = () => {
    throw Object.assign(new Error("no space"), { code: "ENOSPC" });
  };
  await expect(carryUserFiles(base, version("next"), broken)).rejects.toThrow("no space");
  expect(await carryUserFiles(base, base)).toEqual([]);
});

test("links follow the portable folder to its new place", async () => {
  write("game/mods/textures/pack/a.png", "hd");
  await carryUserFiles(base, version("next"));
  const now = join(folder, "moved");
  // The link in `next` still names the old path, so it leads nowhere until it is made again.
  renameSync(base, now);
  // The new place is tried first: where it does not exist nothing is relinked, and the result is
  // empty.
  expect(relinkUserFolders(version("next"), () => join(folder, "nowhere"))).toEqual([]);
  expect(relinkUserFolders(version("next"), (path) => path.replace(base, now))).toEqual(["textures"]);
  expect(image(version("next"))).toBe("hd");
  // The link works by now, so a further call finds nothing to do.
  expect(relinkUserFolders(version("next"), (path) => path)).toEqual([]);
});
