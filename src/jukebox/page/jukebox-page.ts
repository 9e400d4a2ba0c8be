/** The Jukebox's page, in the launcher's window or as the whole of its own. */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { inJukeboxWindow, teko } from "../../page/bridge.ts";
import { element, onClick, setVisible } from "../../page/dom.ts";
import { onDraw } from "../../page/draw.ts";
import { needsDisc, pageFailed, pageWaiting } from "../../page/parts/page-states.ts";
import { current } from "../../page/record.ts";
import type { Snapshot } from "../snapshot.ts";
import type { Track } from "../tracks.ts";
import { wireChamber } from "./chamber/chamber-switch.ts";
import { favoritesTab, leaveListToOtherWindow } from "./list/favorites.ts";
import { choose, songTab } from "./list/song-tab.ts";
import { readOwnMusic } from "./player/own-music.ts";
import { carryOn, close, snapshot, watchEnd } from "./player/player.ts";
import { drawBar, drawPlace, wireBar } from "./player/player-bar.ts";
import { drawWith, forgetDisc, load, state, update } from "./state.ts";
import { visualizer } from "./visualizer.ts";

const TABS = [
  ["music", "Music"],
  ["sfx", "Sound effects"],
  ["favorites", "Favorites"],
] as const;
const EVERY_MS = { place: 250, endWatch: 100, report: 500 };

let showing = false;
/** The song that the list was last moved to: one that Next has reached may lie far from what is in sight. */
let inView: string | null = null;
/** The window that is closing has the songs of a disc that is no longer chosen. */
let dropHandoff = false;
const ignore = (): void => {};

function tabBar(tracks: readonly Track[]): TemplateResult {
  const offered = TABS.filter(([tab]) => tab !== "sfx" || tracks.some(({ kind }) => kind === "sfx"));
  const open = (tab: typeof state.tab) => {
    state.tab = tab;
    choose({ filter: "all" });
  };
  const stepTabs = ({ key }: KeyboardEvent) => {
    if (key !== "ArrowLeft" && key !== "ArrowRight") return;
    const at = offered.findIndex(([tab]) => tab === state.tab);
    open(offered.at((at + (key === "ArrowLeft" ? -1 : 1)) % offered.length)![0]);
    element(`jukebox-tab-${state.tab}`).focus();
  };
  return html`<div class="segments jukebox-tabs" role="tablist" aria-label="Jukebox" @keydown=${stepTabs}>
    ${offered.map(
      ([
        tab,
        label,
      ]) => html`<button id="jukebox-tab-${tab}" type="button" role="tab" aria-controls="jukebox-panel"
      aria-selected=${tab === state.tab} @click=${() => open(tab)}>${label}</button>`,
    )}
  </div>`;
}

function withoutList(): TemplateResult {
  if (!state.failure) return pageWaiting("Reading the songs from your disc…");
  if (current()?.config.rom || inJukeboxWindow()) return pageFailed(state.failure, load);
  return needsDisc({ text: "The Jukebox plays the game's music and sound effects from your own disc." });
}

function content(): TemplateResult {
  const { tracks, tab, notice, selected } = state;
  if (!tracks) return withoutList();
  // Without the player bar a notice has no other place.
  return html`${tabBar(tracks)}
    ${notice && selected === null ? html`<p class="note error" role="alert">${notice}</p>` : nothing}
    <div id="jukebox-panel" class="pane" role="tabpanel" aria-labelledby="jukebox-tab-${tab}">
      ${tab === "favorites" ? favoritesTab() : songTab(tracks, tab)}
    </div>`;
}

function draw(): void {
  document.documentElement.classList.toggle("jukebox-popped", state.popped);
  setVisible(element("jukebox-overlay"), !state.popped);
  setVisible(element("jukebox-away"), state.popped);
  if (showing) render(content(), element("jukebox-content"));
  drawBar();
  const row =
    showing && state.selected !== inView && element("jukebox-content").querySelector(".song.selected");
  if (row) {
    inView = state.selected;
    row.scrollIntoView({ block: "nearest" });
  }
}

export function show(): void {
  showing = true;
  if (state.popped) return;
  void load();
  draw();
  visualizer?.show();
}

/** The music plays on, and its bar stays under every page. */
export function hide(): void {
  showing = false;
  visualizer?.hide();
}

/** Another game was chosen. */
export function reset(): void {
  if (state.popped) {
    dropHandoff = true;
    teko.jukeboxWindowClose().catch(ignore);
  }
  close();
  visualizer?.reset();
  forgetDisc();
  choose({ typed: "", filter: "all" });
  if (showing && !state.popped) void load();
}

export function windowChanged(open: boolean, handoff: Snapshot | null): void {
  const focused = element("page-jukebox").contains(document.activeElement);
  update({ popped: open });
  if (focused) element(open ? "jukebox-bring-back" : "jukebox-pop-out").focus();
  if (open) {
    leaveListToOtherWindow();
    close();
    visualizer?.hide();
    return;
  }
  // The other window may have changed the favourites: a save from the list held here would undo that.
  const { tab } = state;
  forgetDisc();
  if (!dropHandoff) state.tab = tab;
  if (showing) show();
  if (!dropHandoff) void carryOn(handoff);
  dropHandoff = false;
}

drawWith(draw);
wireBar();
wireChamber();
onClick("jukebox-pop-out", () => void teko.jukeboxWindowOpen(snapshot()).catch(ignore));
onClick("jukebox-bring-back", () => void teko.jukeboxWindowClose().catch(ignore));
teko.onJukeboxStop(close);
addEventListener("focus", readOwnMusic);
setInterval(drawPlace, EVERY_MS.place);
setInterval(watchEnd, EVERY_MS.endWatch);

let disc = current()?.config.rom;
onDraw("locations", ({ config }) => {
  if (config.rom !== disc && showing && state.failure) void load();
  disc = config.rom;
});

if (inJukeboxWindow()) {
  teko.jukeboxWindowTake().then(carryOn, ignore);
  const report = () => void teko.jukeboxWindowReport(snapshot()).catch(ignore);
  setInterval(report, EVERY_MS.report);
  // What was paused since the last one must not play on in the launcher.
  addEventListener("pagehide", report);
}
