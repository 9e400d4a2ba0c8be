/*
 * Registers the frame's part of each page drawing as soon as the module is imported, and exports
 * nothing. Every refresh hands its record to these callbacks, which update the version line, the
 * running task, the log and the failure message. Module variables remember what the previous
 * drawing saw, so that resetting a page, dropping a message or telling a trouble follows from a
 * change and not from every record.
 */
import type { StateRecord } from "../main/state-record.ts";
import type { Feature } from "../settings/games.ts";
import { element, setText } from "./dom.ts";
import { onDraw, onGameChange } from "./draw.ts";
import { resetLog } from "./log-drawer.ts";
import { dropAnswered, setMessage } from "./message-bar.ts";
import { currentPage, pages, showPage } from "./navigation.ts";
import { gameHas, underWay } from "./record.ts";
import { services } from "./services.ts";
import { renderActivity } from "./task-status.ts";

let pokedexKeyDrawn: string | null = null;

/** Pages that read the chosen game's disc start over when what they read has changed. */
function resetPages({ pokedexKey }: StateRecord): void {
  // Null means that no record has been drawn yet, so the first one only stores its key and resets
  // nothing.
  if (pokedexKeyDrawn !== null && pokedexKey !== pokedexKeyDrawn) {
    services.tekoPokedex.reset();
    services.tekoCustomize.reset();
    services.tekoPokemon.resetDex();
  }
  pokedexKeyDrawn = pokedexKey;
}

/** Everything marked with a feature that the chosen game lacks is gone from the page. */
function applyFeatureGate(record: StateRecord): void {
  for (const marked of document.querySelectorAll<HTMLElement>("[data-feature]")) {
    marked.classList.toggle("feature-off", !gameHas(record, marked.dataset.feature as Feature));
  }
  const page = pages[currentPage()];
  if ("feature" in page && !gameHas(record, page.feature)) showPage("play");
}

/**
 * With launcher 1.2.0, no binary and a repoError this gives "Launcher v1.2.0 · Game not found"; a
 * ready binary with an empty version gives "version unavailable".
 */
function versionSummary({ game, binaryReady, repoError }: StateRecord): string {
  const missing = repoError ? "not found" : "not installed";
  const version = binaryReady ? game.installedVersion || "version unavailable" : missing;
  return `Launcher v${game.launcherVersion} · Game ${version}`;
}

let troubleShown: string | null = null;
let wasUnderWay = false;

onDraw("log-reset", ({ logResetSequence }) => {
  if (Number.isFinite(logResetSequence)) resetLog(logResetSequence);
});
onGameChange(() => services.tekoJukebox.reset());
onDraw("chosen-game", resetPages);
onDraw("chosen-game", applyFeatureGate);
onDraw("platform", (record) => setText(element("platform-name"), record.platform.name));
onDraw("task", (record) => {
  const now = underWay(record);
  // Only the step from a task to none drops messages; records drawn while idle leave them alone.
  if (wasUnderWay && !now) dropAnswered();
  wasUnderWay = now !== null;
  renderActivity(now);
});
onDraw("versions", (record) => setText(element("version-summary"), versionSummary(record)));
// Why nothing can be kept, or a play started from outside opened the launcher instead: said once.
onDraw("direct-play-failure", ({ dataFolderTrouble, directPlayFailure }) => {
  const trouble = dataFolderTrouble ?? directPlayFailure;
  // A record without trouble does not clear troubleShown, so the same words coming back next stay
  // unsaid.
  if (!trouble || trouble === troubleShown) return;
  troubleShown = trouble;
  setMessage(trouble, true, trouble === dataFolderTrouble);
});
