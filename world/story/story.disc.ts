/** The story on both discs: trainers, Shadow Pokémon, floors, battles, shops and the trainers' models. */
import type { GameId } from "../../src/settings/games.ts";
import { block, join } from "../bytes.ts";
import { capitals, NAME_IDS } from "../creatures/facts/facts.ts";
import type { DiscPart, OnDisc } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { anyLook } from "../heroes/people/look.ts";
import { MOTIONS } from "../heroes/people/motions.ts";
import { battleModel } from "../heroes/people/person-files.ts";
import { modelArchives } from "../models/model-archives.ts";
import { CLASSES, MODELS, SHOPS } from "./cast.ts";
import { type Pokemon, type Script, scriptOf, type Trainer } from "./script.ts";

/**
 * The first message of each group; the rows refer to these plus an index, and `onDisc` writes the
 * texts from the same starts. A group must end before the next begins: there are 200 numbers for
 * classes, for example.
 */
const MESSAGE = { place: 6500, class: 7000, trainer: 7200 };
/**
 * Floor i has this plus i as its id, both in the table of floors and in the one that battles go
 * through.
 */
const FIRST_FLOOR_ID = 0x20;
/**
 * The model table gives person 1 this number, person 2 the next, and so on.
 */
const FIRST_MODEL = { id: 0x0c000000, number: 2100 };
/** Colosseum's story begins after its test trainers. */
const FIRST_ROW = 10;
const SHADOW_RUSH = 356;
/** Where the true disc has its classes is not known; this place is free. */
const XD_CLASS_TABLE = 0xc000;

type Part = Required<Pick<DiscPart, "places">> & Pick<DiscPart, "files" | "counts">;

const table = (rows: { bytes: Uint8Array }[]): Uint8Array => join(...rows.map(({ bytes }) => bytes));
const classTable = (): Uint8Array => table(CLASSES.map((_, i) => block(12).u32(4, MESSAGE.class + i)));
/**
 * A battle holds only an index into this table, whose row gives the floor's id. Its rows must
 * therefore keep the order of `script.floors`.
 */
const fightFloors = ({ floors }: Script): Uint8Array =>
  table(floors.map((_, i) => block(0x18).u16(2, FIRST_FLOOR_ID + i)));

function colosseumPokemon(pokemon: Pokemon | undefined) {
  const row = block(0x50);
  // An empty row still takes its place, as each team owns six rows.
  if (!pokemon) return row;
  const { species, level, item, moves, shadow, traits } = pokemon;
  // The first five bytes are 0, gender and nature, then the Shadow id and the level. Without
  // traits 0xff stands in the first three and in the six IVs, which leaves them to the game, and
  // no EVs are written.
  row
    .u8(0, ...(traits ? [0, traits.gender, traits.nature] : [0xff, 0xff, 0xff]), shadow, level)
    .u16(0x0a, species.id)
    .u8(0x0d, 4)
    .u16(0x12, item)
    .u32(0x14, NAME_IDS.species + species.id)
    .u8(0x1c, ...Array(6).fill(traits?.iv ?? 0xff))
    .u16(0x22, ...(traits?.evs ?? []));
  // Moves lie 8 bytes apart, so the fourth, at 0x4e, ends exactly with the row of 0x50 bytes.
  for (const [i, move] of moves.entries()) row.u16(0x36 + i * 8, move);
  return row;
}

function colosseum(script: Script): Part {
  const { trainers, floors, battles } = script;
  // Told apart by identity, so trainers who hold the same array share one group of rows.
  const teams = [...new Set(trainers.map(({ team }) => team))];
  // The Pokémon are given by the row of the team's first. Rows 0 to 5 are left out, so team 0
  // begins at row 6, which is why the table of Pokémon is placed 6 * 0x50 bytes further on.
  const trainerRow = ({ kind, team, model }: Trainer, i: number) =>
    block(0x34)
      .u8(3, kind)
      .u16(4, (teams.indexOf(team) + 1) * 6)
      .u32(8, MESSAGE.trainer + i)
      .u32(0x10, model);
  const battleRows = battles.map(({ kind, floor, trainers: present }) => {
    // The row has room for three trainers beside the player, at 0x20, 0x28 and 0x30.
    const row = block(0x38).u8(0, kind).u16(4, floor);
    // The first slot is the player's.
    for (const [i, trainer] of present.entries())
      row.u16(0x20 + i * 8, FIRST_ROW + trainers.indexOf(trainer));
    return row;
  });
  const count = (rows: unknown[]) => block(4).u32(0, rows.length).bytes;
  return {
    places: [
      [
        0x8bcf4,
        table(
          floors.map(({ area }, i) =>
            block(0x4c)
              .u8(0, 0x20, area)
              .u32(0x0c, FIRST_FLOOR_ID + i)
              .u32(0x24, MESSAGE.place + i),
          ),
        ),
      ],
      [0x8f724, classTable()],
      [0x8f974, fightFloors(script)],
      [0x91684 + FIRST_ROW * 0x34, table(trainers.map(trainerRow))],
      [
        0x9e5dc + 6 * 0x50,
        table(teams.flatMap((team) => Array.from({ length: 6 }, (_, k) => colosseumPokemon(team[k])))),
      ],
      [0x109fbc, table(battleRows)],
      [0x14a670, count(floors)],
      [0x14a68c, count(floors)],
      [0x14a6b8, count(battles)],
    ],
  };
}

