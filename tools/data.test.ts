/*
 * Compares each made file on disk with what `madeFiles` returns, treating Windows line endings as
 * plain ones, and lists the paths that differ.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { madeFiles } from "./data.ts";
import { ROOT } from "./setup.mjs";

test("the made files are what `npm run data` makes now", async () => {
  const stale = Object.entries(await madeFiles()).filter(
    ([path, text]) => readFileSync(join(ROOT, path), "utf8").replaceAll("\r\n", "\n") !== text,
  );
  expect(stale.map(([path]) => path)).toEqual([]);
});
