/*
 * Checks how changes written by the running game become launcher settings, first the reading of
 * single values and then the taking of the file. The file tests work in a real temporary folder,
 * since the outcome depends on renaming and on what is left behind. Each take changes that folder,
 * so the order of calls matters.
 */
import { closeSync, mkdtempSync, openSync, readdirSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { normalizeSettings } from "../settings/settings.ts";
import { describe, take, translate } from "./game-settings.ts";

// What isn't understood is left out rather than replaced by a default. Names must match in case
// and spacing, so "on" and "2560x1440" give nothing; a brightness of 49 is below the lowest 50,
// and 16x exists for anisotropic but not for msaa.
test.each([
  [
    { fullscreen: "On", overlay: "on", fullscreenMode: "Exclusive" },
    { fullscreen: true, fullscreenMode: "exclusive" },
  ],
  [{ exclusiveResolution: "2560 x 1440" }, { exclusiveResolution: "2560x1440" }],
  [{ exclusiveResolution: "2560x1440" }, {}],
  [
    { exclusiveResolution: "Desktop", display: "Monitor 3" },
    { exclusiveResolution: "desktop", display: "monitor3" },
  ],
  [
    { display: "Monitor 3 (primary)", aspect: "Whole Multiples" },
    { display: "primary", aspect: "integer" },
  ],
  [{ brightness: "49", volumeMusic: "101", volumeMaster: "+5", volumeEffects: "5.0" }, {}],
  [
    { brightness: 150, sharpen: "Off", volumeMusic: "0" },
    { brightness: 150, sharpen: 0, volumeMusic: 0 },
  ],
  [
    { msaa: "16x", anisotropic: "16x", resolution: "Native" },
    { anisotropic: 16, resolution: 1 },
  ],
  [
    { fsrMode: "Ultra Performance", presentFilter: "FSR 1" },
    { fsrMode: "ultraperformance", presentFilter: "fsr" },
  ],
  [{ volumeCries: "50", textSpeed: "fast", toString: "On", vsync: "toString", fxaa: true }, {}],
  [["On"], {}],
])("the game's %j is read as %j", (changes, understood) => {
  expect(translate(changes)).toEqual(understood);
});

function newFile(): string {
  const folder = mkdtempSync(join(tmpdir(), "game-settings-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return join(folder, "game-settings.json");
}

test("the game's file is taken once, and what changed is told", () => {
  const file = newFile();
  expect(take(file)).toEqual({});
  writeFileSync(file, '{"vsync": "Adaptive", "volumeMusic": "60", "volumeMaster": "100"}');
  const changes = take(file);
  expect(readdirSync(dirname(file))).toEqual([]);
  const settings = normalizeSettings();
  // volumeMaster isn't told, because 100 is already its value in the default settings.
  expect(describe(settings, changes)).toBe("vsync adaptive, volumeMusic 60");
  expect(describe({ ...settings, ...changes }, changes)).toBe("");
});

test("a text that the game is still writing is read once more, under a newer one", () => {
  const file = newFile();
  const half = '{"vsync": "Adaptive", "volumeMusic": ';
  writeFileSync(file, half);
  // The open handle stays with the file when take renames it, so the rest of the text ends up in
  // the taken file.
  const game = openSync(file, "a");
  expect(take(file)).toEqual({});
  writeSync(game, '"60"}');
  closeSync(game);
  writeFileSync(file, '{"volumeMusic": "50"}');
  // The completed earlier text gives a volume of 60, which the newer file's 50 then replaces;
  // vsync is only in the earlier one.
  expect(take(file)).toEqual({ vsync: "adaptive", volumeMusic: 50 });

  // A text that stays damaged gets two looks: the first take leaves it in place, the second
  // removes it.
  for (const damaged of ["", half]) {
    writeFileSync(file, damaged);
    expect([take(file), take(file)]).toEqual([{}, {}]);
    expect(readdirSync(dirname(file))).toEqual([]);
  }
});
