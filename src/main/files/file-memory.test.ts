/*
 * Takes one remembered file through changes that are harder and harder to notice, then through
 * failures, while `reads` counts how often the content is really fetched.
 */
import { mkdtempSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { fileMemory } from "./file-memory.ts";
import { readText } from "./files.ts";

test("a file is read again once it has changed, and after a failure", () => {
  const folder = mkdtempSync(join(tmpdir(), "memory-"));
  const file = join(folder, "file");
  const remembered = fileMemory<string | null>();
  let reads = 0;
  const read = () =>
    remembered(file, () => {
      reads++;
      return readText(file);
    });

  writeFileSync(file, "one");
  const { atime, mtime } = statSync(file);
  expect([read(), read(), reads]).toEqual(["one", "one", 1]);
  writeFileSync(file, "longer");
  // With the old modification time put back, the size still tells: 3 bytes became 6.
  utimesSync(file, atime, mtime);
  expect([read(), read(), reads]).toEqual(["longer", "longer", 2]);
  // Another file of the same size and time, put in its place.
  writeFileSync(join(folder, "other"), "LONGER");
  utimesSync(join(folder, "other"), atime, mtime);
  // The rename brings its own inode along, so the state differs though size and modification time
  // match.
  renameSync(join(folder, "other"), file);
  expect([read(), reads]).toEqual(["LONGER", 3]);
  // Or written into its place, as an archive of dated files is over an older one.
  writeFileSync(file, "Longer");
  utimesSync(file, atime, mtime);
  expect([read(), reads]).toEqual(["Longer", 4]);
  rmSync(file);
  // Null isn't kept, so both calls read and the count goes from 4 to 6.
  expect([read(), read(), reads]).toEqual([null, null, 6]);

  writeFileSync(file, "in use");
  const inUse = () => {
    throw new Error("in use");
  };
  // A throw leaves nothing remembered either, so the next call reads afresh.
  expect(() => remembered(file, inUse)).toThrow("in use");
  expect(read()).toBe("in use");
  rmSync(folder, { recursive: true });
});
