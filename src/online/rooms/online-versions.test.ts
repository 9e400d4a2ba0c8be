/*
 * Pins down how build ids are made, how two versions are ordered, and which sentence a player gets
 * for each mismatch. The rooms go through `roomRow` first, so `compare` sees them in the form that
 * the room list gives.
 */
import { expect, test } from "vitest";
import { buildId, crossBuildId } from "./builds.ts";
import { compare, type MyVersions, order } from "./online-versions.ts";
import { roomRow } from "./room-rows.ts";

const BETA = "2026.11.17-beta.0a1b2c3";
const MINE: MyVersions = {
  build: "colosseum-battle-3",
  version: "2026.11.17.1",
  launcher: "1.2",
  protocol: 15,
};
/**
 * Both sides start out equal, so each case names only what differs.
 */
const fitOf = (room: object, mine: Partial<MyVersions> = {}) =>
  compare(roomRow({ ...MINE, name: "Ann", ...room }), { ...MINE, ...mine });

test("a game is known by its battle version, else by its commits", () => {
  const built = { commit: "a".repeat(40), decomp: "b".repeat(40) };
  expect([buildId(built, { battle: 3, game: "xd" }), crossBuildId(built, { battle: 3 })]).toEqual([
    "xd-battle-3",
    "cross-battle-3",
  ]);
  // Battle version 0 counts as none, and each commit of 40 characters is cut to 16.
  expect(buildId(built, { battle: 0, game: "xd" })).toBe(`${"a".repeat(16)}-${"b".repeat(16)}`);
});

// Numbers count as numbers, so 10 beats 2, and the day decides before the number: the 7th's .9 is
// older than the 8th. Beta against a number on the same day has no order.
test.each([
  ["2026.11.17.10", "XD 2026.11.17.xd2", 1],
  ["2026.01.7.9", "2026.1.08", -1],
  [BETA, `XD ${BETA}.xd`, 0],
  [BETA, "2026.11.17.1", null],
  ["2026.11.17.xd", "2026.11.17", null],
])("%s against %s", (a, b, expected) => expect(order(a, b)).toBe(expected));

// The third room also has a newer protocol, which shows that the wrong game is told before the
// launcher.
test.each([
  [{}, { build: null }, "set up your game to join"],
  [{ build: "cross-battle-3" }, {}, "newer game: update to join"],
  [{ version: "XD 2026.11.17.xd1", protocol: 16 }, {}, "for XD players only"],
  [{ protocol: 14 }, {}, "older launcher: they need to update"],
  [{ protocol: null }, {}, ""],
  [{ build: "colosseum-battle-4", version: BETA }, {}, "on Beta: you are on Stable"],
  [{ build: "colosseum-battle-2" }, { version: BETA }, "on Stable: you are on Beta"],
  [{ build: "a-b", version: "2027.1.1" }, {}, "older game: they need to update"],
  [{ build: "a-b" }, { build: "c-d" }, "another build of the game"],
])("%#: who has to do what", (room, mine, short) => expect(fitOf(room, mine).short).toBe(short));

test("a waiting update is offered only where it helps", () => {
  const waiting = { launcher: false, game: true };
  // A waiting game update can't close a gap between launchers, so no fix is offered.
  expect(fitOf({ protocol: 16, launcher: "1.3" }, { waiting })).toMatchObject({
    summary: "Ann has a newer launcher (v1.3; you have v1.2).",
    fix: null,
  });
  const room = { build: "cross-battle-4", version: "XD 2026.11.18.xd1" };
  expect(fitOf(room, { waiting, crossBuild: "cross-battle-3" })).toMatchObject({
    summary:
      "Ann has a newer game (XD 2026.11.18.xd1, battle version 4; you have 2026.11.17.1, battle version 3).",
    fix: "updates",
  });
});
