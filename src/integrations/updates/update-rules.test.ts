/*
 * Checks the rules by which updates are listed, announced, refused and put in place. Each test
 * gets a temporary folder with a launcher opened in it that follows pr-42, and both the folder and
 * the spies are gone afterwards. Some tests call pure rules with tables of cases. Others go
 * through a local code host, spies on Electron's app and shell, real files, or the packaging
 * library's own start script.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { generateAppRunScript } from "app-builder-lib/out/targets/appimage/appImageUtil.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { app, shell } from "../../../world/electron.ts";
import { openLauncher } from "../../../world/port/open-launcher.ts";
import { makeResources } from "../../../world/port/releases.ts";
import { startCodeHost } from "../../../world/servers/code-host.ts";
import { startServer } from "../../../world/servers/server.ts";
import { openLink } from "../links.ts";
import { appUpdate } from "./app-update.ts";
import { replaceAppImage } from "./appimage-update.ts";
import { updateChannels } from "./code-host.ts";
import { manualMode, openReleasesPage, updateNotice } from "./manual-mode.ts";
import { updateObstacle } from "./own-place.ts";
import { allowances, channelsFromReleases, installsAtQuit } from "./update-channel.ts";
import { downloadAppUpdate, setupAppUpdater } from "./updater.ts";

let folder: string;
// The channel matters to the test without a list of releases, which expects pr-42 to be kept.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "updates-"));
  openLauncher(folder, "colosseum", { settings: { updateChannel: "pr-42" } });
});
afterEach(() => {
  // Spies on app and shell would otherwise carry over, such as a faked version or packaged flag.
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test("the channels are Stable, Beta, then the previews by their number", () => {
  const preview = (tag_name: string, more = {}) => ({ tag_name, prerelease: true, ...more });
  // Each is dropped for a reason of its own: no record, a draft, not a pre-release, or a tag that
  // normalizes to Stable. "v1" is a pre-release and no draft, so its tag alone rules it out.
  const passedOver = [
    null,
    preview("pr-5", { draft: true }),
    { tag_name: "pr-6" },
    preview("stable"),
    preview("v1"),
  ];
  // The order is mixed on purpose. Sorted as text, pr-9 would come before pr-10 when the highest
  // goes first; by number 10 leads.
  const listed = [
    preview("pr-9", { name: "n".repeat(300) }),
    preview("beta"),
    preview("pr-10"),
    ...passedOver,
  ];
  // The lengths show that a name of 300 letters is cut to 120 and that a release without a name
  // gets an empty detail.
  expect(channelsFromReleases(listed).map(({ label, detail }) => [label, detail.length])).toEqual([
    ["Stable", 31],
    ["Beta", 0],
    ["Pull request #10", 0],
    ["Pull request #9", 120],
  ]);
});

test("without a list of releases Beta is still offered, and the channel followed stays, marked", async () => {
  expect(await updateChannels()).toMatchObject([
    { id: "stable" },
    { id: "beta" },
    { id: "pr-42", detail: "No longer available", missing: true },
  ]);
});

test("only a launcher on Stable that is itself a release never goes back", () => {
  // The hyphen in 1.2.0-beta.1 marks a pre-release, which may go back even on Stable.
  const goesBack = (channel: string, running: string) => allowances(channel, running).allowDowngrade;
  expect([
    goesBack("stable", "1.2.0"),
    goesBack("stable", "1.2.0-beta.1"),
    goesBack("beta", "1.2.0"),
  ]).toEqual([false, true, true]);
});

test("only a Mac's preview waits for a word before it installs: it may be left first", () => {
  const waits = [
    ["darwin", "beta"],
    ["darwin", "stable"],
    ["win32", "beta"],
    ["linux", "pr-7"],
  ].map(([platform, channel]) => !installsAtQuit(channel!, platform!));
  expect(waits).toEqual([true, false, false, false]);
});

test("a portable launcher tells of a newer release, and keeps its word when it can't ask", async () => {
  const server = await startServer();
  const host = startCodeHost(server);
  makeResources(folder, host.shipped);
  vi.spyOn(app, "getVersion").mockReturnValue("0.7.1");
  const opened = vi.spyOn(shell, "openExternal").mockResolvedValue();
  const mode = manualMode();
  expect(appUpdate()).toMatchObject({ state: "unconfigured", kind: "portable" });
  // Published after the mode has started, so the first state has no news and the check has to find
  // 0.7.2 above the faked 0.7.1.
  host.publish("0.7.2", "");
  await mode.check();
  // With the server closed the second check gets no answer, and the release found before must
  // still stand.
  await server.close();
  await mode.check();
  expect(appUpdate()).toMatchObject({ state: "available", version: "0.7.2", latest: "0.7.2" });
  await mode.download();
  expect(opened.mock.calls).toEqual([["https://code.invalid/world/launcher/releases/latest"]]);
  // A beta of 0.7.2 has the same base version as the release, and the tag "beta" holds no version
  // to compare.
  expect([updateNotice("0.7.2-beta.1", "v0.7.2").state, updateNotice("0.7.2", "beta").state]).toEqual([
    "unconfigured",
    "unconfigured",
  ]);
});

// The columns are the platform, whether the launcher is signed, the error that writing gives, and
// a part of the message expected; null means that nothing stands in the way.
test.each([
  ["darwin", false, undefined, "On a Mac only a signed launcher updates itself"],
  ["darwin", true, "EROFS", "only once it is in the Applications folder"],
  // A Mac then asks for the administrator's password.
  ["darwin", true, "EACCES", null],
  ["linux", false, "EACCES", "The launcher can't update itself in /opt/launcher, where it may not write"],
  ["linux", false, undefined, null],
  ["win32", false, "EACCES", null],
])(
  "on %s (signed: %s), where writing gives %s, updates are promised only as they can come",
  (platform, signed, code, told) => {
    // Fails for just two folders: the one that holds the Mac's app bundle and the one that holds
    // the AppImage. The obstacle is found only if the rule asks about that folder, not about the
    // program file inside the bundle.
    const access = (folder: unknown) => {
      if (code && ["/Volumes/Quarn", "/opt/launcher"].includes(String(folder))) {
        throw Object.assign(new Error(code), { code });
      }
    };
    const program = "/Volumes/Quarn/Quarn Launcher.app/Contents/MacOS/Quarn Launcher";
    const appImage = platform === "linux" ? "/opt/launcher/Quarn.AppImage" : undefined;
    const obstacle = updateObstacle({ platform, program, appImage, signed, access });
    if (told === null) expect(obstacle).toBeNull();
    else expect(updateNotice("0.7.1", "v0.7.2", obstacle).message).toContain(told);
  },
);

test("only https pages of listed hosts open, and one that isn't published is said to be missing", async () => {
  const opened = vi.spyOn(shell, "openExternal").mockResolvedValue();
  // The first has the wrong scheme, the second merely begins with a known host's name but belongs
  // to another domain, and the third is a local file.
  for (const address of ["http://discord.gg/x", "https://discord.gg.evil.invalid/", "file:///etc/passwd"]) {
    await expect(openLink(address)).rejects.toThrow("doesn't open");
  }
  // A missing page is an answer and not an error, so the call resolves with a message where
  // openLink rejects.
  expect(await openReleasesPage()).toEqual({
    empty: true,
    message: "This build of the launcher has no releases page.",
  });
  expect(opened).not.toHaveBeenCalled();
});

test.each([
  [false, "Launcher updates come with new releases."],
  [true, "Launcher updates are unavailable for this install."],
])("a launcher without an AppImage has no updates (packaged: %s)", async (packaged, message) => {
  vi.spyOn(app, "isPackaged", "get").mockReturnValue(packaged);
  setupAppUpdater("never read");
  expect(appUpdate()).toMatchObject({ state: "unconfigured", kind: "none", message });
  await expect(downloadAppUpdate()).rejects.toThrow("This launcher doesn't update itself.");
});

test("an AppImage on another drive is copied beside and renamed over, or stays as it was", () => {
  const [download, image] = [join(folder, "download"), join(folder, "image")];
  writeFileSync(download, "new");
  writeFileSync(image, "old");
  // Renaming between file systems fails with EXDEV, so just the move of the download itself is
  // refused. Later renames go to the function passed in, which lets a test fail the second step
  // too.
  const across =
    (then: typeof renameSync): typeof renameSync =>
    (from, to) => {
      if (from === download) throw Object.assign(new Error("Another drive"), { code: "EXDEV" });
      then(from, to);
    };
  const full = () => {
    throw new Error("The drive is full.");
  };
  expect(() => replaceAppImage(download, image, across(full))).toThrow("The drive is full.");
  // The failed attempt leaves no half-made copy in the folder, and the download is kept.
  expect([readdirSync(folder).sort(), readFileSync(image, "utf8")]).toEqual([["download", "image"], "old"]);
  replaceAppImage(download, image, across(renameSync));
  expect([readdirSync(folder), readFileSync(image, "utf8")]).toEqual([["image"], "new"]);
  // The download was written without execute permission, so the mode shows that replacing sets it.
  // The mask removes the file type bits from the mode.
  expect(statSync(image).mode & 0o777).toBe(0o755);
});

test("the package's start script opens no launcher when it is run to finish an install", () => {
  const names = {
    ExecutableName: "launcher",
    ProductName: "L",
    ProductFilename: "L",
    DesktopFileName: "L",
    ResourceName: "L",
  };
  writeFileSync(join(folder, "AppRun"), generateAppRunScript(names), { mode: 0o755 });
  writeFileSync(join(folder, "launcher"), "#!/bin/sh\nprintf opened\n", { mode: 0o755 });
  // The environment is replaced, not extended, so that AppImage variables of the machine running
  // the tests can't change the result.
  const run = (more: object) =>
    execFileSync(join(folder, "AppRun"), {
      env: { PATH: process.env.PATH, APPDIR: folder, ...more },
    }).toString();
  expect([run({}), run({ APPIMAGE_EXIT_AFTER_INSTALL: "true" })]).toEqual(["opened", ""]);
});
