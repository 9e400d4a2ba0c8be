/*
 * Checks the readers of a disc's story, from single rows up to the whole result, on the discs that
 * world/ builds. The first two tests read each game in full, and those after them mostly write
 * their own rows so that one rule decides the outcome. The place tree is tried with trainers and
 * battles made by hand. The last tests feed damaged bytes to the readers, which may either return
 * something or throw one of their own sentences.
 */
import { describe, expect, test } from "vitest";
import { block } from "../../../world/bytes.ts";
import { standsDamage } from "../../../world/damage.ts";
import { archive } from "../../../world/discs/fsys.ts";
import { messageTable } from "../../../world/discs/messages.ts";
import { fullDisc } from "../../../world/index.ts";
import { relOf } from "../../formats/disc/common-rel.ts";
import { withDisc } from "../../formats/disc/disc.ts";
import { MESSAGES, TABLES } from "../../formats/disc/game-tables.ts";
import { readMessages } from "../../formats/disc/messages.ts";
import type { Trainer } from "../story-data.ts";
import { type Battle, readBattles } from "./battles.ts";
import { readColosseum } from "./colosseum.ts";
import { placeName, placeTrainers, snagPair } from "./place-tree.ts";
import { readStoryData } from "./read-story.ts";
import { colosseumRowMember, xdRowMember } from "./rows.ts";
import { readShops } from "./shops.ts";
import { type OpenStory, readTables, shownName } from "./tables.ts";
import { readXd } from "./xd.ts";
import { xdClassNames } from "./xd-classes.ts";

/**
 * Built once, before any test runs, and used by the tests of both games.
 */
const discs = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };

/**
 * Does the first steps of storyOn by hand, so that a test can change the data or the messages
 * before it calls a single reader.
 */
function opened(game: "colosseum" | "xd"): OpenStory {
  return withDisc(discs[game], (disc) => {
    const data = relOf(disc);
    return {
      disc,
      game,
      data,
      messages: readMessages(data, 200, game === "xd" ? [TABLES.messages] : MESSAGES),
    };
  });
}

test("Colosseum's story: teams, Shadow Pokémon met twice, shared rows, shops and places", () => {
  const { trainers, shadows, shops, places, species, items, trainerModels } = readStoryData(discs.colosseum);
  expect(species).toHaveLength(386);
  expect(items.find(({ id }) => id === 4)).toMatchObject({ name: "Poké Ball", price: 200 });
  // The first member's IVs are all 0xff in its row, which reads as null. The third is Shadow
  // Pokémon 1, and the three empty places stay in the team as null.
  expect(trainers[1]).toMatchObject({
    key: "t11",
    group: "Story",
    team: [{ ivs: null }, {}, { shadow: 1 }, null, null, null],
  });
  expect(trainerModels[trainers[1]!.model]?.file).toMatch(/^pkx_person/);
  expect(Object.keys(shadows)).toHaveLength(48);
  // Shadow Pokémon 4 stands in two rows of the table, and both are kept under the one id.
  expect(shadows[4]!.rows).toHaveLength(2);
  // The last two trainers use the same rows, and the later one names the earlier by class and
  // name.
  expect(trainers.at(-1)!.sharedWith).toEqual([`${trainers.at(-2)!.className} ${trainers.at(-2)!.name}`]);
  expect(new Set(trainers.map(({ group }) => group)).size).toBe(3);
  // Shop 9 is the one place in Colosseum's list of names that holds null, so it alone is locked
  // and gets a name made from its id.
  expect(shops.filter(({ locked }) => locked)).toMatchObject([{ id: 9, name: "Shop 9" }]);
  expect(shops[10]).toMatchObject({ kind: 1, items: [26, 27, 28, 29] });
  expect(places[1]!.rooms.map(({ name }) => name)).toEqual(["Phenac City", "Mayor's House", "Training Hall"]);
  // The team of t12 is what t11 has left after the snag, so the two share one stage instead of
  // making two.
  expect(places[0]!.rooms[0]!.cards[1]!.stages).toEqual([{ keys: ["t11", "t12"], with: [] }]);
  expect(places.at(-1)).toMatchObject({ name: "Battle Mode and the rest", other: true });
});

