/*
 * Tests how documents are assembled from nested includes and when the hash of the heroes' workers
 * changes. `write` lays out small source trees in one temporary folder, which the tests share and
 * which is removed after the last.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { assemble, heroBuilder } from "./build.ts";

const folder = mkdtempSync(join(tmpdir(), "build-"));
afterAll(() => rmSync(folder, { recursive: true }));

function write(name: string, text: string): string {
  const file = join(folder, name);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, text);
  return file;
}

test("a document is put together from its features' markup, each path from its own file", () => {
  write("play/play.html", "<p>Play</p>\n<!-- include parts/menu.html -->\n");
  // `$&` and `$1` have a meaning in a replacement string; they must come through as plain text.
  write("play/parts/menu.html", "<p>$& costs $1</p>\n");
  const document = write("page/index.html", "<main><!-- include ../play/play.html --></main>");
  expect(assemble(document)).toBe("<main><p>Play</p>\n<p>$& costs $1</p></main>");
});

test.each([
  ["missing.html", "doesn't exist"],
  ["self.html", "includes itself"],
])("a document that includes %s fails the build", (name, reason) => {
  // Both cases write the same file, which includes either a file that was never written or itself.
  const file = write("self.html", `<!-- include ${name} -->`);
  expect(() => assemble(file)).toThrow(reason);
});

test("the heroes' files are of another builder once anything that makes them has changed", async () => {
  write(
    "src/heroes/play/files.worker.ts",
    'import { size } from "../../formats/size.ts"; console.log(size);',
  );
  // The second text differs from the first only by a comment, which bundling drops, so three
  // builds give two hashes.
  const builders = [];
  for (const text of [
    "export const size = 1;",
    "export const size = 1; // metre",
    "export const size = 2;",
  ]) {
    write("src/formats/size.ts", text);
    builders.push(await heroBuilder(join(folder, "src")));
  }
  expect(new Set(builders).size).toBe(2);
  expect(builders[0]).toBe(builders[1]);
});
