/*
 * Runs the song list, the cover kinds and colours, and the choice of what plays next against one
 * small set of tracks. The table of choices passes through `listing` and is compared as a single
 * line of headings and ids, so order and grouping are checked together. The playback tests build a
 * full `Standing` from a few overrides and look only at the ids that come back. Ids follow a
 * track's place in the set, so adding a track anywhere but at the end changes the expected values
 * throughout.
 */
import { describe, expect, test } from "vitest";
import { hash, kindOf, palette } from "./covers.ts";
import { type Choice, filtersOf, lengthText, listing, sortBy } from "./song-list.ts";
import type { Track } from "./tracks.ts";
import { following, type Standing, startOf, stepped } from "./what-next.ts";

const tracks: Track[] = [
  { name: "Battle10", seconds: 60 },
  { name: "Pokémon Center", seconds: 30 },
  { name: "Battle2", seconds: 60 },
  { name: "Win Battle", seconds: 5, short: true },
  { name: "General effect 1", seconds: 1, kind: "sfx" as const, group: "General" },
  { name: "Battle effect 1", seconds: 1, kind: "sfx" as const, group: "Battle" },
].map((track, i) => ({ ...track, id: String(i + 1), sound: i + 1 }));

// Each row holds a choice, then the headings and ids in the order shown, then the count. In the
// row with the filter "General", which the music tab does not have, all four songs stay.
test.each<[Partial<Choice>, string, string]>([
  [{}, "1 2 3 Short tracks and jingles 4", "4"],
  [{ search: "POKEMON" }, "2", "1 of 4"],
  [{ search: "battle 10" }, "1", "1 of 4"],
  [{ search: "win" }, "Short tracks and jingles 4", "1 of 4"],
  [{ search: "none" }, "", "0 of 4"],
  [{ filter: "battles", sort: "name" }, "3 1", "2 of 4"],
  [{ filter: "General", sort: "length-desc" }, "3 1 2 4", "4"],
  [{ sort: "type" }, "1 3 4 2", "4"],
  [{ tab: "sfx" }, "General effects 5 Battle effects 6", "2"],
  [{ tab: "sfx", filter: "Battle" }, "Battle effects 6", "1 of 2"],
])("the list for %j", (choice, shown, count) => {
  const list = listing(tracks, { tab: "music", filter: "all", search: "", sort: "game", ...choice });
  // A section without a heading adds an empty string, which `trim` removes when it comes first.
  expect(
    list.sections
      .flatMap((section) => [section.heading, ...section.tracks.map(({ id }) => id)])
      .join(" ")
      .trim(),
  ).toBe(shown);
  expect(list.count).toBe(count);
});

test("its headings, chips and lengths", () => {
  expect([sortBy("name", "name"), sortBy("name", "name-desc"), sortBy("type", "type")]).toEqual([
    "name-desc",
    "name",
    "type",
  ]);
  // The first five tracks hold one effect group only, so there is nothing to choose between.
  expect(filtersOf(tracks.slice(0, 5), "sfx")).toEqual([]);
  // 59.6 is rounded to 60 before it is split, which gives 1:00 and not 0:60.
  expect([0.44, 9.95, 101.4, 59.6].map(lengthText)).toEqual(["0.4 s", "0:10", "1:41", "1:00"]);
});

test("a song's kind and colours come from its name", () => {
  const names = [
    "Mt. Battle",
    "Battle Mode Menu",
    "Battle Bingo",
    "Cipher Admin's Theme",
    "Vs. Mode Battle #1",
    "Silence",
    "Virtual (unused)",
  ];
  expect(names.map((name) => kindOf({ name }))).toEqual([
    "tune",
    "tune",
    "tune",
    "tune",
    "battle",
    "silence",
    "unused",
  ]);
  expect([hash(""), hash("a")]).toEqual([0x811c9dc5, 0xe40c292c]);
  expect(palette({ name: "Normal Battle" })).toEqual({
    hue: 30,
    light: "hsl(30 72% 70%)",
    mid: "hsl(30 72% 56%)",
    dark: "hsl(58 72% 26%)",
  });
});

describe("what plays next", () => {
  // "99" names no track and "5" is a sound effect: the queue drops the first and keeps the second.
  const playlists = [{ id: "favorites", name: "Favorites", songs: ["3", "99", "5", "1"] }];
  const standing = (given: Partial<Standing>): Standing => ({
    tracks,
    tab: "music",
    selected: null,
    queue: null,
    playlists,
    loop: false,
    ...given,
  });
  const around = (given: Partial<Standing>) =>
    [stepped(standing(given), -1), stepped(standing(given), 1), following(standing(given))].map(
      (choice) => choice?.id,
    );

  test("in the list", () => {
    expect(around({})).toEqual(["4", "1", undefined]);
    expect(around({ selected: "1" })).toEqual(["4", "2", "2"]);
    expect(around({ selected: "4" })).toEqual(["3", "1", undefined]);
    // With an effect selected, stepping stays among the effects although the tab is "music".
    expect(around({ selected: "5" })).toEqual(["6", "6", undefined]);
    expect(around({ selected: "5", loop: true })[2]).toBe("5");
  });

  test("in a playlist, whose next shuffled round is drawn once", () => {
    const { queue } = startOf(standing({}), "favorites", false, "1")!;
    expect(queue).toMatchObject({ order: ["3", "5", "1"], at: 2 });
    expect(around({ selected: "1", queue })).toEqual(["5", "3", undefined]);
    const looping = standing({ selected: "1", queue: { ...queue!, shuffled: true }, loop: true });
    const round = following(looping);
    // Sorted before comparing, since the shuffled order can differ from run to run.
    expect(round?.queue?.order.toSorted()).toEqual(["1", "3", "5"]);
    // `toBe` asks for the same object: a second call with the same standing must not draw again.
    expect(following(looping)).toBe(round);
  });
});
