/*
 * Runs versions of edits through validation and compiling, and checks the lines that come out for
 * both games. Test stories stand in for a disc; calling one with overrides changes what the play
 * has available, such as species, items or Shadow Pokémon. Most tests go through `play`, which
 * normalizes first, because `compileEdits` expects a version validated against the same data. Row
 * lines are then decoded back into members or looked at byte by byte. The numbering test calls the
 * compiler directly, since it also has to pass the numbers of earlier plays.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { everythingEdited, worldStory } from "../../../world/story/test-story.ts";
import { colosseumRowMember, xdRowMember } from "../disc/rows.ts";
import { ADDED_SHADOWS, copyOf, levelUpMoves, memberAt, summarize } from "../edit-rules.ts";
import type { LaterItem, LaterSpecies, Member, StoryData } from "../story-data.ts";
import { normalizeVersion } from "../versions/normalize.ts";
import { compileEdits } from "./compile.ts";
import type { Numbers } from "./shadow-numbers.ts";

/**
 * These are functions, not data: each call gives a story, with the overrides passed to it. They
 * are awaited here so that the `describe.each` body, which can't wait, may call them.
 */
const stories = { colosseum: await worldStory("colosseum"), xd: await worldStory("xd") };
/**
 * The values within `ivs` and `evs` all differ, so two that changed places in a row would show.
 */
const PIKACHU: Member = {
  species: 25,
  level: 40,
  item: 200,
  moves: [85, 0, 0, 0],
  ability: 1,
  nature: 3,
  gender: 1,
  ivs: [1, 2, 3, 4, 5, 6],
  evs: [9, 8, 7, 6, 5, 4],
};
/**
 * `more` is spread last, so a test names just the fields that matter to it; without it the species
 * is available and belongs to no pack.
 */
const later = (id: number, more: Partial<LaterSpecies>): LaterSpecies => ({
  id,
  name: "",
  abilities: [],
  learnset: [],
  sprite: null,
  generation: 4,
  pack: null,
  setKey: 0,
  available: true,
  ...more,
});
const item = (id: number, available: boolean): LaterItem => ({
  id,
  name: "",
  price: 70,
  coupons: 0,
  group: "gen4",
  available,
});
/**
 * Places that aren't given are null, which in a version means an emptied place, not an untouched
 * one.
 */
const six = (...places: unknown[]) => Array.from({ length: 6 }, (_, k) => places[k] ?? null);

/**
 * The slice drops the head line, the line with the version's name and the empty string after the
 * last line break. `short` cuts the hex off row lines, so that tests can compare which rows are
 * written without their bytes.
 */
function play(data: StoryData, edits: object) {
  const version = normalizeVersion(edits, data);
  const { text, skipped } = compileEdits(data, version);
  const lines = text.split("\n").slice(2, -1);
  return { version, skipped, lines, short: lines.map((line) => line.replace(/ [\da-f]{64,}$/, "")) };
}
/**
 * The hex is the fourth field of a row line, after the word, the deck and the row. A missing line
 * gives an empty buffer instead of an error.
 */
const bytesOf = (line = "") => Buffer.from(line.split(" ")[3] ?? "", "hex");

