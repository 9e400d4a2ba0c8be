/*
 * Gives the builder settings and looks into what comes back: moves, abilities, species, evolutions
 * and tables, in the game's own numbers. Many checks read one shared build with the seventh
 * generation's rules and the later Pokémon, while others make a small build to isolate a setting.
 * The data files and disc tables are shared between builds, so a snapshot of them is compared at
 * the end, which makes the order of this code matter.
 */
import { describe, expect, test } from "vitest";
import { ruleTables } from "../../../world/creatures/rule-tables.ts";
import { load, loadFairy } from "../../generations/data-files.ts";
import { numbersIn } from "../../generations/lookups.ts";
import { hasHidden } from "../../learnsets/learnsets.ts";
import { CANON_WAYS } from "../canon-ways.ts";
import { roomSettings } from "../rooms/room-settings.ts";
import { type Built, build } from "./build.ts";
import { rowAbilities } from "./game-tables.ts";
import { laterNames, oneSpecies } from "./later-names.ts";
import { MV } from "./move-rows.ts";

const tables = ruleTables();
const readOnly = () => JSON.stringify([load(4), load(6), load(7), loadFairy(), tables]);
/**
 * Must stay above the first build, or a change made by that build would already be part of the
 * snapshot.
 */
const untouched = readOnly();

const everything = build(tables, { battleRules: 7, generationPokemon: [4, 6, 7] });
/**
 * Finds an imported Pokémon by its National or form number; one that wasn't imported fails here at
 * `.spec`.
 */
const specOf = (built: Built, number: number) => built.species.find((one) => one.number === number)!.spec;
const ownOf = (built: Built, national: number) => built.ownSpecies.find((one) => one.national === national)!;
const changeOf = (built: Built, id: number) => built.speciesChanges.find((one) => one.id === id);
const ids = (things: readonly { id: number }[]) => things.map(({ id }) => id);

