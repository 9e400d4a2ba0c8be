/*
 * Checks the cache with real files: that a thing is made once however many ask, and that a
 * fingerprint follows the files a maker depends on. Each test gets its own empty folder, which
 * `WORLD_CACHE` names as the cache.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { madeOnce } from "./cache.ts";
import { fingerprint } from "./sources.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "world-cache-"));
  vi.stubEnv("WORLD_CACHE", folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("many who ask at once get one make, also after a failure and past the lock of a maker that died", async () => {
  await expect(madeOnce("disc", "a", () => Promise.reject(new Error("No room.")))).rejects.toThrow(
    "No room.",
  );
  // A failed make leaves neither a lock nor a half-filled folder behind.
  expect(readdirSync(folder)).toEqual([]);
  // Linux never gives out a process number this high, so the lock's holder counts as dead and the
  // lock is removed.
  writeFileSync(join(folder, "disc@a.lock"), String(2 ** 30));
  const make = vi.fn(async (into: string) => writeFileSync(join(into, "file"), ""));
  const made = await Promise.all([1, 2, 3].map(() => madeOnce("disc", "a", make)));
  expect(make).toHaveBeenCalledOnce();
  expect(made.map((path) => readdirSync(path))).toEqual([["file"], ["file"], ["file"]]);
});

test.each([
  ["what it imports", 'import {\n  a,\n} from "./more/b.ts";', true],
  ["a file it names", 'read(new URL("./more/b.ts", import.meta.url));', true],
  ["a type alone", 'import type { A } from "./more/b.ts";', false],
])("a maker's fingerprint and %s", (_, source, changes) => {
  mkdirSync(join(folder, "more"));
  writeFileSync(join(folder, "a.ts"), source);
  // a.ts stays the same and only b.ts changes from "1" to "2", so a difference can come only from
  // following the reference.
  const [before, after] = ["1", "2"].map((content) => {
    writeFileSync(join(folder, "more", "b.ts"), content);
    return fingerprint([join(folder, "a.ts")]);
  });
  expect(before !== after).toBe(changes);
});
