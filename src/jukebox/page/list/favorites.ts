/** The star beside every song, and the Favorites tab. Other playlists of the file are kept, and not shown. */
import { html, nothing, type TemplateResult } from "lit-html";
import { classMap } from "lit-html/directives/class-map.js";
import { repeat } from "lit-html/directives/repeat.js";
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import { chosenGame, current } from "../../../page/record.ts";
import { saver } from "../../../page/saving.ts";
import { drop, FAVORITES, find, isFavorite, move, type Playlists, toggleFavorite } from "../../playlists.ts";
import type { Track } from "../../tracks.ts";
import { startOf, trackOf } from "../../what-next.ts";
import { play } from "../player/player.ts";
import { state, unsaved, update } from "../state.ts";
import { marksOf, songButton } from "./song-row.ts";

/**
 * Also the mark by which a later save knows its own notice: it clears one that begins like this
 * and leaves others standing.
 */
const NOT_SAVED = "The playlists could not be saved: ";

/**
 * Sends the newest list of each game that has a change waiting, not just the chosen game's. A
 * failure clears nothing here, so those lists go out again with the next attempt.
 */
const saving = saver({
  async send() {
    const lists = [...unsaved].map(
      async ([game, list]) => [game, await teko.jukeboxSavePlaylists(list, game)] as const,
    );
    // One refused list fails the whole send, even if the others were written.
    return new Map(await Promise.all(lists));
  },
  saved(kept) {
    unsaved.clear();
    // The choice of game may have changed while the lists were on their way. Only the chosen
    // game's list is shown, and if none was sent for it the page stays as it is.
    const playlists = kept.get(chosenGame(current()).id);
    if (playlists && state.tracks)
      update({ playlists, notice: state.notice.startsWith(NOT_SAVED) ? "" : state.notice });
  },
  failed: (error) => update({ notice: NOT_SAVED + errorText(error) }),
});

/** The Jukebox's other window has the list now. A save from here that failed, tried again, would undo its changes. */
export const leaveListToOtherWindow = (): void => unsaved.clear();

/**
 * Stars, moves and removals all pass through here. The list is noted as unsaved before the saver
 * is told, because send reads it from there, and the page shows the change without waiting for the
 * save.
 */
function change(playlists: Playlists): void {
  // An edit that hands back the same object changed nothing, and so causes no save.
  if (playlists === state.playlists) return;
  unsaved.set(chosenGame(current()).id, playlists);
  update({ playlists });
  saving.changed();
}

export const toggleStar = (id: string): void => change(toggleFavorite(state.playlists, id));
const moveSong = (from: number, to: number): void => change(move(state.playlists, FAVORITES, from, to));

export const star = ({ id, name }: Track): TemplateResult =>
  html`<button type="button" class="quiet small icon-button song-star" aria-label="Favorite: ${name}" title="Favorite"
    aria-pressed=${isFavorite(state.playlists, id)} @click=${() => toggleStar(id)}><i class="icon small icon-star"></i></button>`;

/**
 * With an id it starts at that song, without one wherever startOf begins. If that finds nothing to
 * play, nothing happens.
 */
function playFavorites(shuffled: boolean, from?: string): void {
  const choice = startOf(state, FAVORITES, shuffled, from);
  if (choice) void play(choice);
}

/** Runs a tool, and keeps the focus in the list although its row has moved or gone. */
function keepingFocus({ currentTarget: tool }: Event, act: () => void): void {
  if (!(tool instanceof HTMLButtonElement)) return;
  const row = tool.closest("li");
  // Looked up before the tool runs, since a row that has been removed has no siblings any more.
  const neighbour = row?.nextElementSibling ?? row?.previousElementSibling;
  act();
  // Moving the second song up makes it the first and disables its "Move up", so the focus goes to
  // "Move down" in the same row. After a removal it goes to the neighbour's first enabled tool,
  // and with no row left to the tab itself.
  const instead = (row?.isConnected ? row : neighbour)?.querySelector<HTMLElement>(".icon-button:enabled");
  (tool.isConnected && !tool.disabled
    ? tool
    : (instead ?? document.getElementById("jukebox-tab-favorites"))
  )?.focus();
}

/**
 * A song that isn't on this disc keeps its row and its place: it can't be played, but can still be
 * moved or removed. Positions count from 0, and the number shown is one higher.
 */
function row(id: string, at: number, count: number): TemplateResult {
  const track = trackOf(state, id);
  const marks = marksOf(id);
  const tool = (sign: string, words: string, disabled: boolean, act: () => void) =>
    html`<button type="button" class="quiet small icon-button" title=${words} ?disabled=${disabled}
      aria-label="${words}: ${track?.name ?? "missing song"}" @click=${(event: Event) => keepingFocus(event, act)}>${sign}</button>`;
  // The dragged row put its position into the event as text. The last of four dropped on the first
  // becomes a move from 3 to 0. Without the preventDefault on dragover the browser would allow no
  // drop here.
  const dropped = (event: DragEvent) => {
    event.preventDefault();
    moveSong(Number.parseInt(event.dataTransfer?.getData("text/plain") ?? "", 10), at);
  };
  return html`<li class="song ${classMap({ ...marks, missing: !track })}" draggable="true"
    @dragstart=${(event: DragEvent) => event.dataTransfer?.setData("text/plain", String(at))}
    @dragover=${(event: DragEvent) => event.preventDefault()} @drop=${dropped}>
    <span class="song-number figures">${marks.playing ? html`<i class="icon small icon-jukebox"></i>` : at + 1}</span>
    ${
      track
        ? songButton(track, () => playFavorites(false, id))
        : html`<button type="button" class="song-button" disabled>
      <span class="cover"></span><span class="song-name">A song this disc does not have</span></button>`
    }
    ${tool("↑", "Move up", at === 0, () => moveSong(at, at - 1))}
    ${tool("↓", "Move down", at === count - 1, () => moveSong(at, at + 1))}
    ${tool("×", "Remove from Favorites", false, () => change(drop(state.playlists, FAVORITES, id)))}
  </li>`;
}

export function favoritesTab(): TemplateResult {
  const songs = find(state.playlists, FAVORITES)?.songs ?? [];
  // With three of four favorites on the disc the count reads "3 of 4 on this disc", with all four
  // just "4". At none, Play and Shuffle are disabled.
  const onDisc = songs.filter((id) => trackOf(state, id)).length;
  // The rows are keyed by song id, so a moved song keeps its element. keepingFocus relies on that
  // to find the row again.
  return html`<div class="jukebox-tools">
      <h2>Favorites</h2>
      <span id="jukebox-favorites-count" class="jukebox-count figures">${onDisc === songs.length ? songs.length : `${onDisc} of ${songs.length} on this disc`}</span>
      <button type="button" class="primary" ?disabled=${!onDisc} @click=${() => playFavorites(false)}><i class="icon small icon-play"></i>Play</button>
      <button type="button" ?disabled=${!onDisc} @click=${() => playFavorites(true)}><i class="icon small icon-shuffle"></i>Shuffle</button>
    </div>
    <div class="scrolls songs" data-view="list">
      <ol>${repeat(
        songs,
        (id) => id,
        (id, at) => row(id, at, songs.length),
      )}</ol>
      ${
        songs.length
          ? nothing
          : html`<div class="empty"><i class="icon icon-star"></i>
        <p>No favorites yet. Press the star beside a song, in Music or Sound effects or in the player, to add it here.</p></div>`
      }
    </div>`;
}