describe("what the settings bring", () => {
  test("nothing by default, and only categories for the split alone", () => {
    const nothing = {
      moves: [],
      abilities: [],
      species: [],
      ownSpecies: [],
      types: null,
      speciesChanges: [],
      laterItems: false,
    };
    expect(build(tables, null)).toEqual({ ...nothing, rules: null, mechanics: [] });
    const split = build(tables, { mechanicChanges: { physicalSpecialSplit: true } });
    expect(split).toMatchObject({
      ...nothing,
      rules: { generation: 3, features: 1, changed: [], species: [] },
    });
    expect(split.rules?.categories[7]).toBe(1);
  });

  test("rules alone bring their moves and abilities, and from the sixth on their level-up moves", () => {
    const fourth = build(tables, { battleRules: 4 });
    expect(ids(fourth.moves)).toEqual(numbersIn([358, 470]));
    expect(fourth).toMatchObject({
      species: [],
      ownSpecies: [],
      laterItems: true,
      rules: { generation: 4, features: 3 },
    });
    // The first ability is number 77 moved up to 124. The categories are indexed by move id, so a
    // last id of 470 takes 471 entries.
    expect([fourth.abilities.length, fourth.abilities[0], fourth.rules?.categories.length]).toEqual([
      47,
      ["Tangled Feet", 124],
      471,
    ]);
    const sixth = build(tables, { battleRules: 6 });
    // Sixth-generation rules also settle the learnset generation, so all 386 of the game's Pokémon
    // get new level-up moves. Under rules 4 with nothing imported it stays 3, and `ownSpecies` is
    // empty. No Pokémon are imported in either build, so there is nothing later to evolve into.
    expect(sixth.ownSpecies).toHaveLength(386);
    expect(sixth.ownSpecies.flatMap(({ evolutions }) => evolutions)).toEqual([]);
  });

  test("Pokémon under the game's own rules have its abilities or stand-ins, and its Pokémon evolve into them", () => {
    const built = build(tables, { generationPokemon: [4] });
    expect(ids(built.species)).toEqual(numbersIn([413, 519]));
    // The fourth generation's abilities are left out because the rules are still the third's,
    // although its Pokémon are in.
    expect(built).toMatchObject({ abilities: [], rules: null });
    expect([448, 466].map((number) => specOf(built, number).abilities)).toEqual([
      ["Inner Focus"],
      ["Volt Absorb"],
    ]);
    // Only the way by level: the fourth generation's held items come with rules 4 and up, and then
    // a trade with a Protector is offered too.
    expect(ownOf(built, 112).evolutions).toEqual([{ into: "generation:464", level: 45 }]);
  });

  test("under earlier rules, the rules' rows win and later Pokémon keep only the abilities those play", () => {
    const built = build(tables, { battleRules: 4, generationPokemon: [6] });
    const power = (of: Built) => of.moves.find(({ name }) => name === "AURA SPHERE")?.row[MV.power + 1];
    // Both builds draw on more than one generation's row for this move. The rules' generation is
    // merged last, so 90 stands under rules 4 and 80 under rules 7.
    expect([power(built), power(everything)]).toEqual([90, 80]);
    expect(specOf(built, 575).abilities).toEqual(["Frisk"]);
    expect(specOf(built, 681)).not.toHaveProperty("abilities");
    // The Fairy type is off under rules 4, so 707 is left with Steel alone, and 669, which would
    // have no type left, becomes Normal.
    expect([669, 707].map((number) => specOf(built, number).types)).toEqual([["Normal"], ["Steel"]]);
    expect(ownOf(built, 133).evolutions).toEqual([
      { into: "generation:700", friendship: true, knowsType: "Fairy" },
    ]);
  });

  test("the Fairy type brings its moves once, its types, and its level-up moves", () => {
    const built = build(tables, { battleRules: 4, fairyType: true });
    // Ids 358 to 470 are 113 moves, so index 112 is the last of the fourth generation's, and what
    // follows was appended for the Fairy type.
    expect(ids(built.moves).slice(112)).toEqual([470, 577, 580, 586, 587, 588, 608, 611]);
    // The 19 types count from 0, which makes Fairy 18, the number in the species and move entries
    // below.
    expect([built.types?.count, built.typeNames?.at(-1), built.rules?.categories[588]]).toEqual([
      19,
      "fairy",
      2,
    ]);
    expect(built.types?.species).toContainEqual({ id: 394, types: [14, 18] });
    expect(built.types?.moves).toEqual([186, 204, 236].map((id) => ({ id, type: 18 })));
    // These settings load no later learnsets, so this entry comes from `withFairyLearners`: the
    // disc row's moves with the Fairy ones added.
    expect(ownOf(built, 35).levelUp).toEqual(
      expect.arrayContaining([
        [1, 1],
        [46, 588],
      ]),
    );
    expect(specOf(build(tables, { generationPokemon: [4], fairyType: true }), 468).types).toEqual([
      "Fairy",
      "Flying",
    ]);
    // Rules 7 bring Fairy moves of their own, so a higher count here would mean that some were
    // appended a second time.
    expect(everything.moves).toHaveLength(321);
  });

  test("a room with the Fairy type off doesn't play it", () => {
    const built = build(tables, roomSettings({ battleRules: 6, fairy: false }));
    expect([built.types, built.typeNames, specOf(built, 700).types]).toEqual([null, undefined, ["Normal"]]);
  });

  test("later base stats and hidden abilities go by their mechanics", () => {
    const stats = build(tables, { generationPokemon: [4], mechanicChanges: { gen6Stats: true } });
    expect(changeOf(stats, 25)).toEqual({ id: 25, stats: [35, 55, 40, 50, 50, 90], hidden: 0, exp: 112 });
    // An imported Pokémon takes the later stats in its own spec, while one of the game's own gets
    // an entry in `speciesChanges`.
    expect(specOf(stats, 398).stats.spDefense).toBe(60);
    const hidden = build(tables, {
      battleRules: 4,
      generationPokemon: [4],
      mechanicChanges: { hiddenAbilities: true },
    });
    // 413 is National 387 and 474 is 448, each 26 higher. The hidden ability of 448 came after the
    // fourth generation, so it has no number under these rules and no change is listed.
    expect([38, 413, 474].map((id) => changeOf(hidden, id))).toEqual([
      { id: 38, stats: null, hidden: 70 },
      { id: 413, stats: null, hidden: 75 },
      undefined,
    ]);
  });

  test.each([6, 7])(
    "rules %i give hidden abilities to the species that the party checks expect",
    (battleRules) => {
      const built = build(tables, roomSettings({ battleRules }));
      // The abilities a species has anyway: those the rules give it, or else its disc row's. A
      // hidden ability that repeats one of them is filtered out below.
      const usual = (id: number) =>
        built.rules?.species.find((one) => one.id === id)?.abilities ??
        rowAbilities(tables.species.find((one) => one.id === id)?.row ?? new Uint8Array(0x11c));
      const given = built.speciesChanges.filter(({ id, hidden }) => hidden && !usual(id).includes(hidden));
      expect(ids(given).sort((a, b) => a - b)).toEqual(
        numbersIn([0, 887]).filter((id) => hasHidden(battleRules, id)),
      );
    },
  );
});

