/*
 * Holds the room checks to their exact sentences and order, both for rooms under one set of rules
 * and for rooms for both games. `wire` turns the few fields a case cares about into a wire member,
 * and `told` fills up the party before it asks for the problems. Expected lists are compared
 * whole, so a reworded, reordered or additional sentence fails its case. A property test sends
 * junk through the same checks and asks only that they don't throw.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { type MemberFields, wireOf } from "../wire-member.ts";
import { type CrossOptions, problems as crossProblems, storyMembers } from "./crossplay.ts";
import { problems } from "./party-problems.ts";

/**
 * Moves are bare numbers here, and one `ppUps` count goes for all of them.
 */
type Given = Partial<Omit<MemberFields, "moves">> & { moves?: number[]; ppUps?: number };

/**
 * The EVs are taken out of the other fields because they are written twice: `wireOf` gets them,
 * and then the raw ones replace its own. They start at index 21, so the 21 entries before them are
 * kept, and the last entry is put back after them.
 */
function wire({ moves = [], ppUps = 0, evs = [0, 0, 0, 0, 0, 0], ...given }: Given) {
  // Values that pass the checks, so that a case hears only of what it sets: ball 4 is within 1 to
  // 12, and 255 is the highest friendship.
  const plain = {
    species: 1,
    rnd: 0,
    trainer: 0,
    ball: 4,
    ability: 0,
    item: 0,
    friendship: 255,
    nickname: "",
  };
  // `given` is spread after the defaults, so a case's own `ivs` or `species` wins.
  const member = wireOf({
    ...plain,
    ivs: [0, 0, 0, 0, 0, 31],
    evs,
    ...given,
    moves: moves.map((move) => [move, ppUps]),
  });
  // Another launcher may send EVs that ours would cut.
  return [...member.slice(0, 21), ...evs, member.at(-1)];
}

/**
 * The letter shows which kind of name was asked for, so a move told as an item would fail.
 */
const names = {
  species: (id: number) => `P${id}`,
  move: (id: number) => `M${id}`,
  item: (id: number) => `I${id}`,
};

/** Others that every room allows fill the party up. */
function told(rules: object, ...party: Given[]): string[] {
  // The five species added below make six with a single given one, enough to keep the sentence on
  // a short party away. They have no wire members, hence no items or moves to judge.
  const members = party.map(wire);
  return problems(rules, [...members.map(([species]) => species), 10, 11, 12, 13, 14], members, names);
}

/**
 * Without `legal` the learnsets aren't asked, so these cases can give any species the banned
 * moves.
 */
const OU = { format: "gen3ou", legal: false };
const LEGAL = { format: "hoenn" };

// The 0 and the null are empty slots, which leaves two Pokémon of six.
test("a short party is told so first, by number where the caller has no names", () => {
  expect(problems({}, [413, 0, null, 2])).toEqual([
    "This room plays 6 Pokémon each: your party has 2.",
    "Pokémon #413 is a Generation 4 Pokémon, which play only under Diamond and Pearl battle rules.",
  ]);
});

test("later generations are refused in their order, in Casual too", () => {
  // The mechanics' sentences come first, member by member, then the Fairy move, then generations
  // 6, 7 and 4 as CONTENTS has them. That is why P413, first in the party, is also told last.
  expect(
    told(
      {},
      { species: 413, moves: [358, 471, 588, 662], item: 175, ability: 2 },
      { species: 675, item: 650 },
      { species: 676, item: 748 },
      { species: 792, item: 760 },
    ),
  ).toEqual([
    "P413 has its hidden ability, which plays only in a room with hidden abilities.",
    "P675 holds I650, a Generation 6 item, which plays only in a room with Gen 6 items.",
    "P676 holds I748, a Generation 7 item, which plays only in a room with Z-Moves.",
    "P792 holds I760, a Generation 7 item, which plays only in a room with Gen 7 items.",
    "P413 knows M588, a Fairy-type move, which plays only in a room with Gen 6 types.",
    "P413 knows M471, a Generation 5 or 6 move, which play only under X and Y battle rules.",
    "P675 is a Generation 5 Pokémon, which play only under X and Y battle rules.",
    "P676 is a Generation 6 Pokémon, which play only under X and Y battle rules.",
    "P413 knows M662, a Generation 7 move, which play only under Sun and Moon battle rules.",
    "P792 is a Generation 7 Pokémon, which play only under Sun and Moon battle rules.",
    "P413 is a Generation 4 Pokémon, which play only under Diamond and Pearl battle rules.",
    "P413 knows M358, a Generation 4 move, which play only under Diamond and Pearl battle rules.",
    "P413 holds I175, a Generation 4 item, which play only under Diamond and Pearl battle rules.",
  ]);
});

