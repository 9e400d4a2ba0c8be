/*
 * Writes one path twice through `writeWhole`, with a symbolic link put at its temporary name in
 * between, then looks at content, permissions and what is left in the folder.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { writeWhole } from "./atomic-file.ts";

test("a file is replaced whole, whatever an ended launcher left in the way", () => {
  const folder = mkdtempSync(join(tmpdir(), "atomic-"));
  const file = join(folder, "new", "file");
  writeWhole(file, "old", { mode: 0o600 });
  // A left temporary file is never written through, lest it leads elsewhere.
  writeFileSync(join(folder, "elsewhere"), "kept");
  // `writeWhole` removes this link before it makes its temporary file; the exclusive open in
  // `writeNew` would fail on it.
  symlinkSync(join(folder, "elsewhere"), `${file}.tmp`);
  writeWhole(file, "new", { mode: 0o600 });
  expect(readFileSync(file, "utf8")).toBe("new");
  expect(readFileSync(join(folder, "elsewhere"), "utf8")).toBe("kept");
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(join(folder, "new"))).toEqual(["file"]);
});
