/*
 * Checks the playlist rules on plain arrays: first how saved data is cleaned, then how playlists
 * are created, renamed and removed, then how songs are moved, dropped and ordered. Where an
 * operation should change nothing, `toBe` demands the very list that was passed in, since an equal
 * copy would pass `toEqual`.
 */
import { expect, test } from "vitest";
import {
  add,
  create,
  drop,
  FAVORITES,
  move,
  normalize,
  order,
  remove,
  rename,
  toggleFavorite,
} from "./playlists.ts";

const favorites = (...songs: string[]) => ({ id: FAVORITES, name: "Favorites", songs });
/**
 * Holds no Favorites, so `normalize` adds one to the count.
 */
const many = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ id: `p${i}`, name: "Mine", songs: [] }));

test("a saved list is made safe", () => {
  const saved = [
    {
      id: "a",
      name: `  Two\n words${" ".repeat(9)}${"x".repeat(49)} y`,
      songs: ["1", "1", 2, "1234567", "3"],
    },
    null,
    { id: FAVORITES, name: "Other", songs: ["5"] },
    { id: "a", name: "Again" },
    { id: "../b", name: "Bad id" },
    { id: "c", name: "  " },
  ];
  expect(normalize(saved)).toEqual([
    favorites("5"),
    { id: "a", name: `Two words ${"x".repeat(49)}`, songs: ["1", "3"] },
  ]);
  expect(normalize("junk")).toEqual([favorites()]);
  expect(normalize(many(300))).toHaveLength(200);
  const full = normalize([favorites(...Array.from({ length: 2001 }, (_, i) => String(i)))]);
  expect(full[0]!.songs).toHaveLength(2000);
  expect(toggleFavorite(full, "9999")).toBe(full);
});

test("a new playlist gets a name and an id of its own, while there is room", () => {
  const named = (...names: string[]) => names.reduce((list, name) => create(list, name).list, normalize([]));
  const list = named("Battles", "battles", " ", "x".repeat(60), "x".repeat(60));
  expect(list.map(({ name }) => name).slice(1)).toEqual([
    "Battles",
    "battles 2",
    "New playlist",
    "x".repeat(60),
    `${"x".repeat(58)} 2`,
  ]);
  expect(normalize(list)).toEqual(list);
  // 199 and Favorites make 200, so there is no room.
  expect(create(normalize(many(199)), "More").id).toBeNull();
  const { id } = list[1]!;
  expect([rename(list, id, " Duels ")[1]!.name, remove(list, id).length]).toEqual(["Duels", 5]);
});

test("songs are moved, dropped and shuffled, and what changes nothing gives the same list", () => {
  const list = [favorites("1", "2", "3")];
  expect(move(list, FAVORITES, 0, 2)).toEqual([favorites("2", "3", "1")]);
  expect(toggleFavorite(toggleFavorite(list, "2"), "4")).toEqual([favorites("1", "3", "4")]);
  // With 0 as the random number, 1 2 3 becomes 3 2 1, then 2 3 1.
  expect(
    order(
      list[0]!,
      () => true,
      true,
      () => 0,
    ),
  ).toEqual(["2", "3", "1"]);
  expect(order(list[0]!, (id) => id !== "2", false)).toEqual(["1", "3"]);
  // Index 3 is past the end, and NaN finds no song.
  const same = [
    move(list, FAVORITES, 0, 3),
    move(list, FAVORITES, Number.NaN, 1),
    add(list, FAVORITES, "1"),
    drop(list, "none", "1"),
    rename(list, FAVORITES, "Mine"),
    remove(list, FAVORITES),
  ];
  for (const answer of same) expect(answer).toBe(list);
});
