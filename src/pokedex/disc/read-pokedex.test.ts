/*
 * Checks the reading of a disc's Pokémon at two levels. One full disc of each game goes through
 * the whole reader, and small hand-made tables, decks and file lists go to the single steps, where
 * the expected answer can be worked out by hand. The full discs are made once and shared by the
 * tests, so whatever overwrites a disc works in a temporary folder that is removed at the end. The
 * later tests turn to failure: damaged decks, a species table without its first names, and a disc
 * replaced while its list is kept.
 */
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PNG } from "pngjs";
import { afterAll, expect, test } from "vitest";
import { block, join as joinBytes } from "../../../world/bytes.ts";
import { speciesIn } from "../../../world/creatures/facts/facts.ts";
import { standsDamage } from "../../../world/damage.ts";
import { writeDisc } from "../../../world/discs/disc.ts";
import { archive } from "../../../world/discs/fsys.ts";
import { fullDisc } from "../../../world/index.ts";
import { relOf } from "../../formats/disc/common-rel.ts";
import { withDisc } from "../../formats/disc/disc.ts";
import { SPECIES } from "../../formats/disc/game-tables.ts";
import { displayName } from "../../formats/disc/messages.ts";
import { readSpeciesTable } from "../../formats/disc/species-table.ts";
import { discLooks } from "../../formats/disc/sprites.ts";
import { classify } from "./classify.ts";
import { formsOf } from "./disc-forms.ts";
import { discList, discPokedex, lookArchive } from "./kept-disc.ts";
import { readPokedex } from "./read-pokedex.ts";
import { colosseumSources, xdSources } from "./sources.ts";

const discs = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };
const folder = mkdtempSync(join(tmpdir(), "pokedex-discs-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test.each(["colosseum", "xd"] as const)("reads every Pokémon of %s's disc", async (game) => {
  const { entries, sprites } = await readPokedex(discs[game]);
  expect(entries.map(({ id, national }) => [id, national])).toEqual(
    speciesIn(game).map(({ id, national }) => [id, national]),
  );
  expect(entries[0]).toMatchObject({
    name: "Bulbasaur",
    types: ["Grass", "Poison"],
    abilities: ["Overgrow"],
    height: `2'04"`,
    weight: "15.2 lbs",
    stats: [45, 49, 49, 65, 65, 45],
    evolutionWays: [{ text: "Level 16" }],
  });
  // Entries are sorted by National number, so index 251 holds number 252. `evolutions` holds
  // National numbers too, although the disc's rows point to species numbers.
  expect(entries[251]).toMatchObject({ name: "Treecko", types: ["Grass"], evolutions: [253] });
  expect(entries.filter((entry) => !entry.sprite || !entry.spriteShiny || !entry.forms.length)).toEqual([]);
  expect(sprites.get(201)?.shiny?.texture()).toBeTruthy();
  // 26 letters and two signs, each with a shiny look: 28 × 2 = 56.
  expect(entries[200]?.forms).toHaveLength(56);
  // Normal and Shiny on both discs. XD adds three formes, each with a shiny look: 2 + 3 × 2 = 8.
  expect(entries[385]?.forms).toHaveLength(game === "xd" ? 8 : 2);
  // The partner is number 133 in XD, and 196 (with 197) in Colosseum.
  expect(entries[game === "xd" ? 132 : 195]?.status.note).toBe(
    "Your partner from the very start of the game.",
  );
  expect(entries.some(({ status }) => status.kind === "shadow")).toBe(true);
  expect(entries.some(({ status }) => status.kind === "wild")).toBe(game === "xd");
});

test("names are shown in display case", () => {
  expect(["MR. MIME", "HO-OH", "FARFETCH'D", "ÉVOLI", "TM10", "HP UP"].map(displayName)).toEqual([
    "Mr. Mime",
    "Ho-Oh",
    "Farfetch'd",
    "Évoli",
    "TM10",
    "HP Up",
  ]);
});

