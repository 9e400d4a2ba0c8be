/** Which tracks the list shows, in what order and under which headings, and how it writes their times. */
import { searchKey } from "../rules/search-key.ts";
import { kindOf } from "./covers.ts";
import type { Track } from "./tracks.ts";

export type ListTab = "music" | "sfx";
export const VIEWS = ["grid", "list", "compact"] as const;
export type View = (typeof VIEWS)[number];
export const SORTS = ["game", "name", "name-desc", "type", "length", "length-desc"] as const;
export type Sort = (typeof SORTS)[number];
export type Column = "name" | "type" | "length";

export type Filter = { id: string; label: string; passes(track: Track): boolean };

export const tabOf = (track: Track): ListTab => (track.kind === "sfx" ? "sfx" : "music");

/**
 * Being short outweighs the name: "Win Battle" is a Jingle if marked short. Music of any kind
 * other than "battle", such as "silence", counts as a Tune.
 */
export function typeOf(track: Track): string {
  if (track.kind === "sfx") return track.group ?? "";
  return track.short ? "Jingle" : kindOf(track) === "battle" ? "Battle" : "Tune";
}

const ofType = (id: string, label: string, type: string): Filter => ({
  id,
  label,
  passes: (track) => typeOf(track) === type,
});
const ALL: Filter = { id: "all", label: "All", passes: () => true };
const MUSIC_FILTERS = [
  ALL,
  ofType("tunes", "Tunes", "Tune"),
  ofType("battles", "Battles", "Battle"),
  ofType("jingles", "Jingles", "Jingle"),
];

/** None where there would be nothing to choose between. */
export function filtersOf(tracks: readonly Track[], tab: ListTab): Filter[] {
  if (tab === "music") return MUSIC_FILTERS;
  // A `Set` keeps insertion order, so the groups come in the order in which the tracks first name
  // them.
  const groups = [...new Set(tracks.filter((track) => tabOf(track) === tab).map(typeOf))];
  return groups.length < 2 ? [] : [ALL, ...groups.map((group) => ofType(group, group, group))];
}

function sorted(tracks: Track[], sort: Sort): Track[] {
  // Hands back the array it was given, not a copy.
  if (sort === "game") return tracks;
  // Numeric comparison puts "Battle2" before "Battle10"; base sensitivity ignores case and
  // accents.
  const names = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  const rising = tracks.toSorted((a, b) => {
    if (sort.startsWith("name")) return names.compare(a.name, b.name);
    return sort === "type" ? typeOf(a).localeCompare(typeOf(b)) : (a.seconds || 0) - (b.seconds || 0);
  });
  // Reversing also turns ties round: two songs of 60 seconds at places 1 and 3 come out as 3, 1.
  // It works in place, on the copy from `toSorted`.
  return sort.endsWith("-desc") ? rising.reverse() : rising;
}

/** What a press on a column's heading makes of the order. */
export const sortBy = (column: Column, sort: Sort): Sort =>
  column !== "type" && sort === column ? `${column}-desc` : column;

export type Choice = { tab: ListTab; filter: string; search: string; sort: Sort };
/**
 * An empty `heading` means that the section has none.
 */
export type Listing = { sections: { heading: string; tracks: Track[] }[]; count: string };

const headingOf = (track: Track): string =>
  track.kind === "sfx" ? `${track.group} effects` : track.short ? "Short tracks and jingles" : "";

export function listing(tracks: readonly Track[], { tab, filter, search, sort }: Choice): Listing {
  const all = tracks.filter((track) => tabOf(track) === tab);
  // A filter id left over from the other tab matches nothing here, and then every track passes.
  const { passes } = filtersOf(tracks, tab).find(({ id }) => id === filter) ?? ALL;
  const searched = searchKey(search);
  const shown = sorted(
    all.filter((track) => searchKey(track.name).includes(searched) && passes(track)),
    sort,
  );
  const sections: Listing["sections"] = [];
  for (const track of shown) {
    // Any other order mixes the groups, so everything goes into one section without a heading.
    const heading = sort === "game" ? headingOf(track) : "";
    // Compares with the last section only, so tracks of one group must be neighbours to share a
    // heading. The first track opens a section even with an empty heading, because `undefined`
    // differs from "".
    if (sections.at(-1)?.heading !== heading) sections.push({ heading, tracks: [] });
    sections.at(-1)!.tracks.push(track);
  }
  return {
    sections,
    count: shown.length === all.length ? String(all.length) : `${shown.length} of ${all.length}`,
  };
}

export function clock(seconds: number): string {
  // `|| 0` turns NaN into 0, and negative times become 0 too. Minutes are not carried into hours:
  // 3600 gives 60:00.
  const whole = Math.max(0, Math.round(seconds) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

/**
 * From 9.95 on, one decimal could round up to "10.0 s", so the clock takes over with 0:10. Zero
 * also goes to the clock, as 0:00.
 */
export const lengthText = (seconds: number): string =>
  seconds > 0 && seconds < 9.95 ? `${seconds.toFixed(1)} s` : clock(seconds);
