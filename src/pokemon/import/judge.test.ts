/*
 * Builds handheld Pokémon of Generations 3 to 7, reads them as the import does and checks the
 * verdict: which problems keep one out, which notes tell of a change, and what the written record
 * then holds. `entryOf` goes straight to the readers of single Pokémon, and `receiver` makes the
 * settings they are judged under. The last test takes whole saves through `parse`, then damages
 * them to see that only expected errors come out.
 */
import { expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { gbaSave, TRAINER } from "../../../world/handheld/gba.ts";
import { gen4Save, gen5Save, threeDsSave } from "../../../world/handheld/later-saves.ts";
import {
  type Generation,
  gbaPokemon,
  type HandheldPokemon,
  laterPokemon,
} from "../../../world/handheld/pokemon.ts";
import { genderOf, shinyFor } from "../../rules/team-sets.ts";
import type { TradeReceiver } from "../../saves/pokemon/problems.ts";
import type { GameId } from "../../settings/games.ts";
import { summary } from "../../trades/summary.ts";
import { DS_POKEMON, THREE_DS_POKEMON } from "../handheld/cipher.ts";
import { fromDs, fromLater } from "./from-ds.ts";
import { fromGba } from "./from-gba.ts";
import { parse } from "./import-file.ts";
import { judge } from "./judge.ts";

function entryOf(generation: Generation, pokemon: HandheldPokemon) {
  // The first 80 bytes are the form that a box stores, without the party's level field. The level
  // of 50 expected further down must therefore be worked out and not read.
  if (generation === 3) return fromGba(gbaPokemon(pokemon, TRAINER).subarray(0, 80));
  // Generations 4 and 5 share one way of storing a Pokémon, and 6 and 7 another.
  const mon = (generation < 6 ? DS_POKEMON : THREE_DS_POKEMON).read(
    laterPokemon(generation, pokemon, TRAINER),
    0,
  )!;
  return generation === 4 ? fromDs(mon) : fromLater(mon, generation);
}

/**
 * One switch sets all nine later flags, and hidden abilities follow it unless given. Rows that
 * need a mixture spread `ALL` or `NONE` and change single flags.
 */
const receiver = (on: boolean, game: GameId = "colosseum", hiddenAbilities = on): TradeReceiver => ({
  game,
  hiddenAbilities,
  ...{ laterPokemon: on, laterMoves: on, laterItems: on, gen6Pokemon: on, gen6Moves: on, gen6Items: on },
  ...{ gen7Pokemon: on, gen7Moves: on, gen7Items: on },
});
const [ALL, NONE] = [receiver(true), receiver(false)];
/**
 * An old move, which adds no problem of its own when the later settings are off.
 */
const TACKLE = [33];

test.each([3, 4, 5, 6, 7] as const)("reads a Generation %i Pokémon into both games", (generation) => {
  // The sum for `rnd` goes down to a multiple of 25 and adds 3, so its remainder by 25 is the
  // wanted nature, 3, which Generation 3 reads from that number. Items 200 and 234 are the same
  // one under its GBA and its later number.
  const entry = entryOf(generation, {
    national: 260,
    nickname: "Mud 2♂",
    level: 50,
    rnd: 0x12340021 - (0x12340021 % 25) + 3,
    nature: 3,
    gender: 2,
    moves: [57, 89],
    item: generation === 3 ? 200 : 234,
    ivs: [31, 30, 29, 28, 27, 26],
    evs: [252, 100, 0, 40, 8, 4],
  });
  // The later settings are off here, so this also shows that an old Pokémon with old moves and an
  // old item needs none of them.
  for (const game of ["colosseum", "xd"] as const) {
    // The handheld lists have Speed fourth and the expected ones have it last, so IV 28 and EV 40
    // move to the end. The HP can be checked by hand: a base of 100 gives (200 + 31 + 63) / 2 + 50
    // + 10 = 207 at level 50.
    expect(summary(game, judge(entry, receiver(false, game)).bytes!)).toMatchObject({
      species: 285,
      nickname: "Mud 2♂",
      otName: "ROWAN",
      otId: 0x1a2b,
      level: 50,
      nature: 3,
      item: 200,
      friendship: 70,
      ball: 4,
      metLevel: 5,
      origin: generation === 3 ? 10 : 12,
      ivs: [31, 30, 29, 27, 26, 28],
      evs: [252, 100, 0, 8, 4, 40],
      stats: [207, 156, 109, 93, 108, 84],
      hp: 207,
      moves: [
        { id: 57, pp: 15 },
        { id: 89, pp: 10 },
      ],
    });
  }
});

test("carries ribbons, contest ranks and markings", () => {
  const read = (generation: Generation, patch: HandheldPokemon["patch"]) =>
    entryOf(generation, { national: 25, patch }).pokemon;
  // Each contest rank takes three bits: the 2 is the first rank, and the 4 at bit 12 is the fifth.
  // Bit 15 is the first ribbon and bit 31 the event mark.
  const gba = read(3, (plain) => plain.u32le(0x4c, 0x80008000 | (4 << 12) | 2));
  expect(gba).toMatchObject({ ranks: [2, 0, 0, 0, 4], event: true });
  // Here each rank ribbon has a bit of its own, four to a contest. The 3 sets two of the first
  // contest's, which makes rank 2; 0x1f0000 sets all four of the fifth's, which makes rank 4, and
  // then the first ribbon after them.
  const ds = read(4, (plain) => plain.u32le(0x3c, 0x001f0003));
  expect(ds.ranks).toEqual(gba.ranks);
  expect([gba, ds].map(({ ribbons }) => ribbons.lastIndexOf(true))).toEqual([0, 0]);
  // Only four markings are carried, so 0x35 is cut to its lowest four bits, 0101, which is 5.
  expect(read(6, (plain) => plain.u8(0x2a, 0x35)).markings).toBe(5);
  // Generation 7 has two bits for each marking, elsewhere in the data: 0x488 sets the second,
  // fourth and sixth pair. The sixth is dropped, which leaves 1010, and the byte at 0x2a must have
  // no say.
  expect(read(7, (plain) => plain.u8(0x2a, 0x35).u16le(0x16, 0x488)).markings).toBe(0b1010);
});

test("gives a later Pokémon a personality that shows its own nature, gender, shininess and letter", () => {
  // Made so that both halves of the trainer's ID and of this number, combined by exclusive or,
  // give 12. That is shiny from Generation 6 on, where the limit is 16, but not in Generation 5,
  // where it is 8. The low byte 0xf0 would make an Eevee male.
  const barelyShiny = ((((TRAINER.id >>> 16) ^ TRAINER.id ^ 0xf0 ^ 12) & 0xffff) * 0x10000 + 0xf0) >>> 0;
  const eevee = { national: 133, rnd: barelyShiny, nature: 15, gender: 1 } as const;
  for (const generation of [5, 6] as const) {
    const { rnd } = entryOf(generation, eevee).pokemon;
    // The Eevee is female with nature 15, which the stored number doesn't show, so another has to
    // be found. 31 is the value that the low byte must stay under for a female Eevee.
    expect([rnd % 25, genderOf(rnd, 31), shinyFor(TRAINER.id, rnd)]).toEqual([15, "F", generation === 6]);
    // A second reading must give the same number, so the search may not depend on chance.
    expect(entryOf(generation, eevee).pokemon.rnd).toBe(rnd);
  }
  // When the stored number already shows everything rightly, it is kept as it is.
  expect(entryOf(5, { ...eevee, nature: barelyShiny % 25, gender: 0 }).pokemon.rnd).toBe(barelyShiny);
  const { rnd } = entryOf(7, { national: 201, form: 26 }).pokemon;
  // An Unown's letter comes from the two lowest bits of each byte, highest byte first, taken
  // modulo 28.
  expect([24, 16, 8, 0].reduce((letter, bit) => letter * 4 + ((rnd >>> bit) & 3), 0) % 28).toBe(26);
});

// Each row lists all the expected problems in order, and an empty list means that the Pokémon may
// come. With moves 670 and 355 the Generation 4 problem is named first, although that move is in
// the second slot. A Generation 6 save can't hold number 722, so that row counts as damage and not
// as a missing setting.
test.each<[Generation, HandheldPokemon, TradeReceiver, string[]]>([
  [3, { national: 1, egg: true }, ALL, ["Eggs can't come over: hatch it first."]],
  [3, { national: 1, damaged: true }, ALL, ["This Pokémon's data is damaged."]],
  [3, { national: 1, language: 6 }, ALL, ["This Pokémon's data is damaged."]],
  [3, { national: 1, patch: (plain) => plain.u16le(0x20, 260) }, ALL, ["This Pokémon's data is damaged."]],
  [6, { national: 722 }, ALL, ["This Pokémon's data is damaged."]],
  [4, { national: 1, moves: [] }, ALL, ["It knows no moves."]],
  [
    4,
    { national: 387, moves: TACKLE },
    NONE,
    ["It's a Generation 4 Pokémon: turn on Generation 4 Pokémon to bring it."],
  ],
  [
    5,
    { national: 494, moves: TACKLE },
    NONE,
    ["It's a Generation 5 or 6 Pokémon: turn on Generation 5 and 6 Pokémon to bring it."],
  ],
  [
    7,
    { national: 722, moves: TACKLE },
    NONE,
    ["It's a Generation 7 Pokémon: turn on Generation 7 Pokémon to bring it."],
  ],
  [
    7,
    { national: 1, moves: [670, 355] },
    NONE,
    [
      "It knows a Generation 4 move: turn on Generation 4 Pokémon to bring it.",
      "It knows a Generation 7 move: turn on Generation 7 Pokémon to bring it.",
    ],
  ],
  [6, { national: 35, moves: [585] }, NONE, ["It knows a move the game doesn't have."]],
  [6, { national: 670, form: 5 }, ALL, ["Only Floette's usual form is in the game."]],
  [6, { national: 670, form: 3 }, ALL, []],
  [
    4,
    { national: 479, form: 2 },
    { ...ALL, gen6Pokemon: false },
    ["Its Rotom-Wash needs Generation 5 and 6 Pokémon (Settings → Later generations)."],
  ],
  [4, { national: 479, form: 2, moves: TACKLE }, { ...NONE, gen6Pokemon: true }, []],
  [
    7,
    { national: 745, form: 1 },
    { ...ALL, gen7Pokemon: false },
    [
      "Its Lycanroc-Midnight needs Generation 7 Pokémon (Settings → Later generations).",
      "It's a Generation 7 Pokémon: turn on Generation 7 Pokémon to bring it.",
    ],
  ],
])("judges a Generation %i %j", (generation, pokemon, takes, problems) => {
  const judged = judge(entryOf(generation, pokemon), takes);
  expect(judged.problems).toEqual(problems);
  // Missing bytes and a list of problems must go together, as `bring` takes its message from the
  // first problem.
  expect(judged.bytes === null).toBe(problems.length > 0);
});

/**
 * Judged in several rows under different settings. With hidden abilities on it keeps slot 2;
 * Colosseum without them gives slot 0; XD without them still stores slot 2 and the note tells
 * which ability it has until then.
 */
const dragonite = { national: 149, hidden: true, moves: TACKLE };

// The pattern is held against all notes joined together, so `/^$/` means that nothing may be said.
// EVs of 255, 255 and 10 add up to 520; scaled by 510 / 520 and rounded down they are 250, 250 and
// 9. Item 660 is the 29th of the later items, hence 0x28a + 28 = 0x2a6.
test.each<[Generation, HandheldPokemon, TradeReceiver, RegExp, object]>([
  [4, { national: 1, item: 270 }, NONE, /a Generation 4 item needs Diamond and Pearl/, { item: 0 }],
  [6, { national: 6, item: 660, moves: TACKLE }, NONE, /a Generation 5 or 6 item needs X and Y/, { item: 0 }],
  [6, { national: 6, item: 660 }, ALL, /^$/, { item: 0x2a6 }],
  [7, { national: 1, item: 913 }, NONE, /a Generation 7 item needs Sun and Moon/, { item: 0 }],
  [
    7,
    { national: 1, item: 999 },
    ALL,
    /^It comes without its held item: the game doesn't have it\.$/,
    { item: 0 },
  ],
  [5, { national: 1, evs: [255, 255, 10, 0, 0, 0] }, ALL, /add up to 520/, { evs: [250, 250, 9, 0, 0, 0] }],
  [
    6,
    { national: 662, nickname: "Fletchinder" },
    ALL,
    /cut to 10 letters.*: Fletchinde\.$/,
    { nickname: "Fletchinde" },
  ],
  [5, { national: 29 }, ALL, /^$/, { nickname: "NIDORAN♀" }],
  [6, { national: 662 }, ALL, /^$/, { nickname: "FLETCHINDR" }],
  [7, { national: 20, form: 2, ability: "Gluttony" }, ALL, /^$/, { species: 775 }],
  [
    6,
    { national: 1, nickname: "a☃’\ue08f", patch: (plain) => plain.u8(0x39, 1) },
    ALL,
    /ribbons stay behind/,
    { nickname: "a?'♀" },
  ],
  [4, { national: 74, ability: "Sturdy" }, ALL, /^$/, { abilitySlot: 1 }],
  [5, dragonite, ALL, /^It keeps its hidden ability, Multiscale\.$/, { abilitySlot: 2 }],
  [5, dragonite, NONE, /^It comes with Inner Focus, not its hidden ability Multiscale/, { abilitySlot: 0 }],
  [7, dragonite, receiver(false, "xd"), /until then it has Inner Focus\.$/, { abilitySlot: 2 }],
  // The setting may be on already.
  [5, dragonite, { ...receiver(false, "xd"), lacking: "-" }, /when XD has later/, { abilitySlot: 2 }],
  [7, { national: 722, hidden: true }, ALL, /keeps its hidden ability, Long Reach/, { abilitySlot: 2 }],
  [
    6,
    { national: 678, form: 1, hidden: true, ability: "Competitive" },
    ALL,
    /isn't one the game gives Meowstic: it comes with Keen Eye/,
    { species: 766, abilitySlot: 0 },
  ],
  [6, { national: 562, hidden: true, ability: "Mummy" }, ALL, /^$/, { abilitySlot: 0 }],
  [
    7,
    { national: 94, ability: "Cursed Body" },
    ALL,
    /^It comes with Levitate: Gengar can't have Cursed Body/,
    { abilitySlot: 0 },
  ],
  [7, { national: 19, form: 1, ability: "Hustle" }, ALL, /^$/, { species: 774, abilitySlot: 1 }],
  [5, { national: 646, form: 1, ability: "Turboblaze" }, receiver(true, "xd"), /^$/, { species: 767 }],
  [4, { national: 292 }, ALL, /^$/, { species: 303, maxHp: 1 }],
])("tells what changes for a Generation %i %j", (generation, pokemon, takes, note, arrives) => {
  const entry = entryOf(generation, pokemon);
  // `judge` must leave its entry untouched, because the same open file is judged again for each
  // view and each import.
  const before = structuredClone(entry);
  const { bytes, notes } = judge(entry, takes);
  expect(notes.join("\n")).toMatch(note);
  expect(summary(takes.game, bytes!)).toMatchObject(arrives);
  expect(entry).toEqual(before);
});

/**
 * The boxed Pokémon sits in box 1, slot 1, behind an empty slot, so a reader that closed up the
 * gaps would be noticed.
 */
const contents = {
  party: [{ national: 25 }],
  boxes: { 1: [null, { national: 7 }] },
  boxNames: { 1: "Keep 1" },
};

// The Diamond and Pearl row has 122 bytes after the save, as a footer would add, and must be
// recognised all the same.
test.each<[string, string, number, () => Uint8Array]>([
  ["gba", "Emerald", 14, () => gbaSave("e", contents)],
  ["ds", "Diamond/Pearl", 18, () => Buffer.concat([gen4Save("dp", contents), Buffer.alloc(122)])],
  ["bw", "White 2", 24, () => gen5Save("b2w2", contents)],
  ["3ds", "Omega Ruby", 31, () => threeDsSave("oras", contents)],
  ["3ds", "Ultra Sun", 32, () => threeDsSave("usum", contents)],
])("tells a %s save of %s by itself, and stands its damage", async (kind, gameName, boxes, make) => {
  const bytes = make();
  const file = await parse(bytes);
  expect(file).toMatchObject({
    kind,
    gameName,
    trainer: "ROWAN",
    trainerId: 0x1a2b,
    party: [{ pokemon: { species: 25 } }],
  });
  expect(file.boxes).toHaveLength(boxes);
  expect(file.boxes[1]!.name).toBe("Keep 1");
  expect(file.boxes[1]!.pokemon.slice(0, 3)).toMatchObject([null, { pokemon: { species: 7 } }, null]);

  async function read(damaged: Uint8Array): Promise<void> {
    const { party, boxes } = await parse(damaged);
    // Damaged data may still parse, so each entry that is left is judged too, and `judge` must not
    // throw on it.
    for (const entry of [...party, ...boxes.flatMap(({ pokemon }) => pokemon)]) if (entry) judge(entry, ALL);
  }
  // Two errors are allowed: one that ends in the word "damaged", and the one for a wrong size.
  // `parse` gets no name here, so the second starts with "That file".
  await standsDamage({ bytes, read, runs: 25 }, /damaged\.|^That file isn't a GBA save .* the wrong size\.$/);
});
