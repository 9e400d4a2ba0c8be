import { type Feature, type GameId, supports } from "../settings/games.ts";
import { normalizePad, normalizeStyle } from "../settings/prompts.ts";
import { environmentValue, type RandomizerAbilities } from "../settings/randomizer.ts";
import { difficultyValue, normalizeSettings, type Settings } from "../settings/settings.ts";
import { texturePackFolders } from "./textures/texture-packs.ts";

type Environment = Record<string, string>;

/** A game without the feature gets none of its variables, whoever set them. */
export const FEATURE_ENVIRONMENT: Partial<Record<Feature, readonly string[]>> = {
  widescreen: ["TEKO_WIDESCREEN", "TEKO_WIDESCREEN_HUD"],
  hdTextures: ["ZRN_TEXTURE_PACKS", "ZRN_TEXTURE_PACK_PRELOAD", "ZRN_TEXTURE_PACK_MB"],
  skipMovies: ["TEKO_SKIP_MOVIES"],
  fastForward: ["TEKO_FAST_FORWARD", "TEKO_FAST_FORWARD_SPEED", "TEKO_FAST_FORWARD_SOUND"],
  randomizer: ["TEKO_RANDOMIZER"],
  hdModels: ["TEKO_HD_MODELS"],
  shiny: ["TEKO_SHINY_SHADOW"],
  shinyStarters: ["TEKO_SHINY_STARTERS"],
  shinyOdds: ["TEKO_SHINY_ODDS"],
  rewards: ["TEKO_PRIZE_MONEY", "TEKO_POKE_COUPONS"],
  difficulty: ["TEKO_DIFFICULTY"],
  starters: ["TEKO_CHOOSE_STARTERS"],
  tmNames: ["TEKO_TM_NAMES"],
  infiniteTms: ["TEKO_INFINITE_TMS"],
  premierBalls: ["TEKO_PREMIER_BALLS"],
  expAll: ["TEKO_EXP_ALL"],
  skipMovePrompt: ["TEKO_SKIP_MOVE_PROMPT"],
  healAfterBattle: ["TEKO_HEAL_AFTER_BATTLE"],
  ecard: ["TEKO_ECARD", "TEKO_ECARD_NEXT"],
  cstickMove: ["TEKO_CSTICK_MOVE"],
  partnerPass: ["TEKO_PARTNER_PASS"],
  battleLighting: ["TEKO_BATTLE_LIGHT"],
  shadowAura: ["TEKO_SHADOW_AURA"],
  pokemonSizes: ["TEKO_POKEMON_SIZES"],
  muteAlarm: ["TEKO_MUTE_ALARM"],
  mtBattleQuestion: ["TEKO_SKIP_MT_BATTLE_QUESTION"],
  pokeSpots: ["TEKO_POKESPOT_POOL"],
  coop: ["TEKO_COOP", "TEKO_COOP_HERO", "TEKO_COOP_SPLIT", "TEKO_COOP_PADS"],
  playAs: ["TEKO_CHOOSE_HERO", "TEKO_PLAYER", "TEKO_HERO_MODEL", "TEKO_HERO_VEHICLES"],
  battleSpeed: ["TEKO_BATTLE_SPEED"],
  quickMoves: ["TEKO_QUICK_MOVES", "TEKO_FAST_STATUS", "ZRN_BUTTON_PROMPTS", "ZRN_BUTTON_PROMPT_PAD"],
  hdText: ["TEKO_HD_TEXT"],
  gbaLink: ["TEKO_GBA_TRADE_ANYTIME"],
};

export type EnvironmentOptions = RandomizerAbilities & {
  customTextures?: string | null;
  /** The folders of the Battle Revolution and 3DS models' HD textures. */
  pbrTextures?: string | null;
  usumTextures?: string | null;
  game?: GameId;
  /** The launcher's own environment. */
  env?: NodeJS.ProcessEnv;
};

const onOff = (on: boolean): string => (on ? "1" : "0");