test("XD's story: decks, classes, Shadow moves and those that the story relies on", () => {
  const { trainers, shadows, places, decks } = readStoryData(discs.xd);
  expect(Object.keys(decks)).toEqual(["1", "2", "6"]);
  // An XD key is made of two numbers with a colon, where Colosseum has a "t" and one number.
  expect(trainers[1]).toMatchObject({
    key: "1:2",
    team: [{ shared: false }, {}, { shadow: 1, shadowMoves: [356, 368, 0, 0] }, null, null, null],
  });
  expect(trainers.some(({ className }) => className === "Cipher Peon")).toBe(true);
  expect(trainers.filter(({ team }) => team[0]?.shared)).toHaveLength(2);
  // Only the Shadow Pokémon marked as fixed are listed, by species and in the order of their ids.
  expect(Object.values(shadows).flatMap(({ fixed, member }) => (fixed ? member.species : []))).toEqual([
    249, 175,
  ]);
  // Only the presence of these three is checked, not their order. "HQ Lab" also shows that HQ
  // keeps its capitals.
  expect(places.map(({ name }) => name)).toEqual(
    expect.arrayContaining(["HQ Lab", "Rock Poké Spot", "Quarn Colosseum"]),
  );
});

test("Colosseum's odd rows: the impostor, test trainers, and a team at the table's end", () => {
  const story = opened("colosseum");
  const { data } = story;
  // Overwrites one trainer's row of 0x34 bytes: the first row of the team at 4 and the id of the
  // name's message at 8.
  const trainer = (row: number, first: number, name: number) =>
    data.set(block(0x34).u16(4, first).u32(8, name).bytes, 0x91684 + row * 0x34);
  data.set(messageTable([[9000, "\uffff\x2b"]]), MESSAGES[2]);
  // Both rows get species 7 and level 99. Row 0 also gets Shadow id 1, while row 5505 gets none.
  for (const row of [0, 5505])
    data.set(
      block(0x50)
        .u8(3, row ? 0 : 1, 99)
        .u16(0x0a, 7).bytes,
      0x9e5dc + row * 0x50,
    );
  // Trainer 1 now starts at row 0, trainer 800 one row before the row written above, and trainer
  // 801 at that row itself.
  trainer(1, 0, 7200);
  trainer(800, 5504, 9000);
  trainer(801, 5505, 7200);
  const { trainers, shadows } = readColosseum({
    ...story,
    messages: new Map([...story.messages, [9000, ""]]),
  });
  // The trainer who starts at row 0 lands in the unused group. The list ends with t800, so trainer
  // 801 isn't taken in.
  expect([trainers[0], trainers.at(-1)]).toMatchObject([{ group: "Unused" }, { key: "t800", name: "Fein" }]);
  // Row 0 is listed among the rows of Shadow Pokémon 1, but its level of 99 isn't the one shown,
  // so the member comes from another row.
  expect(shadows[1]!.rows[0]).toBe(0);
  expect(shadows[1]!.member.level).not.toBe(99);
});

test("values out of range are capped where the game caps them", () => {
  // One IV of 0xff among others is a value too high and becomes 31. Only six of them together mean
  // random. EVs aren't capped.
  expect(
    colosseumRowMember(block(0x50).u16(0x0a, 1).u8(0x1c, 0xff, 7).u16(0x22, 0xffff).bytes, 0),
  ).toMatchObject({ ivs: [31, 7, 0, 0, 0, 0], evs: [65535, 0, 0, 0, 0, 0] });
  // Traits of 0xff hold nature 31, which is capped to 24, and gender 3. The flag 0x40 gives
  // ability 2 and overrules the ability bit.
  expect(xdRowMember(block(0x20).u16(0, 1).u8(0x1e, 0xff, 0x40).bytes, 1)).toMatchObject({
    nature: 24,
    gender: 3,
    ability: 2,
  });
  // Traits of 0x11 hold nature 2, but the flag 0x80 makes nature and IVs random. The ability bit
  // and the EVs are still read.
  expect(xdRowMember(block(0x20).u16(0, 1).u8(0x0e, 9).u8(0x1e, 0x11, 0x80).bytes, 1)).toMatchObject({
    nature: null,
    ivs: null,
    ability: 1,
    evs: [9, 0, 0, 0, 0, 0],
  });
});

