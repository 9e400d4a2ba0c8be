/*
 * Checks what frees disk space: the cleanup that the player asks for, and the removal of old
 * versions, left games and build tools. The tests work on files in a temporary home and look as
 * much at what must stay, such as discs, memory cards, mods and the version in use, as at what
 * goes. They change `config` in place to say which version is current, which came before it and
 * which was left, and the removal decides by that. Several tests repeat the same removal after
 * changing one condition, so the order of their steps matters.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { withHooks } from "../../world/alone.ts";
import { writeFiles } from "../../world/files.ts";
import { killable } from "../../world/killed/killed.ts";
import { makeCheckout } from "../../world/port/checkout.ts";
import { writeProgram } from "../../world/port/windows-program.ts";
import { cardsHome } from "../../world/saves/cards.ts";
import { eventually } from "../../world/test-time.ts";
import { readText } from "../main/files/files.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog, startNewLog } from "../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../main/preferences.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { running } from "../port/running/running.ts";
import { noteMade } from "../port/versions/added-files.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { clean, removeBuildTools } from "./cleanup.ts";
import {
  endOldVersionRemoval,
  removeOldBuildTools,
  removeOldVersions,
  removeOldVersionsInBackground,
} from "./old-versions.ts";

let place: ReturnType<typeof cardsHome>;
let game: string;
beforeEach(() => {
  place = cardsHome();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  useFolders({ data: join(place.home, "launcher"), resources: place.home });
  game = makeCheckout(join(place.home, "game"), { built: true });
  useConfig(readPreferences({ repo: game }));
  // Some tests compare the whole log, so each has to begin with an empty one.
  startNewLog();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(place.home, { recursive: true });
});
const lines = () => activityLog.snapshot().map(({ text }) => text);
const file = (name: string, text = "x") => join(writeFiles(place.home, { [name]: text }), name);
/** A version that the launcher has downloaded and built. */
function update(name: string): string {
  // This file marks a version as the launcher's own download, which the removal may take. A
  // checkout without it is treated as the player's.
  file(`game.releases/${name}/launcher-source.json`);
  const root = makeCheckout(join(place.home, "game.releases", name), { built: true });
  // Time 0 makes these three files far older than the rest of the version, which is written during
  // the test.
  for (const own of ["build.sh", "run.sh", "tools/befix.py"]) utimesSync(join(root, own), 0, 0);
  return root;
}

test("Free up space tells what it would free, then removes the build but for the player's files", async () => {
  const object = file("game/build/obj/a.o");
  const stopped = file("game/build.failed-00000000-0000-0000-0000-000000000000/a.o");
  const disc = file("game/build/discs/own.iso");
  // Nothing in this name shows a ROM, so only the settings can spare it. `own.iso` is the reverse
  // case: a disc that the settings don't name.
  config.usumRom = file("game/build/renamed");
  // 0.1 GB each, without taking room on the drive.
  for (const path of [object, stopped, disc, config.usumRom]) truncateSync(path, 1e8);
  // Gives the cleanup a save to back up, which the check for `before-cleanup` further down needs.
  place.save(join(place.cards.colosseum, "card-a"));
  await clean(true);
  // Four files of 0.1 GB lie there, but the disc and the ROM are not counted: only `a.o` in the
  // build and `a.o` in the stopped build make up the 0.2 GB.
  expect(lines()).toEqual([
    "Free up space would remove the game's build (0.2 GB). The next Play builds it again.",
  ]);
  expect(existsSync(object)).toBe(true);

  await clean(false);
  const there = [object, stopped, disc, config.usumRom].map((path) => existsSync(path));
  expect(there).toEqual([false, false, true, true]);
  const left = (path: string) =>
    `Left ${path} where it is: the launcher never deletes your game discs, ROMs or the files you chose.`;
  expect(lines()).toEqual(expect.arrayContaining([left(disc), left(config.usumRom)]));
  expect(listBackups(backupRoot())).toMatchObject([{ reason: "before-cleanup" }]);
  // Each is told of once.
  startNewLog();
  await clean(false);
  expect(lines().filter((line) => line.startsWith("Left "))).toEqual([]);
});

