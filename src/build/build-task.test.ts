/*
 * Drives the build and setup handlers as the page would, through ask, against a local server, a
 * port repository that can be committed to, and a temporary home folder. The built game is then
 * run, and its first line of output tells which version it is. The tests share config, the folders
 * on disk and the served releases, and run in order: each starts from the game the one before it
 * left, so one moved or run alone finds another starting point. Only the log and the environment
 * are set up afresh for each test.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { askerOf } from "../../world/asking.ts";
import { writeDisc } from "../../world/discs/disc.ts";
import { withRoom } from "../../world/drives.ts";
import { dialog } from "../../world/electron.ts";
import { writeFiles } from "../../world/files.ts";
import { makeZip, serveArchive } from "../../world/port/downloads.ts";
import type { WorldPort } from "../../world/port/port.ts";
import { makeReleases } from "../../world/port/releases.ts";
import { makeTools } from "../../world/port/tools.ts";
import { cardsHome } from "../../world/saves/cards.ts";
import { startServer, type WorldServer } from "../../world/servers/server.ts";
import { eventually } from "../../world/test-time.ts";
import type { Handlers } from "../app/channels.ts";
import { inside, readText, realPath } from "../main/files/files.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog, startNewLog } from "../main/logs/log.ts";
import { binaryOf, config, configFile, readPreferences, useConfig } from "../main/preferences.ts";
import type { StateRecord } from "../main/state-record.ts";
import { slots, stopActive } from "../main/tasks/task-slots.ts";
import { setupRequests } from "../play/setup-requests.ts";
import type { TexturePack } from "../port/textures/texture-packs.ts";
import { installed } from "../port/versions/versions.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { buildRequests } from "./build-requests.ts";
import { executable } from "./caches.ts";

let server: WorldServer;
let place: ReturnType<typeof cardsHome>;
let world: { port: WorldPort; resources: string };

/**
 * A stub with one known field: a request that answers { portable: false } is seen to have passed
 * on state() rather than a result of its own.
 */
const state = () => ({ portable: false }) as StateRecord;
const handlers: Partial<Handlers> = { ...buildRequests({ state }), ...setupRequests({ state }) };
const ask = askerOf(handlers);
const lines = () => activityLog.snapshot().map(({ text }) => text);
/**
 * Runs the built program itself, so a wrong or half-finished build shows here even if config looks
 * right. Without an argument it plays the version config points to now.
 */
const play = (root = config.repo) => execFileSync(binaryOf(root), { encoding: "utf8" }).split("\n")[0];

/** A new launcher release that pins the port as it is now. */
function release(version: string): void {
  // The pin is taken from the port as it stands at this call, so commits meant for a release have
  // to be made before it.
  const pin = world.port.release("colosseum", version);
  writeFileSync(join(world.resources, "data", "game-release.json"), JSON.stringify(pin));
}

/** Changes what the launcher's release says of the HD textures. */
function pinTextures(changes: Partial<TexturePack>): void {
  const pin = join(world.resources, "data/texture-pack.json");
  // Fields not named in the changes keep their values, and the file stays changed for the tests
  // that follow.
  writeFileSync(pin, JSON.stringify({ ...JSON.parse(readFileSync(pin, "utf8")), ...changes }));
}

beforeAll(async () => {
  server = await startServer();
  place = cardsHome();
  world = makeReleases(join(place.home, "world"), server, makeTools(server).data);
});
afterAll(async () => {
  await server.close();
  rmSync(place.home, { recursive: true });
});
beforeEach(() => {
  // Stubbed before each test because afterEach takes all stubs away again. The 4 jobs set below
  // are the 4 that the failing build's message names.
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  vi.stubEnv("JOBS", "4");
  startNewLog();
});
afterEach(() => vi.unstubAllEnvs());