describe.each(["colosseum", "xd"] as const)("%s", (game) => {
  const data = stories[game]();
  const plain = data.trainers[0]!;
  // Put into an edit, these stand for places left as the disc has them.
  const own = plain.team.map((member) => member && copyOf(member));
  const rowMember = (line?: string) => (game === "xd" ? xdRowMember : colosseumRowMember)(bytesOf(line), 0);

  test("a version that holds every trainer unchanged is no edit, also with values that no edit could give", () => {
    // The trainers are cloned because `data` serves the other tests too, and the assignment below
    // writes into a member.
    const odd = { ...data, trainers: structuredClone(data.trainers) };
    Object.assign(
      odd.trainers[0]!.team[0]!,
      game === "xd"
        ? { nature: 1, gender: 3, ivs: [0, 0, 0, 0, 0, 0] }
        : { evs: Array(6).fill(65535), item: 499 },
    );
    const { lines, version } = play(odd, everythingEdited(odd));
    expect(lines).toEqual([]);
    expect(summarize(odd, version)).toEqual({ trainers: 0, shadows: 0, shops: 0, prices: 0 });
  });

  test("a changed, an added and an emptied place, and a Pokémon made a Shadow Pokémon", () => {
    const { lines, short } = play(data, {
      trainers: { [plain.key]: six(PIKACHU, null, { ...PIKACHU, addShadow: true }) },
    });
    // `next` is the first number after the deck's own rows, where added rows start. It is used for
    // XD only; the Colosseum story needs no such count.
    const [row, next] = [plain.team[0]!.row, data.decks[1]?.count];
    // Place 0 has a row of its own, so XD rewrites it without a team line. Place 1 is emptied and
    // points to row 0, and place 2 was empty and gets row `next`. Colosseum has fixed rows for
    // each team, so all three are written, the emptied one too.
    expect(short).toEqual(
      game === "xd"
        ? [
            "team 1 1 1 0",
            `team 1 1 2 ${next}`,
            `row 1 ${row}`,
            `row 1 ${next}`,
            "addshadow 1 1 2 40 356 0 0 0",
          ]
        : [`row 0 ${row}`, `row 0 ${row + 1}`, `row 0 ${row + 2}`, "addshadow 0 10 2 40 0 0 0 0"],
    );
    // The last line is the addshadow line, so the one before it is the row of the Pokémon in place
    // 2.
    const added = bytesOf(lines.at(-2));
    expect(rowMember(lines.at(-2))).toMatchObject(PIKACHU);
    // For XD the two bytes from 0x1e are also the end of the row, which is thus 32 bytes long. The
    // first packs nature 3 above its three lowest bits.
    if (game === "xd") expect([...added.subarray(0x1e)]).toEqual([3 * 8 + 2 + 1, 0]);
    else expect([added[0x0d], added.readUInt32BE(0x14)]).toEqual([4, 1025]);
  });

  test("what the play can't have is left out one by one, and never leaves a trainer with nobody", () => {
    const off = stories[game]({
      species: [later(500, { available: false })],
      moves: [{ id: 400, name: "", available: false }],
      items: [item(600, false)],
      shadows: { ok: false, pool: 44 },
      hidden: { ok: true, on: false },
    });
    // Each field but the species and level meets one thing that is lacking. Move 400 becomes 0 in
    // its own position while 85 stays second, and the Pokémon itself is kept as an ordinary one.
    const lacking = { ...PIKACHU, moves: [400, 85, 0, 0], item: 600, ability: 2, addShadow: true };
    // Species 500 can't be had, so place 0 keeps the disc's Pokémon and gets no line. The single
    // line is that of `lacking`.
    const some = play(off, { trainers: { [plain.key]: six({ ...PIKACHU, species: 500 }, lacking) } });
    expect(some.skipped).toEqual({ pokemon: 1, moves: 1, items: 1, shadows: 1, hidden: 1 });
    expect(some.lines.map(rowMember)).toMatchObject([{ moves: [0, 85, 0, 0], item: 0, ability: 0 }]);
    // With only slot 0 listed for species 25, ability 1 has to fall back to 0.
    const abilities = { 25: [{ slot: 0, name: "Static" }] };
    const second = play(stories[game]({ abilities }), { trainers: { [plain.key]: six(PIKACHU) } });
    expect(rowMember(second.lines.find((line) => line.startsWith("row")))?.ability).toBe(0);
    // The only move is 400. Losing it would leave none, so the moves that the species has learned
    // by level 40 take its place.
    const disarmed = play(off, {
      trainers: { [plain.key]: six({ ...PIKACHU, moves: [0, 400, 0, 0] }, own[1]) },
    });
    const pikachu = data.species.find(({ id }) => id === 25);
    expect(rowMember(disarmed.lines[0])?.moves).toEqual(levelUpMoves(pikachu, 40));
    // Places 0 and 1 are emptied and the third can't be had, which would leave nobody. All changes
    // to the team are dropped, yet the Pokémon still counts as skipped.
    expect(
      play(off, { trainers: { [plain.key]: six(null, null, { ...PIKACHU, species: 500 }) } }),
    ).toMatchObject({ lines: [], skipped: { pokemon: 1 } });
  });

  test("a pack's Pokémon follows its key, and stays in the version while its pack is away", () => {
    // Id 252 exists in the first story but belongs to another pack, so going by the id alone would
    // bring in the wrong Pokémon. The pack's own one has id 260 in the second story.
    const edits = { trainers: { [plain.key]: six({ ...PIKACHU, species: 252, pack: "mine/a" }, own[1]) } };
    const away = play(stories[game]({ species: [later(252, { pack: "other/b" })] }), edits);
    expect(away).toMatchObject({ lines: [], skipped: { pokemon: 1 } });
    const back = play(stories[game]({ species: [later(260, { pack: "mine/a" })] }), away.version);
    expect(back.version.trainers[plain.key]![0]).toMatchObject({ species: 260, pack: "mine/a" });
    expect(back.lines).toHaveLength(1);
  });

  test("added Shadow Pokémon are kept in the disc's order, on the story's trainers only", () => {
    const { trainers } = everythingEdited(data, { addShadow: true });
    // The trainers are handed over in reverse. The first trainer must still have its Shadow
    // Pokémon once the limit has cut off the rest.
    const { lines, version } = play(data, {
      trainers: Object.fromEntries(Object.entries(trainers).reverse()),
    });
    expect(lines.filter((line) => line.startsWith("addshadow"))).toHaveLength(game === "xd" ? 44 : 48);
    expect(memberAt(version.trainers[plain.key]![0])?.addShadow).toBe(true);
    const climber = data.trainers.find(({ group }) => group.startsWith("Mt."))!;
    // Outside the story the mark is dropped, and what is left equals the disc's team, so no line
    // remains.
    expect(play(data, { trainers: { [climber.key]: trainers[climber.key] } }).lines).toEqual([]);
  });

  test("it is told when an added Shadow Pokémon takes a number that the save may know", () => {
    // Teams without a Shadow Pokémon of their own leave all six places free to be filled.
    const others = data.trainers.filter(
      ({ team, group }) => group === "Story" && !team.some((one) => one?.shadow),
    );
    // Fills `count` places, six to a trainer, and gives the rest of the last team an ordinary
    // Pokémon. For 44 that is seven full teams and an eighth with two.
    const shadows = (species: number, count: number) => ({
      trainers: Object.fromEntries(
        others
          .slice(0, Math.ceil(count / 6))
          .map(({ key }, i) => [
            key,
            six().map((_, k) => (i * 6 + k < count ? { ...PIKACHU, species, addShadow: true } : own[0])),
          ]),
      ),
    });
    // Here `own` and `others` are numbers given in earlier plays, and they hide the team and the
    // trainers of the same names outside.
    const played = (story: StoryData, edits: object, own: Numbers = [], ...others: Numbers[]) =>
      compileEdits(story, normalizeVersion(edits, story), { own, others });
    // This uses up every number. Any other species must then take one that is known already,
    // whether from this version's own earlier play or from another's, so two of species 26 give 2
    // both times.
    const full = played(data, shadows(25, ADDED_SHADOWS[game]));
    expect(full).toMatchObject({ moved: 0, given: { length: ADDED_SHADOWS[game] } });
    expect(played(data, shadows(26, 2), full.given).moved).toBe(2);
    expect(played(data, shadows(26, 2), [], full.given).moved).toBe(2);
    // Where everybody is met, nobody can hold the number of the one that was taken out.
    const busy = { ...data, places: data.places.map((area) => ({ ...area, other: undefined })) };
    const two = played(busy, shadows(25, 2));
    const [first = null, second] = shadows(25, 2).trainers[others[0]!.key]!;
    // The first of the two becomes ordinary again and the second stays. The runs differ only in
    // whether the areas have an `other`, and that decides if `moved` is 1 or 0.
    const one = { trainers: { [others[0]!.key]: six({ ...first, addShadow: false }, second) } };
    expect([played(busy, one, two.given).moved, played(data, one, two.given).moved]).toEqual([1, 0]);
  });

  test("shops and prices", () => {
    const withItems = { items: [item(600, true), item(601, false)] };
    const locked = data.shops.find((shop) => shop.locked)!.id;
    // An empty list is an edit and empties shop 0. Shop 3 loses the repeated 13, the unavailable
    // 601 and the unknown 9999. A price of 70000 is above `MAX_PRICE` and comes out as 300, while
    // its 5 coupons stay. Item 600 gets a price line without an edit, because a shop now sells it.
    const edits = {
      shops: { 0: [], 3: [600, 13, 13, 601, 9999], [locked]: [1] },
      prices: { 13: { price: 70000, coupons: 5 }, 14: { price: 100 }, 601: { price: 1 } },
    };
    expect(play(stories[game](withItems), edits).lines).toEqual([
      "shop 0",
      "shop 3 600 13",
      "price 13 300 5",
      "price 600 70 0",
    ]);
    // Without prices only the two shop lines are left.
    expect(play(stories[game]({ ...withItems, prices: { ok: false } }), edits).lines).toHaveLength(2);
  });

  test("whatever a stranger's file holds, only valid lines come of it, and validating twice changes nothing", () => {
    // Integers up to 400 are mixed in so that some draws hit real ids and get past validation;
    // arbitrary JSON alone would seldom do so.
    const value = fc.oneof(fc.jsonValue({ maxDepth: 1 }), fc.integer({ min: -2, max: 400 }));
    // Half of the lists have the right length, so the checks on single entries are reached too.
    const list = (length: number) =>
      fc.oneof(value, fc.array(value, { minLength: length, maxLength: length }));
    const member = fc.record({
      species: value,
      level: value,
      item: value,
      ability: value,
      nature: value,
      gender: value,
      pack: fc.option(fc.string(), { freq: 1 }),
      addShadow: fc.boolean(),
      moves: list(4),
      shadowMoves: list(4),
      ivs: list(6),
      evs: list(6),
    });
    const edits = fc.record({
      name: fc.constantFrom("a\nshop 1 1", 7),
      trainers: fc.record({ [plain.key]: fc.array(fc.oneof(member, value), { minLength: 6, maxLength: 6 }) }),
      shadows: fc.record({ 1: member }),
      shops: fc.record({ 1: list(5) }),
      prices: fc.record({ 13: fc.record({ price: value, coupons: value }) }),
    });
    // The fixed seed draws the same cases in each run, so a failure can be repeated.
    fc.assert(
      fc.property(edits, (given) => {
        const { lines, version } = play(data, given);
        // A row holds 32 to 80 bytes as hex. All other lines are a known word and numbers of at
        // most five digits, so a negative number, a fraction or a text would fail here.
        for (const line of lines)
          expect(line).toMatch(
            /^(row \d \d+ [\da-f]{64,160}|(team|dark|shadow|addshadow|shop|price)( \d{1,5})+)$/,
          );
        expect(normalizeVersion(version, data)).toEqual(version);
      }),
      { seed: 1 },
    );
  });
});

