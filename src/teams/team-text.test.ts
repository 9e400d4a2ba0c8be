import { Dex } from "@pkmn/dex";
import { Sets, Team } from "@pkmn/sets";
import fc from "fast-check";
import { beforeAll, expect, test } from "vitest";
import { worldBuilderData } from "../../world/creatures/builder-data.ts";
import { defaultSet, NATURES, normalizeSet, type TeamSet } from "../rules/team-sets.ts";
import { nameBook, partyOffer, writingBook } from "./party-offer.ts";
import { formatShowdown, type NameBook, parseShowdown } from "./team-text.ts";

let book: (generation: number) => NameBook;
let written: (set: Partial<TeamSet>) => string;
// Returning `remove` hands it to vitest as the clean-up after the last test.
beforeAll(async () => {
  const { data, disc, remove } = await worldBuilderData();
  book = (generation) => nameBook(data, partyOffer(data, disc, { generation, battleRules: generation }));
  const third = partyOffer(data, disc, { generation: 3, battleRules: 3 });
  written = (set) => formatShowdown([{ ...defaultSet(25), ...set }], writingBook(data, third));
  return remove;
}, 120_000);

const read = (text: string, generation = 3) => parseShowdown(text, book(generation), generation);
/**
 * Sets hold their EVs and IVs as lists in this order, with Speed last, while Showdown's sets go by
 * these names.
 */
const stats = ([hp, atk, def, spa, spd, spe]: number[]) => ({ hp, atk, def, spa, spd, spe });

// Each row lists only what differs from a default Pikachu, and none may report a problem. A
// repeated move counts once and a fifth is dropped, so Dig is missing from the second row. In the
// last row 300 HP is out of range and gives 0; after 252 + 252 = 504 only 6 of the 510 EVs are
// left for Sp. Atk.
test.each<[string, Partial<TeamSet>]>([
  [
    "=== [gen3] Team ===\r\n\r\nSparky (Pikachu) (F) @ Light Ball  \r\nLevel: 100\r\nTera Type: Fire\r\nShiny: Yes\r\nHappiness: 0\r\nEVs: 252 SpA / 4 spd / 252 Spe / x\r\nTimid Nature\r\nBall: Great Ball\r\n- Thunderbolt",
    {
      nickname: "Sparky",
      gender: "F",
      item: 202,
      shiny: true,
      friendship: 0,
      evs: [0, 0, 0, 252, 4, 252],
      nature: 10,
      ball: 3,
      moves: [85],
    },
  ],
  ["PIKACHU (Pikachu)\n- Feint Attack\n-Surf\n- surf\n- Cut\n- Fly\n- Dig", { moves: [185, 57, 15, 19] }],
  ["Unown-B (M)", { species: 201 }],
  ["A @ B (Pikachu) (F) @ Light Ball", { nickname: "A @ B", gender: "F", item: 202 }],
  ["A @ B (Pikachu)", { nickname: "A @ B" }],
  ["Nidoran-F", { species: 29 }],
  ["Pikachu\n- hidden power fire", { moves: [237], ivs: [31, 30, 31, 30, 31, 30] }],
  ["Pikachu\n- Hidden Power [Dragon]\nIVs: 0 Atk / 99 Def", { moves: [237], ivs: [31, 0, 31, 31, 31, 31] }],
  ["Pikachu\nEVs: 300 HP / 252 Atk / 252 Def / 252 SpA", { evs: [0, 252, 252, 6, 0, 0] }],
])("%j is read", (text, set) => {
  expect(read(text)).toEqual({ sets: [{ ...defaultSet(25), ...set }], problems: [] });
});

test("a Generation 3 party's Fairy move is written also while the type is off", () => {
  // Move 588 is looked up in writingBook, which has the later generations' moves whatever the
  // party itself is offered.
  expect(written({ moves: [588, 85] })).toMatch(/- Moonblast\n- Thunderbolt$/);
});