test("a launcher closed at any moment of Free up space leaves a whole game or none", async () => {
  const module = new URL("../../world/killed/clean-work.ts", import.meta.url).pathname;
  const atEveryChange = await killable(module, "freeUpSpace");
  // Makes a fresh home for each run, since the run before has been cut off halfway through
  // removing its own.
  const killed = await atEveryChange(
    () => {
      const home = mkdtempSync(join(place.home, "home-"));
      makeCheckout(join(home, "game"), { built: true });
      writeFiles(home, { "game/build/assets/font": "x" });
      return { place: home, args: [home] };
    },
    (home) => {
      const [program, font] = ["colosseum", "assets/font"].map((name) => join(home, "game/build", name));
      // The one state that must never be seen is a program whose assets are gone: it would look
      // ready to play. The program missing while assets remain is fine, as the game is then built
      // again.
      expect(existsSync(program!) && !existsSync(font!)).toBe(false);
    },
  );
  // Guards against a pass without proof: with no kills at all, the check above would never have
  // run.
  expect(killed).toBeGreaterThan(3);
});

test("a memory card inside the build keeps the whole build", async () => {
  // Moves the place where saves are looked for into the build itself.
  vi.stubEnv("XDG_DATA_HOME", join(game, "build"));
  const card = place.save(join(game, "build", "teko-port", "card-a-7"));
  await expect(clean(false)).rejects.toThrow(
    "Your memory card is inside a build folder. Move it outside the build folders before cleanup.",
  );
  // No backup exists either, so the refusal comes before the cleanup has begun to do anything.
  expect([existsSync(card), listBackups(backupRoot()).length]).toEqual([true, 0]);
});

test("what the player has put into the build is moved beside it before it goes, but for discs", async () => {
  // Records what the build holds so far. It has to run before the next three files are written,
  // because what isn't on that record counts as the player's.
  await noteMade(join(game, "build"));
  file("game/build/mods/pack/own.txt");
  file("game/build/discs/note.txt");
  const disc = file("game/build/discs/own.iso");
  await clean(false);
  // `discs` stays only for the disc in it; the note that lay beside the disc is moved out with the
  // mods.
  expect(readdirSync(join(game, "build")).sort()).toEqual(["discs"]);
  expect(existsSync(disc)).toBe(true);
  const [place] = readdirSync(game).filter((name) => name.startsWith("your files from build "));
  const moved = readdirSync(join(game, place!), { recursive: true, encoding: "utf8" });
  expect(moved.sort()).toEqual(["discs", "discs/note.txt", "mods", "mods/pack", "mods/pack/own.txt"]);
});

test("old versions go, but for what the player keeps in them", async () => {
  const [now, before, old, saves] = ["now", "before", "old", "saves"].map(update) as string[];
  // The memory card now lies in an old version, so `saves` can't be removed as `old` can.
  vi.stubEnv("XDG_DATA_HOME", saves);
  const card = place.save(join(saves!, "teko-port", "card-a"));
  const failed = file("game.releases/now/build.failed-00000000-0000-0000-0000-000000000000/a.o");

  await removeOldVersions();
  // The settings still name `game` without an `installRoot`, so none of the folders in
  // `game.releases` is taken for an old version yet.
  expect([existsSync(old!), lines()]).toEqual([true, []]);
  Object.assign(config, { repo: now, installRoot: game, previousInstall: { repo: before } });
  await removeOldVersions();
  expect([now, before, card, game].every((path) => existsSync(path!))).toBe(true);
  expect([old, failed].some((path) => existsSync(path!))).toBe(false);
  // `saves` is as old as `old` but holds the card, so the count is 1 and not 2.
  expect(lines()).toEqual([
    "Removed 1 old game version to free up disk space.",
    "Removed 1 replaced or unfinished game build to free up disk space.",
  ]);
});

