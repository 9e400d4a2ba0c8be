/*
 * Builds a complete `StateRecord` for tests, so that a test names just the parts it cares about.
 * `stateRecord` lays what it is given over defaults: `config` and `game` are merged field by
 * field, `settings` go through `normalizeSettings`, and whatever else is named replaces its whole
 * top-level entry. `NO_DISC`, `NO_ROM` and `ONLINE` are the defaults for the model sources and
 * online play, and a test can spread one to alter a few fields. Records hold these constants by
 * reference, so copy them instead of changing them in place.
 */
import type { Preferences } from "../../src/main/preferences.ts";
import type { StateRecord } from "../../src/main/state-record.ts";
import { normalize as rulesOf } from "../../src/rules/formats.ts";
import { loadGames } from "../../src/settings/game-fields.ts";
import { type GameId, summary } from "../../src/settings/games.ts";
import { normalize as normalizeOnline } from "../../src/settings/online-setup.ts";
import { normalizeSettings } from "../../src/settings/settings.ts";

/**
 * `config` and `game` are taken out of the record's type and added back as partial ones, because
 * these two are merged. Other keys must be given whole: `game: { needsUpdate: true }` keeps the
 * default versions, while a `pbr` has to bring its every required field.
 */
type Parts = Partial<Omit<StateRecord, "config" | "game">> & {
  game?: Partial<StateRecord["game"]>;
  /** The chosen game. */
  chosen?: GameId;
  /**
   * Raw values under unchecked names; `normalizeSettings` turns them into the record's settings,
   * for Linux on x64.
   */
  settings?: Record<string, unknown>;
  /**
   * Spread last into the finished config, so it also wins over the fields from `loadGames`: `{
   * rom: "", completedSetup: false }` takes the disc and the finished setup away again. A
   * `settings` given in here replaces the normalized ones as it stands.
   */
  config?: Partial<Preferences>;
};

/**
 * A whole state record as the main process makes it on Linux: the game built from a good disc, nothing
 * running. Say only what a test is about.
 */
export function stateRecord({
  chosen = "colosseum",
  settings,
  config,
  game,
  ...rest
}: Parts = {}): StateRecord {
  // The folders for tools, backups and both games are derived from this one, and its form matches
  // the `linux` platform below.
  const home = "/home/rei/.config/Quarn Launcher";
  // `defaultRepo` gives each game its own folder: `xd` gets one ending in `/game-xd`, and any
  // other id one ending in `/game`.
  const games = loadGames(
    {
      game: chosen,
      rom: "/home/rei/Games/Pokémon Colosseum.iso",
      completedSetup: true,
      games: { xd: { rom: "/home/rei/Games/Pokémon XD.iso", completedSetup: true } },
    },
    { defaultRepo: (id) => `${home}/${id === "xd" ? "game-xd" : "game"}` },
  );
  // The order of the spreads decides who wins: `games` opens `config` so that later entries
  // override it, and `rest` closes the record so that a test can replace any default. The
  // constants named here are set further down, so the function can't be called until this module
  // has been evaluated.
  return {
    startedAt: 0,
    config: {
      ...games,
      pbrDisc: "",
      usumRom: "",
      ecardFolder: "",
      settings: normalizeSettings(settings, "linux", "x64"),
      quickBattlesOn: true,
      shadowAuraOff: true,
      movedToMetal: false,
      setupGuideVersion: 1,
      changelogSeen: null,
      changelogBetaSeen: null,
      installId: "5f0c3d5e-1d0b-4c5f-9a53-1c2f6a0e7b11",
      online: normalizeOnline(),
      gba: { bios: "", sockets: {} },
      bonusDisc: "",
      jirachiTrainers: [],
      jirachiSaves: {},
      launcherWindow: "normal",
      lastFolders: {},
      together: { code: "", listed: false },
      ...config,
    },
    platform: { name: "Linux", id: "linux", renderers: ["vulkan", "opengl"] },
    setupGuideDue: false,
    currentGame: {
      ...summary(chosen),
      release: { repository: "https://code.invalid/port", branch: "main", decompRepository: "" },
    },
    repoReady: true,
    repoError: "",
    portable: false,
    pathProblem: null,
    toolsFolder: `${home}/build-tools`,
    romReady: true,
    romError: "",
    teamDiscReady: true,
    hdVisualsReady: true,
    texturesInstalled: true,
    texturePack: { size: 2_340_000_000, unpacked: 5_100_000_000 },
    languages: [{ code: "en", name: "English", installed: true }],
    languageCatalog: true,
    languagesReady: true,
    binaryReady: true,
    tools: { ready: true, mode: "private", privateInstalled: true },
    gameSource: null,
    game: {
      launcherVersion: "1.0.0",
      availableVersion: "2026.11.17.1",
      installedVersion: "2026.11.17.1",
      installedToolVersion: "2026.10.1",
      toolVersion: "2026.10.1",
      needsUpdate: false,
      previousReady: false,
      ...game,
    },
    active: null,
    gameFromBefore: null,
    logs: [],
    logResetSequence: -1,
    saveDirectory: "/home/rei/.local/share/colosseum/saves",
    backupDirectory: `${home}/backups`,
    saveSlots: [],
    saveSlotsSupported: true,
    backups: [],
    crashReports: { folder: "/home/rei/.local/share/colosseum/crashes", count: 0, newest: null },
    directPlayFailure: null,
    dataFolderTrouble: null,
    reportOffer: null,
    openglOffer: null,
    usage: null,
    otherGame: null,
    appUpdate: {
      state: "current",
      kind: "auto",
      version: null,
      percent: null,
      message: "Launcher is up to date.",
    },
    randomizerGenerations: true,
    randomizerGen6: true,
    randomizerGen7: true,
    randomizerPacks: true,
    randomizerNoRepeats: true,
    randomizerBaseForms: true,
    randomizerSave: { exists: false, run: null },
    randomizerReady: true,
    randomizerApply: null,
    dollIconsDue: false,
    pbr: NO_DISC,
    usum: NO_ROM,
    pokedexKey: "",
    gba: { bios: null, sockets: {}, ready: false, backupFolder: `${home}/backups/GBA saves` },
    online: ONLINE,
    inTradeRoom: false,
    ...rest,
  };
}

