import { homedir } from "node:os";
import { join } from "node:path";
import { app, protocol } from "electron";
import { chooseStartGame } from "../build/game-picker.ts";
import { removeOldVersionsInBackground } from "../build/old-versions.ts";
import { useGenerationData } from "../generations/data-files.ts";
import { endOnSigterm, steamRunsAppImage } from "../integrations/steam/steam-stop.ts";
import { takeSandboxNote } from "../integrations/steam/steam-system.ts";
import { setupAppUpdater } from "../integrations/updates/updater.ts";
import { setupTelemetry } from "../integrations/usage/usage.ts";
import { jukeboxStopWorker } from "../jukebox/lanes.ts";
import { tryDataFolder } from "../main/files/data-folder-trouble.ts";
import { attempt } from "../main/files/files.ts";
import { shippedFile, useFolders } from "../main/folders.ts";
import { flushPartialOutput, log } from "../main/logs/log.ts";
import { isOnlyLauncher } from "../main/only-launcher.ts";
import { copyScripts, removeOldUnpacked, root } from "../main/portable.ts";
import { exitDescription } from "../main/programs/exit-explanations.ts";
import { startOptions } from "../main/start-options.ts";
import { endTasksForQuit } from "../main/tasks/task-slots.ts";
import { replaceDefaultMenu } from "../main/window/menu.ts";
import { servePage } from "../main/window/page-origin.ts";
import { createWindow, mainWindow, showWindow } from "../main/window/window.ts";
import { endWorkers } from "../main/workers/workers.ts";
import { current } from "../online/battle/battle-record.ts";
import { endBattle } from "../online/battle/play-battle.ts";
import { stopTogether } from "../online/coop/story-coop.ts";
import { openAdoptLink } from "../play/adoption.ts";
import { playDirectly } from "../play/direct-play.ts";
import { TEXTURE_SCHEME } from "../pokedex/list-images.ts";
import { hdSpriteResponse } from "../pokedex/texture-scheme.ts";
import { useLauncherScripts } from "../port/launcher-scripts.ts";
import { loadConfig } from "../port/start-preferences.ts";
import { startShadowtrade } from "../trades/trade-timer.ts";
import { joinUp } from "./join-up.ts";
import { handlers, registerHandlers } from "./requests.ts";

const portable = root();
const options = startOptions(process.argv.slice(1));

takeSandboxNote();
// Where Chromium can't use the graphics driver, WebGL draws without it: slower, but models show.
app.commandLine.appendSwitch("enable-unsafe-swiftshader");
useLauncherFolders();
tryDataFolder();
protocol.registerSchemesAsPrivileged([
  { scheme: TEXTURE_SCHEME, privileges: { standard: true, secure: true } },
]);
joinUp();

if (isOpenToDebuggers()) {
  console.error("The launcher doesn't start with remote debugging.");
  app.exit(1);
} else if (isOnlyLauncher()) {
  app.on("second-instance", showWindow);
  replaceDefaultMenu();
  keepScripts();
  tellWhatGoesWrong();
  quitInOrder();
  app.whenReady().then(start).catch(giveUp);
} else {
  app.quit();
}

async function start(): Promise<void> {
  if (steamRunsAppImage(process.env)) endOnSigterm();
  // As its shortcuts say, so that Windows shows one button in the taskbar for all of it.
  if (process.platform === "win32") app.setAppUserModelId("launcher.quarn");
  await loadConfig();
  registerHandlers(handlers);
  servePage(join(__dirname, "page"));
  protocol.handle(TEXTURE_SCHEME, hdSpriteResponse);
  await chooseStartGame(options.game);
  if (options.play && (await playDirectly())) return app.quit();
  createWindow();
  // Not before: a Mac sends it at the start too, when the preferences aren't read and no window may be wanted.
  app.on("activate", () => {
    if (!mainWindow()) createWindow();
  });
  setupAppUpdater(join(__dirname, "updater.cjs"));
  setupTelemetry();
  startShadowtrade();
  void openAdoptLink();
  void removeOldVersionsInBackground();
  if (app.isPackaged && portable) void removeOldUnpacked(process.execPath);
}

/** Running on without a window, it would only keep every later start from opening one. */
function giveUp(error: Error): void {
  noteUncaught(error);
  app.exit(1);
}

/** Before anything reads the data folder: the single-instance lock is keyed on it too. */
function useLauncherFolders(): void {
  if (portable) {
    app.setPath("userData", portable);
    app.setPath("sessionData", join(portable, "browser"));
  }
  useFolders({
    data: app.getPath("userData"),
    resources: app.isPackaged ? process.resourcesPath : __dirname,
    workers: join(__dirname, "workers"),
    downloads: playersFolder("downloads"),
    documents: playersFolder("documents"),
  });
  useGenerationData(shippedFile("data"));
}

/** The system may have no such folder, such as when it lies on a drive that is away. */
function playersFolder(name: "downloads" | "documents"): string {
  return attempt(() => app.getPath(name)) ?? homedir();
}

/** Any program of this computer could drive the page through them, and with it the bridge. */
function isOpenToDebuggers(): boolean {
  return (
    app.isPackaged &&
    ["remote-debugging-port", "remote-debugging-pipe"].some((name) => app.commandLine.hasSwitch(name))
  );
}

/** A second start of the portable program deletes the folder that the first one runs from. */
function keepScripts(): void {
  if (app.isPackaged && portable) useLauncherScripts(copyScripts(shippedFile("scripts"), portable));
}

function noteUncaught({ stack, message }: Error): void {
  log(`Uncaught launcher error: ${stack || message}`);
  flushPartialOutput();
}

function tellWhatGoesWrong(): void {
  process.on("uncaughtExceptionMonitor", noteUncaught);
  process.on("warning", (warning) => log(`Launcher warning: ${warning.stack || warning.message}`));
  app.on("render-process-gone", (_event, _contents, { reason, exitCode }) =>
    log(`Launcher renderer ${reason}: ${exitDescription("Renderer", exitCode, null)}`),
  );
  app.on("child-process-gone", (_event, { type, name, reason, exitCode }) =>
    log(`Launcher ${type} process ${reason}: ${exitDescription(name || type, exitCode, null)}`),
  );
}

/** Who plays with this player hears it at once, and the battle's replay is kept as far as it went. */
function leaveRooms(): void {
  if (current.battle) endBattle(current.battle);
  stopTogether();
}

function quitInOrder(): void {
  app.on("window-all-closed", () => {
    if (process.platform !== "darwin") app.quit();
    // It holds the disc open, and with it the drive that the disc is on.
    else jukeboxStopWorker();
  });
  // Not before its windows have closed: one with unsaved changes may stay, and the launcher with it.
  app.on("will-quit", () => {
    leaveRooms();
    flushPartialOutput();
    endWorkers();
    endTasksForQuit();
  });
}
