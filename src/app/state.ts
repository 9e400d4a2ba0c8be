import { existsSync } from "node:fs";
import { shownPathProblem } from "../build/build-folder.ts";
import { hdVisualsReady } from "../build/hd-visuals.ts";
import { buildToolsFolder, repoProblem, toolsStatus } from "../build/tools/prepare-tools.ts";
import { appUpdate } from "../integrations/updates/app-update.ts";
import { otherGameState } from "../integrations/updates/other-game.ts";
import { usageCount } from "../integrations/usage/usage.ts";
import { dataFolderTrouble } from "../main/files/data-folder-trouble.ts";
import { attempt } from "../main/files/files.ts";
import { launcherVersion } from "../main/launcher.ts";
import { activityLog } from "../main/logs/log.ts";
import { withoutLogins } from "../main/logs/redact.ts";
import {
  activeGame,
  binaryOf,
  config,
  portableRoot,
  setupGuideDue,
  supports,
  unreadPreferences,
} from "../main/preferences.ts";
import { pinnedRelease } from "../main/releases.ts";
import { summary as crashSummary, directory } from "../main/reports/crash-reports.ts";
import { openglOffer } from "../main/reports/opengl-offer.ts";
import { reportOffer } from "../main/reports/report-offer.ts";
import { activityState } from "../main/tasks/task-slots.ts";
import { onlineState } from "../online/online-state.ts";
import { dollIconsReady } from "../packs/models/made-looks.ts";
import { pbrState, usumState } from "../packs/models/source-state.ts";
import { gameLeftRunning } from "../play/adoption.ts";
import { directPlayFailure } from "../play/direct-play.ts";
import { listKey } from "../pokedex/list/list-key.ts";
import { settingsRun } from "../pokedex/list/settings-ways.ts";
import { gbaStatus } from "../pokemon/gba/gba-link.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { binaryReady, isPort } from "../port/checkout.ts";
import { validateRom } from "../port/disc-check.ts";
import { gameReadsLanguages, languageFolder } from "../port/languages/ensure-language.ts";
import { catalogFor, choices } from "../port/languages/language-packs.ts";
import { currentSource, updateWaits } from "../port/source/source-tasks.ts";
import { teamDisc } from "../port/team-disc.ts";
import { texturePack, texturePackInstalled } from "../port/textures/texture-packs.ts";
import { toolsetFor } from "../port/versions/tool-catalog.ts";
import { installed } from "../port/versions/versions.ts";
import { savesState } from "../saves/saves-state.ts";
import { type GameId, summary } from "../settings/games.ts";
import { platformInfo } from "../settings/platform.ts";
import { randomizerState } from "../story/runs/randomizer-state.ts";
import { inTradeRoom, unreadTrades } from "../trades/trades.ts";

/** The disc check's sentence; empty for a disc that passes, and while none is chosen. */
function discProblem(disc: string, game: GameId): string {
  if (!disc) return "";
  try {
    validateRom(disc, game);
    return "";
  } catch (error) {
    return (error as Error).message;
  }
}

function gameState() {
  const game = activeGame();
  const release = pinnedRelease(game.id);
  return {
    ...summary(game.id),
    release: {
      repository: release?.repository ?? "",
      branch: release?.branch ?? "",
      decompRepository: release?.decompRepository ?? "",
    },
  };
}

function discState() {
  const { rom, game } = config;
  const romError = discProblem(rom, game);
  const romReady = rom !== "" && romError === "";
  const teamDiscReady = game === "colosseum" ? romReady : attempt(teamDisc) !== null;
  return { romReady, romError, teamDiscReady };
}

/** What the chosen game's checkout holds; all of it false without one. */
function checkoutState(repoReady: boolean) {
  const { repo, settings, game } = config;
  const can = repoReady ? onlineFeatures(repo) : null;
  const pack = texturePack(game);
  return {
    repoReady,
    repoError: repoReady ? "" : repoProblem(),
    binaryReady: repoReady && existsSync(binaryOf(repo)),
    hdVisualsReady: repoReady && hdVisualsReady(repo, settings),
    texturesInstalled: repoReady && supports("hdTextures") && texturePackInstalled(repo, game),
    texturePack: { size: (pack?.size ?? 0) + (pack?.patch?.size ?? 0), unpacked: pack?.unpacked ?? 0 },
    languages: choices(languageFolder(), catalogFor(game), settings.language),
    languageCatalog: catalogFor(game).length > 0,
    languagesReady: repoReady && supports("languagePacks") && gameReadsLanguages(repo),
    randomizerGenerations: can?.randomizerGenerations ?? false,
    randomizerGen6: can?.randomizerGen6 ?? false,
    randomizerGen7: can?.randomizerGen7 ?? false,
    randomizerPacks: can?.randomizerPacks ?? false,
    randomizerNoRepeats: can?.randomizerNoRepeats ?? false,
    randomizerBaseForms: can?.randomizerBaseForms ?? false,
  };
}

function versionsState(repoReady: boolean, isBuilt: boolean) {
  const built = isBuilt ? installed(config.repo) : null;
  return {
    launcherVersion: launcherVersion(),
    availableVersion: currentSource()?.version ?? null,
    installedVersion: built?.gameVersion ?? null,
    installedToolVersion: built?.toolVersion ?? null,
    toolVersion: toolsetFor(),
    needsUpdate: repoReady && updateWaits(),
    previousReady: binaryReady(config.previousInstall?.repo, config.game),
  };
}

/** The one record the page draws itself from, built afresh whenever it is asked for. */
export function state() {
  const checkout = checkoutState(isPort(config.repo, config.game));
  // The page is shown no login that a repository's address holds.
  const shown = withoutLogins(config);
  const { gameSource } = shown;
  const disc = discState();
  const [pbr, usum] = [pbrState(), usumState()];
  const run = settingsRun();
  return {
    /** Tells this run of the launcher from every other. */
    startedAt: performance.timeOrigin,
    config: shown,
    platform: platformInfo(),
    setupGuideDue: setupGuideDue(),
    currentGame: gameState(),
    portable: portableRoot() !== null,
    ...disc,
    dollIconsDue: supports("generations") && disc.romReady && !dollIconsReady(),
    ...checkout,
    pathProblem: shownPathProblem(),
    toolsFolder: buildToolsFolder(),
    tools: toolsStatus(),
    gameSource: gameSource && { override: gameSource.override, version: gameSource.resolved.version },
    game: versionsState(checkout.repoReady, checkout.binaryReady),
    active: activityState(),
    gameFromBefore: gameLeftRunning(),
    logs: activityLog.snapshot(),
    logResetSequence: activityLog.resetSequence(),
    ...savesState(),
    ...randomizerState(checkout.repoReady, run),
    pbr,
    usum,
    pokedexKey: listKey(run, [pbr.made, usum.made]),
    crashReports: crashSummary(directory()),
    directPlayFailure: directPlayFailure(),
    // The trades can wait while the player reads why their game didn't start.
    dataFolderTrouble:
      dataFolderTrouble ?? unreadPreferences() ?? (directPlayFailure() ? null : unreadTrades()),
    reportOffer: reportOffer(),
    openglOffer: openglOffer(),
    usage: usageCount(),
    gba: gbaStatus(),
    online: onlineState(),
    inTradeRoom: inTradeRoom(),
    appUpdate: appUpdate(),
    otherGame: otherGameState(),
  };
}

declare module "../main/state-record.ts" {
  interface StateRecord extends ReturnType<typeof state> {}
}