/** The variables written at every start, in place of the launcher's own. */
function always(settings: Settings, disc: string, textures: readonly string[]): Environment {
  const exclusive = settings.fullscreenMode === "exclusive";
  return {
    TEKO_DISC: disc,
    ZRN_GX_BACKEND: settings.renderer,
    ZRN_GX_SCALE: `${settings.resolution}`,
    TEKO_FPS: `${settings.frameRate}`,
    TEKO_WIDESCREEN: settings.widescreen,
    TEKO_WIDESCREEN_HUD: settings.hudEdges ? "edges" : "center",
    ZRN_FULLSCREEN: settings.fullscreen && exclusive ? "exclusive" : onOff(settings.fullscreen),
    ZRN_FULLSCREEN_TYPE: settings.fullscreenMode,
    ZRN_VSYNC: settings.vsync === "adaptive" ? "adaptive" : onOff(settings.vsync === "on"),
    ZRN_OVERLAY: onOff(settings.overlay),
    TEKO_BACKGROUND_INPUT: onOff(settings.backgroundInput),
    TEKO_PADS: settings.padMode,
    TEKO_STICK_DEADZONE: `${settings.stickDeadzone}`,
    TEKO_TRIGGER_CLICK: `${settings.triggerClick}`,
    TEKO_RUMBLE: onOff(settings.rumbleStrength !== 0),
    TEKO_RUMBLE_STRENGTH: `${settings.rumbleStrength}`,
    ZRN_MSAA: `${settings.msaa}`,
    ZRN_FXAA: onOff(settings.fxaa),
    ZRN_ANISO: `${settings.anisotropic}`,
    ZRN_SHARPEN: `${settings.sharpen}`,
    ZRN_GAMMA: (settings.brightness / 100).toFixed(2),
    ZRN_ASPECT: settings.aspect,
    ZRN_PRESENT_FILTER: settings.presentFilter,
    ZRN_FSR_MODE: settings.fsrMode,
    // The game splits the list at ";" on every system.
    ZRN_TEXTURE_PACKS: textures.join(";") || "0",
    ZRN_TEXTURE_PACK_PRELOAD: { stage: "1", all: "all", play: "0" }[settings.textureLoading],
    ZRN_TEXTURE_PACK_MB: "3000",
    ZRN_GX_SHADER_WARMUP: onOff(settings.shaderWarmup),
    // Unset is off, but some earlier builds of the game took it as on.
    TEKO_SHADOW_AURA: onOff(settings.shadowAura),
    TEKO_COOP: onOff(settings.coop),
    ZRN_BUTTON_PROMPTS: normalizeStyle(settings.buttonPrompts),
    ZRN_BUTTON_PROMPT_PAD: normalizePad(settings.promptPad),
  };
}

/** The monitor by the game's own count, from 0; null for the one the launcher is on. */
function monitor(display: string): string | null {
  if (display === "primary") return "0";
  const numbered = /^monitor(\d+)$/.exec(display);
  return numbered && `${Number(numbered[1]) - 1}`;
}

function battleSpeed(settings: Settings): string | null {
  if (settings.skipBattleAnimations) return "skip";
  return settings.battleSpeed === 1 ? null : `${settings.battleSpeed}`;
}