test("a game is downloaded, built where it lies, and recorded as installed", async () => {
  const data = join(place.home, "launcher");
  // Folders and preferences are set here alone; the later tests go on with them.
  useFolders({ data, resources: world.resources, downloads: place.home });
  const ccache = executable(data);
  mkdirSync(dirname(ccache), { recursive: true });
  writeFileSync(ccache, "#!/bin/sh\necho ccache version 4.14.2\n", { mode: 0o755 });
  useConfig(readPreferences({ rom: writeDisc(join(place.home, "disc.iso")) }));
  // Gives the backup something to hold: setting up the game is expected to leave one backup, made
  // before the update.
  place.save(join(place.cards.colosseum, "card-a"));

  await expect(ask("setup-game")).rejects.toThrow(
    "Download the setup files or choose a folder that already has them.",
  );
  expect(await ask("install-port")).toEqual({ ok: true });
  // Takes the path as it is after the download. That repo and installRoot both still equal it
  // after setup proves the first game is built in place, not in a folder beside it.
  const { repo } = config;
  expect(await ask("setup-game")).toEqual({ portable: false });
  expect(play()).toBe("colosseum 1, decompilation 1");
  expect(config).toMatchObject({ repo, installRoot: repo, completedSetup: true, previousInstall: null });
  expect(JSON.parse(readFileSync(configFile(), "utf8"))).toMatchObject({ repo, installRoot: repo });
  expect(installed(repo)?.toolRoot).toContain("build-tools");
  expect(readdirSync(join(repo, "mods/textures"))).toEqual(["teko-upscale-4x"]);
  expect(listBackups(backupRoot())).toMatchObject([{ reason: "before-port-update" }]);
  expect(lines()).toContain("Game 1.0 is ready. Your saved games stay in the same folder.");

  // With a fresh log the exact comparison below shows that an update with nothing to do logs that
  // one line and starts no step.
  startNewLog();
  await ask("update-port");
  expect(lines()).toEqual(["Your game is up to date for this launcher release."]);
});

test("a chosen source is followed, and built beside the game, which stays playable", async () => {
  const first = config.repo;
  await ask("set-game-source", { port: { repository: world.port.port.address, ref: "main" } });
  // Committed after the source was chosen and without a new release, so the update can only find
  // it by following the branch.
  const commit = world.port.port.commit({ "game/version.h": '#define PORT_VERSION "2"\n' });
  // The game reads both from its own folder.
  writeFiles(first, { "bindings.txt": "A=X", "mods/textures of mine/mod.txt": "mine" });
  await ask("update-port");
  const carried = ["bindings.txt", "mods/textures of mine/mod.txt"].map((name) =>
    readText(join(config.repo, name)),
  );
  expect(carried).toEqual(["A=X", "mine"]);
  // A followed source has no release number, so its version is named by the first 7 characters of
  // the commit.
  expect(installed(config.repo)).toMatchObject({ commit, gameVersion: `custom ${commit.slice(0, 7)}` });
  expect([play(), play(first)]).toEqual(["colosseum 2, decompilation 1", "colosseum 1, decompilation 1"]);
  // installRoot stays at the first folder while repo moves on to the new one, and previousInstall
  // names the version that was played until now.
  expect(config).toMatchObject({ installRoot: first, previousInstall: { repo: first, rom: config.rom } });
  expect(existsSync(join(config.repo, "mods/textures/teko-upscale-4x/.release"))).toBe(true);
});

test("a build that fails changes nothing", async () => {
  await ask("set-game-source", null);
  // A copy is needed: config is one object that changes in place, and comparing it with itself
  // would pass whatever happened.
  const before = { ...config };
  // u99 is declared nowhere in the file, so compiling it fails however many jobs run.
  world.port.port.commit({ "game/broken.c": "int broken(void) { return u99; }\n" });
  release("3.0");
  await expect(ask("update-port")).rejects.toThrow(/^Build Pokémon Colosseum/);
  expect(config).toEqual(before);
  expect(play()).toBe("colosseum 2, decompilation 1");
  // Once more with fewer jobs, which fails alike, and once more without the caches.
  const tries = lines().filter((line) => line === "▶ Build Pokémon Colosseum");
  // One failed update starts the build step more than once. The first retry halves the jobs, from
  // 4 to 2, and keeps what is already compiled.
  expect(tries.length).toBeGreaterThan(1);
  expect(lines()).toContain(
    "The build stopped at broken.o with 4 jobs at once. Building again with 2, carrying on from where it stopped…",
  );

  await expect(ask("update-port")).rejects.toThrow(/^Build Pokémon Colosseum/);
  const versions = `${config.installRoot}.releases`;
  const halfBuilt = readdirSync(versions)
    .flatMap((name) => readdirSync(join(versions, name)))
    .filter((name) => /^build\.(failed|previous)/.test(name));
  // tries was counted before the second failed update, so the limit is what one update may leave
  // behind. Half-built folders therefore don't pile up as failures repeat.
  expect(halfBuilt.length).toBeLessThanOrEqual(tries.length);
});

