/*
 * Checks the list, the stage's menus, the family tree and the doll's crops as plain functions on
 * small inputs, without drawing a page. The lists go through `combine`, so their entries carry the
 * keys that the search and the family lookups need. `names` and `tree` flatten the results into
 * short strings, which puts order and nesting into one expected line.
 */
import { expect, test } from "vitest";
import { discEntry, packEntry } from "../../../world/creatures/pokedex-entries.ts";
import { combine, type Entry, searchFor, summary } from "./catalogue.ts";
import { lookChoices, motionsOf, seenIn } from "./choices.ts";
import { dollCrops } from "./doll-crops.ts";
import { type Branch, familyOf, stageTarget } from "./family.ts";

const names = (entries: readonly Entry[]) => entries.map(({ name }) => name).join();
/**
 * An array in a template string is joined by commas, so a stage with two evolutions reads
 * `A(B,C)`.
 */
const tree = ({ entry, into }: Branch): string =>
  (entry.formName ?? entry.name) + (into.length ? `(${into.map(({ branch }) => tree(branch))})` : "");

/**
 * The pack's own Drifloon is given before the later generation's, so the expected order can only
 * come from the ranking in `combine`.
 */
const mixed = () =>
  combine({
    species: [discEntry(25, "Pikachu"), discEntry(125, "Electabuzz")],
    packs: [
      packEntry(425, "Own Drifloon", { kind: "pack" }),
      packEntry(25, "Sparky", { kind: "pack" }),
      packEntry(425, "Drifloon"),
      packEntry(387, "Turtwig"),
    ],
  });

test("packs follow what they are based on, and are found by name or number", () => {
  expect(names(mixed())).toBe("Pikachu,Sparky,Electabuzz,Turtwig,Drifloon,Own Drifloon");
  const found = (typed: string) => names(mixed().filter(searchFor(typed)));
  // ` #025` is cut to 025, which 125 does not contain, so Electabuzz stays out. 38 is found inside
  // 387. A bare `#` leaves no digits, and every number contains the empty text.
  expect([" #025", "DRIF", "38", "#", "x"].map(found)).toEqual([
    "Pikachu,Sparky",
    "Drifloon,Own Drifloon",
    "Turtwig",
    names(mixed()),
    "",
  ]);
});

// Of 6 entries, 6 to be had means that none is locked; 5 against 2 in the story gives the 3 more;
// 2 against 2 leaves nothing that the settings add.
test.each([
  [6, 6, ""],
  [2, 6, " Your settings give you every other one."],
  [2, 5, " Your settings give you 3 more; the rest are locked away."],
  [2, 2, " The rest are locked away."],
])("the summary of %i from the story and %i to be had", (story, had, ending) => {
  const entries = mixed().map((entry, at) => ({
    ...entry,
    status: { ...entry.status, story: at < story, locked: at >= had },
  }));
  expect(summary(entries)).toBe(
    `6 Pokémon: 2 on your disc, 2 from later generations and 2 from your Pokémon packs. ${story} can be had in the story.${ending}`,
  );
});

test("shiny looks pair with their own, and a form shows its own facts", () => {
  const looks = ["Normal", "Shiny", "Sunny", "A", "Shiny A", "Shiny B"].map((label) => ({
    id: label,
    label,
  }));
  // There is no look `B` for `Shiny B` to belong to, so it stays a choice of its own.
  expect(lookChoices(looks).map(({ id, shiny }) => `${id}/${shiny?.id ?? ""}`)).toEqual([
    "Normal/Shiny",
    "Sunny/",
    "A/Shiny A",
    "Shiny B/",
  ]);
  const entry = { ...mixed()[0]!, hiddenAbility: "Lightning Rod" };
  // The look brings abilities but no hidden one, so Lightning Rod has to go, while the types and
  // stats it leaves out stay the entry's.
  expect(
    seenIn(entry, {
      id: "m",
      label: "Mega",
      title: "Mega Evolution",
      note: "Big.",
      info: { abilities: ["Trace"] },
    }),
  ).toEqual({
    ...entry,
    abilities: ["Trace"],
    hiddenAbility: undefined,
    status: { kind: "form", label: "Mega Evolution", note: "Big.", locked: false },
  });
});

