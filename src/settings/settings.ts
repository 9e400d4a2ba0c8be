import { LATER_GENERATIONS, normalize as normalizeGenerations } from "../rules/generations.ts";
import { type AnyRecord, numberOf, recordOf } from "../rules/values.ts";
import { normalize as normalizeKeys, normalizePads } from "./bindings.ts";
import { reconcile } from "./graphics-presets.ts";
import { normalizeLanguage } from "./language.ts";
import { normalize as normalizeModelSources } from "./model-sources.ts";
import type { Renderer } from "./platform.ts";
import { platformInfo } from "./platform.ts";
import { normalizePad, normalizeStyle } from "./prompts.ts";
import { normalize as normalizeRandomizer } from "./randomizer.ts";
import { normalizeChannel } from "./update-channel.ts";

/** How a key of the record is read from whatever was saved or sent under its name. */
type Rule<Value> = (value: unknown, input: AnyRecord) => Value;

const onUnlessFalse = (value: unknown): boolean => value !== false;
const onWhenTrue = (value: unknown): boolean => Boolean(value);
const onlyWhenTrue = (value: unknown): boolean => value === true;

const text =
  <const Choice extends string>(choices: readonly Choice[], fallback: NoInfer<Choice>): Rule<Choice> =>
  (value) =>
    choices.find((choice) => choice === value) ?? fallback;

const number =
  (choices: readonly number[], fallback: number): Rule<number> =>
  (value) => {
    const asked = numberOf(value);
    return choices.includes(asked) ? asked : fallback;
  };

const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
const isBlank = (value: unknown) => value === undefined || value === null || value === "";

/** A number in steps of one part of a whole: steps of 0.05 are 20 parts. */
const stepped =
  (low: number, high: number, fallback: number, parts = 1): Rule<number> =>
  (value) => {
    const asked = isBlank(value) ? Number.NaN : numberOf(value);
    return Number.isFinite(asked) ? within(Math.round(asked * parts) / parts, low, high) : fallback;
  };

const pattern =
  (form: RegExp, fallback: string): Rule<string> =>
  (value) =>
    typeof value === "string" && form.test(value) ? value : fallback;

const SHINY_ODDS = [8192, 4096, 1365, 512, 128, 32] as const;
const REWARD_MULTIPLIERS = [1, 1.5, 2, 3, 5] as const;
const DIFFICULTY_LEVELS = [0, 10, 20, 30, 50] as const;
const DIFFICULTY_LEVELS_FROM = ["game", "party"] as const;
const DIFFICULTY_TEAMS = [0, 3, 4, 5, 6] as const;
const DIFFICULTY_SHADOWS = [0, 12, 24, 48] as const;
/** The level at which Pokémon that evolve by stone, trade or friendship count as evolving. */
const DIFFICULTY_EVOLVE_LEVEL = 35;

const battleSpeed = stepped(1, 5, 1.5, 10);

