/** The Music and Sound effects tabs: their tools, and the songs as cards or rows. */
import { html, nothing, type TemplateResult } from "lit-html";
import { classMap } from "lit-html/directives/class-map.js";
import { guard } from "lit-html/directives/guard.js";
import { keyed } from "lit-html/directives/keyed.js";
import { repeat } from "lit-html/directives/repeat.js";
import { choice, withField } from "../../../page/parts/choice.ts";
import { searchField } from "../../../page/parts/search-field.ts";
import { remember, remembered } from "../../../page/storage.ts";
import { isFavorite } from "../../playlists.ts";
import {
  type Choice,
  type Column,
  filtersOf,
  type Listing,
  type ListTab,
  listing,
  SORTS,
  type Sort,
  sortBy,
  VIEWS,
  type View,
} from "../../song-list.ts";
import type { Track } from "../../tracks.ts";
import { openOwnMusic } from "../player/own-music.ts";
import { play } from "../player/player.ts";
import { ownFileOf, state, update } from "../state.ts";
import { star } from "./favorites.ts";
import { marksOf, songButton } from "./song-row.ts";

const SORT_LABELS: Record<Sort, string> = {
  game: "Game order",
  name: "Name, A to Z",
  "name-desc": "Name, Z to A",
  type: "Type",
  length: "Shortest first",
  "length-desc": "Longest first",
};
const VIEW_LABELS: Record<View, string> = { grid: "Grid", list: "List", compact: "Compact list" };

/**
 * Shared by both tabs, so a search typed in one also holds in the other. Only the sort outlives
 * the page: the text and the filter begin afresh when it loads.
 */
const chosen = { typed: "", filter: "all", sort: remembered("jukebox-sort", SORTS) };
/**
 * Unlike the sort, the view is kept for each tab by itself.
 */
const views: Record<ListTab, View> = {
  music: remembered("jukebox-view-music", VIEWS),
  sfx: remembered("jukebox-view-sfx", VIEWS),
};

/**
 * Takes only the fields that change and leaves the others. Each call redraws, but only a new sort
 * is stored.
 */
export function choose(change: Partial<typeof chosen>): void {
  Object.assign(chosen, change);
  if (change.sort) remember("jukebox-sort", change.sort);
  update();
}

function chooseView(tab: ListTab, view: View): void {
  views[tab] = view;
  remember(`jukebox-view-${tab}`, view);
  update();
}

/**
 * Holds one result, the latest. The tracks are compared as an object, so a changed list has to
 * arrive as a new array: songs altered in place would leave the old listing on the page.
 */
let last: { tracks: readonly Track[]; key: string; listing: Listing } | null = null;

/** The page draws at every change of the player; the list is worked out again only when it would differ. */
function listingOf(tracks: readonly Track[], choice: Choice): Listing {
  const key = JSON.stringify(choice);
  // While there is no result yet, the first comparison already differs, so the key of nothing is
  // never read.
  if (last?.tracks !== tracks || last.key !== key) last = { tracks, key, listing: listing(tracks, choice) };
  return last.listing;
}

/**
 * The search field is bound to its value property, not the attribute, so that it follows the
 * chosen text even after someone has typed in it. The button for own music needs both a soundtrack
 * and the Music tab.
 */
