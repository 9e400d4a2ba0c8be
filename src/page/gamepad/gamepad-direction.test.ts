import { expect, it } from "vitest";
import { nextInDirection, type Rectangle } from "./gamepad-direction.ts";
import type { Direction } from "./gamepad-input.ts";

const box = (left: number, top: number, width: number, height: number): Rectangle => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

/** A wide window's Settings page: the navigation bar, the tabs, the rows and the status bar. */
const WIDE = {
  play: box(14, 50, 76, 34),
  saves: box(96, 51, 80, 32),
  cog: box(1804, 50, 102, 34),
  search: box(10, 106, 190, 36),
  gameplay: box(10, 180, 190, 30),
  battles: box(10, 213, 190, 30),
  movies: box(500, 184, 800, 70),
  speed: box(500, 254, 800, 70),
  more: box(518, 296, 40, 16),
  odds: box(500, 380, 800, 70),
  activity: box(1800, 1050, 100, 24),
};
/** The Play page with the left game's half folded up. */
const PLAY = {
  game: box(20, 282, 290, 107),
  play: box(320, 610, 440, 66),
  updates: box(268, 734, 127, 24),
};
/** The Saves page scrolled to its end. */
const SAVES = {
  folder: box(416, 213, 160, 36),
  export: box(869, 726, 126, 36),
};
/** The end of a tab in a low window. */
const LOW = {
  cog: box(808, 50, 74, 34),
  launcher: box(12, 533, 187, 28),
  last: box(237, 455, 628, 67),
  activity: box(754, 575, 130, 22),
};

function next(places: Record<string, Rectangle>, from: string, direction: Direction): string {
  const others = Object.keys(places).filter((place) => place !== from);
  const rectangles = others.map((place) => places[place]!);
  return others[nextInDirection(places[from]!, rectangles, direction)] ?? "nothing";
}

it.each<[keyof typeof WIDE, Direction, keyof typeof WIDE | "nothing"]>([
  ["play", "right", "saves"],
  ["saves", "left", "play"],
  ["play", "down", "search"],
  ["play", "up", "nothing"],
  ["search", "down", "gameplay"],
  ["gameplay", "right", "movies"],
  ["movies", "left", "battles"],
  ["movies", "down", "speed"],
  ["speed", "down", "odds"],
  ["odds", "up", "speed"],
  // A small control within a row is reached sideways, and never in the way.
  ["speed", "left", "more"],
  ["more", "right", "speed"],
  ["more", "left", "battles"],
  ["more", "down", "odds"],
  ["more", "up", "movies"],
  // What stands before the player beats what lies far below in the same column.
  ["cog", "down", "movies"],
  ["odds", "down", "activity"],
])("in a wide window from %s %s to %s", (from, direction, to) => {
  expect(next(WIDE, from, direction)).toBe(to);
});

it("goes down to Play, though it stands a little to the side of what follows it", () => {
  expect([next(PLAY, "game", "down"), next(PLAY, "play", "down")]).toEqual(["play", "updates"]);
});

it.each<[keyof typeof LOW, Direction, keyof typeof LOW | "nothing"]>([
  // What ends a little lower beside a list is not below it.
  ["last", "down", "activity"],
  ["activity", "up", "last"],
  // Nor does a press sideways climb to another part of the page.
  ["last", "right", "nothing"],
  ["last", "left", "launcher"],
])("in a low window from %s %s to %s", (from, direction, to) => {
  expect(next(LOW, from, direction)).toBe(to);
});

it("stays where it is rather than go far up on a press sideways", () => {
  expect(next(SAVES, "export", "left")).toBe("nothing");
});