/** The settings of the game and the launcher, each with the rule it is read by, tab by tab. */
const RULES = {
  // Gameplay
  skipMovies: onWhenTrue,
  textSpeed: text(["normal", "fast", "instant"], "normal"),
  fastForward: text(["hold", "toggle"], "hold"),
  fastForwardSpeed: number([2, 3, 4, 6, 8], 4),
  fastForwardSounds: onlyWhenTrue,
  chooseHero: onUnlessFalse,
  chooseStarters: onUnlessFalse,
  partnerPass: onUnlessFalse,
  moveRelearner: onUnlessFalse,
  skipMtBattleQuestion: onlyWhenTrue,
  pokeSpotPool: onUnlessFalse,
  shinyShadow: onUnlessFalse,
  shadowAura: onWhenTrue,
  shinyStarters: onUnlessFalse,
  shinyOdds: number(SHINY_ODDS, 8192),
  tmNames: onUnlessFalse,
  infiniteTms: onWhenTrue,
  premierBalls: onUnlessFalse,
  prizeMoney: number(REWARD_MULTIPLIERS, 1),
  pokeCoupons: number(REWARD_MULTIPLIERS, 1),
  language: normalizeLanguage,
  hdText: text(["on", "upscaled", "off"], "on"),

  // Battles
  // Older launchers had "skip" and "normal" among the speeds.
  skipBattleAnimations: (value: unknown, input: AnyRecord) => Boolean(value) || input.battleSpeed === "skip",
  battleSpeed: (value: unknown, input: AnyRecord) => (value === "normal" ? 1 : battleSpeed(value, input)),
  quickMoves: onUnlessFalse,
  quickStatus: onUnlessFalse,
  expAll: onWhenTrue,
  expAllShare: stepped(0.05, 1, 0.5, 20),
  skipMovePrompt: onWhenTrue,
  healAfterBattle: onWhenTrue,
  difficultyLevels: number(DIFFICULTY_LEVELS, 0),
  difficultyLevelsFrom: text(DIFFICULTY_LEVELS_FROM, "game"),
  difficultyEvolve: onWhenTrue,
  difficultySets: onWhenTrue,
  difficultyTeam: number(DIFFICULTY_TEAMS, 0),
  difficultyShadows: number(DIFFICULTY_SHADOWS, 0),

  // Randomizer, beside the randomizer's own
  pokemonSizes: onWhenTrue,

  // Co-op
  coop: onUnlessFalse,
  coopHero: text(["auto", "michael", "wes", "brendan", "may", "red", "leaf"], "auto"),
  coopSplit: text(["side", "stacked"], "side"),
  coopPads: text(["controllers", "keyboard"], "controllers"),

  // Display
  fullscreen: onWhenTrue,
  fullscreenMode: text(["desktop", "exclusive"], "desktop"),
  exclusiveResolution: pattern(/^\d{3,5}x\d{3,5}$/, "desktop"),
  display: pattern(/^(primary|monitor([2-9]|1[0-6]))$/, "launcher"),
  widescreen: text(["auto", "16:9", "16:10", "21:9", "4:3"], "auto"),
  hudEdges: onUnlessFalse,
  aspect: text(["keep", "stretch", "integer"], "keep"),
  brightness: stepped(50, 200, 100),
  frameRate: number([30, 60, 120], 60),
  vsync: text(["off", "on", "adaptive"], "off"),
  overlay: onWhenTrue,

  // Graphics, beside the preset and the renderer
  resolution: number([1, 2, 3, 4, 5, 6], 4),
  msaa: number([0, 2, 4, 8], 0),
  fxaa: onWhenTrue,
  anisotropic: number([0, 2, 4, 8, 16], 16),
  sharpen: stepped(0, 100, 0),
  presentFilter: text(["bilinear", "sharp", "nearest", "fsr", "nis"], "bilinear"),
  fsrMode: text(["native", "quality", "balanced", "performance", "ultraperformance"], "quality"),
  textures: onUnlessFalse,
  textureLoading: text(["stage", "all", "play"], "stage"),
  hdModels: onUnlessFalse,
  battleLighting: onUnlessFalse,
  shaderWarmup: onUnlessFalse,

  // Sound
  volumeMaster: stepped(0, 100, 100),
  volumeMusic: stepped(0, 100, 100),
  volumeEffects: stepped(0, 100, 100),
  muteAlarm: onlyWhenTrue,
  cryVolumeOwn: onlyWhenTrue,
  volumeCries: stepped(0, 100, 100),

  // Controls
  keyBindings: normalizeKeys,
  padBindings: normalizePads,
  buttonPrompts: normalizeStyle,
  promptPad: normalizePad,
  stickDeadzone: stepped(0, 50, 10),
  triggerClick: stepped(10, 100, 85),
  rumbleStrength: stepped(0, 100, 100),
  cstickMove: onWhenTrue,
  padMode: text(["players", "single"], "players"),
  backgroundInput: onWhenTrue,

  // Game Boy Advance
  gbaTradeAnytime: onUnlessFalse,
  gbaAutoPower: onUnlessFalse,
  gbaVolume: stepped(0, 100, 100),

  // The launcher
  shareUsage: onUnlessFalse,
  discordPresence: onUnlessFalse,
  darkMode: onWhenTrue,
  autoUpdate: onUnlessFalse,
  updateChannel: normalizeChannel,
  offerLogReports: onUnlessFalse,
  autoBackups: onUnlessFalse,
};

type OwnSettings = { [Key in keyof typeof RULES]: ReturnType<(typeof RULES)[Key]> };

type GenerationSwitches = {
  generation4Pokemon: boolean;
  generation6Pokemon: boolean;
  generation7Pokemon: boolean;
};
const switchOf = (generation: number) => `generation${generation}Pokemon`;

/** The later generations' settings: the page's switches win over the list that older records have alone. */
function generationSettings(input: AnyRecord) {
  const switched = LATER_GENERATIONS.some((generation) => input[switchOf(generation)] !== undefined);
  const generationPokemon = switched
    ? LATER_GENERATIONS.filter((generation) => input[switchOf(generation)])
    : input.generationPokemon;
  const { battleRules, fairyType, mechanicChanges, learnsets } = input;
  const rules = normalizeGenerations({
    battleRules,
    generationPokemon,
    fairyType,
    mechanicChanges,
    learnsets,
  });
  const switches = Object.fromEntries(
    LATER_GENERATIONS.map((generation) => [
      switchOf(generation),
      rules.generationPokemon.includes(generation),
    ]),
  ) as GenerationSwitches;
  return { ...rules, ...switches };
}