test("says how each can be had, an evolution by the first that reaches it", () => {
  // 2 can be reached from both 1 and 4, and 196 is a gift as well as an evolution of 2. 7 comes
  // only from 6, which trainers merely use.
  const chains = { 1: [2], 2: [3, 196], 4: [2], 196: [5], 6: [7] };
  const species = Object.entries(chains).map(([id, into]) => ({
    id: Number(id),
    name: `No. ${id}`,
    evolutions: into.map((target) => ({ into: target })),
  }));
  // The zeroed data is just long enough for the team tables to be read; each species in it is 0
  // and skipped. The sets below then replace the empty ones, while Colosseum's gifts and notes
  // stay in force.
  const statusOf = classify(species, {
    ...colosseumSources(new Uint8Array(0x120000)),
    shadow: new Set([4, 1]),
    seen: new Set([3, 6, 25]),
  });
  // 196 counts as a gift although 2 evolves into it. Being used by trainers isn't passed on, so 6
  // is "battle" but 7 stays "hidden".
  expect([1, 196, 3, 6, 7, 25, 251].map((id) => statusOf(id).kind).join()).toBe(
    "shadow,gift,evolve,battle,hidden,battle,hidden",
  );
  // `shadow` lists 4 before 1, so the note for 2 names 4. 3 is then reached through 2, and 5
  // through the gift 196.
  expect([2, 3, 5].map((id) => statusOf(id).note)).toEqual(
    [4, 2, 196].map((id) => `Evolve No. ${id} to get it.`),
  );
  // XD's Bonsly has never been in a Game Boy Advance game.
  expect([7, 413].map((id) => statusOf(id).note.includes("Game Boy Advance"))).toEqual([true, false]);
  expect(statusOf(25)).toMatchObject({ locked: true, note: expect.stringContaining("Japanese bonus disc") });
});

test("a shiny look is an archive of its own where there is one, else the filter", () => {
  // Only the names in `files` are asked for, so empty places will do. The game's id matters for
  // Deoxys alone, which isn't among these cases.
  const looks = (national: number, stem: string | null, ...stems: string[]) =>
    formsOf(national, stem, {
      gameId: "GC6E01",
      files: new Map(stems.map((one) => [`pkx_${one}.fsys`, { offset: 0, size: 0 }])),
    }).map(({ id, label }) => `${label}=${id}`);
  expect(looks(1, null)).toEqual([]);
  // Both kinds of shiny archive are there; `rare_` is tried before `_c`.
  expect(looks(1, "a", "a_c", "rare_a")).toEqual(["Normal=a", "Shiny=rare_a"]);
  expect(looks(351, "a", "powalen_i")).toEqual(["Normal=a", "Shiny=shiny:a", "Snowy=powalen_i"]);
  // The usual stem is ignored for Unown. The order is that of the alphabet and then the signs, not
  // that of the files.
  expect(looks(201, "a", "unknown_qu", "unknown_b", "unknown_b_c")).toEqual([
    "B=unknown_b",
    "?=unknown_qu",
    "Shiny B=unknown_b_c",
    "Shiny ?=shiny:unknown_qu",
  ]);
});

/**
 * A deck of one section, with `values` in one u16 field of its rows. The length at 0x14 counts
 * from the tag on, so it includes 0x10 bytes before the rows: four rows of 0x18 give 0x70.
 */
function deck(tag: string, size: number, field: number, values: number[]): Uint8Array {
  const head = block(0x20)
    .text(0x10, tag)
    .u32(0x14, 0x10 + values.length * size, values.length);
  return joinBytes(head.bytes, ...values.map((value) => block(size).u16(field, value).bytes));
}

