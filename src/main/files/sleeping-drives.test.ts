/*
 * Plays a drive that hangs on its first stat and fails it only after the wait was given up.
 */
import { mkdtempSync, rmSync } from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { isAsleep, wakeDrives } from "./sleeping-drives.ts";

test("a drive that has woken without the file is waited for no longer", async () => {
  const drive = mkdtempSync(join(tmpdir(), "drive-"));
  const disc = join(drive, "disc.iso");
  let answer = (_: Error): void => {};
  const sleeping = new Promise<never>((_, fail) => {
    answer = fail;
  });
  // Only the file's stat hangs; the later one of its folder is real and succeeds, which counts as
  // awake.
  const stat = vi.spyOn(files, "stat").mockReturnValueOnce(sleeping);
  // Without this, named imports of the module would still call the real `stat`.
  syncBuiltinESMExports();
  onTestFinished(() => {
    stat.mockRestore();
    syncBuiltinESMExports();
    rmSync(drive, { recursive: true });
  });

  const woke = vi.fn();
  await wakeDrives([disc], woke);
  expect(isAsleep(disc)).toBe(true);
  answer(new Error("No such file"));
  await expect.poll(() => woke.mock.calls.length).toBe(1);
  expect(isAsleep(disc)).toBe(false);
});