test("a game left for another folder goes once that one plays, and what is the player's in it comes along", async () => {
  // Another drive, to which nothing can be moved.
  const drive = existsSync("/dev/shm") ? mkdtempSync("/dev/shm/drive-") : join(place.home, "drive");
  // The folder can lie outside the temporary home, which is all that `afterEach` removes.
  onTestFinished(() => rmSync(drive, { recursive: true }));
  const repo = join(drive, "Colosseum Game");
  for (const version of ["game", "game.releases/now"]) {
    makeCheckout(join(place.home, version), { built: true });
    file(`${version}/launcher-source.json`);
  }
  const left = join(place.home, "game.releases/now");
  for (const name of ["bindings.txt", "mods/own/mod.txt", "mods/textures/hd/a.png"]) {
    writeFiles(left, { [name]: "mine" });
  }
  const disc = file("game/own.iso");
  const others = file("other/a.txt");
  Object.assign(config, { repo, leftInstalls: [{ repo: left, installRoot: game }] });
  await removeOldVersions();
  // The new folder has no game yet, so the left one is still the only one that plays.
  expect(existsSync(join(left, "build"))).toBe(true);

  makeCheckout(repo, { built: true });
  // While not all of it can come along, nothing goes.
  writeFiles(repo, { mods: "in the way" });
  // `mods` is a file here, so the left game's `mods` folder can't be put in its place. Removing
  // the left game now would lose the player's mod.
  await removeOldVersions();
  expect([join(left, "build"), join(left, "mods/own/mod.txt")].every((path) => existsSync(path))).toBe(true);
  rmSync(join(repo, "mods"));
  await removeOldVersions();
  // The left version goes with its whole `.releases` folder, and so does the build in the first
  // folder. That folder itself stays for the disc in it.
  expect([left, `${game}.releases`, join(game, "build")].some((path) => existsSync(path))).toBe(false);
  expect([disc, others].every((path) => existsSync(path))).toBe(true);
  const carried = ["bindings.txt", "mods/own/mod.txt", "mods/textures/hd/a.png"].map((name) =>
    readText(join(repo, name)),
  );
  expect(carried).toEqual(["mine", "mine", "mine"]);
  // A link to the textures would point into the game that has just been removed, so it has to be a
  // real folder.
  expect(lstatSync(join(repo, "mods/textures")).isDirectory()).toBe(true);
  expect(config.leftInstalls).toEqual([]);
  expect(lines()).toContain(`Removed the game you left in ${left} to free up disk space.`);
});

test("what is the player's in a version left for the one before it comes along into the next update", async () => {
  const [now, left] = ["now", "left"].map((name) =>
    makeCheckout(join(place.home, "game.releases", name), { built: true }),
  ) as [string, string];
  writeFiles(left, { "launcher-source.json": "{}", "mods/own/mod.txt": "mine" });
  // Both games share one `installRoot`: the left version lies right beside the current one, and
  // must still be told apart from it.
  Object.assign(config, { repo: now, installRoot: game, leftInstalls: [{ repo: left, installRoot: game }] });
  await removeOldVersions();
  expect(existsSync(left)).toBe(false);
  expect(readText(join(now, "mods/own/mod.txt"))).toBe("mine");
});

test("a left game waits for its drive, and the player's files that the new one has others of stay in it", async () => {
  const [left, repo] = ["stick/Colosseum Game", "game"].map((name) => join(place.home, name)) as [
    string,
    string,
  ];
  Object.assign(config, { repo, leftInstalls: [{ repo: left, installRoot: left }] });
  mkdirSync(join(place.home, "stick"));
  // `stick` exists but the game in it doesn't. The entry has to outlive this call, or the later
  // calls would have nothing to remove.
  await removeOldVersions();
  makeCheckout(left, { built: true });
  // Two kinds of clash with the new game: `bindings.txt` differs in content, while the mod is the
  // same in both.
  writeFiles(left, { "launcher-source.json": "{}", "bindings.txt": "old", "mods/both/mod.txt": "same" });
  writeFiles(repo, { "bindings.txt": "new", "mods/both/mod.txt": "same" });
  // A version with a file that the launcher uses stays, until that is another one.
  const before = join(`${left}.releases`, "before");
  writeFiles(before, { "launcher-source.json": "{}", "a.o": "x", "wii.iso": "x" });
  // The settings now use a file inside `before`, which holds back that version and keeps the entry
  // on the list.
  config.pbrDisc = join(before, "wii.iso");
  await removeOldVersions();
  expect([config.leftInstalls.length, existsSync(join(before, "a.o"))]).toEqual([1, true]);
  config.pbrDisc = "";
  await removeOldVersions();
  // Even when no setting names it any more, the disc image is left, while the object file beside
  // it goes.
  expect(readdirSync(before)).toEqual(["wii.iso"]);
  expect(existsSync(left)).toBe(false);
  // Where both games have the file, the new game's own is never overwritten.
  expect(readText(join(repo, "bindings.txt"))).toBe("new");
  expect(config.leftInstalls).toEqual([]);
});