test("of a text that is no team, such as a log, only the beginning is read", () => {
  // Some 110,000 lines could each be complained about. The 79 problems expected below show that
  // reading stops long before the end.
  const log = `Pikachu\n${"- nothing\n".repeat(10_000)}\n${"a line\n\n".repeat(100_000)}`;
  const { sets, problems } = read(log);
  expect([sets.length, problems.length]).toEqual([1, 79]);
});

test("what can't be used is told", () => {
  // With an Attack IV of 0 and 31 elsewhere, Hidden Power's type is 61 × 15 / 63 rounded down, or
  // 14, which is Dragon and not the Ice that was asked for.
  const odd = "Pikachu @ Life Orb\nAbility: Levitate\nOdd Nature\n- Roost\n- Hidden Power Ice\nIVs: 0 Atk";
  const text = [
    "Turtwig",
    "Snivy",
    "Chespin",
    "Rowlet",
    "Agumon",
    odd,
    "Mew @ Hat",
    ...Array(5).fill("Abra"),
  ];
  // A line with only a space in it parts two Pokémon as well as an empty one does. The first five
  // names are refused; Pikachu, Mew and four Abra fill the party, so just the fifth Abra is one
  // too many.
  const { sets, problems } = read(text.join("\n \n"));
  expect(sets).toHaveLength(6);
  expect(problems).toEqual([
    "Turtwig: a Generation 4 Pokémon, which only a Generation 4 party can have.",
    "Snivy: a Generation 5 Pokémon, which only a Generation 6 party can have.",
    "Chespin: a Generation 6 Pokémon, which only a Generation 6 party can have.",
    "Rowlet: not a Pokémon this game has.",
    "Agumon: not a Pokémon this game has.",
    "Pikachu: Life Orb is a Generation 4 item, which only a Generation 4 party can hold.",
    "Pikachu can't have Levitate in this game.",
    "Pikachu: no nature called Odd.",
    "Pikachu: no move called Roost.",
    "Pikachu: with its IVs Hidden Power is Dragon, not Ice.",
    "Mew: no held item called Hat.",
    "Abra: a party has six Pokémon at most.",
  ]);
});

// The last number is the generation that the form needs, or 0 if the party can have it. Rotom-Wash
// falls back to plain Rotom, 505, in Generation 4 and has its own number, 754, in Generation 6.
test.each([
  [3, "Deoxys-Attack", 410, 6],
  [3, "Raichu-Alola", 26, 6],
  [4, "Rotom-Wash", 505, 6],
  [6, "Rotom-Wash", 754, 0],
])("in generation %i %s is told where only a later party can have it", (generation, name, species, needs) => {
  const { sets, problems } = read(name, generation);
  expect(sets.map((set) => set.species)).toEqual([species]);
  expect(problems).toEqual(
    needs ? [expect.stringContaining(`${name}: only a Generation ${needs} party can have that form`)] : [],
  );
});

// Read under Generation 7, the highest here, so no later party could be suggested. The second row
// has a nickname in front and a form of two parts, and must still come down to Tauros.
test.each([
  ["Weezing-Galar", 110],
  ["Smog (Tauros-Paldea-Blaze) (M)", 128],
])("%s, a form of no game here, is told to be its species", (text, species) => {
  const { sets, problems } = read(text, 7);
  expect(sets.map((set) => set.species)).toEqual([species]);
  expect(problems).toEqual([expect.stringContaining("this game doesn't have that form")]);
});

