/*
 * Checks how each game's preferences load, switch and store. `loadGames` builds the records from
 * partial objects, and `switchGame`, `storedGames` and `allFields` work on them in memory, with no
 * file touched. The switching cases rest on one rule: the chosen game's top-level fields are newer
 * than its entry under `games`.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { allFields, type FieldOptions, loadGames, storedGames, switchGame } from "./game-fields.ts";
import { get } from "./games.ts";

const options: FieldOptions = { defaultRepo: (id) => join("data", get(id).checkoutFolder) };

test("a file from before XD loads as Colosseum, with XD's defaults", () => {
  // With no `game` saved, `normalizeId` picks Colosseum; `Boolean(1)` is true, and an
  // `installRoot` that isn't a string becomes null.
  const record = loadGames({ repo: "/mine", rom: "/a.iso", completedSetup: 1, installRoot: 3 }, options);
  expect(record).toMatchObject({
    game: "colosseum",
    repo: "/mine",
    completedSetup: true,
    installRoot: null,
  });
  expect(record.games.xd).toMatchObject({ repo: join("data", "game-xd"), rom: "", completedSetup: false });
});

test.each([null, "/old", {}, { repo: 5 }])(
  "a version before the last update saved as %j is none",
  (saved) => {
    expect(loadGames({ previousInstall: saved }, options).previousInstall).toBeNull();
    const sound = { repo: "/old", rom: "/a.iso" };
    expect(loadGames({ previousInstall: sound }, options).previousInstall).toEqual(sound);
  },
);

test("with XD chosen the file keeps Colosseum at its top level, and loads back the same", () => {
  const first = loadGames({ rom: "/colosseum.iso" }, options);
  // Both spreads change only the top level, so Colosseum's entry still says "/colosseum.iso" until
  // `switchGame` refreshes it through `allFields`.
  const chosen = { ...switchGame({ ...first, rom: "/changed.iso" }, "xd", options), rom: "/xd.iso" };
  const stored = storedGames({ ...chosen, volume: 3 });
  expect(stored).toMatchObject({
    game: "xd",
    rom: "/changed.iso",
    volume: 3,
    games: { xd: { rom: "/xd.iso" } },
  });
  expect(Object.keys(stored.games)).toEqual(["xd"]);
  const again = loadGames(JSON.parse(JSON.stringify(stored)), options);
  expect(again).toMatchObject({
    game: "xd",
    rom: "/xd.iso",
    games: { colosseum: { rom: "/changed.iso" } },
  });
});

test("choosing the game already chosen keeps its newest fields", () => {
  const record = { ...loadGames({ rom: "/old.iso" }, options), rom: "/new.iso" };
  // The entry under `games` still holds "/old.iso" here, so reading it directly would lose the
  // change.
  expect(switchGame(record, "colosseum", options).rom).toBe("/new.iso");
  expect(allFields(record).colosseum?.rom).toBe("/new.iso");
});

test("a game without an entry starts from its defaults", () => {
  const record = { ...loadGames({}, options), games: {} };
  expect(switchGame(record, "xd", options)).toMatchObject({ game: "xd", repo: join("data", "game-xd") });
});

test("a missing field is written as null, a false one as false", () => {
  // `pickFields` falls back with `??`, which replaces the dropped field's undefined but leaves
  // false alone.
  const { completedSetup: _, ...record } = { ...loadGames({}, options), steamOffered: false };
  expect(storedGames(record as never)).toMatchObject({ completedSetup: null, steamOffered: false });
});
