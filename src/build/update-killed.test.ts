/*
 * Installs version 1 of a made-up port in a temporary home, then updates or rebuilds copies of
 * that home under bad conditions: a lost file, a full drive, a drive without links, a launcher
 * killed midway. The setup runs once and makes four releases that differ in their build script. A
 * test takes its own copy, starts the launcher on it with the release it wants, runs the work and
 * looks at the files left behind. The order matters: startLauncher comes before config is read or
 * changed, because config is shared by the whole module.
 */
import fs, {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { writeDisc } from "../../world/discs/disc.ts";
import { killable } from "../../world/killed/killed.ts";
import { cardsIn, playedVersion, startLauncher, type UpdateWork } from "../../world/killed/update-work.ts";
import { makeReleases } from "../../world/port/releases.ts";
import { makeTools } from "../../world/port/tools.ts";
import { colosseumSave } from "../../world/saves/saves.ts";
import { startServer } from "../../world/servers/server.ts";
import { eventually } from "../../world/test-time.ts";
import { changeConfig, config } from "../main/preferences.ts";
import { setupGame, updatePort } from "../play/setup.ts";
import { removeOldVersions } from "./old-versions.ts";
import { installPort } from "./port-source.ts";

/** Stands in for minutes of compiling; the game says which version it is. */
const BUILD = `cd "$(dirname "$0")"
printf '#!/bin/sh\\necho "version %s"\\n' "$(cat version)" >build/colosseum
chmod +x build/colosseum
`;

const module = new URL("../../world/killed/update-work.ts", import.meta.url).pathname;
const save = colosseumSave();
/** The player's memory card, which lies in the build folder too. */
const CARD = join(cardsIn("."), "teko-port", "card-a");

/**
 * The temporary root, the installed home that tests copy, and the runner that kills the work at
 * its changes; beforeAll fills all three.
 */
let folder: string;
let first: string;
let atEveryChange: Awaited<ReturnType<typeof killable>>;

/** The launcher's release that pins a version. */
const release = (version: number) => join(folder, `release-${version}`);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "updates-"));
  first = join(folder, "first");
  const server = await startServer();
  const world = makeReleases(join(folder, "world"), server, makeTools(server).data);
  const full = "echo cc1: No space left on device >&2; exit 1";
  // What the drive holds when the power goes while the game compiles.
  const cut = `${BUILD}cp -a "$HOME" "$HOME.cut"\n`;
  // Version 1 and 2 build normally, 3 fails with a full drive and 4 builds, then copies the home.
  // Index 2, for example, is version 3 with the script `full`.
  for (const [at, script] of [BUILD, BUILD, full, cut].entries()) {
    const version = at + 1;
    world.port.port.commit({ "build.sh": script, version: `${version}` });
    // A release gets its own copy of the resources, because the pin written below differs for
    // every version.
    cpSync(world.resources, release(version), { recursive: true });
    const pin = world.port.release("colosseum", `${version}.0`);
    writeFileSync(join(release(version), "data", "game-release.json"), JSON.stringify(pin));
  }
  await startLauncher(first, release(1));
  config.rom = writeDisc(join(folder, "disc.iso"));
  await installPort();
  await setupGame();
  // The server is gone from here on, so the tests can't download from it again.
  await server.close();
  writeFileSync(join(config.repo, "build", "own.iso"), "the player's own");
  mkdirSync(join(first, CARD), { recursive: true });
  writeFileSync(join(first, CARD, "pokemon_colosseum.stat"), new Uint8Array(108));
  writeFileSync(join(first, CARD, "pokemon_colosseum.dat"), save);
  // Without a log, every change that is left matters.
  rmSync(join(first, "launcher", "logs"), { recursive: true });
  // A plain file where the folder was keeps logs from being written under that path.
  writeFileSync(join(first, "launcher", "logs"), "");
  atEveryChange = await killable(module, "doUpdateWork");
});
afterAll(() => rmSync(folder, { recursive: true }));

