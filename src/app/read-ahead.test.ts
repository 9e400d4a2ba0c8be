/*
 * Fake timers step past the five-second wait of readAhead, whose `begun` flag carries over from
 * call to call within this test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { config } from "../main/preferences.ts";
import { loadBattleData } from "../teams/battle-data/battle-data.ts";
import { readAhead } from "./read-ahead.ts";

// With `spy`, the real functions still run and their calls are recorded.
vi.mock(import("../teams/battle-data/battle-data.ts"), { spy: true });

let place: ReturnType<typeof installedGames>;
beforeEach(() => {
  place = installedGames();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  place.remove();
});

test("the battle data is read once, some time after the first record with a disc, and from Colosseum's disc in XD too", () => {
  // Nothing is set up yet, or the drive still sleeps.
  place.open("xd", { rom: "", games: {} });
  // Finds no disc when its timer fires, which clears `begun` and lets the next call try again.
  readAhead();
  vi.advanceTimersByTime(10_000);
  place.open("xd");
  readAhead();
  expect(loadBattleData).not.toHaveBeenCalled();
  vi.advanceTimersByTime(10_000);
  readAhead();
  vi.advanceTimersByTime(10_000);
  expect(vi.mocked(loadBattleData).mock.calls).toEqual([[config.games.colosseum?.rom]]);
});