test("XD's classes are found by their content, behind a colour code", () => {
  const data = block(0x50000).put(TABLES.messages, messageTable([[7005, "CIPHER PEON"]]));
  // The class name is among the messages, but no row points to it yet, so nothing is found.
  expect(xdClassNames(data.bytes)).toEqual([]);
  const text = TABLES.messages + 0x18;
  // Moves the text four bytes on, to make room for the colour code written in front of it. The
  // ranges overlap, which copyWithin allows.
  data.bytes.copyWithin(text + 4, text, text + 24);
  // Rows are 12 bytes long from 0x100. Row 17 points to the message and row 30 holds an id of 1,
  // where the expected list of 30 rows ends.
  data
    .u8(text, 0xff, 0xff, 7, 2)
    .u32(0x100 + 17 * 12 + 4, 7005)
    .u32(0x100 + 30 * 12 + 4, 1);
  expect(xdClassNames(data.bytes)).toEqual(
    Array.from({ length: 30 }, (_, row) => (row === 17 ? "Cipher Peon" : "")),
  );
});

test("names are shown in the launcher's capitals", () => {
  // Two spaces become one, and short forms such as TM10 and HP keep their capitals, while the HOP
  // of HOPPIP doesn't.
  expect(["POKé  BALL", "TM10", "HP UP", "MR. MIME", "HOPPIP"].map((name) => shownName(name))).toEqual([
    "Poké Ball",
    "TM10",
    "HP Up",
    "Mr. Mime",
    "Hoppip",
  ]);
  // "OF" stays small only inside a name, so the first one here gets its capital.
  expect(["REALGAMTWR 2f", "OF THE HALL OF MT.BTL", "MAYOR'S  HOUSE"].map(placeName)).toEqual([
    "Realgam Tower 2F",
    "Of The Hall of Mt. Battle",
    "Mayor's House",
  ]);
});

