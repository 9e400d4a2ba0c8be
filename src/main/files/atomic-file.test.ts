import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeBesideOthers, writeWhole, writeWholePatiently } from "./atomic-file.ts";

vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, renameSync: vi.fn(fs.renameSync) };
});

test("a file is replaced whole, whatever an ended launcher left in the way", () => {
  const folder = mkdtempSync(join(tmpdir(), "atomic-"));
  const file = join(folder, "new", "file");
  writeWhole(file, "old", { mode: 0o600 });
  // A left temporary file is never written through, lest it leads elsewhere.
  writeFileSync(join(folder, "elsewhere"), "kept");
  symlinkSync(join(folder, "elsewhere"), `${file}.tmp`);
  writeWhole(file, "new", { mode: 0o600 });
  expect(readFileSync(file, "utf8")).toBe("new");
  expect(readFileSync(join(folder, "elsewhere"), "utf8")).toBe("kept");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(join(folder, "new"))).toEqual(["file"]);
});

test("a file for the player's own folder spares one of theirs with the usual temporary name", () => {
  const folder = mkdtempSync(join(tmpdir(), "atomic-"));
  writeFileSync(join(folder, "edits.json.tmp"), "theirs");
  writeBesideOthers(join(folder, "edits.json"), "ours");
  expect(readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([
    "ours",
    "theirs",
  ]);
});

test("a file that Windows keeps busy is waited for without holding the launcher up", async () => {
  const folder = mkdtempSync(join(tmpdir(), "atomic-"));
  const file = join(folder, "file");
  writeWhole(file, "old");
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  onTestFinished(() => platform.mockRestore());
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error("in use"), { code: "EBUSY" });
  });
  const writing = writeWholePatiently(file, "new");
  await nextTurn();
  expect(readFileSync(file, "utf8")).toBe("old");
  await writing;
  expect([readFileSync(file, "utf8"), readdirSync(folder)]).toEqual(["new", ["file"]]);
});