/** A player with version 1, who keeps a disc and the memory card in its build folder. */
function home(): string {
  // The random ending keeps homes apart, so a test can break its copy without touching `first`.
  const place = mkdtempSync(join(folder, "home-"));
  cpSync(first, place, { recursive: true });
  return moved(first, place);
}

/** A copy of a home, with its own paths in the preferences. */
function moved(from: string, place: string): string {
  const preferences = join(place, "launcher", "preferences.json");
  // The copied preferences still name the old home; left so, the launcher would work on the shared
  // one.
  writeFileSync(preferences, readFileSync(preferences, "utf8").replaceAll(from, place));
  return place;
}

// The second column is the one file taken out of the finished build. The same repo and no
// previousInstall show that the game was rebuilt in place.
test.each([
  ["its launcher didn't live to see end", "launcher-build.json"],
  ["lost its game to a virus scanner", "colosseum"],
])("a first build that %s is made again where it is", async (_, lost) => {
  const place = home();
  rmSync(join(place, "launcher/game/build", lost));
  await startLauncher(place, release(1));
  await setupGame();
  expect(config).toMatchObject({ repo: join(place, "launcher/game"), previousInstall: null });
});

test("an update that fills the drive gives the room back: the game needs some to be played", async () => {
  await startLauncher(home(), release(3));
  await expect(updatePort()).rejects.toThrow("No space left on device");
  // The error may arrive before the folder is emptied, so this waits for it.
  await eventually(() => expect(readdirSync(`${config.repo}.releases`)).toEqual([]));
});

test("on a drive without links, a cut update of a game that was chosen ready built leaves it its HD textures", async () => {
  const place = home();
  await startLauncher(place, release(4));
  changeConfig({ installRoot: null });
  const linking = vi.spyOn(fs, "symlinkSync").mockImplementation(() => {
    throw Object.assign(new Error("no links here"), { code: "EPERM" });
  });
  // The spy replaces only the property on the default export. Modules that import symlinkSync by
  // name see it after this call.
  syncBuiltinESMExports();
  onTestFinished(() => {
    // Restoring comes first: syncing before it would hand the mock to the named imports once more.
    linking.mockRestore();
    syncBuiltinESMExports();
  });
  await updatePort();
  // Version 4's script copied the home while the update was still running. The test goes on with
  // that copy, whose preferences still name the original place.
  const after = moved(place, `${place}.cut`);
  await startLauncher(after, release(4));
  await removeOldVersions();
  expect(existsSync(join(after, "launcher/game/mods/textures/teko-upscale-4x/.release"))).toBe(true);
});

test.each<[UpdateWork, number]>([
  ["update", 2],
  ["rebuild", 1],
])(
  "a launcher killed at any moment of the %s leaves a game to play, and the next one ends it",
  async (work, version) => {
    // The first function makes a fresh home for a run; the second judges what the killed launcher
    // left in it.
    const killed = await atEveryChange(
      () => {
        const place = home();
        return { place, args: [work, place, release(version)] };
      },
      async (place, again) => {
        // The killed run may have stopped halfway, so the checks wait for this one.
        await again();
        const saved = JSON.parse(readFileSync(join(place, "launcher", "preferences.json"), "utf8"));
        // The repo is read from the saved preferences, since an update may put the game in another
        // folder.
        expect(playedVersion(saved.repo)).toBe(`version ${version}`);
        expect(existsSync(join(saved.repo, "mods/textures/teko-upscale-4x/.release"))).toBe(true);
        expect(existsSync(join(place, "launcher/game/build/own.iso"))).toBe(true);
        expect(readFileSync(join(place, CARD, "pokemon_colosseum.dat")).equals(save)).toBe(true);
        await rm(place, { recursive: true });
      },
    );
    // With hardly a kill, the checks above would prove little.
    expect(killed).toBeGreaterThan(10);
  },
);
