/*
 * Checks how whatever was saved or sent becomes a full settings record, and how later steps act on
 * such a record. Most cases build their input with `normal`, so the function under test gets a
 * record that normalizeSettings has already completed. The cases go from single keys, through keys
 * that read one another, to the setup guide, the difficulty text and the one-time changes for
 * older records.
 */
import { describe, expect, test } from "vitest";
import {
  difficultyValue,
  moveToMetal,
  normalizeSettings,
  type Settings,
  turnOffShadowAura,
  turnOnQuickBattles,
  withGuideSettings,
} from "./settings.ts";

/**
 * Fixes the platform, which decides the renderers on offer, so that the expected `vulkan` doesn't
 * hang on the machine that runs the tests.
 */
const normal = (input: Record<string, unknown> = {}) => normalizeSettings(input, "linux", "x64");

describe("the settings record", () => {
  test("always holds the same keys, and its own output unchanged", () => {
    const settings = normal({ nonsense: 1, randomizer: true });
    expect(Object.keys(settings)).toEqual(Object.keys(normal()));
    // A second pass must change nothing, since withGuideSettings normalizes a record that is
    // already normal.
    expect(normal(settings)).toEqual(settings);
  });

  test("nothing saved gives the defaults", () => {
    expect(normal()).toMatchObject({
      quickMoves: true,
      quickStatus: true,
      pokeSpotPool: true,
      coop: true,
      shadowAura: false,
      fastForwardSounds: false,
      battleSpeed: 1.5,
      anisotropic: 16,
      brightness: 100,
      display: "launcher",
      renderer: "vulkan",
      randomizer: false,
      randomizerSeed: "",
      graphicsPreset: "custom",
    });
  });

  // Each row is a key, what was saved, and what is read. Stepped numbers are rounded first and
  // clamped after: 0.33 in 20 parts is 6.6, so 7/20 = 0.35, and 47.5 rounds to 48, then rises to
  // the floor of 50. A blank gives a stepped number its default, but `anisotropic` reads it as 0,
  // which is one of its choices.
  test.each<[keyof Settings, unknown, unknown]>([
    ["pokeSpotPool", null, true],
    ["pokeSpotPool", "off", true],
    ["fastForwardSounds", "yes", false],
    ["skipMovies", "yes", true],
    ["battleSpeed", "normal", 1],
    ["battleSpeed", "skip", 1.5],
    ["battleSpeed", "8", 5],
    ["battleSpeed", 2.34, 2.3],
    ["battleSpeed", "", 1.5],
    ["battleSpeed", 0.5, 1],
    ["expAllShare", 0.33, 0.35],
    ["expAllShare", 0, 0.05],
    ["expAllShare", 2, 1],
    ["expAllShare", "", 0.5],
    ["brightness", 47.5, 50],
    ["brightness", 250, 200],
    ["brightness", "abc", 100],
    ["brightness", null, 100],
    ["resolution", "3", 3],
    ["resolution", 7, 4],
    ["anisotropic", null, 0],
    ["anisotropic", "", 0],
    ["display", "monitor1", "launcher"],
    ["display", "monitor16", "monitor16"],
    ["display", "monitor17", "launcher"],
    ["exclusiveResolution", "1920x1080", "1920x1080"],
    ["exclusiveResolution", "99x99", "desktop"],
    ["exclusiveResolution", "1920×1080", "desktop"],
    ["language", "../up", "en"],
    ["updateChannel", "pr-012", "stable"],
  ])("%s given %j is %j", (key, value, expected) => {
    expect(normal({ [key]: value })[key]).toBe(expected);
  });

  test("the older speed that skipped animations turns skipping on", () => {
    // The speed itself falls back to 1.5, so this flag is what carries the old choice into the new
    // record.
    expect(normal({ battleSpeed: "skip" }).skipBattleAnimations).toBe(true);
  });

  test("a generation's switch wins over the older list", () => {
    const list = (input: Record<string, unknown>) =>
      normal({ generationPokemon: [6], ...input }).generationPokemon;
    expect(list({})).toEqual([6]);
    // One defined switch is enough to set the list aside, so 6 goes although no switch turned it
    // off.
    expect(list({ generation4Pokemon: true })).toEqual([4]);
    expect(list({ generation4Pokemon: false })).toEqual([]);
  });

  test("the older switch for Battle Revolution's models is read, and written back", () => {
    expect(normal({ pbrReplaceAll: true })).toMatchObject({ ownModels: "pbr", pbrReplaceAll: true });
    // A given `ownModels` outranks the old switch, which is then derived from it.
    expect(normal({ pbrReplaceAll: true, ownModels: "3ds" })).toMatchObject({ pbrReplaceAll: false });
  });

  test("a preset keeps its name while its settings hold", () => {
    const ultra = { graphicsPreset: "ultra", resolution: 4, msaa: 8, fxaa: true };
    expect(normal(ultra).graphicsPreset).toBe("ultra");
    expect(normal({ ...ultra, resolution: 3 }).graphicsPreset).toBe("custom");
    expect(normal({ ...ultra, graphicsPreset: "custom" }).graphicsPreset).toBe("custom");
  });
});