describe("later species", () => {
  test("each is described whole, on a base of its type and stage", () => {
    expect(ids(everything.species)).toEqual(numbersIn([413, 887]));
    expect(specOf(everything, 663)).toMatchObject({
      base: "Blaziken",
      name: "TALONFLAME",
      description: "Generation 6, National Pokédex #663.",
      gender: 50,
    });
    // A form keeps its own number in `national`, while its row carries the base's, 19.
    expect(specOf(everything, 10774)).toMatchObject({
      base: "Rattata",
      name: "RATTATA",
      national: 10774,
      rowNational: 19,
      description: "Rattata-Alola: a form of #19, Rattata.",
    });
    // Names come down to ten letters: FLETCHINDER loses an E within, CRABOMINABLE its end.
    expect([662, 740].map((number) => specOf(everything, number).name)).toEqual(["FLETCHINDR", "CRABOMINAB"]);
    expect(specOf(everything, 670).base).toBe("Linoone");
    expect(specOf(everything, 393).tmMoves).toEqual(expect.arrayContaining([57, 352]));
    expect(everything.species.flatMap(({ spec }) => spec.moves).filter(([level]) => level < 1)).toEqual([]);
  });

  // A plain number in `into` is a species the game already has; `generation:` marks an imported
  // one.
  test.each([
    [608, [{ into: "generation:609", level: 50 }]],
    [680, [{ into: "generation:681", level: 45 }]],
    [572, [{ into: "generation:573", level: 35 }]],
    [511, [{ into: "generation:512", item: "Leaf Stone" }]],
    [406, [{ into: 315, friendship: true }]],
    [458, [{ into: 226, withPokemon: 223 }]],
    [762, [{ into: "generation:763", knowsMove: 23 }]],
    [588, [{ into: "generation:589", trade: true, tradeFor: "generation:616" }]],
    [525, [{ into: "generation:526", trade: true }]],
    [682, [{ into: "generation:683", trade: "Sachet" }]],
    [674, [{ into: "generation:675", level: 32, partyType: "Dark" }]],
    [739, [{ into: "generation:740", heldItem: "NeverMeltIce" }]],
    [
      790,
      [
        { into: "generation:791", heldItem: "Sun Stone", level: 53 },
        { into: "generation:792", heldItem: "Moon Stone", level: 53 },
      ],
    ],
    [
      112,
      [
        { into: "generation:464", level: 45 },
        { into: "generation:464", trade: "Protector" },
      ],
    ],
    [281, [{ into: "generation:475", level: 35, gender: "male" }]],
    [190, [{ into: "generation:424", knowsMove: 461 }]],
    [349, [{ into: 350, trade: "Prism Scale" }]],
  ])("#%i evolves in a way the game has", (number, ways) => {
    // The game's own Pokémon end at 386, so higher numbers are looked up among the imported ones.
    expect((number > 386 ? specOf : ownOf)(everything, number).evolutions).toEqual(ways);
  });

  test("the Pokédex's notes name the levels that the game is given", () => {
    for (const { into, level } of everything.species.flatMap(({ spec }) => spec.evolutions)) {
      // The notes are keyed by the species evolved into, so `generation:609` is read as 609. The
      // level is sought only after the words "This game", so a level named before them doesn't
      // count.
      const note = CANON_WAYS[Number(String(into).replace("generation:", ""))];
      if (note && level) expect(note.split("This game")[1]).toContain(`level ${level}`);
    }
  });
});

test("packs can name whatever a later generation has, loaded or not", () => {
  const none = laterNames();
  expect(none.move("u turn")).toEqual({ id: 372, name: "U-turn", loaded: false });
  expect(none.ability(77)).toEqual({ id: 124, name: "Tangled Feet", loaded: false, standIn: "Keen Eye" });
  expect(none.species("ROTOM heat")).toEqual({ number: 10753, generation: 6, name: "Rotom-Heat" });
  expect([none.moveName(588), none.abilityName(125), none.itemLevel("dusk_stone")]).toEqual([
    "Moonblast",
    "Pickpocket",
    35,
  ]);
  // Null for a name that is only a built-in object key, a move from before the fourth generation,
  // a fraction, and a stone the game has already.
  expect([none.move("constructor"), none.move(33), none.species(1.5), none.itemLevel("Fire Stone")]).toEqual([
    null,
    null,
    null,
    null,
  ]);
  expect(laterNames(everything).move(722)).toMatchObject({ id: 725, loaded: true });

  expect(oneSpecies(tables, null, 25)).toBeNull();
  // Without a build the Fairy type counts as off, so 700 is Normal; `everything` below has it on.
  expect(oneSpecies(tables, null, 700)).toMatchObject({
    id: 726,
    generation: 6,
    spec: { types: ["Normal"] },
  });
  expect(oneSpecies(tables, everything, 468)?.spec.types).toEqual(["Fairy", "Flying"]);
});

test("no build changes the data or the tables that all share", () => {
  // Runs last, after the builds above. Comparing first keeps a failure from printing both long
  // strings.
  expect(readOnly() === untouched).toBe(true);
});