test("fields out of range fall back, and unknown species stay only while the later lists can't be made", () => {
  // Each field falls back by itself: level 101 becomes 5, nature 25 becomes null, and an `ivs`
  // list of five becomes six zeros. In `evs` just the 300 is reset. Values that convert are kept:
  // "85" becomes 85 and true becomes 1.
  const given = {
    species: 25,
    level: 101,
    item: 9999,
    moves: ["85", 9999],
    ability: 3,
    nature: 25,
    ivs: [1, 2, 3, 4, 5],
    evs: [300, true, 0, 0, 0, 0],
  };
  const team = (data: StoryData) =>
    play(data, { trainers: { t10: six(given, { species: 900 }) } }).version.trainers.t10!;
  expect(team(stories.colosseum()).slice(0, 2)).toEqual([
    {
      species: 25,
      level: 5,
      item: 0,
      moves: [85, 0, 0, 0],
      ability: 0,
      nature: null,
      gender: null,
      ivs: [0, 0, 0, 0, 0, 0],
      evs: [0, 1, 0, 0, 0, 0],
    },
    null,
  ]);
  expect(team(stories.colosseum({ partial: true }))[1]).toMatchObject({ species: 900 });
});

test("Colosseum: a Shadow Pokémon changes in every battle, and trainers who share a team have one in a version too", () => {
  const data = stories.colosseum();
  const { rows, member } = data.shadows[4]!;
  // One species line is enough for the Shadow Pokémon, but each of its rows on the disc has to be
  // written.
  expect(play(data, { shadows: { 4: PIKACHU } }).short).toEqual([
    `shadow 4 ${member.species} 25`,
    ...rows.map((row) => `row 0 ${row}`),
  ]);
  const [a, b] = data.trainers.slice(-2);
  const { short } = play(data, { trainers: { [a!.key]: six(a!.team[0]), [b!.key]: six(null, b!.team[1]) } });
  // Both trainers start at the same `first`, so the rows are those of either one, and each is
  // written once.
  expect(short).toEqual([`row 0 ${a!.first + 1}`, `row 0 ${a!.first + 2}`]);

  // An older version may hold another team for each.
  const level = (k: number, change: object) => a!.team.with(k, { ...a!.team[k]!, ...change });
  // Each trainer's team has a change in another place, and both must end up with both changes.
  const { version, lines } = play(data, {
    trainers: { [b!.key]: level(0, { level: 77, addShadow: true }), [a!.key]: level(1, { level: 66 }) },
  });
  for (const { key } of [a!, b!])
    expect(version.trainers[key]).toMatchObject({ 0: { level: 77, addShadow: true }, 1: { level: 66 } });
  // Byte 4 of a Colosseum row is the level. The last line is an addshadow line, whose fourth field
  // is the single digit 0; that is no whole hex byte, so its buffer is empty and gives undefined.
  expect(lines.map((line) => bytesOf(line)[4])).toEqual([77, 66, undefined]);
});