test("a version that can't be recorded is not played; the next try needs no download", async () => {
  const before = { ...config };
  // Emptying broken.c lets the port compile again, so that what fails next is the recording and
  // not the build.
  world.port.port.commit({ "game/broken.c": "", "game/version.h": '#define PORT_VERSION "4"\n' });
  release("4.0");
  // A folder where the preferences' temporary file goes makes writing them fail. It is removed
  // after the attempt, so that the next one can succeed.
  mkdirSync(`${configFile()}.tmp`);
  await expect(ask("setup-game")).rejects.toThrow();
  rmSync(`${configFile()}.tmp`, { recursive: true });
  expect(config).toEqual(before);

  startNewLog();
  await ask("setup-game");
  expect(play()).toBe("colosseum 4, decompilation 1");
  // The source fetched by the failed attempt is still there and is used again.
  expect(lines()).not.toContain("▶ Download port source");
  // Only the version played and the one before it are kept.
  expect(readdirSync(`${config.installRoot}.releases`)).toHaveLength(2);
  // The first game's folder is gone by now, yet installRoot keeps its path, because the folder of
  // versions is named after it. Don't take installRoot for a folder that exists.
  expect(existsSync(config.installRoot!)).toBe(false);
});

test("a build that was interrupted where the next one is to be doesn't stop it", async () => {
  const build = join(config.repo, "build");
  const previous = `${build}.previous-0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f`;
  // Lays out what an interrupted exchange of builds leaves: the old build under a name of its own,
  // an empty build folder in its place, and a note beside them naming both.
  renameSync(build, previous);
  mkdirSync(build);
  writeFileSync(`${build}.launcher-transaction.json`, JSON.stringify({ directory: build, previous }));
  await ask("setup-game");
  expect(play()).toBe("colosseum 4, decompilation 1");
});

test("Rebuild builds a current version anew, and the version before it can still be played", async () => {
  const { repo, previousInstall } = config;
  // The catch is attached at once, so the rejection has a handler while the test waits elsewhere,
  // and the message can be checked later.
  const stopped = ask("build").catch((error: Error) => error.message);
  // Waits for compiling itself to be under way, so that the stop comes in the middle of a build
  // and not in a step before it.
  await eventually(() => expect(slots.active?.label).toBe("Build Pokémon Colosseum"));
  stopActive();
  expect(await stopped).toMatch(/^Stopped before it was finished/);
  const kept = [repo, previousInstall!.repo].map((root) => basename(root)).sort();
  // The stopped build's folder may still be on its way out when the request has already failed, so
  // this waits until just the two kept versions are left.
  await eventually(() => expect(readdirSync(`${config.installRoot}.releases`).sort()).toEqual(kept));

  await ask("build");
  expect(config.repo).toMatch(/\.fresh-\d+$/);
  // The build replaced here was also version 4. The one to go back to therefore stays version 2,
  // and not another copy of the same version.
  expect(config.previousInstall).toEqual(previousInstall);
  expect([play(), play(previousInstall?.repo)]).toEqual([
    "colosseum 4, decompilation 1",
    "colosseum 2, decompilation 1",
  ]);
});

test("a game that lost some of its files is downloaded anew beside what is left, with its HD textures and the player's own files", async () => {
  const before = config.repo;
  writeFiles(before, { "bindings.txt": "A=X" });
  // Without run.sh the folder no longer counts as a complete game, so setup asks for a download
  // although the rest is there.
  rmSync(join(before, "run.sh"));
  await expect(ask("setup-game")).rejects.toThrow("Download the setup files");
  await ask("install-port");
  // The textures are in the new folder as soon as the source is, while bindings.txt is looked for
  // only after setup, when the damaged folder has gone.
  expect(readdirSync(join(config.repo, "mods/textures"))).toEqual(["teko-upscale-4x"]);
  await ask("setup-game");
  expect(play()).toBe("colosseum 4, decompilation 1");
  expect(existsSync(before)).toBe(false);
  expect(readText(join(config.repo, "bindings.txt"))).toBe("A=X");
  expect(readdirSync(join(config.repo, "mods/textures"))).toEqual(["teko-upscale-4x"]);
});

