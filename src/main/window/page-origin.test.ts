/*
 * Builds a small page folder with files beside it that must stay out of reach, then asks
 * `pageFile` for addresses inside and outside it.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PAGE_ORIGIN, pageFile } from "./page-origin.ts";

/**
 * `pageFile` returns resolved paths, so the expected ones must start from a resolved folder too.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "origin-")));
const page = join(folder, "page");

beforeAll(() => {
  mkdirSync(join(page, "assets"), { recursive: true });
  // Its name begins like the page's folder.
  mkdirSync(join(folder, "pages"));
  for (const file of ["secret.js", "pages/secret.js", "page/assets/a b.js"]) {
    writeFileSync(join(folder, file), "");
  }
  symlinkSync(join(folder, "secret.js"), join(page, "link.js"));
});
afterAll(() => rmSync(folder, { recursive: true }));

test("the page's own files are served", () => {
  expect(pageFile(page, `${PAGE_ORIGIN}/assets/a%20b.js?x#y`)).toBe(join(page, "assets", "a b.js"));
});

// `/..%2fpages/secret.js` leads to a real file whose path begins with the page folder's; only the
// separator after the root tells them apart. The link is refused by where it points.
test.each([
  "/../secret.js",
  "/%2e%2e/secret.js",
  "/assets/..%2f..%2fsecret.js",
  "/..%2fpages/secret.js",
  "/link.js",
  "/%00",
  "/%",
  "/",
  "/none.js",
])("%s is not", (path) => {
  expect(pageFile(page, `${PAGE_ORIGIN}${path}`)).toBeNull();
});

test("nothing is served under another address", () => {
  expect(pageFile(page, "https://elsewhere.invalid/assets/a%20b.js")).toBeNull();
});
