/** The room server's two lists, of battles and of co-op stories, which are always asked for together. */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { teko } from "../../../page/bridge.ts";
import type { CoopRow, RoomRow } from "../../rooms/room-rows.ts";
import { pressButton } from "../buttons-and-fields.ts";
import { held, redraw } from "../page-state.ts";
import { createRoomPoll } from "./room-poll.ts";

/**
 * The least that a lobby's rows need: a code to tell rooms apart and a status to notice a battle
 * beginning.
 */
type Row = { code: string; status: string };
/** No rows before the first answer; a failure leaves the last ones. */
type Lobby<Kind> = { rows: Kind[] | null; failed: boolean };

/**
 * Milliseconds for which the refresh button stays off at the least.
 */
const REFRESH_REST = 3000;

/**
 * Changed in place by fill and read anew at each drawing, so other modules must not keep a copy of
 * its rows.
 */
export const battleLobby: Lobby<RoomRow> = { rows: null, failed: false };
export const coopLobby: Lobby<CoopRow> = { rows: null, failed: false };

/** Gives a text without the rooms' ages, so that the poll sees a change only when one comes, goes or begins. */
async function fill<Kind extends Row>(lobby: Lobby<Kind>, answer: Promise<Kind[]>): Promise<string | null> {
  // A failure becomes null instead of a rejection, so one list failing doesn't lose the other in
  // the Promise.all of load.
  const rows = await answer.catch(() => null);
  lobby.rows = rows ?? lobby.rows;
  // An empty list is truthy, so having no rooms doesn't count as a failure. The next answer that
  // comes clears the mark.
  lobby.failed = !rows;
  redraw();
  // Two rooms give a text such as "AB waiting,CD waiting". No rooms give an empty text, which load
  // must keep apart from the null of a failure.
  return rows?.map(({ code, status }) => `${code} ${status}`).join() ?? null;
}

const UNREACHABLE = "Couldn't reach the room server.";

/**
 * The poll gets both lists as one text.
 */
export const poll = createRoomPoll({
  async load() {
    const parts = await Promise.all([
      fill(battleLobby, teko.onlineRooms()),
      fill(coopLobby, teko.togetherRooms()),
    ]);
    // Compares with null and not by truth, because the empty text of an empty list is a good
    // answer.
    const came = parts.filter((part) => part !== null);
    // The load fails only if neither list came. With one of them, the other's failure shows in its
    // own lobby line.
    if (!came.length) throw new Error(UNREACHABLE);
    return came.join("|");
  },
  // No polling before there is a state, during a battle or while the page is hidden.
  paused: () => !held.state || held.state.battle !== null || document.hidden,
});

let resting = false;

async function refreshNow(): Promise<void> {
  resting = true;
  redraw();
  // Goes alongside the refresh without being waited for, and its failure is dropped, so it can't
  // hold up the rooms.
  teko.usageRefresh().catch(() => {});
  // Waits for the slower of the two: an answer after 200 ms still leaves the button off for the
  // full 3 seconds, and one after 5 seconds keeps it off until then.
  await Promise.all([poll.refresh(), new Promise((rested) => setTimeout(rested, REFRESH_REST))]);
  resting = false;
  redraw();
}

export const refreshButton = (title: string): TemplateResult =>
  pressButton({
    label: "Refresh",
    icon: "refresh",
    title,
    style: "small",
    off: resting,
    onPress: () => void refreshNow(),
  });

/**
 * A failure is told first, even if older rows are still listed beneath it. Without rows or failure
 * no answer has come yet, and during a battle none will come by itself because the poll is paused,
 * so the text points to Refresh.
 */
function lobbyLine({ rows, failed }: Lobby<Row>, empty: string) {
  if (failed) return html`<p class="online-empty warns" role="status">${UNREACHABLE}</p>`;
  if (rows) return rows.length ? nothing : html`<p class="online-empty">${empty}</p>`;
  return held.state?.battle
    ? html`<p class="online-empty">The rooms show once this battle is over, or with Refresh.</p>`
    : html`<p class="online-empty" aria-busy="true"><span class="spinner"></span>Looking for rooms…</p>`;
}

/**
 * Rows are keyed by room code, so a room keeps its own element when others come or go above it.
 * The list stays in the page but hidden while it has no rows.
 */
export const lobbyList = <Kind extends Row>(
  lobby: Lobby<Kind>,
  empty: string,
  row: (room: Kind) => TemplateResult,
): TemplateResult =>
  html`${lobbyLine(lobby, empty)}
    <ul class="online-rows" ?hidden=${!lobby.rows?.length}>${repeat(lobby.rows ?? [], ({ code }) => code, row)}</ul>`;

/**
 * What a row shows, whichever lobby it is in; the caller makes the button, so the row needn't know
 * what pressing it does.
 */
type RowParts = {
  name: unknown;
  line: string;
  note?: unknown;
  title?: string;
  waiting: boolean;
  /** Why the button is off, or is not Join. */
  reason?: string;
  button: TemplateResult;
};

export const lobbyRow = ({ name, line, note, title, waiting, reason, button }: RowParts): TemplateResult =>
  html`<li title=${title ?? nothing}>
    <span class="room-light ${waiting ? "open" : ""}"></span>
    <div class="row-words"><p class="row-name">${name}</p><p>${line}</p></div>
    ${reason ? html`<span class="row-reason">${reason}</span>` : nothing} ${button} ${note}
  </li>`;
