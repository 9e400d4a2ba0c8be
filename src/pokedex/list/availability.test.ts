/*
 * Follows evolutions between disc and pack Pokémon and checks what they unlock.
 * `addPackEvolutions` changes the disc entries it is given, joining the ways that the disc's own
 * rows know, and `availability` then works out each status from those links and the settings. The
 * first must therefore run before the second wherever a link between the two lists matters. The
 * last test leaves evolutions out and looks at the settings alone.
 */
import { expect, test } from "vitest";
import { block } from "../../../world/bytes.ts";
import { discEntry, packEntry } from "../../../world/creatures/pokedex-entries.ts";
import { evolutionsIn } from "../../formats/disc/species-table.ts";
import { availability, type SettingsWays } from "./availability.ts";
import { addPackEvolutions } from "./pack-evolutions.ts";

const ALOLAN_RAICHU = 10776;
const NONE: SettingsWays = { starters: false, randomizer: null };
/**
 * Packs each triple into a six-byte row, with the kind in byte 0 and two u16 values from byte 2
 * on, and has the disc's own reader parse it.
 */
const evolutions = (...ways: [kind: number, condition: number, into: number][]) =>
  ways.flatMap(([kind, condition, into]) => evolutionsIn(block(6).u8(0, kind).u16(2, condition, into).bytes));

test("what the story's Pokémon evolve into is the story's too, and says so once", () => {
  const yanma = discEntry(193, "Yanma", { kind: "shadow" });
  const packs = [
    packEntry(469, "Yanmega", { evolutions: ["mine/Third"] }),
    packEntry(469, "Third", { kind: "pack" }),
  ];
  // Three of the four rows lead to 495, which is Yanmega here. The repeated level counts once, the
  // stone moves into the note, and 999 matches no entry and adds nothing.
  const own = [
    { national: 193, evolutions: evolutions([4, 33, 495], [4, 33, 495], [7, 93, 495], [4, 5, 999]) },
  ];
  addPackEvolutions({ species: [yanma], packs }, own, () => undefined);
  expect(yanma.evolutions).toEqual(["pack:generation:469"]);
  expect(yanma.evolutionWays).toMatchObject([{ text: "Level 33", note: "Also: Sun Stone." }]);
  // The story reaches Third in two steps, from the shadow Yanma through Yanmega, and each note
  // names only the step just before.
  expect(availability([yanma], packs, NONE).packs.map(({ status }) => status)).toMatchObject([
    { story: true, locked: false, note: "Evolve Yanma to get it." },
    { story: true, locked: false, note: "Evolve Yanmega to get it." },
  ]);
  // `availability` returns new statuses and leaves the entries it was given unchanged.
  expect(packs[1]?.status).not.toHaveProperty("story");
});

test("an evolution that the game can't make is shown, and gives nothing", () => {
  const [pikachu, alolan] = [discEntry(25, "Pikachu", { kind: "gift" }), packEntry(ALOLAN_RAICHU, "Raichu")];
  // There are no rows of the disc's own here, yet the link is added, marked as blocked. Pikachu is
  // a gift, but a blocked way passes nothing on.
  addPackEvolutions({ species: [pikachu], packs: [alolan] }, [], () => undefined);
  expect(pikachu).toMatchObject({ evolutions: [alolan.key], evolutionWays: [{ blocked: true }] });
  expect(availability([pikachu], [alolan], NONE).packs[0]?.status).toMatchObject({
    story: false,
    locked: true,
    note: "Nothing in the story gives it with your settings.",
  });
});

test("an evolution that only a later item makes possible is no longer shown as impossible", () => {
  const beauty = { text: "High Beauty", blocked: true } as const;
  const feebas = discEntry(349, "Feebas", { evolutions: [350], evolutionWays: [beauty] });
  const own = (...ways: Parameters<typeof evolutions>) => [
    { national: 349, evolutions: evolutions(...ways) },
  ];
  // The only row is the Beauty one that the entry already shows, so it stays blocked.
  addPackEvolutions({ species: [feebas], packs: [] }, own([15, 170, 329]), () => undefined);
  expect(feebas.evolutionWays).toEqual([beauty]);
  // Now a trade leads to the same target. It replaces the blocked way instead of joining it as a
  // second one.
  addPackEvolutions({ species: [feebas], packs: [] }, own([15, 170, 329], [6, 674, 329]), () => undefined);
  expect(feebas.evolutionWays).toEqual([{ text: "Trade holding Prism Scale" }]);
});

/**
 * Each generation has a bit, the first the lowest: 0b100 is the third alone, and 0b1100 the third
 * and fourth. Mew, of the first, stays locked under both.
 */
const RUN = { generations: 0b100, packs: false, noLegendaries: false };

test.each<[SettingsWays, string, RegExp]>([
  [NONE, "", /^$/],
  [{ starters: true, randomizer: null }, "Mew,Treecko,Turtwig,Own", /^With Choose starters on/],
  [
    { starters: true, oneStarter: true, randomizer: null },
    "Mew,Treecko,Turtwig,Own",
    /^With Choose starter on, it can be your starter/,
  ],
  [{ starters: false, randomizer: RUN }, "Treecko", /^Your randomizer .* or a gift\.$/],
  [
    { starters: false, randomizer: { generations: 0b1100, packs: true, noLegendaries: true } },
    "Treecko,Turtwig,Own",
    /gift, unless it's a legendary one \(No legendaries is on\)\.$/,
  ],
])("the settings %j unlock %s", (ways, names, note) => {
  const { species, packs } = availability(
    [discEntry(151, "Mew"), discEntry(252, "Treecko")],
    [packEntry(387, "Turtwig"), packEntry(252, "Own", { kind: "pack" })],
    ways,
  );
  expect([...species, ...packs].flatMap(({ name, status }) => (status.locked ? [] : name)).join()).toBe(
    names,
  );
  // Index 1 is Treecko, which every setting below the first row unlocks, so its note shows the
  // reason for each.
  expect(species[1]?.status.note).toMatch(note);
});