// The first case shows how little Casual refuses: a repeated species, a Shadow move and a one-hit
// knockout move all pass. Item 677 is the first of the Mega Stones and orbs, which play by Mega
// Evolution even with the Gen 6 items off. Three Soul Dews make two repeats for the item clause
// but one sentence, since `problems` tells each once.
test.each<[object, Given[], string[]]>([
  [{}, [{ species: 150, moves: [355, 90] }, { species: 150 }], []],
  [
    { ...OU, battleRules: 4 },
    [{ species: 413 }],
    ["P413 is a Generation 4 Pokémon, which Gen 3 OU doesn't have."],
  ],
  [{ battleRules: 6, mechanics: { items: false } }, [{ item: 677 }], []],
  [
    { battleRules: 6 },
    [{ ability: 2 }, { species: 744, ability: 2 }],
    ["P744 has no hidden ability the game has."],
  ],
  [{ ...LEGAL, battleRules: 6, pool: "any" }, [{ species: 410 }, { species: 748 }], []],
  [
    LEGAL,
    [{ species: 150, item: 191 }, { item: 191 }, { item: 191 }, {}],
    [
      "P150 isn't allowed (no box legendaries or mythical Pokémon).",
      "Two P1: species clause allows one of each.",
      "Two Pokémon hold I191: item clause allows one of each.",
      "P150 holds Soul Dew, which isn't allowed.",
      "P1 holds Soul Dew, which isn't allowed.",
    ],
  ],
  [
    OU,
    [{ moves: [207, 104, 90], item: 179 }],
    [
      "P1 knows M90, which isn't allowed.",
      "P1 knows M104, which isn't allowed.",
      "P1 knows M207, which isn't allowed.",
      "P1 holds I179, which isn't allowed (no evasion items).",
    ],
  ],
  [
    OU,
    [
      { species: 50, moves: [28] },
      { species: 51, ability: 1, moves: [189, 28] },
      { species: 235, moves: [275], item: 183 },
    ],
    [
      "P50 has Sand Veil, which isn't allowed.",
      "P51 can trap and has M189: a trapping move or ability with a sure accuracy drop isn't allowed.",
      "P235 holds I183, which isn't allowed.",
      "Smeargle can't have M275.",
    ],
  ],
  [
    OU,
    [
      { species: 302, moves: [226] },
      { species: 2, moves: [226, 14, 212], item: 168 },
      { species: 3, moves: [226, 14] },
    ],
    [
      "P302 has Baton Pass and a way to boost its Speed, which isn't allowed.",
      "P2 has Baton Pass with M212, which isn't allowed.",
      "P2 has Baton Pass and more than one way to boost its stats, which isn't allowed.",
      "More than one Pokémon has Baton Pass and a way to boost its stats, which isn't allowed.",
    ],
  ],
  [
    LEGAL,
    [
      {
        moves: [355, 33, 33, 57],
        ppUps: 4,
        item: 289,
        evs: [255, 255, 1, 0, 0, 0],
        ivs: [32, 0, 0, 0, 0, 0],
        friendship: 256,
        ball: 13,
      },
    ],
    [
      "P1 knows a move this game doesn't have as a Pokémon's own (#355).",
      "P1 knows M33 twice.",
      "P1 can't learn M57 in the third generation.",
      "P1 holds I289, which a Pokémon can't hold.",
      "P1 has more EVs than a Pokémon can have (255 in a stat, 510 in all).",
      "P1 has an IV above 31.",
      "P1 has more than 3 PP Ups on a move.",
      "P1's friendship is more than 255.",
      "P1 is in a ball the game doesn't have.",
    ],
  ],
  [
    { ...LEGAL, fairy: true },
    [{ moves: [588] }, { species: 35, moves: [588] }],
    ["P1 can't learn M588 in generation 6."],
  ],
  [
    LEGAL,
    [{ moves: [588], evs: [255, 255, 0, 0, 0, 0] }],
    ["P1 knows M588, a Fairy-type move, which plays only in a room with Gen 6 types."],
  ],
  [
    { ...LEGAL, battleRules: 6 },
    [{ evs: [255, 0, 0, 0, 0, 0] }],
    ["P1 has more EVs than a Pokémon can have (252 in a stat, 510 in all)."],
  ],
])("under %j the party %j", (rules, party, sentences) => {
  // The EV cases sit at the limits: 255 + 255 + 1 is 511, one over the total, while 255 + 255 is
  // 510 and passes. Under battle rules 6 a single 255 is refused, as a stat then takes 252.
  expect(told(rules, ...party)).toEqual(sentences);
});