test("half a pack in a left game goes, but not where the new game has its textures", async () => {
  file("data/texture-pack.json", JSON.stringify({ folder: "hd", sha256: "0a", url: "https://hd" }));
  const left = makeCheckout(join(place.home, "left"), { built: true });
  const [going, half] = ["left", "left.releases/before"].map((version) => {
    file(`${version}/launcher-source.json`);
    return file(`${version}/mods/textures/.hd-0123456789abcdef.part`);
  }) as [string, string];
  mkdirSync(join(game, "mods"));
  // The new game reads its textures through this link, so the left folder is in use, and a
  // download may be under way in it.
  symlinkSync(join(left, "mods/textures"), join(game, "mods/textures"));
  // The disc in use lies in the left game, so that game can't simply be removed whole, which would
  // take the first part file with it.
  Object.assign(config, { rom: file("left/own.iso"), leftInstalls: [{ repo: left, installRoot: null }] });
  await removeOldVersions();
  expect([going, half].map((path) => existsSync(path))).toEqual([true, false]);
});

test("what a first setup left that never got through goes, but for a build that may still come back", async () => {
  const left = (root: string) =>
    ["failed", "previous"].map((why) =>
      file(`${root}/build.${why}-00000000-0000-0000-0000-000000000000/a.o`),
    );
  rmSync(join(game, "build"), { recursive: true });
  const [own, other] = [left("game"), left("xd")];
  // This note of an unfinished build change means that the build set aside may still be put back,
  // so neither folder in `xd` may go. `game` has no such note and loses both.
  file("xd/build.launcher-transaction.json");
  config.games.xd = { ...config.games.xd!, repo: join(place.home, "xd") };
  await removeOldVersions();
  expect([...own, ...other].map((path) => existsSync(path))).toEqual([false, false, true, true]);
});

test("Free up space first takes what builds and downloads left: a full drive has no room for a backup before", async () => {
  const [now, old] = ["now", "old"].map(update) as [string, string];
  const failed = file("game.releases/now/build.failed-00000000-0000-0000-0000-000000000000/a.o");
  const compiled = file("launcher/compiler-cache/units/0a/unit.o");
  file("data/texture-pack.json", JSON.stringify({ folder: "hd", sha256: "0a", url: "https://hd" }));
  // The first two are a finished pack and a folder of the player's own whose name only begins like
  // a leftover. The other three are what a stopped download or unpacking leaves.
  const [installed, own, ...stopped] = [
    "hd/a.png",
    ".hd-mine/a.png",
    ".hd-0123456789abcdef.part",
    ".hd-new/a.png",
    ".hd-old/a.png",
  ].map((name) => file(`game.releases/now/mods/textures/${name}`)) as [string, string, ...string[]];
  Object.assign(config, { repo: now, installRoot: game });
  place.save(join(place.cards.colosseum, "card-a"));
  // A file where the backup folder belongs makes the backup fail, which shows what was done before
  // it and what was not.
  writeFileSync(backupRoot(), "in the backup's way");
  await expect(clean(false)).rejects.toThrow();
  expect([old, failed, compiled, ...stopped].some((path) => existsSync(path))).toBe(false);
  // The build is still there: it may go only after the backup has succeeded.
  expect([join(now, "build"), installed, own].every((path) => existsSync(path))).toBe(true);
});

