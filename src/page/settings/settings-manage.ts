/*
 * Shows how the installed game, its disc, textures, versions and crash reports stand, and connects
 * the buttons that act on them. The render functions take the record and write the page from it,
 * so they can run again with each newer one. Clicks go the other way, through tables from button
 * id to action or opener, or to the services object. While the record has an active task, buttons
 * that would start another are disabled.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { type ActionMethod, runAction } from "../actions.ts";
import { teko } from "../bridge.ts";
import { button, element, onClick, setAttribute, setDisabled, setText, setVisible } from "../dom.ts";
import { setConsoleOpen, showActivityLog } from "../log-drawer.ts";
import { showError } from "../message-bar.ts";
import { offerManualReport } from "../report-dialog.ts";
import { services } from "../services.ts";
import { noteOf } from "./settings-controls.ts";

/** The buttons of Manage game that run an action as it is. */
const ACTIONS: Record<string, ActionMethod> = {
  "play-installed": "play",
  "play-previous": "playPrevious",
  rebuild: "build",
  "choose-repo": "chooseRepo",
  "choose-rom": "chooseRom",
  "remove-build-tools": "removeBuildTools",
};

/** Those whose findings stand in the activity log, which opens for them. */
const LOGGED_ACTIONS: Record<string, ActionMethod> = { "clean-preview": "cleanPreview", clean: "clean" };

/** Buttons that open a folder or a page outside the launcher. */
const OPENERS: Record<string, () => Promise<unknown>> = {
  "open-languages": () => teko.openLanguages(),
  "open-custom-textures": () => teko.openCustomTextures(),
  "open-crash-reports": () => teko.openCrashReports(),
  "send-logs": offerManualReport,
};

/**
 * The order of the tests matters: an error hides everything else, then come the cases without an
 * installed game, and the last two lines can count on one. With nothing installed and version 1.2
 * available, it says that Game 1.2 will be installed during setup.
 */
function versionNote({ binaryReady, game, repoError }: StateRecord): string {
  if (repoError) return repoError;
  if (!binaryReady && !game.availableVersion) return "No version of this game is available yet.";
  if (!binaryReady) return `Game ${game.availableVersion} will be installed during setup.`;
  if (!game.needsUpdate) return "Your game is up to date.";
  return `Game ${game.availableVersion} is ready to set up. Your current version stays available until setup succeeds.`;
}

/** The game's versions, its files and what can be done about them. */
export function renderManageGame(record: StateRecord): void {
  const { active, repoReady, romReady, romError, binaryReady, game, tools, config } = record;
  const busy = active !== null;
  setText(element("version-note"), versionNote(record));
  setDisabled(button("update-port"), busy || !repoReady);
  // Offered only when there is something to set up first, an update or the HD visuals, and the
  // player may want to play what is already installed instead.
  setVisible(button("play-installed"), binaryReady && (game.needsUpdate || !record.hdVisualsReady));
  setDisabled(button("play-installed"), busy || !romReady || services.setupPending());
  setVisible(button("play-previous"), game.previousReady);
  // Also for a game that is gone: the failed start of one that a virus scanner took sends the player here.
  setVisible(element("rebuild-row"), repoReady && config.completedSetup && romReady);
  // A portable launcher keeps everything in its own folder.
  setVisible(button("choose-repo"), !record.portable);
  // These wait only for the running task, not for repoReady, so a folder or a disc can still be
  // chosen when the current one isn't usable.
  for (const id of ["play-previous", "rebuild", "choose-repo", "choose-rom"]) setDisabled(button(id), busy);

  // An error takes the place of the path, in the text and the tooltip alike. With neither, the
  // text says that no file is selected and the title is null.
  const disc = romError || config.rom;
  setText(element("settings-repo"), config.repo);
  setAttribute(element("settings-repo"), "title", config.repo);
  setText(element("settings-rom"), disc || "No disc file selected");
  setAttribute(element("settings-rom"), "title", disc || null);
  element("settings-rom").classList.toggle("error", romError !== "");
  for (const id of ["clean-preview", "clean"]) setDisabled(button(id), busy || !repoReady);

  // Hidden where there is nothing for the launcher to remove: on other systems, and when the
  // player uses their own tools.
  setVisible(element("build-tools-row"), record.platform.id === "windows" && tools.mode !== "own");
  setText(
    element("build-tools-note"),
    tools.ready
      ? "Only needed to build the game, which plays without them. Removing them frees a few GB; the launcher downloads them again the next time it builds or sets up the game."
      : "Not downloaded. The launcher downloads them the next time it builds or sets up the game.",
  );
  // Stays locked until a game is installed, even with the tools there, because building one still
  // needs them.
  setDisabled(button("remove-build-tools"), busy || !tools.ready || !binaryReady);
}

/**
 * Decimal gigabytes, rounded up to a tenth so that the space asked for is never too small:
 * 1,234,567,890 bytes is 12.3 tenths, becomes 13 and reads "1.3". The toFixed keeps the zero in
 * "2.0".
 */
