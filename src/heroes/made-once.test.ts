/*
 * Drives `madeOnce` in a real temporary root and judges it by the names left there and by the
 * markers. Builders write one small file and answer its text as the marker, which shows whose
 * result stands.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { type MadeOnce, madeOnce, markerOf, type WriteFile } from "./made-once.ts";

let root: string;
// Vitest runs the returned function after each test.
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "made-once-"));
  return () => rmSync(root, { recursive: true });
});

const what = (input: string, keep: MadeOnce["keep"] = "only this one"): MadeOnce => ({
  root,
  inputs: [input],
  digits: 16,
  keep,
});
const writing = (text: string) => (write: WriteFile) => {
  write("inner/file", text);
  return { text };
};

/**
 * Makes the folder if need be, then sets its time back. Negative minutes put it in the future.
 */
function aged(name: string, minutes: number): void {
  const time = new Date(Date.now() - minutes * 60_000);
  mkdirSync(join(root, name), { recursive: true });
  utimesSync(join(root, name), time, time);
}

test("the same inputs are made once, and again when the marker is gone", async () => {
  const make = vi.fn(writing("one"));
  const folder = await madeOnce(what("abc"), make);
  expect(basename(folder)).toMatch(/^[0-9a-f]{16}$/);
  expect(await madeOnce(what("abc"), make)).toBe(folder);
  expect(make).toHaveBeenCalledOnce();
  // Without its marker the folder counts as unfinished, so it is made again under the same name.
  rmSync(join(folder, "made.json"));
  expect(markerOf(await madeOnce(what("abc"), writing("two")))).toEqual({ text: "two" });
});

test("a failure leaves only the standing folder, and the next success leaves only its own", async () => {
  const old = await madeOnce(what("old"), writing("old"));
  const failing = async (write: WriteFile) => {
    write("inner/file", "half");
    throw new Error("No.");
  };
  // The error passes through before anything else is cleaned, so the old folder outlives the
  // failed attempt.
  await expect(madeOnce(what("new"), failing)).rejects.toThrow("No.");
  expect(readdirSync(root)).toEqual([basename(old)]);
  expect(markerOf(old)).toEqual({ text: "old" });
  writeFileSync(join(root, "stray"), "");
  const made = await madeOnce(what("new"), writing("new"));
  expect(readdirSync(root)).toEqual([basename(made)]);
});

test("the most recently used stay, with the one just made, stray files and attempts that may still run", async () => {
  const used = basename(await madeOnce(what("used", 2), writing("")));
  // Attempts are given ten minutes: the one of 9 stays and the one of 11 goes.
  for (const [name, minutes] of Object.entries({ [used]: 60, old: 30, "a.1.tmp": 9, "a.2.tmp": 11 }))
    aged(name, minutes);
  writeFileSync(join(root, "stray"), "");
  // Finding the folder sets its time to now. It then outranks `old`, which is the third of the two
  // that may stay.
  await madeOnce(what("used", 2), writing(""));
  const made = basename(await madeOnce(what("made", 2), writing("")));
  expect(readdirSync(root).sort()).toEqual([used, made, "a.1.tmp", "stray"].sort());

  // This folder is newer than the one about to be made and takes the only place, yet the result
  // just made must survive.
  aged("later", -5);
  expect(existsSync(await madeOnce(what("last", 1), writing("")))).toBe(true);
});

test("a folder that another job finished meanwhile is not replaced", async () => {
  // The inner call finishes the same key first, so the outer one finds a marker in place and drops
  // its own attempt.
  const folder = await madeOnce(what("same", 4), async (write) => {
    await madeOnce(what("same", 4), writing("first"));
    return writing("second")(write);
  });
  expect(readFileSync(join(folder, "inner/file"), "utf8")).toBe("first");
  expect(readdirSync(root)).toHaveLength(1);
});