/**
 * Spread first into both sources below, so their own fields come on top. The spread is shallow:
 * both share the one `textures` object.
 */
const NO_MODELS = {
  supported: true,
  choice: null,
  wanted: 0,
  made: 0,
  outdated: 0,
  noCry: 0,
  cries: true,
  textures: { installed: false, size: 0, wanted: false },
};

/** The record's two sources of models, with no file chosen. */
export const NO_DISC: StateRecord["pbr"] = {
  ...NO_MODELS,
  disc: "",
  discFound: false,
  discProblem: "",
  replaceAll: false,
  ownModels: true,
  ownCount: 386,
  generationCount: 0,
  generation4Count: 107,
};
/**
 * To alter it in a record, pass `usum: { ...NO_ROM, rom: "/some/file" }`, since `stateRecord`
 * replaces the entry whole.
 */
export const NO_ROM: StateRecord["usum"] = {
  ...NO_MODELS,
  rom: "",
  romFound: false,
  romProblem: "",
  outdatedForms: 0,
  megaEffect: false,
};

/**
 * Used for both the player's own build and the `build` beside it in `ONLINE`, so that the two stay
 * equal.
 */
const BUILD = "colosseum-battle-3";

/** A game that can do all there is online, and a player without parties. */
export const ONLINE: StateRecord["online"] = {
  setup: normalizeOnline(),
  mine: {
    build: BUILD,
    version: "2026.1.1",
    launcher: "1.0.0",
    battle: 3,
    waiting: { launcher: false, game: true },
  },
  story: {
    error: null,
    supported: true,
    trainer: null,
    leftOut: 0,
    packsLeftOut: 0,
    crossLeftOut: [],
    members: [],
  },
  ready: null,
  build: BUILD,
  crossBuild: null,
  result: null,
  game: "Colosseum",
  battle: null,
  rulesSupported: true,
  timersSupported: true,
  fairySupported: true,
  mechanicsSupported: true,
  platinumSupported: true,
  crossPlatinumSupported: true,
  spectateSupported: true,
  replaysSupported: true,
};

/** A room with two players in it, none of whose games runs now. */
export const BATTLE: NonNullable<StateRecord["online"]["battle"]> = {
  status: "picking",
  role: "host",
  code: "KQ7-M2D",
  rules: rulesOf({ format: "hoenn" }),
  bestOf: 1,
  game: 1,
  wins: [0, 0],
  side: 0,
  opponent: "Bob",
  players: null,
  peerLost: false,
  offline: false,
  taskFirst: false,
  watchers: 0,
  preview: null,
};
