import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { normalizeSettings } from "../settings/settings.ts";
import { buildEnvironment, type EnvironmentOptions, FEATURE_ENVIRONMENT } from "./settings-environment.ts";

const build = (input: Record<string, unknown> = {}, options: EnvironmentOptions = {}) =>
  buildEnvironment(normalizeSettings(input), "/disc.iso", "/game", { env: {}, ...options });

describe("the game's environment", () => {
  test("the default settings give exactly what the game doesn't do by itself", () => {
    expect(build()).toEqual({
      SDL_ENABLE_SCREEN_KEYBOARD: "0",
      TEKO_DISC: "/disc.iso",
      ZRN_GX_BACKEND: "vulkan",
      ZRN_GX_SCALE: "4",
      TEKO_FPS: "60",
      TEKO_WIDESCREEN: "auto",
      TEKO_WIDESCREEN_HUD: "edges",
      ZRN_FULLSCREEN: "0",
      ZRN_FULLSCREEN_TYPE: "desktop",
      ZRN_VSYNC: "0",
      ZRN_OVERLAY: "0",
      TEKO_BACKGROUND_INPUT: "0",
      TEKO_PADS: "players",
      TEKO_STICK_DEADZONE: "10",
      TEKO_TRIGGER_CLICK: "85",
      TEKO_RUMBLE: "1",
      TEKO_RUMBLE_STRENGTH: "100",
      ZRN_MSAA: "0",
      ZRN_FXAA: "0",
      ZRN_ANISO: "16",
      ZRN_SHARPEN: "0",
      ZRN_GAMMA: "1.00",
      ZRN_ASPECT: "keep",
      ZRN_PRESENT_FILTER: "bilinear",
      ZRN_FSR_MODE: "quality",
      ZRN_TEXTURE_PACKS: join("/game", "mods", "textures"),
      ZRN_TEXTURE_PACK_PRELOAD: "1",
      ZRN_TEXTURE_PACK_MB: "3000",
      ZRN_GX_SHADER_WARMUP: "1",
      TEKO_SHADOW_AURA: "0",
      TEKO_COOP: "1",
      ZRN_BUTTON_PROMPTS: "auto",
      ZRN_BUTTON_PROMPT_PAD: "match",
      TEKO_PREMIER_BALLS: "1",
      TEKO_BATTLE_SPEED: "1.5",
      TEKO_QUICK_MOVES: "1",
      TEKO_FAST_STATUS: "1",
    });
    expect(buildEnvironment({}, "/disc.iso", "/game", { env: {} })).toEqual(build());
  });

  test.each<[Record<string, unknown>, string, string | undefined]>([
    [{ battleSpeed: 1 }, "TEKO_BATTLE_SPEED", undefined],
    [{ battleSpeed: 1, skipBattleAnimations: true }, "TEKO_BATTLE_SPEED", "skip"],
    [{ expAll: true, expAllShare: 0.35 }, "TEKO_EXP_ALL", "0.35"],
    [{ expAll: true, expAllShare: 1 }, "TEKO_EXP_ALL", "1.00"],
    [{ display: "monitor16" }, "ZRN_DISPLAY", "15"],
    [{ display: "primary" }, "ZRN_DISPLAY", "0"],
    [{ exclusiveResolution: "2560x1440" }, "ZRN_FULLSCREEN_MODE", "2560x1440"],
    [{ fullscreen: true, fullscreenMode: "exclusive" }, "ZRN_FULLSCREEN", "exclusive"],
    [{ fullscreen: true }, "ZRN_FULLSCREEN", "1"],
    [{ rumbleStrength: 0 }, "TEKO_RUMBLE", "0"],
    [{ brightness: 175 }, "ZRN_GAMMA", "1.75"],
    [{ hdText: "off" }, "TEKO_HD_TEXT", "0"],
    [{ textures: false }, "ZRN_TEXTURE_PACKS", "0"],
    [{ textureLoading: "play" }, "ZRN_TEXTURE_PACK_PRELOAD", "0"],
    [{ cryVolumeOwn: true }, "TEKO_CRY_VOLUME", "100"],
    [{ difficultyLevels: 20 }, "TEKO_DIFFICULTY", "20:0:0:0:0:0"],
    [{ randomizer: true, randomizerSeed: "a3f29c" }, "TEKO_RANDOMIZER", "00A3F29C:19:7"],
  ])("%j gives %s %s", (input, name, value) => {
    expect(build(input)[name]).toBe(value);
  });

  test("the settings win over the launcher's own environment only where they say something", () => {
    const env = { PATH: "/bin", TEKO_SKIP_MOVIES: "1", TEKO_FPS: "30", SDL_ENABLE_SCREEN_KEYBOARD: "1" };
    expect(build({}, { env })).toMatchObject({ ...env, TEKO_FPS: "60" });
  });

  test("a game gets no variable of a feature it lacks, whoever set it", () => {
    const env = { TEKO_MUTE_ALARM: "1", TEKO_ECARD: "/card", TEKO_POKESPOT_POOL: "0" };
    const input = { hdModels: false, shinyStarters: false, cstickMove: true, skipMtBattleQuestion: true };
    const names = [
      "hdModels",
      "shinyStarters",
      "cstickMove",
      "mtBattleQuestion",
      "muteAlarm",
      "ecard",
    ] as const;
    const xd = build(input, { env, game: "xd" });
    for (const name of names.flatMap((feature) => FEATURE_ENVIRONMENT[feature] ?? []))
      expect(xd).not.toHaveProperty(name);
    expect(xd.TEKO_POKESPOT_POOL).toBe("0");
    expect(build({ pokeSpotPool: false }, { env })).not.toHaveProperty("TEKO_POKESPOT_POOL");
  });

  test("the texture folders come in the order the game searches them", () => {
    const custom = mkdtempSync(join(tmpdir(), "textures-"));
    const folders = () =>
      build({}, { customTextures: custom, pbrTextures: "/pbr", usumTextures: "/3ds" }).ZRN_TEXTURE_PACKS;
    const others = `${join("/game", "mods", "textures")};/pbr;/3ds`;
    try {
      expect(folders()).toBe(others);
      mkdirSync(join(custom, "mine"));
      writeFileSync(join(custom, "mine", "tex1_64x64_594edc66332c45ec_6.png"), "");
      expect(folders()).toBe(`${custom};${others}`);
    } finally {
      rmSync(custom, { recursive: true });
    }
  });

  test("without a game folder it fails", () => {
    expect(() => buildEnvironment({}, "/disc.iso", "")).toThrow("The port folder is required");
  });
});