test("a game that outlived its launcher keeps the version it runs from", async () => {
  const [now, played] = ["now", "played"].map(update) as [string, string];
  Object.assign(config, { repo: now, installRoot: game });
  // `played` is neither the current version nor the one before, so only the running game keeps it
  // from being removed.
  Object.assign(running, { adopted: true, storyGame: "colosseum" });
  await removeOldVersions();
  await expect(clean(false)).rejects.toThrow(/^Close Colosseum first/);
  expect([now, played].every((root) => existsSync(join(root, "build")))).toBe(true);
  Object.assign(running, { adopted: false, storyGame: null });
  await removeOldVersions();
  expect(existsSync(played)).toBe(false);
});

test("build tools that no game needs go, but not while a game's drive is away", async () => {
  const tools = file("launcher/build-tools/linux-x64-0123456789ab/env/bin/gcc");
  // This game's build names another tool folder, so the tools in question are not needed by it.
  file("game/build/launcher-build.json", JSON.stringify({ toolRoot: join(place.home, "others") }));
  const stick = join(place.home, "stick");
  config.games.xd = { ...config.games.xd!, repo: join(stick, "XD Game"), completedSetup: true };
  await removeOldBuildTools();
  expect(existsSync(tools)).toBe(true);
  // With the folder back, it can be seen that no build there names these tools. While the drive
  // was away that couldn't be known, so they had to stay.
  mkdirSync(join(stick, "XD Game"), { recursive: true });
  await removeOldBuildTools();
  expect(existsSync(tools)).toBe(false);
});

test("a task ends the removal in the background before it begins", async () => {
  const now = makeCheckout(join(place.home, "game.releases/now"), { built: true });
  Object.assign(config, { repo: now, installRoot: game });
  // Many files give the removal many steps, so the task can stop it partway.
  for (let n = 0; n < 50; n++) file(`game.releases/old/build/${n}`);
  file("game.releases/old/launcher-source.json");
  // Connects the real function to the hook that a task calls before it begins.
  withHooks({ endOldVersionRemoval });
  removeOldVersionsInBackground();
  const there = await exclusive("build", "Build game", () =>
    existsSync(join(place.home, "game.releases/old")),
  );
  // The folder is still there when the task runs, so the removal was stopped and not waited for to
  // its end.
  expect(there).toBe(true);
  // A removal that was cut short is taken up again by the next one and finished.
  removeOldVersionsInBackground();
  await eventually(() => expect(existsSync(join(place.home, "game.releases/old"))).toBe(false));
});

test("the build tools go only from where every game plays without them", async () => {
  const tools = file("launcher/build-tools/windows-x64/msys64/usr/bin/bash.exe");
  // Gives the error's message as a value, so each refusal can be compared. The platform is an
  // argument, which lets the Windows rules be checked on any system.
  const refused = (platform: string) => removeBuildTools(platform).catch((error: Error) => error.message);
  expect(await refused("linux")).toMatch(
    /^On this computer the game runs with libraries from the build tools/,
  );
  const needed =
    "The game still needs DLLs from the build tools. Update or rebuild the game, then try again.";
  // No Windows program has been written yet, so nothing shows that the game can do without the
  // tools.
  expect(await refused("win32")).toBe(needed);
  vi.stubEnv("TEKO_MSYS2_ROOT", "C:\\msys64");
  expect(await refused("win32")).toMatch(/^The launcher builds with your own MSYS2/);
  vi.stubEnv("TEKO_MSYS2_ROOT", undefined);

  writeProgram(join(game, "build/colosseum.exe"), []);
  const other = makeCheckout(join(place.home, "launcher/game-xd"), { game: "xd" });
  // One game that needs a DLL is enough to keep the tools, though Colosseum's program needs none.
  writeProgram(join(other, "build/xd.exe"), ["libgcc.dll"]);
  expect(await refused("win32")).toBe(needed);
  // With the DLL beside the program, it no longer has to come from the build tools.
  writeProgram(join(other, "build/libgcc.dll"), []);
  await removeBuildTools("win32");
  expect(existsSync(tools)).toBe(false);
  expect(lines().at(-1)).toMatch(
    /^Removed the build tools from .*build-tools\. The game plays without them;/,
  );
});
