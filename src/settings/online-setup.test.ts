import { describe, expect, test } from "vitest";
import { defaultSet, normalizeSet } from "../rules/team-sets.ts";
import { normalize, normalizeParty, trainerName } from "./online-setup.ts";
import { remembered } from "./together.ts";

const six = [1, 4, 7, 25, 150, 277];

describe("the online setup", () => {
  test("nothing saved gives the defaults, and a normalised setup stays as it is", () => {
    const setup = normalize();
    expect(setup).toEqual({
      trainer: "Trainer",
      parties: [],
      selected: null,
      level: 50,
      size: 6,
      turnTime: 0,
      battleTime: 0,
      listed: true,
      crossplay: true,
      crossplayChosen: false,
      battleRules: 3,
      fairy: false,
      mechanics: {},
      format: "casual",
      custom: {},
      bestOf: 1,
    });
    const full = normalize({
      parties: [{ members: six, name: "Mine" }],
      custom: { quarn: { level: 50 } },
      battleRules: 6,
    });
    expect(normalize(JSON.parse(JSON.stringify(full)))).toEqual(full);
  });

  test("parties with one id all stay, each under its own", () => {
    const ids = (id: string, count: number) =>
      normalize({ parties: Array(count).fill({ id }) }).parties.map((party) => party.id);
    expect(ids("a", 3)).toEqual(["a", "a-2", "a-2-2"]);
    expect(new Set(ids("-2".repeat(20), 40)).size).toBe(32);
  });

  test("a full party is always chosen when there is one", () => {
    const parties = [
      { id: "five", members: six.slice(1) },
      { id: "full", members: six },
    ];
    expect(normalize({ parties, selected: "five" }).selected).toBe("full");
    expect(normalize({ parties: parties.slice(0, 1), selected: "five" }).selected).toBeNull();
    expect(normalize({ selected: "story" }).selected).toBe("story");
  });

  test("a species the generation lacks leaves with its set", () => {
    const sets = [1, 413, 4].map((species) => ({ species, nature: 3 }));
    const party = normalizeParty({ id: "No good", name: "  ", members: [1, 413, 4], sets }, 2);
    expect(party).toMatchObject({ id: "party-3", name: "Party 3", members: [1, 4] });
    expect(party.sets.map(({ species, nature }) => [species, nature])).toEqual([
      [1, 3],
      [4, 3],
    ]);
    expect(normalizeParty({ generation: 4, members: [413, 520] }).members).toEqual([413]);
  });

  test("only real changes to a format are kept", () => {
    const custom = { quarn: { level: 50 }, hoenn: { turnTime: 5, level: 100 }, casual: { level: 100 } };
    expect(normalize({ custom }).custom).toEqual({ quarn: { level: 50 } });
  });

  test("crossplay stays off only by choice", () => {
    expect(normalize({ crossplay: false }).crossplay).toBe(true);
    expect(normalize({ crossplay: false, crossplayChosen: true }).crossplay).toBe(false);
  });

  test("a trainer's name keeps its plain letters", () => {
    expect(trainerName("José   Ramírez")).toBe("Jose Ramir");
    expect(trainerName("サトシ")).toBe("Trainer");
  });
});

test("a team set is kept to what the game accepts", () => {
  const saved = {
    species: 25,
    nickname: "  Spark\t the  Mouse  ",
    ability: 2,
    nature: 25,
    evs: [252, 252, 252, 0, 0, 253],
    ivs: [32, 0],
    moves: [33, 356, 33, 45, 0, 400, 577, 55, 98],
    ball: 13,
  };
  expect(normalizeSet(saved, 25)).toEqual({
    ...defaultSet(25),
    nickname: "Spark the",
    evs: [252, 252, 6, 0, 0, 0],
    ivs: [31, 0, 31, 31, 31, 31],
    moves: [33, 45, 577, 55],
  });
  expect(normalizeSet(saved, 25, 6)).toMatchObject({ ability: 2, moves: [33, 45, 400, 577] });
  expect(normalizeSet(saved, 26)).toEqual(defaultSet(26));
});

test.each([
  ["kq7-m2d", "KQ7M2D"],
  ["O I L 0 0 0", "011000"],
  ["KQ7M2U", ""],
  [null, ""],
])("the remembered co-op code %j is %j", (code, expected) => {
  expect(remembered({ code, listed: 1 })).toEqual({ code: expected, listed: true });
});
