import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { normalizeSettings } from "../port/settings.ts";
import { describe, take, translate } from "./game-settings.ts";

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

test("the game's file is taken once, whatever it holds", () => {
  const file = join(mkdtempSync(join(tmpdir(), "game-settings-")), "game-settings.json");
  expect(take(file)).toEqual({});
  for (const damaged of ["", "[1]", '{"vsync": "Adap']) {
    writeFileSync(file, damaged);
    expect(take(file)).toEqual({});
    expect(existsSync(file)).toBe(false);
  }
  writeFileSync(file, '{"vsync": "Adaptive", "volumeMusic": "60", "volumeMaster": "100"}');
  const changes = take(file);
  expect(existsSync(file)).toBe(false);
  const settings = normalizeSettings();
  expect(describe(settings, changes)).toBe("vsync adaptive, volumeMusic 60");
  expect(describe({ ...settings, ...changes }, changes)).toBe("");
});