test("motions are named by kind, or numbered where the model names none", () => {
  const motions = (["idle", "physical", "physical"] as const).map((kind, index) => ({ kind, index }));
  expect(motionsOf({ motions, animations: [] }).map(({ label }) => label)).toEqual([
    "Idle",
    "Physical move 1",
    "Physical move 2",
  ]);
  // 19 frames is one too few to be offered. The labels still count from 1, while `index` keeps the
  // place among the animations.
  expect(motionsOf({ motions: [], animations: [19, 20, 90] })).toEqual([
    { index: 1, label: "Motion 1", blinks: true },
    { index: 2, label: "Motion 2", blinks: false },
  ]);
});

test("a family is drawn once though it loops, with one note for ways alike", () => {
  const noted = { text: "Friendship", note: "No clock." };
  // 99 is in no list and so drops out of the tree; D and E evolve into each other, which would
  // never end if stages could repeat.
  const all = combine({
    species: [
      discEntry(1, "A", { evolutions: [2, 3, 99], evolutionWays: [noted, noted, noted] }),
      discEntry(2, "B"),
      discEntry(3, "C"),
      discEntry(4, "D", { evolutions: [5] }),
      discEntry(5, "E", { evolutions: [4] }),
    ],
    packs: [],
  });
  const families = [0, 1, 2, 3].map((at) => familyOf(all[at]!, undefined, all));
  expect(families.map(({ first }) => tree(first))).toEqual(["A(B,C)", "A(B,C)", "A(B,C)", "E(D)"]);
  // Seen from B, the note starts with B and then takes in C. Seen from C, the way to B touches
  // neither end of interest, so C stands alone.
  expect(families.map(({ notes }) => notes)).toEqual([
    ["A to B or C: No clock."],
    ["A to B or C: No clock."],
    ["A to C: No clock."],
    [],
  ]);
});

test("a form with a row of its own has its own family, whose stages lead to their bases", () => {
  const form = (formOf: number, formName: string) => ({ formOf, formName, formLook: "form:alola" });
  const all = combine({
    species: [discEntry(37, "Vulpix", { evolutions: [38] }), discEntry(38, "Ninetales")],
    packs: [
      packEntry(10900, "Vulpix", { ...form(37, "Alolan Vulpix"), evolutions: ["generation:10901"] }),
      packEntry(10901, "Ninetales", form(38, "Alolan Ninetales")),
    ],
  });
  const { first } = familyOf(
    all[0]!,
    { id: "form:alola:shiny", label: "Shiny Alola", note: "From Alola." },
    all,
  );
  expect(tree(first)).toBe("Alolan Vulpix(Alolan Ninetales)");
  expect(stageTarget(all[3]!, all)).toEqual({ entry: all[3] });
  // Until the base has this look among its forms, the stage can only lead to itself.
  all[1]!.forms.push({ id: "form:alola", label: "Alola", note: "From Alola." });
  expect(stageTarget(all[3]!, all)).toEqual({ entry: all[1], look: "form:alola" });
});

test("the doll's body is centred on what is drawn, its face at the top of it", () => {
  // Alpha 7 is one below what counts as drawn.
  const rgba = new Uint8Array(100 * 100 * 4).fill(7);
  expect(() => dollCrops(rgba, 100)).toThrow("the doll drew nothing");
  for (const [x, y] of [
    [0, 10],
    [19, 97],
  ] as const)
    rgba[(y * 100 + x) * 4 + 3] = 8;
  // The two pixels span 0 to 20 across and 10 to 98 down, so the longer side is 88. The body is 88
  // / 0.88 = 100 and the face 88 × 0.62 = 54.56, beginning 1.09 above the top. A square may reach
  // past the picture, hence the negative x.
  expect(dollCrops(rgba, 100)).toEqual({
    body: { x: -40, y: 4, side: 100 },
    face: { x: expect.closeTo(-17.28), y: expect.closeTo(8.909), side: expect.closeTo(54.56) },
  });
});