/** Sets the chosen game up anew in a folder of this name. */
async function changeFolder(name: string): Promise<void> {
  const chosen = join(place.home, name);
  mkdirSync(chosen);
  // Both dialogs are answered in advance: the folder picker with the new folder, and message boxes
  // with their second button, as buttons count from 0.
  vi.spyOn(dialog, "showOpenDialog").mockResolvedValue({ canceled: false, filePaths: [chosen] });
  vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 1, checkboxChecked: false });
  await ask("choose-repo");
  await ask("install-port");
  await ask("setup-game");
  // The game goes in a folder of its own inside the chosen one. An empty leftInstalls means no old
  // install is still waiting to be removed.
  expect(config).toMatchObject({ repo: join(chosen, "Colosseum Game"), leftInstalls: [] });
}

test("set up anew in another folder, the game has its HD textures at once, and the old one goes", async () => {
  const left = config.repo;
  // A=Y differs from the A=X of the test before, so finding it later proves the file came from
  // this folder.
  writeFiles(left, { "bindings.txt": "A=Y" });
  await changeFolder("another");
  expect(lines()).not.toContain("▶ Install HD textures");
  expect(readText(join(config.repo, "bindings.txt"))).toBe("A=Y");
  expect(readdirSync(join(config.repo, "mods/textures"))).toEqual(["teko-upscale-4x"]);
  expect(existsSync(left)).toBe(false);
});

test("HD textures that only lack a patch come along too", async () => {
  const patch = { version: "2", ...serveArchive(server, "/patch.zip", makeZip({ "a.png": "better" })) };
  pinTextures({ patch });
  // The count before the move. It must be the same afterwards: only the small patch is fetched,
  // and the pack itself comes from the old folder.
  const downloads = server.count("/teko-upscale-4x-0.zip");
  await changeFolder("patched");
  expect(readText(join(config.repo, "mods/textures/teko-upscale-4x/a.png"))).toBe("better");
  expect(server.count("/teko-upscale-4x-0.zip")).toBe(downloads);
});

test.each([true, false])(
  "from a drive that was left with half a pack only the player's own textures come along, with HD textures %s",
  async (wanted) => {
    const left = config.repo;
    rmSync(join(left, "mods/textures"), { recursive: true });
    // Names such as an unfinished unpacking and an unfinished download have. Neither may reach the
    // new folder, whether or not HD textures are wanted.
    const half = { ".teko-upscale-4x-new/a.png": "x", ".teko-upscale-4x-0123456789abcdef.part": "x" };
    writeFiles(join(left, "mods/textures"), { ...half, "own/b.png": "mine" });
    withRoom((path) => (inside(left, path) ? 0 : null));
    config.settings.textures = wanted;
    await changeFolder(`roomy ${wanted}`);
    // Put back at once, since the tests after this one use the same config.
    config.settings.textures = true;
    const textures = join(config.repo, "mods/textures");
    expect(readdirSync(textures)).toEqual(["own", ...(wanted ? ["teko-upscale-4x"] : [])]);
    // The path resolves to itself, so the textures are a real folder in the new place and not a
    // link into the old one, which is removed.
    expect(realPath(textures)).toBe(textures);
    expect(existsSync(left)).toBe(false);
  },
);

test("without its HD textures, which can't be had or don't fit, the game is built all the same", async () => {
  rmSync(join(config.repo, "mods/textures"), { recursive: true, force: true });
  const builtWithout = async (why: string) => {
    const before = config.repo;
    await ask("build");
    // A changed repo proves that a new build was made, and that the old one, which would print the
    // same version, isn't what runs below.
    expect(config.repo).not.toBe(before);
    expect(play()).toBe("colosseum 4, decompilation 1");
    expect(lines()).toContain(
      `The HD textures ${why}. The game is built without them, and Play offers them again.`,
    );
  };
  // As for a pack that was taken down.
  server.serve("/teko-upscale-4x-0.zip", { status: 404 });
  await builtWithout("can't be downloaded now");

  pinTextures({ unpacked: 1e18 });
  await builtWithout("don't fit on the drive");
  // 1e18 bytes at 1e9 to a GB are the 1000000000 GB in the message. Asked for on their own,
  // textures that don't fit are an error, while the build above only logs it and goes on.
  await expect(ask("install-textures")).rejects.toThrow(/^The HD textures need 1000000000\.\d GB/);
});