test("XD's decks and Poké Spots give only what their rows really name, also when damaged", async () => {
  // The first shadow row (1) is skipped and 0 names nothing, which leaves story rows 3 and 2. The
  // story deck has rows 0 to 2, so only row 2 gives a species, 11.
  const decks = archive([
    { name: "DeckData_Story.bin", data: deck("DPKM", 0x20, 0, [9, 10, 11]) },
    { name: "DeckData_DarkPokemon.bin", data: deck("DDPK", 0x18, 6, [1, 0, 3, 2]) },
  ]);
  // Rock has one row, with 27. Cave claims 99 rows and begins with 27 as well, which stays with
  // Rock because that spot is read first.
  const data = block(0xa6400).u32(0xa62f8, 1).u16(0x12fe, 27).u32(0xa6310, 99).u16(0x1346, 27);
  // At most 16 rows are read, so row 15 gives 41 and row 16 is never reached.
  data.u16(0x1346 + 15 * 12, 41).u16(0x1346 + 16 * 12, 42);
  const rom = writeDisc(join(folder, "decks.iso"), { game: "xd", files: { "deck_archive.fsys": decks } });
  const disc = withDisc(rom, (open) => open);
  const read = (bytes: Uint8Array) => xdSources({ ...disc, file: () => Uint8Array.from(bytes) }, data.bytes);
  const { seen, shadow, spots } = read(decks);
  expect([[...seen], [...shadow]]).toEqual([[9, 10, 11], [11]]);
  expect(Object.fromEntries(spots)).toEqual({ 27: "Rock Poké Spot", 41: "Cave Poké Spot" });
  await standsDamage({ bytes: decks, read }, /damaged|isn't an archive/);
});

test("a nameless row is left out, and a table out of place is refused", () => {
  const data = withDisc(discs.colosseum, relOf);
  const forgetName = (id: number) =>
    data.fill(0xff, SPECIES.offset + id * SPECIES.size + 0x18, SPECIES.offset + id * SPECIES.size + 0x1c);
  // Only row 2 drops out; row 3 moves up to index 1.
  forgetName(2);
  expect(readSpeciesTable(data, false)[1]?.name).toBe("Venusaur");
  // With the first row nameless too, the table is refused rather than read from its third row on.
  forgetName(1);
  expect(() => readSpeciesTable(data, false)).toThrow(
    "The Pokémon data on this disc isn't where it should be.",
  );
});

test("a disc is read once, until another file lies at its path", async () => {
  const rom = join(folder, "changing.iso");
  copyFileSync(discs.colosseum, rom);
  // The second ask comes before the first read has ended, so it is the promise that must be
  // shared, not just its result.
  const [first, second] = await Promise.all([discPokedex(rom), discPokedex(rom)]);
  expect(second).toBe(first);
  expect(await discPokedex(rom)).toBe(first);
  await expect(lookArchive(rom, 1, "ivysaur")).rejects.toThrow(
    "That Pokémon has no such model on this disc.",
  );
  // The new file at the same path has another stamp, so the kept list no longer counts. Its
  // `common.fsys` is empty, and the fresh read must fail instead of giving the old entries.
  writeDisc(rom, { files: { "common.fsys": archive([]) } });
  await expect(discList(rom)).rejects.toThrow("The game disc has no Pokémon data.");
});

test("gives a Pokémon's own files for a pack, the two faces apart", () => {
  const looks = discLooks(discs.colosseum, 201);
  expect(Object.keys(looks)).toEqual(
    expect.arrayContaining(["model", "body", "bodyShiny", "face", "faceShiny"]),
  );
  const [face, shiny] = [looks.face, looks.faceShiny].map((bytes) => PNG.sync.read(Buffer.from(bytes!)));
  // Each face is a square of the same size, so neither picture holds both.
  expect([face?.height, shiny?.height]).toEqual([face?.width, face?.width]);
  expect(face?.data.equals(shiny!.data)).toBe(false);
  expect([discLooks(discs.xd, 1), discLooks(discs.colosseum, 400)]).toEqual([{}, {}]);
});