test("XD: a shared row is copied, Lugia stays Lugia, and a random nature rolls the rest", () => {
  const data = stories.xd();
  const { key, index, team } = data.trainers.find((trainer) => trainer.team[0]?.shared)!;
  const { lines, short } = play(data, {
    trainers: { [key]: six({ ...PIKACHU, nature: null }, ...team.slice(1)) },
    shadows: { 73: { ...PIKACHU, shadowMoves: [357] } },
  });
  const next = data.decks[1]!.count;
  // Overwriting the shared row would change the other trainers who use it, so the place is pointed
  // to a new row. Shadow 73 keeps its row, and its level and Shadow moves travel in the dark line.
  expect(short).toEqual([
    `team 1 ${index} 0 ${next}`,
    "dark 73 40 357 0 0 0",
    `row 1 ${next}`,
    `row 1 ${data.shadows[73]!.member.row}`,
  ]);
  expect([...bytesOf(lines[2]).subarray(8, 0x14), ...bytesOf(lines[2]).subarray(0x1e)]).toEqual([
    ...Array(12).fill(0),
    1,
    0x81,
  ]);
  // The first two bytes are the species, big-endian: still 249, although the edit asked for 25.
  expect(bytesOf(lines[3]).readUInt16BE(0)).toBe(249);
});
