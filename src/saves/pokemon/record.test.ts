import { expect, test } from "vitest";
import { savedPokemon, wholePokemon } from "../../../world/saves/pokemon.ts";
import { u16 } from "../../formats/bytes.ts";
import { speciesFromColosseum } from "../../generations/numbering.ts";
import type { GameId } from "../../settings/games.ts";
import { abilitySlotOf } from "./ability.ts";
import { unitsOf } from "./names.ts";
import { convert, problems } from "./problems.ts";
import { type PokemonFields, read, write } from "./record.ts";
import { variantOf } from "./variant.ts";

const GAMES = ["colosseum", "xd"] as const;
const move = (id: number) => ({ id, pp: 5, ppUps: 1, shadow: false });
const plain = read("colosseum", savedPokemon("colosseum", { species: 25, level: 30 }));

test.each(GAMES)("a Pokémon of %s is read by its fields, whatever lies between them", (game) => {
  const given = { species: 25, level: 30, nickname: "Pika", item: 200, ability: 1, edited: true } as const;
  const { rnd, otId, exp, stats, ivs, moves } = wholePokemon(game, given);
  expect(read(game, savedPokemon(game, given))).toMatchObject({
    ...{ species: 25, level: 30, item: 200, rnd, otId, exp, stats, ivs, hp: stats[0] },
    nickname: [80, 105, 107, 97, 0, 0, 0, 0, 0, 0, 0],
    moves: moves.map((id) => ({ id, shadow: false })),
    ...{ attest: [11, 3, 2, 2], abilitySlot: 1, egg: false, invalid: false, flagAmari: 0x80 },
  });
});

test("every field goes to the other game and back, in each game's own numbers and places", () => {
  const rich: PokemonFields = {
    ...plain,
    ...{ species: 500, item: 0x230, moves: [move(354), move(360)], metLocation: 77, metLevel: 9, ball: 12 },
    ...{ otGender: 1, conditionAmari: 0x7000, evs: [1, 2, 3, 4, 5, 255], contest: [1, 2, 3, 4, 5] },
    ...{ ranks: [4, 3, 2, 1, 0], sheen: 99, ribbonSpare: 5, pokerus: 0x23, abilitySlot: 1, flagAmari: 0x83 },
    ...{ markings: 9, para1Amari: 0x1234, amari: 0x4321, event: true, nicknameOrg: unitsOf("TENLETTERS") },
    ribbons: Array.from({ length: 12 }, (_, index) => index === 0 || index === 11),
  };
  const xd = write("xd", rich);
  const words = (bytes: Uint8Array, ...places: number[]) => places.map((at) => u16(bytes, at));
  expect(words(xd, 0, 2, 0x84, 0x7c, 0x0a, 0x0c, 0x1c)).toEqual([
    502, 0x25e, 377, 0x8015, 0x4321, 0x1234, 0x40,
  ]);
  const colosseum = write("colosseum", read("xd", xd));
  expect(words(colosseum, 0xbc, 0xc8, 0xd2, 0xd4, 0xde, 0xfa)).toEqual([
    0x6301, 0x105, 0x1234, 0x4321, 0xff9c, 1,
  ]);
  expect(read("colosseum", colosseum)).toEqual(rich);
});

test("Shadow moves, key items and the Shadow id stay behind", () => {
  const bytes = savedPokemon("xd", { species: 413, moves: [370, 33], item: 560, shadow: { id: 4 } });
  const pokemon = read("xd", bytes);
  expect(pokemon).toMatchObject({ species: 464, item: -560, shadowId: 4, shadowNow: false });
  expect(read("colosseum", write("colosseum", pokemon))).toMatchObject({
    item: 0,
    shadowId: 0,
    moves: [{ id: 33 }],
  });
});

test("a ball that the games don't have is written as a Poké Ball", () => {
  for (const game of GAMES) expect(write(game, { ...plain, ball: 16 })[0x0f]).toBe(4);
});

test("what isn't a Pokémon is refused", () => {
  expect(() => read("xd", new Uint8Array(0x138))).toThrow("That isn't a Pokémon of this game.");
  expect(() => read("constructor", new Uint8Array(0xc4))).toThrow("That isn't a Pokémon of this game.");
  expect(() => write("gba", plain)).toThrow("No such game.");
  expect(() => write("xd", { ...plain, ivs: [] })).toThrow("damaged");
});

test.each<[Partial<PokemonFields>, object, string[]]>([
  [{}, {}, []],
  [
    { egg: true, species: 412, shadowNow: true, moves: [], item: -1 },
    {},
    ["egg", "invalid", "shadow", "no-moves", "key-item"],
  ],
  [{ attest: [0, 3, 2, 2] }, {}, ["invalid"]],
  ...[
    { level: 0 },
    { level: 101 },
    { ball: 99 },
    { stats: [9999, 9, 9, 9, 9, 9] },
    { moves: [{ ...move(33), ppUps: 255 }] },
    { nickname: unitsOf("A\uffff\u0c01B") },
  ].map((odd): [Partial<PokemonFields>, object, string[]] => [odd, {}, ["invalid"]]),
  [{ evs: [255, 255, 1, 0, 0, 0] }, {}, ["invalid"]],
  [{ species: 260, item: 60 }, {}, ["pack", "item"]],
  [{ species: 888, moves: [move(746)], item: 0x310 }, { gen7Moves: true }, ["pack", "move", "item"]],
  [
    { species: 520, moves: [move(470), move(471), move(577)], item: 0x289 },
    { laterPokemon: true },
    ["later-species", "later-move", "move", "later-item"],
  ],
  [
    { species: 791, moves: [move(577)], item: 0x2eb },
    { gen6Pokemon: true, gen6Moves: true, gen6Items: true },
    [],
  ],
])("%j for a game that takes %j has the problems %j", (fields, takes, codes) => {
  expect(problems({ ...plain, ...fields }, takes).map(({ code }) => code)).toEqual(codes);
});

test("a Pokémon is converted only for a game that can take it", () => {
  const bytes = savedPokemon("colosseum", { species: 413 });
  expect(convert("colosseum", bytes, { game: "xd" })).toMatchObject({
    bytes: null,
    problems: [{ text: "The other player's game doesn't have Generation 4 Pokémon turned on." }],
  });
  expect(u16(convert("colosseum", bytes, { game: "xd", laterPokemon: true }).bytes!, 0)).toBe(415);
});

test("a hidden ability goes along, into Colosseum only where the player has those turned on", () => {
  const hidden = { species: 25, ability: 2, edited: true } as const;
  const slotIn = (to: GameId, hiddenAbilities: boolean) =>
    GAMES.map((from) => {
      const { bytes } = convert(from, savedPokemon(from, hidden), { game: to, hiddenAbilities });
      return abilitySlotOf(to, bytes!);
    });
  expect([slotIn("xd", false), slotIn("colosseum", true)]).toEqual([
    [2, 2],
    [2, 2],
  ]);
  expect(slotIn("colosseum", false)).toEqual([0, 0]);
});

test("a look chosen in the editor goes along, but none by which the save would read another form", () => {
  const looksOf = (species: number, variant: number) =>
    GAMES.flatMap((from) =>
      GAMES.map((to) => {
        const bytes = savedPokemon(from, { species: speciesFromColosseum(from, species), variant });
        return variantOf(to, convert(from, bytes, { game: to, laterPokemon: true }).bytes!);
      }),
    );
  const [shellos, rotom] = [448, 505];
  expect(looksOf(shellos, 1)).toEqual([1, 1, 1, 1]);
  expect(looksOf(rotom, 1)).toEqual([null, null, null, null]);
});
