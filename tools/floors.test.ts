/*
 * Feeds `breaches` short source texts under invented file names and counts the complaints, so no
 * such files need to exist. The cases cover the kinds of import, the limit on Electron and unknown
 * folders.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { breaches } from "./floors.ts";

/**
 * `join` gives the system's own separator, at which `breaches` splits paths. "saves" stands above
 * "main" but below "play" and "story".
 */
const file = join("saves", "cards.ts");

test.each([
  ['import { play } from "../play/play.ts";', 1],
  ['import {\n  type Run,\n  newRun,\n} from "../play/run.ts";', 1],
  ['import "../play/page/play.css";', 1],
  ['export { play } from "../play/play.ts";', 1],
  ['const later = await import("../story/store.ts");', 1],
  ['import { makeWorld } from "../../world/index.ts";', 1],
  ['import type { Run } from "../play/run.ts";\nimport { log } from "../main/logs/log.ts";', 1],
  ['type Later = import("../play/run.ts").Run;', 1],
  ['import { gci } from "./gci.ts";', 0],
])("holds %j to the floors", (text, count) => {
  expect(breaches(file, text)).toHaveLength(count);
});

test.each([
  'import { app } from "electron";',
  'import type { App } from "electron";',
  'vi.mock("electron");',
])("leaves %j to main and app, in tests too", (text) => {
  const found = ["saves/cards.ts", "saves/cards.test.ts", "main/launcher.ts", "app/main.test.ts"].map(
    (path) => breaches(join(...path.split("/")), text).length,
  );
  expect(found).toEqual([1, 1, 0, 0]);
});

test("a new folder has to take its place in the order", () => {
  // The text is empty, so the folder alone causes the complaint.
  expect(breaches(join("attic", "box.ts"), "")[0]).toContain("no floor");
});
