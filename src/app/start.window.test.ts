import { execFileSync, spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { electronProgram } from "../../tools/electron.ts";
import { makeWorld } from "../../world/index.ts";
import { forTests, type Launcher, type Opening, openLauncher, UNSEEN } from "../../world/launcher.ts";
import { playerAt } from "../../world/page/player.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { LAUNCHER_VERSION } from "../../world/servers/code-host.ts";
import type { StateRecord } from "../main/state-record.ts";

declare const teko: Record<string, (...args: unknown[]) => Promise<unknown>>;

let launcher: Launcher | undefined;
const left: string[] = [];

const folder = () => {
  const made = mkdtempSync(join(tmpdir(), "start-"));
  left.push(made);
  return made;
};
async function start(opening: Opening): Promise<Launcher> {
  launcher = await openLauncher(opening);
  return launcher;
}
afterEach(async () => {
  await launcher?.close();
  launcher = undefined;
  for (const made of left.splice(0)) rmSync(made, { recursive: true, force: true });
});

const ask = (name: string, ...args: unknown[]) =>
  launcher!.page.evaluate(([method, rest]) => teko[method]!(...rest), [name, args] as const);
/** Asks for what takes long, and waits for nothing. */
const begin = (name: string) =>
  launcher!.page
    .evaluate((method) => void teko[method]!().catch(() => {}), name)
    // What closes the window may have done so before it is confirmed.
    .catch(() => {});
const state = async () => (await ask("state")) as StateRecord;
const lines = async () => (await state()).logs.map(({ text }) => text);
const ended = (child: Launcher["process"]) => expect.poll(() => child.exitCode ?? child.signalCode);

/** A second start beside the open launcher ends at once, and brings the first one's window forward. */
async function startAgain(data: string, env?: Record<string, string>): Promise<void> {
  await ask("minimizeWindow");
  expect(await ask("windowState")).toMatchObject({ minimized: true });
  const args = [
    ...UNSEEN,
    ...forTests(),
    join(import.meta.dirname, "../../dist"),
    `--user-data-dir=${data}`,
    "--game=xd",
  ];
  const options = { timeout: 30_000, env: { ...process.env, ...env } };
  expect(spawnSync(await electronProgram(), args, options).status).toBe(0);
  await expect.poll(() => ask("windowState")).toMatchObject({ minimized: false });
}

test("a second start brings the first one's window forward, and is nothing more", async () => {
  const data = folder();
  await start({ data });
  await startAgain(data);
  expect((await state()).currentGame.id).toBe("colosseum");
});

test("a page that breaks down is shown anew, and one that does so again once the launcher is called for", async () => {
  const { main } = await start({});
  const crash = () =>
    main.evaluate(
      ({ BrowserWindow }) =>
        new Promise<void>((gone) => {
          const { webContents } = BrowserWindow.getAllWindows()[0]!;
          webContents.once("render-process-gone", () => gone());
          webContents.forcefullyCrashRenderer();
        }),
    );
  const shown = () =>
    main.evaluate(({ BrowserWindow }) => {
      const { webContents } = BrowserWindow.getAllWindows()[0]!;
      return !webContents.isCrashed() && !webContents.isLoading();
    });
  await crash();
  await expect.poll(shown).toBe(true);
  await crash();
  await main.evaluate(({ app }) => void app.emit("second-instance"));
  await expect.poll(shown).toBe(true);
});

const SET_UP_FIRST = "Opened the launcher instead of the game: the game is not set up yet.";
test.each([
  [["--game=xd"], "xd", ["Chose Pokémon XD: Gale of Darkness."]],
  [
    ["--game=foo", "--play"],
    "colosseum",
    ['Opened on Pokémon Colosseum: the launcher has no game "foo".', SET_UP_FIRST],
  ],
])("opens with %j", async (args, game, told) => {
  const { data } = await start({ args });
  expect(await lines()).toEqual(expect.arrayContaining(told));
  expect((await state()).currentGame.id).toBe(game);
  expect(JSON.parse(readFileSync(join(data, "preferences.json"), "utf8"))).toMatchObject({ game });
});

test("opens on the game asked for though nothing can be saved", async () => {
  const data = folder();
  mkdirSync(join(data, "preferences.json.tmp", "in the way"), { recursive: true });
  await start({ data, args: ["--game=xd"] });
  expect((await state()).currentGame.id).toBe("xd");
  expect(await lines()).toContainEqual(expect.stringMatching(/^Could not save preferences: /));
});

test.runIf(process.platform === "linux")("opens where nothing can be kept, once, and says so", async () => {
  const env = { TMPDIR: folder() };
  // The kernel's own folder takes no files, whoever asks.
  const { page } = await start({ data: "/sys", env });
  await page.getByText("The launcher can't save anything in its data folder (/sys).").waitFor();
  await startAgain("/sys", env);
});

test("says where it keeps settings that it can't read", async () => {
  const data = folder();
  const file = join(data, "preferences.json");
  writeFileSync(file, "{ half a fi");
  const { page } = await start({ data });
  await page.getByText(`couldn't be read. They are kept in ${file}.damaged.`).waitFor();
});

test("ends at once when Steam stops its AppImage", async () => {
  const { process: child } = await start({ env: { APPIMAGE: "/launcher.AppImage", SteamAppId: "1" } });
  child.kill("SIGTERM");
  await ended(child).toBe("SIGTERM");
});

test("closing the window during a build ends its compiler", async () => {
  const home = folder();
  const world = await makeWorld(home);
  writeFileSync(
    join(world.data, "preferences.json"),
    JSON.stringify({ rom: join(world.home, "Discs", "Pokémon Colosseum.iso") }),
  );
  const { process: child } = await start(world);
  await ask("installPort");
  // A compiler that reads this waits for words that never come.
  execFileSync("mkfifo", [join(home, "endless")]);
  const source = `endless-${process.pid}.c`;
  writeFileSync(join(world.data, "game", "game", source), `#include "${join(home, "endless")}"\n`);
  await begin("setupGame");
  const compiles = () => spawnSync("pgrep", ["-f", source]).status === 0;
  await expect.poll(compiles, { timeout: 20_000 }).toBe(true);
  await begin("closeWindow");
  await ended(child).toBe(0);
  expect(compiles()).toBe(false);
  await world.close();
});

test("closing the window leaves the game to play on, and the next launcher shows it and can stop it", async () => {
  const place = installedGames();
  left.push(place.home);
  const xd = { rom: join(place.home, "xd.iso") };
  const rom = join(place.home, "colosseum.iso");
  // Having seen them, the player isn't shown the launcher's news over the page.
  const saved = { rom, games: { xd }, settings: { textures: false }, changelogSeen: LAUNCHER_VERSION };
  writeFileSync(join(place.data, "preferences.json"), JSON.stringify(saved));
  const { process: child } = await start({ data: place.data, env: place.env });
  await begin("play");
  const { pid } = await vi.waitFor(
    () => JSON.parse(readFileSync(join(place.data, "game-running.json"), "utf8")) as { pid: number },
    { timeout: 30_000 },
  );
  await begin("closeWindow");
  await ended(child).toBe(0);
  // What it prints goes nowhere now, and must not end it.
  place.tell("say still here", "say and here");
  const commands = place.env.WORLD_GAME_COMMANDS;
  const obeyed = () => Number(readFileSync(`${commands}.at`, "utf8"));
  await expect.poll(obeyed).toBe(statSync(commands).size);
  expect(() => process.kill(pid, 0)).not.toThrow();

  const { button, go, press, read } = playerAt(await start({ data: place.data, env: place.env }));
  await read(/^Colosseum is still running from before .* Close it first, then play\.$/);
  expect(await button("Play").isDisabled()).toBe(true);
  await go("Saves");
  expect(await button("Back up saves").isDisabled()).toBe(true);
  await go("Play");
  await press("Stop game");
  await read("Ready when you are.");
});

test("a Mac's launcher runs on without its window, and opens it again to come forward", async () => {
  const { main } = await start({ data: folder() });
  const windows = () => main.evaluate(({ BrowserWindow }) => BrowserWindow.getAllWindows().length);
  await main.evaluate(({ BrowserWindow }) => {
    Object.defineProperty(process, "platform", { value: "darwin" });
    BrowserWindow.getAllWindows()[0]!.close();
  });
  await expect.poll(windows).toBe(0);
  await main.evaluate(({ app }) => void app.emit("second-instance"));
  await expect.poll(windows).toBe(1);
});

test("the window opens as it was left, and never minimised", async () => {
  const data = folder();
  const mode = () =>
    JSON.parse(readFileSync(join(data, "preferences.json"), "utf8")).launcherWindow as string;
  const first = await start({ data });
  await ask("toggleMaximize");
  await expect.poll(mode).toBe("maximized");
  // Without a display there is no full screen, only the window manager's word on it.
  for (const [event, left] of [
    ["enter-full-screen", "fullscreen"],
    ["leave-full-screen", "maximized"],
  ] as const) {
    await first.main.evaluate(({ BrowserWindow }, name) => {
      BrowserWindow.getAllWindows()[0]!.emit(name);
    }, event);
    await expect.poll(mode).toBe(left);
  }
  await ask("minimizeWindow");
  await first.close();
  await start({ data });
  await expect
    .poll(() => ask("windowState"))
    .toEqual({ maximized: true, fullscreen: false, minimized: false });
});