/** A deck's section, whose row 0 is none. */
const section = (tag: string, size: number, rows: { bytes: Uint8Array }[]): Uint8Array =>
  table([
    block(0x10 + size)
      .text(0, tag)
      .u32(4, 0x10 + (rows.length + 1) * size, rows.length + 1),
    ...rows,
  ]);
const deckFile = (name: string, ...sections: Uint8Array[]) => ({
  name: `DeckData_${name}.bin`,
  data: join(block(0x10).text(0, "DECK").bytes, ...sections),
});

/**
 * IVs fill 0x08 to 0x0d and EVs 0x0e to 0x13, right before the moves. Nature and gender share a
 * byte: nature 3 with gender 1 is 3 * 8 + 2 = 26, and the highest, 24 with 2, is 196. The last
 * byte has its top bit set where there are no traits. The Shadow id isn't kept here but in the
 * trainer's row.
 */
const xdPokemon = ({ species, level, item, moves, traits }: Pokemon) =>
  block(0x20)
    .u16(0, species.id)
    .u8(2, level)
    .u16(4, item)
    .u8(8, ...(traits ? [...Array(6).fill(traits.iv), ...traits.evs] : []))
    .u16(0x14, ...moves)
    .u8(0x1e, traits ? traits.nature * 8 + traits.gender * 2 : 0, traits ? 1 : 0x81);

function xd(script: Script): Part {
  const { trainers, floors, battles } = script;
  // Keeps the script's order, which numbers the rows of a deck. The trainers' section and the
  // battles both rely on it.
  const inDeck = (deck: number) => trainers.filter((trainer) => trainer.deck === deck);
  // A Shadow Pokémon met again is the same object, so the Set gives it one row. A second one would
  // also add a row to the dark section, whose row numbers must equal the Shadow ids.
  const pokemonOf = (deck: number) => [...new Set(inDeck(deck).flatMap(({ team }) => team))];
  const deck = (name: string, kind: number) => {
    const pokemon = pokemonOf(kind);
    // Bit k of the flags says that slot k holds a Shadow Pokémon: one in the third slot gives 4.
    // That slot then refers to the Shadow id, a row of the DarkPokemon deck, and an ordinary one
    // to a row of this deck, counted from 1 because row 0 is none.
    const trainerRow = (trainer: Trainer) =>
      block(0x38)
        .u8(
          4,
          trainer.team.reduce((flags, { shadow }, k) => flags | (shadow ? 1 << k : 0), 0),
          trainer.kind,
        )
        .u16(6, MESSAGE.trainer + trainers.indexOf(trainer))
        .u16(0x10, trainer.model)
        .u16(0x1c, ...trainer.team.map((one) => one.shadow || pokemon.indexOf(one) + 1));
    return deckFile(
      name,
      section("DTNR", 0x38, inDeck(kind).map(trainerRow)),
      section("DPKM", 0x20, pokemon.map(xdPokemon)),
    );
  };
  // The story meets them in the order of their ids.
  const dark = pokemonOf(1).flatMap(({ shadow, level }, i) =>
    shadow
      ? block(0x18)
          .u8(2, level)
          .u16(6, i + 1)
          .u16(0x0c, SHADOW_RUSH + Math.floor(level / 9), SHADOW_RUSH + 11 + (shadow % 7))
      : [],
  );
  const battleRows = battles.map(({ kind, floor, trainers: present }) => {
    const row = block(0x3c).u8(0, kind).u16(6, floor);
    // A trainer is given by deck and row, again counted from 1, as each deck numbers its own.
    for (const [i, trainer] of present.entries())
      row.u16(0x24 + i * 8, trainer.deck, inDeck(trainer.deck).indexOf(trainer) + 1);
    return row;
  });
  const decks = [
    deck("Story", 1),
    deck("Hundred", 2),
    deck("Colosseum", 6),
    deckFile("DarkPokemon", section("DDPK", 0x18, dark)),
  ];
  return {
    files: { "deck_archive.fsys": archive(decks) },
    places: [
      [0x2370, table(battleRows)],
      [0x8b08, fightFloors(script)],
      [XD_CLASS_TABLE, classTable()],
      [
        0x10f1c,
        table(
          floors.map(({ area }, i) =>
            block(0x40)
              .u8(0, area, 1)
              .u16(2, FIRST_FLOOR_ID + i)
              .u32(0x18, MESSAGE.place + i),
          ),
        ),
      ],
    ],
    counts: [
      [0xa632c, battles.length],
      [0xa6330, floors.length],
      [0xa6370, floors.length],
    ],
  };
}

