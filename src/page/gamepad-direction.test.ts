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
const PLACES = {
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
type Place = keyof typeof PLACES;

it.each<[Place, Direction, Place | "nothing"]>([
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
])("from %s %s to %s", (from, direction, to) => {
  const others = (Object.keys(PLACES) as Place[]).filter((place) => place !== from);
  const next = nextInDirection(
    PLACES[from],
    others.map((place) => PLACES[place]),
    direction,
  );
  expect(others[next] ?? "nothing").toBe(to);
});