/** The variables that are given only where a setting differs from what the game does without them. */
function conditional(settings: Settings, abilities: RandomizerAbilities): Record<string, string | null> {
  const whenOn = (on: boolean) => (on ? "1" : null);
  const whenOff = (on: boolean) => (on ? null : "0");
  const unless = <Value extends string | number>(usual: Value, value: Value) =>
    value === usual ? null : `${value}`;
  return {
    TEKO_SKIP_MOVIES: whenOn(settings.skipMovies),
    TEKO_TEXT_SPEED: unless("normal", settings.textSpeed),
    TEKO_FAST_FORWARD: unless("hold", settings.fastForward),
    TEKO_FAST_FORWARD_SPEED: unless(4, settings.fastForwardSpeed),
    TEKO_FAST_FORWARD_SOUND: whenOn(settings.fastForwardSounds),
    TEKO_MUTE_ALARM: whenOn(settings.muteAlarm),
    TEKO_RANDOMIZER: environmentValue(settings, abilities),
    TEKO_HD_MODELS: whenOff(settings.hdModels),
    TEKO_SHINY_SHADOW: whenOff(settings.shinyShadow),
    TEKO_SHINY_STARTERS: whenOff(settings.shinyStarters),
    TEKO_SHINY_ODDS: unless(8192, settings.shinyOdds),
    TEKO_PRIZE_MONEY: unless(1, settings.prizeMoney),
    TEKO_POKE_COUPONS: unless(1, settings.pokeCoupons),
    TEKO_DIFFICULTY: difficultyValue(settings) || null,
    TEKO_CHOOSE_STARTERS: whenOff(settings.chooseStarters),
    TEKO_TM_NAMES: whenOff(settings.tmNames),
    TEKO_INFINITE_TMS: whenOn(settings.infiniteTms),
    TEKO_PREMIER_BALLS: whenOn(settings.premierBalls),
    TEKO_EXP_ALL: settings.expAll ? settings.expAllShare.toFixed(2) : null,
    TEKO_SKIP_MOVE_PROMPT: whenOn(settings.skipMovePrompt),
    TEKO_HEAL_AFTER_BATTLE: whenOn(settings.healAfterBattle),
    TEKO_CSTICK_MOVE: whenOn(settings.cstickMove),
    TEKO_PARTNER_PASS: whenOff(settings.partnerPass),
    TEKO_SKIP_MT_BATTLE_QUESTION: whenOn(settings.skipMtBattleQuestion),
    TEKO_GBA_TRADE_ANYTIME: whenOff(settings.gbaTradeAnytime),
    TEKO_BATTLE_LIGHT: whenOff(settings.battleLighting),
    TEKO_POKEMON_SIZES: whenOn(settings.pokemonSizes),
    TEKO_POKESPOT_POOL: whenOff(settings.pokeSpotPool),
    TEKO_CHOOSE_HERO: whenOff(settings.chooseHero),
    TEKO_COOP_HERO: unless("auto", settings.coopHero),
    TEKO_COOP_SPLIT: unless("side", settings.coopSplit),
    TEKO_COOP_PADS: unless("controllers", settings.coopPads),
    TEKO_BATTLE_SPEED: battleSpeed(settings),
    TEKO_QUICK_MOVES: whenOn(settings.quickMoves),
    TEKO_FAST_STATUS: whenOn(settings.quickStatus),
    // Any other value the game would take as the name of a glyph file.
    TEKO_HD_TEXT: { on: null, upscaled: "upscaled", off: "0" }[settings.hdText],
    TEKO_VOLUME: unless(100, settings.volumeMaster),
    TEKO_MUSIC_VOLUME: unless(100, settings.volumeMusic),
    TEKO_SFX_VOLUME: unless(100, settings.volumeEffects),
    TEKO_CRY_VOLUME: settings.cryVolumeOwn ? `${settings.volumeCries}` : null,
    ZRN_FULLSCREEN_MODE: unless("desktop", settings.exclusiveResolution),
    ZRN_DISPLAY: monitor(settings.display),
  };
}

/**
 * The environment of one start of the game: the launcher's own with the settings over it, less what
 * the game has no feature for.
 */
export function buildEnvironment(
  given: Partial<Settings>,
  disc: string,
  root: string,
  options: EnvironmentOptions = {},
): Environment {
  if (!root) throw new Error("The port folder is required to configure texture packs.");
  const { customTextures, pbrTextures, usumTextures, game, env = process.env, ...abilities } = options;
  // A record that didn't come through the normaliser may lack keys.
  const settings: Settings = Object.assign(normalizeSettings(), given);
  const textures = texturePackFolders(settings, root, customTextures, pbrTextures, usumTextures);

  const set = Object.entries({
    // The game never takes typed text, but a Steam Deck would open its keyboard over it.
    SDL_ENABLE_SCREEN_KEYBOARD: "0",
    ...env,
    ...always(settings, disc, textures),
  });
  // What isn't written stays as the launcher was started with.
  const written = Object.entries(conditional(settings, abilities)).filter(([, value]) => value !== null);
  const all = new Map([...set, ...written]);
  for (const [feature, names] of Object.entries(FEATURE_ENVIRONMENT))
    if (!supports(game, feature as Feature)) for (const name of names) all.delete(name);
  if (!supports(game, "hdTextures")) all.set("ZRN_TEXTURE_PACKS", "0");

  return Object.fromEntries([...all].filter((entry): entry is [string, string] => entry[1] !== undefined));
}