/** The bag's module, with the shops in section 3. */
function shopModule(game: GameId): Uint8Array {
  // Offsets within the section. XD has the rows before the lists, Colosseum the lists before the
  // rows.
  const [rows, lists] = game === "xd" ? [0, 0x138] : [0x1d8, 0xe4];
  const start = 0x100;
  // The section table is at 0x4c with 8 bytes for each entry. The 1 added to entry 3 is no part of
  // the offset, for everything below is written from `start` itself.
  const module = block(0x600)
    .u32(0x0c, 9, 0x4c)
    .u32(0x4c + 3 * 8, start + 1);
  // Counts 16-bit numbers, not bytes, over all lists so far. Each list is followed by a number
  // left at zero: Colosseum's first has eight items, so the second begins at 9.
  let used = 0;
  for (const [i, [kind, items]] of SHOPS[game].entries()) {
    module
      .u8(start + rows + i * 4 + 1, kind)
      .u16(start + rows + i * 4 + 2, used)
      .u16(start + lists + used * 2, ...items);
    used += items.length + 1;
  }
  // Only Colosseum can fail here. Its lists take 110 numbers, so they end at 0xe4 + 220 = 448 of
  // the 472 bytes before the rows, which leaves room for 12 more.
  if (lists < rows && lists + used * 2 > rows) throw new Error("The shops' lists run into their rows.");
  return module.bytes;
}

/**
 * Names, rows and models meet by index alone: the script's order numbers the messages here and in
 * the rows of `part`, so both must come from the same script.
 */
export const onDisc: OnDisc = (game) => {
  const script = scriptOf(game);
  const part = game === "xd" ? xd(script) : colosseum(script);
  const [address, rows, size] = game === "xd" ? [0x8040ce88, 68, 8] : [0x80370840, 76, 12];
  const modelTable = block(rows * size);
  const people: Record<string, Uint8Array> = {};
  const firstLook = game === "xd" ? 199 : 99;
  // Models count from 1, so row 0 of the table stays empty.
  for (let model = 1; model <= MODELS; model++) {
    modelTable.u32(model * size, FIRST_MODEL.number + model - 1);
    // The looks are 100 to 123 in Colosseum and 200 to 223 in XD, so the two games share none.
    people[`person_${model}`] = battleModel(anyLook(firstLook + model), game, {
      slots: { 0: MOTIONS.stance },
    });
  }
  const { files, listed } = modelArchives(FIRST_MODEL, people);
  const texts = (first: number, all: string[]) => all.map((text, i) => [first + i, capitals(text)] as const);
  // Only XD's part brings files of its own, its decks. They are merged again here, since `files`
  // would otherwise replace those of `part`.
  return {
    ...part,
    files: { ...part.files, ...files },
    listed,
    program: [[address, modelTable.bytes]],
    entries: {
      "pocket_menu.fsys": [{ name: "pocket_menu", id: 0x2e91c00, data: shopModule(game), packed: true }],
    },
    messages: [
      ...texts(
        MESSAGE.place,
        script.floors.map(({ name }) => name),
      ),
      ...texts(MESSAGE.class, CLASSES),
      ...texts(
        MESSAGE.trainer,
        script.trainers.map(({ name }) => name),
      ),
    ],
  };
};