describe("the setup guide", () => {
  test("sets its own keys alone", () => {
    const settings = withGuideSettings(
      normal({ volumeMaster: 20 }),
      { volumeMaster: 5, expAll: true },
      "linux",
    );
    expect(settings).toMatchObject({ volumeMaster: 20, expAll: true });
  });

  // Rules 6 bring the Fairy type by themselves, going from 6 to 4 drops it, and going from 3 to 4
  // keeps what the player had.
  test.each([
    [3, 6, false, true],
    [6, 4, true, false],
    [3, 4, true, true],
  ])("rules %i to %i with the Fairy type %s leave it %s", (before, after, fairyType, expected) => {
    const settings = normal({
      battleRules: before,
      fairyType,
      mechanicChanges: { physicalSpecialSplit: before < 4 },
    });
    const next = withGuideSettings(settings, { battleRules: after }, "linux");
    expect(next).toMatchObject({ battleRules: after, fairyType: expected });
    // The old changes are cleared with the old rules; under rules 4 a kept Fairy type shows up as
    // a change of its own.
    expect(next.mechanicChanges).toEqual(after === 4 && expected ? { gen6Types: true } : {});
  });
});

test("the difficulty is told only when something differs from the disc", () => {
  expect(difficultyValue(normal({ difficultyLevelsFrom: "party" }))).toBe("");
  expect(difficultyValue(normal({ difficultyLevels: 20 }))).toBe("20:0:0:0:0:0");
  const hard = {
    difficultyEvolve: true,
    difficultyTeam: 4,
    difficultyLevelsFrom: "party",
    difficultySets: true,
  };
  // Evolving is told as level 35, not as a flag; the order is levels, evolve, team, shadows,
  // party, sets.
  expect(difficultyValue(normal(hard))).toBe("0:35:4:0:1:1");
});

describe("settings saved by older launchers", () => {
  test("Vulkan becomes Metal once, on an Apple Silicon Mac with a native game", () => {
    const vulkan = normalizeSettings({ renderer: "vulkan" }, "darwin", "arm64");
    expect(moveToMetal(vulkan, false, "darwin", "arm64").renderer).toBe("metal");
    expect(moveToMetal(vulkan, true, "darwin", "arm64").renderer).toBe("vulkan");
    expect(moveToMetal(vulkan, false, "darwin", "x64").renderer).toBe("vulkan");
  });

  test("quick battles turn on and the aura off, each once", () => {
    const saved = normal({ quickMoves: false, quickStatus: false, shadowAura: true });
    expect(turnOnQuickBattles(saved, false)).toMatchObject({ quickMoves: true, quickStatus: true });
    // With the flag set the record comes back as it was, so a later choice to switch these off
    // lasts.
    expect(turnOnQuickBattles(saved, true).quickMoves).toBe(false);
    expect(turnOffShadowAura(saved, false).shadowAura).toBe(false);
    expect(turnOffShadowAura(saved, true).shadowAura).toBe(true);
  });
});
