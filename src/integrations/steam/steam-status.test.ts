/*
 * Runs steamStatus against Steam folders built in a temporary home and checks what the Play page
 * would be told: whether the launcher can be added, whether its shortcut needs a fix, and what
 * stands in the way. Each test begins with an opened launcher that seems packaged and run from an
 * AppImage, then changes the conditions it is about.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeSteam, shortcutsFile } from "../../../world/desktop/steam.ts";
import { app } from "../../../world/electron.ts";
import { openLauncher } from "../../../world/port/open-launcher.ts";
import { activityLog } from "../../main/logs/log.ts";
import { addToSteam } from "./add-to-steam.ts";
import { markSteamOffered, steamStatus } from "./steam-status.ts";
import { takeSandboxNote } from "./steam-system.ts";

const APPIMAGE = "/apps/Quarn.AppImage";
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "steam-status-"));
  openLauncher(home);
  vi.spyOn(app, "isPackaged", "get").mockReturnValue(true);
  vi.stubEnv("HOME", home);
  vi.stubEnv("APPIMAGE", APPIMAGE);
  // A note taken in an earlier test would otherwise still count; by now that test's variables are
  // undone.
  takeSandboxNote();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/**
 * The entry's file is this launcher, so the options alone decide which game it starts and what it
 * lacks.
 */
const withShortcut = (LaunchOptions: string) =>
  makeSteam(join(home, ".steam", "steam"), { 11: shortcutsFile([{ exe: APPIMAGE, LaunchOptions }]) });

test("why Add to Steam isn't offered is logged when it changes", async () => {
  // Only lines logged from here on count. Four calls give three lines, because the second finds
  // the same reason as the first.
  const from = activityLog.snapshot().length;
  await steamStatus();
  await steamStatus();
  // Folder 0 is no account's, so Steam is found but there is nobody to add the game for.
  const root = makeSteam(join(home, ".steam", "steam"), { 0: null });
  await steamStatus();
  vi.stubEnv("APPIMAGE", "");
  expect(await steamStatus()).toMatchObject({ available: false, name: "Pokémon Colosseum" });
  const logged = activityLog.snapshot().slice(from);
  expect(logged.map(({ text }) => text.replace(/.*isn't offered: /, ""))).toEqual([
    "no signed-in Steam was found on this computer.",
    `nobody has signed in to Steam at ${root} yet.`,
    "the launcher isn't running from its AppImage.",
  ]);
});

test("a shortcut that Game Mode can't open is offered its fix once, unless the package sees to it", async () => {
  withShortcut("--play --no-sandbox");
  const missing = "--ozone-platform=x11";
  const toFix = { available: true, inSteam: true, needsFix: true, missing, skipLauncher: true };
  expect(await steamStatus()).toMatchObject({ ...toFix, offerFix: true });
  markSteamOffered("fix");
  expect(await steamStatus()).toMatchObject({ ...toFix, offerFix: false });

  // The variable takes effect once takeSandboxNote has read it, which also removes it from the
  // environment. The shortcut's options are the same as before, yet it no longer needs a fix.
  vi.stubEnv("TEKO_LAUNCHER_NO_SANDBOX", "1");
  takeSandboxNote();
  expect(process.env.TEKO_LAUNCHER_NO_SANDBOX).toBeUndefined();
  expect(await steamStatus()).toMatchObject({ inSteam: true, needsFix: false });
});

test("a Flatpak's Steam isn't offered the launcher, also when its folder is linked from elsewhere", async () => {
  // This folder isn't among the places searched, but the link to it is. The link's own path
  // doesn't mention Flatpak, so only the real path reveals the obstacle.
  const root = makeSteam(join(home, ".var/app/com.valvesoftware.Steam/data/Steam"), { 11: null });
  mkdirSync(join(home, ".local/share"), { recursive: true });
  symlinkSync(root, join(home, ".local/share/Steam"));
  const obstacle = "Steam's Flatpak can't open the launcher. A Steam installed without Flatpak can.";
  expect(await steamStatus()).toMatchObject({ available: false, obstacle });
  await expect(addToSteam({ window: null }, false)).rejects.toThrow(obstacle);
});

test("started from Steam, the launcher can't add to it", async () => {
  // Empty options mean the default game, without the ones Game Mode needs.
  withShortcut("");
  vi.stubEnv("SteamGameId", "123");
  expect(await steamStatus()).toMatchObject({ available: false, inSteam: true, needsFix: true });
  // For the other game that shortcut doesn't count, so `inSteam` turns false and the reason names
  // the game whose shortcut was used.
  openLauncher(home, "xd");
  expect(await steamStatus()).toMatchObject({
    available: false,
    inSteam: false,
    reason: expect.stringContaining(
      "started from Pokémon Colosseum's shortcut in Steam. Open the launcher outside",
    ),
  });
});
