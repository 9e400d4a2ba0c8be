/*
 * Puts automaticMode through checks and downloads against a made-up updater library, and reads the
 * outcome from the launcher's one update record. The library emits its events before its calls
 * return, so the record is settled once a call has been awaited. Automatic updates are off, so a
 * found update waits until the test downloads it.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openLauncher } from "../../../world/port/open-launcher.ts";
import { appUpdate, setAppUpdate } from "./app-update.ts";
import { automaticMode } from "./automatic-mode.ts";
import type { SelfUpdater } from "./self-updater.ts";

/** The updater library, whose every answer the test gives: it tells a failure twice, as the real one does. */
class Library extends EventEmitter {
  /**
   * While set, checks and downloads both fail with it.
   */
  failure: Error | null = null;

  setFeedURL(): void {}

  async checkForUpdates(): Promise<void> {
    this.emit("checking-for-update");
    if (this.failure) this.fail(this.failure);
    this.emit("update-available", { version: "2.0.0" });
  }

  async downloadUpdate(): Promise<void> {
    if (this.failure) this.fail(this.failure);
    this.emit("update-downloaded", { version: "2.0.0" });
  }

  /**
   * In a check, tellError hears the event first, then the thrown error reaches tellFailedCheck,
   * which has the last word on the record.
   */
  private fail(error: Error): never {
    this.emit("error", error);
    throw error;
  }
}

function follow() {
  const home = mkdtempSync(join(tmpdir(), "updates-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  openLauncher(home, "colosseum", { settings: { autoUpdate: false } });
  // The record belongs to the module, so without this a test would start from where the one before
  // ended.
  setAppUpdate({ ...appUpdate(), state: "idle", version: null });
  const library = new Library();
  const made = { updater: library, downloads: { cancel() {} } } as unknown as SelfUpdater;
  // The promise never settles, so the check that follows the window's opening can't mix with the
  // test's own.
  return { library, mode: automaticMode(() => made, new Promise(() => {})) };
}

test("a downloaded update stays ready to install, whatever a new check finds", async () => {
  const { library, mode } = follow();
  await mode.check();
  await mode.download();
  const ready = appUpdate();
  // The library reports 2.0.0 as available again; since that version is already downloaded, the
  // earlier record is put back.
  await mode.check();
  expect(appUpdate()).toEqual(ready);
  library.failure = new Error("net::ERR_INTERNET_DISCONNECTED");
  await mode.check();
  const message = "Launcher update check failed: net::ERR_INTERNET_DISCONNECTED";
  // Only the message tells of the failure: state and version stay, so the update can still be
  // installed.
  expect(appUpdate()).toMatchObject({ state: "ready", version: "2.0.0", message });
});

// The first two causes are troubles with saving and name the place, `/cache/pending` for a file in
// it. The third isn't, so it gets the advice about the connection.
test.each([
  [
    { code: "ENOSPC", syscall: "write" },
    /^The drive holding .* is full\. Free up space on it, then try again\.$/,
  ],
  [
    { code: "EACCES", syscall: "open", path: "/cache/pending/new" },
    /^Nothing can be saved in \/cache\/pending\./,
  ],
  [{ code: "ECONNRESET" }, /Check your internet connection, then try again\.$/],
])("a download that ends with %j", async (cause, message) => {
  const { library, mode } = follow();
  await mode.check();
  // Set after the check, which has to find the update first.
  library.failure = Object.assign(new Error("It failed"), cause);
  await mode.download();
  // `available` rather than `error`, because the player asked for this download and can try again.
  expect(appUpdate()).toMatchObject({ state: "available", message: expect.stringMatching(message) });
});