// The wire member says species 1 and its slot says 2, so `member` drops it and move 355 is never
// seen.
test("a wire member of another species leaves the species alone", () => {
  expect(problems(LEGAL, [2, 3, 4], [wire({ moves: [355] })])).toEqual([]);
});

test("nothing a stranger sends makes a check throw", () => {
  // The object with a `toString` that is no function throws when it is made into a string, which
  // catches a check that puts raw input into a sentence.
  const junk = fc.oneof(
    fc.jsonValue({ maxDepth: 1 }),
    fc.constant({ toString: 1 }),
    fc.integer({ min: -1, max: 900 }),
  );
  // Up to 30 entries reach past the EVs, which end at index 26. The fixed seed gives the same
  // cases on each run.
  fc.assert(
    fc.property(junk, fc.array(junk, { maxLength: 30, size: "max" }), (species, rest) => {
      // Each wire member begins with its slot's own species; otherwise `member` would drop it and
      // the junk behind it would go unread.
      const [party, members] = [
        [1, species],
        [
          [1, ...rest],
          [species, ...rest],
        ],
      ];
      // A format other than Casual is needed here, because Casual stops after the generation
      // checks.
      problems({ format: "gen3ou" }, party, members);
      problems(species, species, species);
      crossProblems(party, members);
    }),
    { seed: 1 },
  );
});

describe("rooms for both games", () => {
  const NO_ITEM = "which the other game doesn't have as a held item.";

  // With `later`, moves from 358 on are the fourth generation's, so 360 passes and 356 is still a
  // Shadow move; without it both are. Item 750 is a Z item, so `gen7Items`, which starts at 760,
  // doesn't admit it. `secondAbility` is heard only along with a later generation; otherwise the
  // table decides, which has 19 but not 1.
  test.each<[CrossOptions, Given, string[]]>([
    [{}, { species: 260, moves: [355] }, ["P260 isn't a Pokémon both games have."]],
    [
      { later: true },
      { species: 754 },
      ["P754 is a Generation 6 Pokémon, which play only under X and Y battle rules."],
    ],
    [
      {},
      { moves: [360, 400, 1, 1], item: 175 },
      [
        "P1 knows a Shadow move (M360): rooms for both games have none.",
        "P1 knows M400, which the other game doesn't have.",
        "P1 knows M1 twice.",
        `P1 holds I175, ${NO_ITEM}`,
      ],
    ],
    [
      { later: true },
      { species: 413, moves: [360, 356], item: 175 },
      ["P413 knows a Shadow move (M356): rooms for both games have none."],
    ],
    [{ gen6: true }, { moves: [588], item: 726 }, []],
    [{ gen6: true, gen7Items: true }, { item: 750 }, [`P1 holds I750, ${NO_ITEM}`]],
    [{ zItems: true }, { item: 750 }, []],
    [{}, { species: 19, ability: 1, nickname: "Aé♀" }, []],
    [{ secondAbility: () => true }, { ability: 1 }, ["P1 has a second ability its species doesn't have."]],
    [{ later: true, secondAbility: () => true }, { ability: 1 }, []],
    [
      { hiddenAbility: () => true },
      { ability: 2, ball: 0, nickname: "一" },
      [
        "P1 doesn't have that hidden ability in this room.",
        "P1 is in a ball the other game doesn't have.",
        "P1's nickname has a letter the games can't show.",
      ],
    ],
  ])("with %j, two of %j", (options, given, sentences) => {
    // The same member stands on both sides of an empty slot, and each sentence is still expected
    // once.
    const member = wire(given);
    expect(crossProblems([member[0], 0, member[0]], [member, null, member], names, options)).toEqual(
      sentences,
    );
  });

  // Move 356 would be refused by itself, but the Shadow check returns before the wire member is
  // read.
  test("a Shadow Pokémon of the Story party stays home for that reason alone", () => {
    const party = [{ species: 1 }, { species: 2, shadow: true, moves: [356] }];
    expect(storyMembers(party, wire, names)).toEqual({
      kept: [party[0]],
      leftOut: [{ member: party[1], why: ["P2 is a Shadow Pokémon: it stays home until it's purified."] }],
    });
  });
});