describe("the place tree", () => {
  /** A negative species is the Shadow Pokémon of that id. */
  const trainer = (key: string, name: string, ...species: number[]): Trainer => ({
    ...{ key, name, deck: 0, index: 0, first: 0, className: "", group: "Story", model: 0, sharedWith: [] },
    team: Array.from({ length: 6 }, (_, k) =>
      colosseumRowMember(
        block(0x50)
          .u8(3, Math.max(0, -(species[k] ?? 0)))
          .u16(0x0a, Math.abs(species[k] ?? 0)).bytes,
        k,
      ),
    ),
  });

  // The pairs are, in order: the place taken by a plain Pokémon, the team closed up, and another
  // Shadow in the place. The rest are no pairs: the same Shadow still there, another member
  // changed, and no Shadow to begin with.
  test.each([
    [[1, -12, 3], [1, 2, 3], true],
    [[1, -12, 3], [1, 3], true],
    [[1, -12, 3], [1, -13, 3], true],
    [[1, -12, 3], [1, -12, 3], false],
    [[1, -12, 3], [1, 2, 4], false],
    [[1, 3], [1, 3], false],
  ])("%j, then %j, is a snagged pair: %s", (before, after, pair) => {
    expect(snagPair(trainer("a", "A", ...before), trainer("b", "A", ...after))).toBe(pair);
  });

  test("places rank by where somebody is new to the story, and a pair's sides may lie apart", () => {
    // Trainers a and c are Ann before and after the snag of Shadow 5, and b is Ann with another
    // team. Di is in no battle, and Ed is in the unused group.
    const trainers = [
      trainer("a", "Ann", 1, -5),
      trainer("b", "Ann", 9),
      trainer("c", "Ann", 1, 2),
      trainer("d", "Bo", 1),
      trainer("e", "Cy", 1),
      trainer("f", "Di", 1),
      { ...trainer("g", "Ed", 1), group: "Unused" },
    ];
    // The index is the position in this list. Areas 0 and 3 show both ways to name an area: by the
    // place and by the number.
    const battles = (
      [
        ["challenge", "ARENA", 3, "e"],
        ["story", "HUT", 0, "a"],
        ["story", "CELLAR", 3, "a"],
        ["story", "CAVE", 3, "d", "b"],
        ["story", "HUT", 0, "b"],
        ["story", "HUT", 0, "c"],
      ] as const
    ).map(([kind, place, area, ...keys], index): Battle => ({ index, kind, place, area, keys }));
    const tree = placeTrainers(trainers, battles, "colosseum");
    // Hut ranks 1 through Ann, and Pyrite Town ranks 3 through Bo, although a challenge names it
    // first. Within it, Cave has 3, Arena 100,000, and Cellar 1,000,002 because Ann was met
    // before.
    expect(tree.map(({ name, rooms }) => [name, ...rooms.map((room) => room.name)])).toEqual([
      ["Hut", "Hut"],
      ["Pyrite Town", "Cave", "Arena", "Cellar"],
      ["Battle Mode and the rest", "Other trainers"],
    ]);
    expect(tree[0]!.rooms[0]!.cards[0]!.stages.map(({ keys }) => keys)).toEqual([["a", "c"], ["b"]]);
    // Ann fights beside Bo in the cave, so Bo's stage names her.
    expect(tree[1]!.rooms[0]!.cards[0]!.stages).toEqual([{ keys: ["d"], with: ["Ann"] }]);
    expect(tree[2]!.rooms[0]!.cards.map(({ name }) => name)).toEqual(["Di"]);
  });

  test("counts that can't be true give no battles", () => {
    const story = opened("colosseum");
    // Puts 4097, in big-endian bytes, where the count is read.
    story.data.set([0, 0, 0x10, 1], 0x14a670);
    expect(readBattles(story, new Set(["t10"]))).toEqual([]);
  });
});

test("damaged decks and shops are read, or refused with a sentence", async () => {
  const story = opened("xd");
  // Hands the reader the given bytes for whichever file it asks for. They are copied, so a reader
  // that writes to them can't change the test's own.
  const reading = (read: (story: OpenStory) => unknown) => (bytes: Uint8Array) =>
    read({ ...story, disc: { ...story.disc, file: () => Uint8Array.from(bytes) } });
  const sentences = /game disc|aren't where they should be/;
  const file = (name: string) => withDisc(discs.xd, (disc) => disc.file(name));
  await standsDamage({ bytes: file("deck_archive.fsys"), read: reading(readXd), runs: 60 }, sentences);
  await standsDamage({ bytes: file("pocket_menu.fsys"), read: reading(readShops) }, sentences);
  // An archive without entries must give this exact sentence, and not some error from reading past
  // the end.
  expect(() => reading(readXd)(archive([]))).toThrow(
    "The trainers on this disc aren't where they should be.",
  );
  expect(() => reading(readShops)(archive([]))).toThrow(
    "The shops on this disc aren't where they should be.",
  );
}, 60_000);

test.each(["colosseum", "xd"] as const)(
  "%s: damaged tables are read, or refused with a sentence",
  async (game) => {
    const sound = opened(game);
    // Only the data is damaged, while the disc's other files stay sound. The messages are read
    // again from the damaged bytes, so wrong names are tried too.
    const read = (data: Uint8Array) =>
      withDisc(discs[game], (disc) => {
        const messages = readMessages(data, 200, game === "xd" ? [TABLES.messages] : MESSAGES);
        const story = { disc, game, data, messages };
        // The link gives null, so that no pictures are made during the many runs.
        readTables(story, () => null);
        const { trainers } = game === "xd" ? readXd(story) : readColosseum(story);
        // The tree is built as well, since it must cope with whatever trainers and battles the
        // readers let through.
        return placeTrainers(trainers, readBattles(story, new Set(trainers.map(({ key }) => key))), game);
      });
    await standsDamage({ bytes: sound.data, read, runs: 30 }, /game disc|on this disc/);
  },
  60_000,
);
