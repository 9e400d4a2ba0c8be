/*
 * Checks the catalogue's lookups against its real table: who appears in which game, which model
 * and clip a motion takes, and how an imported character's clips are matched to roles. Disc heroes
 * come from a constant, but imported ones sit in a variable of the catalogue module, which a test
 * fills before it asks for them.
 */
import { afterEach, expect, test } from "vitest";
import { discHeroIn, drawnModel, hero, heroesFor, heroIn, setImported } from "./catalogue.ts";
import { HEROES } from "./hero-table.ts";
import { fieldClip, MOTIONS, modelFor, motionsOf } from "./motions.ts";
import { rolesOf } from "./roles.ts";

// The imported list outlives a test, so without this reset its characters would show up in the
// next one's results.
afterEach(() => setImported([]));

const ids = (rows: readonly { id: string }[]) => rows.map(({ id }) => id).join(" ");

test("each game has its own heroes, with the models that its disc has", () => {
  expect(ids(heroesFor("colosseum"))).toBe("wes brendan may red leaf rui bike");
  expect(ids(heroesFor("xd"))).toBe("wes brendan may red leaf michael");
  expect([heroIn("michael", "colosseum"), heroIn("rui", "xd")]).toEqual([null, null]);
  // XD sets Wes's `stand` to null, so the choice falls through to his battle model. Michael's
  // `drawn` entry wins over his own `stand`.
  expect(drawnModel(discHeroIn("wes", "xd")!, "stand")).toEqual({ file: "pkx_ken_a1.fsys" });
  expect(drawnModel(discHeroIn("michael", "xd")!, "stand")).toMatchObject({ entry: 0x169f0400, idle: 3 });
});

test.each([
  ["wes", "idle", "colosseum", "stand"],
  ["wes", "idle", "xd", "battle"],
  ["wes", "throw", "colosseum", "battle"],
  ["brendan", "idle", "colosseum", "battle"],
  ["brendan", "walk", "colosseum", "field"],
  ["brendan", "walk", "xd", "battle"],
  ["michael", "run", "xd", "stand"],
] as const)("%s plays %s in %s on the %s model", (id, motion, game, kind) => {
  expect(modelFor(id, motion, game)).toBe(kind);
});

test("motions are lent by the game's own hero, and only to those who are played", () => {
  const [walk, stance] = [MOTIONS[1]!, MOTIONS[3]!];
  // A stance has no `field` clips, so it takes the idle clip of the game hero's standing model: 1
  // for Wes, 3 for Michael.
  expect([
    fieldClip(walk, "colosseum"),
    fieldClip(walk, "xd"),
    fieldClip(stance, "colosseum"),
    fieldClip(stance, "xd"),
  ]).toEqual([2, 5, 1, 3]);
  // Standing, walking and running, and ten battle motions.
  expect(motionsOf("may", "xd")).toHaveLength(13);
  expect(ids(motionsOf("bike", "colosseum"))).toBe("idle");
});

test("imported characters join both games, but can't take a hero's place", () => {
  // The first two entries are dropped, for want of the prefix and for not being a record. A joint
  // count that is no number becomes 0, which leaves standing still as the one motion.
  setImported([
    { id: "wes", label: "Thief" },
    null,
    { id: "import:a", joints: 20, clips: [{ name: "Hop" }, 7] },
    { id: "import:b", joints: "x" },
  ]);
  expect(hero("wes")?.label).toBe("Wes");
  expect(ids(heroesFor("xd").slice(6))).toBe("import:a import:b");
  expect(motionsOf("import:a", "colosseum").slice(0, 3)).toMatchObject([
    { id: "own:0", label: "Hop", group: "own" },
    { id: "own:1", label: "Animation 2", own: 1 },
    { id: "idle", wes: true },
  ]);
  expect(motionsOf("import:b", "xd")).toMatchObject([{ id: "still", still: true }]);
  setImported("junk");
  expect(hero("import:a")).toBeNull();
});

test("roles go by the animations' names until the player picks", () => {
  const clips = ["Idle_01", "Idle 01", "Walk", "RUN_fast"].map((name) => ({ name, frames: 40 }));
  // The one-frame "walk" is passed over as a pose. "Idle 01" beats "Idle_01" because an underscore
  // counts as part of the word, so `\b` finds no end after "Idle".
  expect(rolesOf({ clips: [{ name: "walk", frames: 1 }, ...clips] })).toEqual({ idle: 2, walk: 3, run: 4 });
  for (const [names, idle] of [
    [["TRex_Idle"], 0],
    [["Idle_Gun", "Idle_Neutral"], 1],
    [["2H_Melee_Idle", "Idle", "Sit_Chair_Idle"], 1],
    [["Crouch_Idle_Loop", "Idle_Loop", "Sword_Idle"], 1],
    [["Melee_2H_Idle", "Idle_A", "Jump_Idle"], 1],
    [["Armature|Sword_Idle|baselayer", "Armature|Idle_Loop|baselayer"], 1],
    [["Walk.001", "Breathing_Idle.001"], 1],
    [["Stand_Up", "Idle_To_Walk", "Idle_02", "Idle_Relaxed"], 3],
    [["Idle_B", "Sword_Idle"], 1],
  ] as const)
    expect(rolesOf({ clips: names.map((name) => ({ name, frames: 40 })) }).idle, names[0]).toBe(idle);
  // Once `roles` is a record, names no longer count: 7 is past the last clip and "1" is not a
  // number, so both give null.
  expect(rolesOf({ clips, roles: { walk: 7, run: 0, idle: "1" } })).toEqual({
    idle: null,
    walk: null,
    run: 0,
  });
});

test("presets and regions name only regions that their hero has", () => {
  for (const { regions, presets } of HEROES) {
    const named = [
      ...presets.flatMap(({ colors }) => Object.keys(colors)),
      ...regions.flatMap(({ follows, part }) => follows ?? part ?? []),
    ];
    expect(regions.map(({ id }) => id)).toEqual(expect.arrayContaining(named));
  }
});