test("every Pokémon, move, item and ability goes by a name that Showdown knows, and comes back by Showdown's", () => {
  const dex = book(7);
  // Our text as Showdown's own reader understands it, which gives the names to look up in its Dex.
  const theirs = (set: TeamSet) => Sets.importSet(formatShowdown([set], dex));
  const lost: unknown[] = [];
  // Failures are gathered instead of thrown, so that one run shows every name that got lost.
  // Comparing as JSON makes the order of the keys count too.
  const check = (set: TeamSet, text: string) => {
    if (JSON.stringify(parseShowdown(text, dex, 7).sets) !== JSON.stringify([set])) lost.push(text);
  };
  for (const { id } of dex.species) {
    for (const { slot } of dex.abilities(id)) {
      const set = { ...defaultSet(id), ability: slot };
      const { species = "", ability = "" } = theirs(set);
      // A name that the Dex doesn't know is spoiled on purpose before it is read back, so that it
      // ends up in `lost` and can't pass by matching our own spelling.
      const known = Dex.species.get(species);
      check(
        set,
        `${known.exists ? known.name : `? ${species.slice(1)}`}\nAbility: ${Dex.abilities.get(ability).name}`,
      );
    }
  }
  // Hidden Power, 237, is left out because its text also carries a type, which depends on the IVs.
  for (const { id } of dex.moves.filter((move) => move.id !== 237)) {
    const set = { ...defaultSet(1), moves: [id] };
    const known = Dex.moves.get(theirs(set).moves?.[0] ?? "");
    check(set, `Bulbasaur\n- ${known.exists ? "" : "not "}${known.name}`);
  }
  // The book joins the items of several generations, so one number may occur more than once.
  for (const id of new Set(dex.items.map((item) => item.id))) {
    const set = { ...defaultSet(1), item: id };
    check(set, `Bulbasaur @ ${Dex.items.get(theirs(set).item ?? "").name}`);
  }
  expect(lost).toEqual([]);
}, 60_000);

test("Showdown reads our teams to the same sets, and we read what it writes of them", () => {
  const dex = book(7);
  const idOf = (list: NameBook["moves"]) => fc.constantFrom(...list.map(({ id }) => id));
  const six = (max: number) => fc.array(fc.integer({ min: 0, max }), { minLength: 6, maxLength: 6 });
  // Random values break the rules of a set: six EVs of up to 252 can add up to 1512, and the moves
  // can be more than four. normalizeSet turns them into sets that a party may hold, which alone
  // can be expected back unchanged.
  const anySet = fc
    .record({
      species: idOf(dex.species),
      nickname: fc.constantFrom("", "Rui", "Dr. Élan"),
      item: idOf(dex.items),
      nature: fc.integer({ min: 0, max: 24 }),
      shiny: fc.boolean(),
      moves: fc.array(idOf(dex.moves.filter(({ id }) => id !== 237))),
      evs: six(252),
      ivs: six(31),
      friendship: fc.integer({ min: 0, max: 255 }),
    })
    .map((set) => normalizeSet(set, set.species, 7));
  fc.assert(
    fc.property(fc.array(anySet, { minLength: 1, maxLength: 6 }), (sets) => {
      // Level 50 is given to the writer and isn't part of our sets, so it is looked for only in
      // what Showdown read.
      const team = Team.import(formatShowdown(sets, dex, 50));
      expect(team?.team).toMatchObject(
        sets.map(({ nature, ivs }) => ({ level: 50, nature: NATURES[nature], ivs: stats(ivs) })),
      );
      expect(parseShowdown(team?.export() ?? "", dex, 7)).toEqual({ sets, problems: [] });
    }),
    { numRuns: 30, seed: 1 },
  );
}, 60_000);

test("any text is read without failing, and a long line without delay", () => {
  const dex = book(3);
  // Scraps of the syntax itself, so that random joins give half-open brackets and stat lines
  // without numbers more often than plain nonsense.
  const pieces = fc.constantFrom(
    "Mew",
    "\n",
    "\n\n",
    " @ ",
    "(",
    ")",
    "(M)",
    "-",
    "EVs: ",
    "IVs: ",
    "9",
    " Atk",
    "/",
    " ",
  );
  fc.assert(
    fc.property(fc.array(pieces, { size: "large" }), (parts) => {
      // Whatever is read must already be a valid set, so normalizing it once more may change
      // nothing.
      for (const set of parseShowdown(parts.join(""), dex).sets)
        expect(normalizeSet(set, set.species)).toEqual(set);
    }),
    { seed: 1 },
  );
  // Long runs of spaces and open brackets are where a pattern that backtracks would take very
  // long. Each of the two blocks has to end in one problem.
  expect(
    read(`Mew\n- Hidden Power${" ".repeat(300_000)}1\n\n${"(a ".repeat(100_000)}`).problems,
  ).toHaveLength(2);
});