function tools(tracks: readonly Track[], tab: ListTab, count: string): TemplateResult {
  const filters = filtersOf(tracks, tab);
  return html`<div class="jukebox-tools">
    ${searchField(html`<input type="search" placeholder="Search" aria-label="Search" .value=${chosen.typed}
      @input=${withField(({ value }) => choose({ typed: value }))}>`)}
    <div class="filter-chips" role="group" aria-label="Filter" ?hidden=${!filters.length}>
      ${filters.map(({ id, label }) => html`<button type="button" aria-pressed=${id === chosen.filter} @click=${() => choose({ filter: id })}>${label}</button>`)}
    </div>
    <span id="jukebox-count" class="jukebox-count figures" role="status">${count}</span>
    <button type="button" class="quiet" ?hidden=${!state.soundtrack || tab !== "music"} @click=${openOwnMusic}
      title="Your own music files, which the game plays in place of its songs. Pick a song and press the note in the player to choose one."
    ><i class="icon small icon-folder"></i>Your music</button>
    ${choice({
      label: "Sort",
      title: "Sort",
      options: SORTS.map((sort) => [sort, SORT_LABELS[sort]]),
      value: chosen.sort,
      onChange: (sort) => choose({ sort }),
    })}
    <div class="segments" role="group" aria-label="View">
      ${VIEWS.map(
        (
          view,
        ) => html`<button type="button" class="icon-button" aria-label=${VIEW_LABELS[view]} title=${VIEW_LABELS[view]}
        aria-pressed=${view === views[tab]} @click=${() => chooseView(tab, view)}><i class="icon small icon-view-${view}"></i></button>`,
      )}
    </div>
  </div>`;
}

/** For the pointer alone: the Sort menu says and does the same. */
function columnHeadings(): TemplateResult {
  const heading = (column: Column, label: string) => {
    // Sorted by "length" the Length heading gets an upward arrow, by "length-desc" a downward one.
    // In game order no heading has one.
    const arrow = chosen.sort === column ? " ↑" : chosen.sort === `${column}-desc` ? " ↓" : "";
    return html`<span class="song-${column}" @click=${() => choose({ sort: sortBy(column, chosen.sort) })}>${label}${arrow}</span>`;
  };
  return html`<div class="song-columns" aria-hidden="true">
    <span class="cover"></span>${heading("name", "Name")}${heading("type", "Type")}${heading("length", "Length")}
  </div>`;
}

/**
 * Drawn again only when an entry of this list differs from last time. Whatever songButton, star or
 * the classes take from the state has to be in it, or the row would go on showing the old value.
 */
function row(track: Track) {
  const marks = marksOf(track.id);
  // The two marks are listed singly because marksOf makes a new object at each call, which would
  // never compare as equal.
  const shows = [
    track,
    marks.selected,
    marks.playing,
    isFavorite(state.playlists, track.id),
    ownFileOf(track),
  ];
  return guard(
    shows,
    () => html`<li class="song ${classMap(marks)}">
    ${songButton(track, () => void play({ id: track.id, queue: null }))}${star(track)}</li>`,
  );
}

const saying = (sentence: string): TemplateResult =>
  html`<div class="empty"><i class="icon icon-search"></i><p>${sentence}</p></div>`;

/**
 * The tools stand outside the keyed part, so changing tabs replaces the scrolling list but leaves
 * the search field in place.
 */
export function songTab(tracks: readonly Track[], tab: ListTab): TemplateResult {
  const { typed, filter, sort } = chosen;
  // Spaces around the search don't count: "pokemon " finds what "pokemon" does and reuses its
  // listing, while the field keeps the text as typed.
  const { sections, count } = listingOf(tracks, { tab, filter, sort, search: typed.trim() });
  // Sections are told apart by their heading, so no two in one listing may share it. One with an
  // empty heading is drawn without a title. With no section at all, the sentence tells a search
  // without matches from a list that hasn't arrived.
  const songs = html`<div class="scrolls songs" data-view=${views[tab]}>
    ${views[tab] === "grid" ? nothing : columnHeadings()}
    ${repeat(
      sections,
      ({ heading }) => heading,
      (section) => html`${section.heading ? html`<h2>${section.heading}</h2>` : nothing}
      <ul>${repeat(section.tracks, ({ id }) => id, row)}</ul>`,
    )}
    ${sections.length ? nothing : saying(tracks.length ? "Nothing matches that search." : "The list of songs isn't available yet.")}
  </div>`;
  // Each tab begins at its top.
  return html`${tools(tracks, tab, count)}${keyed(tab, songs)}`;
}
