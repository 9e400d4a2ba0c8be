import type { MacReport } from "../build/tools/mac-report.ts";
import type { AppUpdate } from "../integrations/updates/app-update.ts";
import type { OtherGame } from "../integrations/updates/other-game.ts";
import type { OnlineState } from "../online/online-state.ts";
import type { PbrState, UsumState } from "../packs/models/source-state.ts";
import type { GbaStatus } from "../pokemon/gba/link.ts";
import type { PathProblem } from "../port/path-problems.ts";
import type { SaveSummary } from "../saves/stamps/run-stamp.ts";
import type { GameId } from "../settings/games.ts";
import type { Platform } from "../settings/platform.ts";
import type { ActivityEntry } from "./logs/activity-log.ts";
import type { Preferences } from "./preferences.ts";

/** What the page is told about the work under way. */
export type TaskRecord = {
  label: string;
  detail: string;
  /** 0 to 100, or null when there is no measure. */
  percent: number | null;
  /** Milliseconds since the epoch. */
  startedAt: number;
  canStop?: boolean;
};

export type WindowState = { fullscreen: boolean; maximized: boolean; minimized: boolean };

export type GameSummary = {
  id: GameId;
  list: { id: GameId; name: string; shortName: string }[];
  name: string;
  shortName: string;
  title: string;
  discId: string;
  features: Record<string, boolean>;
  release: { repository: string; branch: string; decompRepository: string };
};

export type ToolsStatus = {
  ready: boolean;
  /** `private`: the launcher's own tools; `own`: the player's; `missing`: none yet. */
  mode: "private" | "own" | "missing";
  privateInstalled?: boolean;
  /** On a Mac: Apple's own tools are there. */
  appleReady?: boolean;
} & Partial<Omit<MacReport, "ready" | "mode">>;

export type LanguageChoice = {
  code: string;
  name: string;
  installed?: boolean;
  local?: boolean;
  missing?: boolean;
};

export type SaveSlot = {
  slot: number;
  active: boolean;
  hasSave: boolean;
  savedAt: string | number | null;
  trainer?: string;
  randomized?: boolean;
  party?: { name: string; level: number }[];
};

export type SaveBackup = { id: string; reason: string; createdAt: string; count: number; source: string };

export type CrashReports = { folder: string; count: number; newest: number | null };
export type ReportOffer = {
  id: string;
  kind: "crash" | "step" | "manual";
  /** The failed task's label. */
  label: string;
  message: string;
  game: string;
  crashReport: boolean;
  /** The session log's size in bytes. */
  logSize: number;
};
export type OpenglOffer = { id: string; message: string; again: "play" | "playPrevious" | null };

export type GameVersions = {
  launcherVersion: string;
  availableVersion: string | null;
  installedVersion: string | null;
  installedToolVersion: string | null;
  toolVersion: string | null;
  needsUpdate: boolean;
  previousReady: boolean;
};

/** The one record the page draws itself from. */
export type StateRecord = {
  config: Preferences;
  platform: Platform;
  setupGuideDue: boolean;
  currentGame: GameSummary;
  repoReady: boolean;
  portable: boolean;
  pathProblem: PathProblem | null;
  toolsFolder: string;
  romReady: boolean;
  romError: string;
  teamDiscReady: boolean;
  hdVisualsReady: boolean;
  texturesInstalled: boolean;
  texturePack: { size: number; unpacked: number };
  languages: LanguageChoice[];
  languageCatalog: boolean;
  languagesReady: boolean;
  binaryReady: boolean;
  tools: ToolsStatus;
  gameSource: { override: unknown; version: string } | null;
  game: GameVersions;
  active: TaskRecord | null;
  logs: ActivityEntry[];
  logResetSequence: number;
  saveDirectory: string;
  backupDirectory: string;
  saveSlots: SaveSlot[];
  saveSlotsSupported: boolean;
  backups: SaveBackup[];
  crashReports: CrashReports;
  directPlayFailure: string | null;
  reportOffer: ReportOffer | null;
  openglOffer: OpenglOffer | null;
  usage: { online: number; playing: number } | null;
  /** What the installed game's randomizer can do. */
  randomizerGenerations: boolean;
  randomizerGen6: boolean;
  randomizerGen7: boolean;
  randomizerPacks: boolean;
  randomizerNoRepeats: boolean;
  randomizerBaseForms: boolean;
  dollIconsDue: boolean;
  pbr: PbrState;
  usum: UsumState;
  otherGame: OtherGame | null;
  appUpdate: AppUpdate;
  randomizerSave: SaveSummary;
  randomizerReady: boolean;
  randomizerApply: { revert: boolean; from: string; to: string } | null;
  online: OnlineState;
  gba: GbaStatus;
};