/**
 * The whole record, built afresh from anything: what isn't recognised takes its default, and what
 * isn't known is dropped. The platform decides only the renderers there are.
 */
export function normalizeSettings(input: unknown = {}, platform?: string, arch?: string) {
  const from = recordOf(input);
  const { renderers } = platformInfo(platform, arch);
  const own = Object.fromEntries(
    Object.entries(RULES).map(([key, rule]) => [key, rule(from[key], from)]),
  ) as OwnSettings;
  const models = normalizeModelSources(from);
  const others = {
    renderer: renderers.find((renderer) => renderer === from.renderer) ?? (renderers[0] as Renderer),
    ...normalizeRandomizer(from),
    ...generationSettings(from),
    ...models,
    // For launchers from before the model sources, which knew this switch alone.
    pbrReplaceAll: models.ownModels === "pbr",
    graphicsPreset: from.graphicsPreset,
  };
  // Assigned, not spread into a new record: with this many keys that takes ten times as long.
  const settings = Object.assign(own, others);
  return Object.assign(settings, { graphicsPreset: reconcile(settings) });
}

/** Every choice the player made about the games and the launcher. */
export type Settings = ReturnType<typeof normalizeSettings>;

/** What the setup guide may set. The game reads each when it starts, so it can change while the game builds. */
const GUIDE_SETTINGS = [
  "generation4Pokemon",
  "generation6Pokemon",
  "generation7Pokemon",
  "battleRules",
  "randomizer",
  "randomizerShadow",
  "randomizerStarters",
  "randomizerTrainers",
  "randomizerGifts",
  "randomizerGen4",
  "randomizerGen5",
  "randomizerGen6",
  "randomizerGen7",
  "expAll",
  "healAfterBattle",
  "infiniteTms",
  "skipMovies",
  "chooseHero",
  "chooseStarters",
  "moveRelearner",
  "coop",
  "ownModels",
  "gen4Models",
  "laterModels",
] as const satisfies readonly (keyof Settings)[];

const rulesOf = (value: unknown) => numberOf(value) || 3;

/** The settings with the setup guide's choices taken over, and nothing else that came with them. */
export function withGuideSettings(settings: Settings, input: AnyRecord, platform?: string, arch?: string) {
  const given = GUIDE_SETTINGS.filter((key) => input[key] !== undefined);
  const next: Record<string, unknown> = {
    ...settings,
    ...Object.fromEntries(given.map((key) => [key, input[key]])),
  };
  const before = rulesOf(settings.battleRules);
  const after = rulesOf(next.battleRules);
  if (before !== after) {
    // New rules start from their preset; a Fairy type that came with the old ones goes with them.
    next.mechanicChanges = {};
    next.fairyType = after >= 6 || (before < 6 && settings.fairyType);
  }
  return normalizeSettings(next, platform, arch);
}

/** What the game is told of its trainers' difficulty; empty for the trainers as on the disc. */
export function difficultyValue(settings: Partial<Settings>): string {
  const { difficultyLevels, difficultyEvolve, difficultyTeam, difficultyShadows, difficultySets } = settings;
  if (!(difficultyLevels || difficultyEvolve || difficultyTeam || difficultyShadows || difficultySets))
    return "";
  return [
    difficultyLevels || 0,
    difficultyEvolve ? DIFFICULTY_EVOLVE_LEVEL : 0,
    difficultyTeam || 0,
    difficultyShadows || 0,
    settings.difficultyLevelsFrom === "party" ? 1 : 0,
    difficultySets ? 1 : 0,
  ].join(":");
}

/** Vulkan saved before Metal was offered was the default, not a choice. */
export function moveToMetal(settings: Settings, moved: boolean, platform?: string, arch?: string): Settings {
  const metal = platformInfo(platform, arch).renderers[0] === "metal";
  return metal && !moved && settings.renderer === "vulkan" ? { ...settings, renderer: "metal" } : settings;
}

/** Quick moves and status effects were off at first, so older records say so without anyone's choice. */
export const turnOnQuickBattles = (settings: Settings, done: boolean): Settings =>
  done ? settings : { ...settings, quickMoves: true, quickStatus: true };

/** The aura was on in its first builds. */
export const turnOffShadowAura = (settings: Settings, done: boolean): Settings =>
  done ? settings : { ...settings, shadowAura: false };