const gigabytes = (bytes: number) => (Math.ceil(bytes / 1e8) / 10).toFixed(1);

/**
 * With the switch off, the sentence about when the download happens is left out and only the sizes
 * remain. The free space is the download plus the unpacked files, as both count towards it: 3 GB
 * that unpack to 5 GB ask for 8.0 GB.
 */
function texturesNote({ texturesInstalled, texturePack, binaryReady }: StateRecord, on: boolean): string {
  if (texturesInstalled) return on ? "HD textures are ready." : "Already downloaded. Turn on to use them.";
  const { size, unpacked } = texturePack;
  // A size of zero or none at all means there is no pack to offer, so no sizes are worked out.
  if (!size) return "HD textures aren't available yet.";
  const when = binaryReady
    ? "Close Settings and choose Finish HD setup. "
    : "HD textures will download during setup. ";
  return `${on ? when : ""}About ${gigabytes(size)} GB to download; allow ${gigabytes(size + unpacked)} GB of free space for setup.`;
}

export function renderOffers({ active, platform }: StateRecord): void {
  setDisabled(button("open-guide"), active !== null);
  setVisible(button("settings-mac-help"), platform.id === "macos");
}

/** Whether the HD textures are there, beside their switch. */
export function renderTextures(record: StateRecord): void {
  const on = Boolean(record.config.settings.textures);
  const badge = element("textures-badge");
  setText(badge, record.texturesInstalled ? "Installed" : "Not installed");
  badge.classList.toggle("good", record.texturesInstalled);
  // Missing textures are only worth a warning when the switch asks for them; otherwise the badge
  // stays neutral.
  badge.classList.toggle("warning", !record.texturesInstalled && on);
  setText(noteOf("textures"), texturesNote(record, on) + services.modelTexturesNote(record));
}

export function renderVersions({ game, binaryReady, repoError, tools }: StateRecord): void {
  setText(element("version-launcher"), `v${game.launcherVersion}`);
  // An installed game can lack a version, and an empty one counts as lacking too. Without a game,
  // an error decides between "Not found" and "Not installed".
  const installed = binaryReady
    ? game.installedVersion || "Version unavailable"
    : repoError
      ? "Not found"
      : "Not installed";
  setText(element("version-installed"), installed);
  setText(element("version-available"), game.availableVersion ?? "Not available yet");
  // Hidden when it would only repeat the installed version.
  setVisible(element("version-available-row"), game.availableVersion !== game.installedVersion);
  setText(element("version-tools"), game.toolVersion ?? "");
  // Tools count as downloaded when either flag is set, so this can say so while tools.ready is
  // still false.
  const there = tools.ready || tools.privateInstalled ? "Downloaded" : "Not downloaded";
  // Mentioned only when the game was built with other tools than the current ones: with 5 and 6
  // the note reads "Downloaded · Game built with 5". An empty list adds neither words nor a
  // separator.
  const builtWith =
    game.installedToolVersion && game.installedToolVersion !== game.toolVersion
      ? [`Game built with ${game.installedToolVersion}`]
      : [];
  setText(
    element("version-tools-note"),
    [tools.mode === "own" ? "Your MSYS2" : there, ...builtWith].join(" · "),
  );
}

export function renderCrashReports({ crashReports }: StateRecord): void {
  const { count, newest, folder } = crashReports;
  const reports = count === 1 ? "One report" : `${count} reports`;
  // The date is worked out only when there are reports, so the fallback to 0 doesn't show as a
  // date in the empty case.
  setText(
    element("crash-reports-note"),
    count > 0
      ? `${reports} from the game, the newest from ${new Date(newest ?? 0).toLocaleString()}. They stay on this computer until you share one.`
      : `None so far. If the game crashes, its report is saved in ${folder}.`,
  );
  setDisabled(button("copy-crash-report"), count === 0);
}

async function copyCrashReport(): Promise<void> {
  await teko.copyCrashReport();
  // Reached only once the copy has succeeded. A failure skips it and goes to the caller, which
  // shows the error.
  setText(element("crash-reports-result"), "Copied.");
}

export function wireManageGame(): void {
  for (const [id, method] of Object.entries(ACTIONS)) onClick(id, () => runAction(method));
  for (const [id, method] of Object.entries(LOGGED_ACTIONS)) {
    onClick(id, () => {
      // Opened before the action starts, so that its findings are in view from the first line.
      setConsoleOpen(true);
      runAction(method);
    });
  }
  // A click handler has no one to return a promise to, so a rejected opener is caught here and
  // shown as a message.
  for (const [id, open] of Object.entries(OPENERS)) onClick(id, () => void open().catch(showError));
  onClick("copy-crash-report", () => void copyCrashReport().catch(showError));
  onClick("settings-activity", showActivityLog);
  // The arrow looks the function up at the click, not while wiring, so services may be filled in
  // later.
  onClick("open-guide", () => services.openGuide());
  onClick("settings-mac-help", () => services.openMacHelp());
}
