/*
 * Checks what is kept of a set of looks, first as plain records and then through the file.
 * `normalizeLooks` judges ids by the catalogue as it stands at that moment, so characters are
 * imported before or after it on purpose. A story choice is judged twice: when it is normalized,
 * and again by `storyHero` for one game.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { useFolders } from "../../main/folders.ts";
import { setImported } from "../catalogue/catalogue.ts";
import { readLooks, saveLooks } from "./looks-file.ts";
import { normalizeLooks, storyHero } from "./looks-record.ts";

// Imported characters are shared state that outlives a test, and the next one needs "import:a" to
// be absent at first.
afterEach(() => setImported([]));

test("only true colours of true regions, and heroes who fit their use, are kept", () => {
  setImported([{ id: "import:a" }]);
  const colors = { wes: { trim: "#AABBCC", coat: "red", hat: "#000000" }, nobody: {} };
  const looks = normalizeLooks({ colors, shown: "bike", online: "import:a", story: "import:a", more: 1 });
  expect(looks).toEqual({
    colors: { ...normalizeLooks(null).colors, wes: { trim: "#aabbcc" } },
    shown: "bike",
    online: null,
    story: "import:a",
  });
  expect(normalizeLooks({ shown: 3, online: "may", story: "rui" })).toMatchObject({
    shown: "wes",
    online: "may",
    story: null,
  });
});

test("an imported character who can't be read now plays the story again once there", () => {
  // No hero has this id yet, but its prefix keeps it as the choice instead of null.
  const looks = normalizeLooks({ story: "import:a" });
  expect(storyHero(looks, "xd")).toBeNull();
  setImported([{ id: "import:a" }]);
  expect(storyHero(normalizeLooks(looks), "xd")).toBe("import:a");
});

test("a story's hero counts only in a game that has them", () => {
  const looks = normalizeLooks({ story: "michael" });
  expect([storyHero(looks, "colosseum"), storyHero(looks, "xd")]).toEqual([null, "michael"]);
});

test("a file that can't be read shows the defaults, and the next save doesn't destroy it", () => {
  const data = mkdtempSync(join(tmpdir(), "looks-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  useFolders({ data });
  writeFileSync(join(data, "hero-looks.json"), '{"colors": {"wes"');
  // The spread carries the defaults of the failed read into the file.
  saveLooks({ ...readLooks(), shown: "leaf" });
  expect(readLooks().shown).toBe("leaf");
  expect(readFileSync(join(data, "hero-looks.json.damaged"), "utf8")).toBe('{"colors": {"wes"');
});
