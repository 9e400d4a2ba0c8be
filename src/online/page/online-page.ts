/** The Online page's frame: its three modes, with the battle under way above whichever shows. */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { cache } from "lit-html/directives/cache.js";
import { teko } from "../../page/bridge.ts";
import { element } from "../../page/dom.ts";
import { onDraw, onGameChange } from "../../page/draw.ts";
import { currentPage } from "../../page/navigation.ts";
import { drawingOnce } from "../../page/parts/made-dialog.ts";
import { pageWaiting } from "../../page/parts/page-states.ts";
import { loadTeamData } from "../../teams/page/team-data.ts";
import type { OnlineState } from "../online-state.ts";
import { battleBanner } from "./battle/banner.ts";
import { followPreview } from "./battle/team-preview.ts";
import { pressButton } from "./buttons-and-fields.ts";
import { askTogether, coopBadge, coopMode, takeTogether } from "./coop/coop-mode.ts";
import { clearWords, drawWith, held, type Mode, redraw, takeState } from "./page-state.ts";
import { partiesPane } from "./parties/party-cards.ts";
import { takeDrops } from "./replays/replay-drops.ts";
import { loadReplays, replaysMode } from "./replays/replay-list.ts";
import { poll } from "./rooms/lobbies.ts";
import { roomsBadge, roomsPane } from "./rooms/room-list.ts";
import { optionsPane } from "./rooms/room-options.ts";

const battlesMode = (state: OnlineState) =>
  html`<div class="online-battles">
    ${partiesPane(state)}
    <div class="online-rooms-side">${roomsPane(state)}${optionsPane(state)}</div>
  </div>`;

/**
 * `badge` is asked for again at each drawing of the tabs, so it must be cheap and may give
 * nothing.
 */
type ModeView = {
  name: string;
  subtitle: string;
  badge?(): unknown;
  panel(state: OnlineState): TemplateResult;
};

const MODES: Record<Mode, ModeView> = {
  coop: {
    name: "Co-op Story",
    subtitle:
      "Play the story with a friend by code, join an open public co-op room, or play locally in split-screen.",
    badge: coopBadge,
    panel: coopMode,
  },
  battles: {
    name: "Battles",
    subtitle: "Build a party, then open a room or join one and battle another player.",
    badge: roomsBadge,
    panel: battlesMode,
  },
  replays: {
    name: "Replays",
    subtitle: "Watch saved online battles or open a replay file someone sent you.",
    panel: replaysMode,
  },
};
const MODE_ORDER: readonly Mode[] = ["coop", "battles", "replays"];
/**
 * Stands until `held.mode` is first set, although the co-op panel already shows by then.
 */
const FIRST_SUBTITLE = "Play the story with a friend, or switch to Battles for PvP.";
const ARROW_STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

const root = element("page-online");
const shownMode = (): Mode => held.mode ?? "coop";

/**
 * The replay list is read on each switch to it; `show` and `renewReplays` cover the times when it
 * is already the chosen mode.
 */
function setMode(mode: Mode): void {
  held.mode = mode;
  if (mode === "replays") loadReplays();
  redraw();
}

/**
 * Other keys have no step and are left alone. The ends don't wrap: left from "coop" looks up index
 * -1 and finds nothing, while right from "battles" goes from 1 to 2, "replays".
 */
function stepMode({ key }: KeyboardEvent): void {
  const step = ARROW_STEPS[key];
  const next = step && MODE_ORDER[MODE_ORDER.indexOf(shownMode()) + step];
  if (!next) return;
  setMode(next);
  // The tabs are part of every drawing, so the element is there to take the focus whatever the
  // panel shows.
  element(`online-tab-${next}`).focus();
}

const tab = (mode: Mode) =>
  html`<button
    type="button"
    role="tab"
    id="online-tab-${mode}"
    aria-controls="online-panel"
    aria-selected=${mode === shownMode()}
    @click=${() => setMode(mode)}
  >${MODES[mode].name} ${MODES[mode].badge?.()}</button>`;

/**
 * Dismissing hides the outcome without touching the state. `takeState` clears `dismissed` once a
 * result with another message comes. The element itself stays in the page, only hidden.
 */
function outcome(state: OnlineState | null): TemplateResult {
  const result = held.dismissed ? null : state?.result;
  return html`<div id="online-result" class="note ${result?.won ? "good" : ""}" ?hidden=${!result}>
    <p role="status">${result?.message}</p>
    ${pressButton({ label: "Dismiss", picture: "close", style: "quiet small", onPress: clearWords })}
  </div>`;
}

/**
 * `cache` keeps the DOM of a panel that was switched away from, so coming back finds its elements
 * again instead of new ones. Before the first state there is only the waiting text, and the panel
 * is marked busy.
 */
function page(): TemplateResult {
  const { state, mode } = held;
  return html`<div class="full-page">
    <header class="page-head">
      <div>
        <h1 class="page-title">Online</h1>
        <p class="page-lead">${mode ? MODES[mode].subtitle : FIRST_SUBTITLE}</p>
      </div>
      <div class="segments" role="tablist" aria-label="Ways to play online" data-gamepad-bar @keydown=${stepMode}>
        ${MODE_ORDER.map(tab)}
      </div>
    </header>
    ${state?.battle ? battleBanner(state.battle, state.mine) : nothing} ${outcome(state)}
    <div id="online-panel" role="tabpanel" aria-labelledby="online-tab-${shownMode()}" aria-busy=${!state}>
      ${cache(state ? MODES[shownMode()].panel(state) : pageWaiting("Getting ready to play online…"))}
    </div>
  </div>`;
}

/** The save may have changed since, and the Story party with it. A failure leaves the page as it was. */
export async function askState(): Promise<void> {
  // If `taken` was 4 here and a push made it 5 before the answer came, the answer is the older
  // word and is dropped.
  const before = held.taken;
  const record = await teko.state().catch(() => null);
  if (record && held.taken === before) takeState(record.online);
  // Runs whether or not the answer was used.
  poll.wake();
}

/**
 * Draws at once from what is held, then asks. A failed answer is caught in both questions, so the
 * team data is loaded all the same, and the last redraw brings it in.
 */
export function show(): void {
  redraw();
  // The disc's first reading keeps the main process busy, so the page's own state goes ahead of it.
  void Promise.all([askState(), askTogether()]).then(loadTeamData).then(redraw);
  if (held.mode === "replays") loadReplays();
  poll.start();
}

export const hide = (): void => poll.stop();

// Until this runs, `redraw` does nothing. The modes call it without knowing this module, which
// keeps them from importing the page's frame.
drawWith(
  drawingOnce(() => {
    // Called at each drawing, with null when no battle is under way, so that it also learns of a
    // battle's end.
    followPreview(held.state?.battle ?? null);
    render(page(), root);
  }),
);
takeDrops(root);
// Each push raises `held.taken`, which makes an `askState` still waiting drop its answer.
teko.onOnline((state) => {
  takeState(state);
  poll.wake();
});
// Which stories can be joined goes by the game.
onGameChange(() => void askTogether());
teko.onTogether(takeTogether);
/**
 * Reads the list only while it is on the screen; otherwise `show` or `setMode` reads it when the
 * player gets there.
 */
function renewReplays(): void {
  if (held.mode === "replays" && currentPage() === "online") loadReplays();
}
teko.onReplays(renewReplays);
// Another game or build watches others, and the player may come back from changing the files in their folder.
onDraw("versions", renewReplays);
// Fires both when the window is hidden and when it is seen again.
document.addEventListener("visibilitychange", poll.wake);
