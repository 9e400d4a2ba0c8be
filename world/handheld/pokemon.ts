import { load } from "../../src/generations/data-files.ts";
import { expAt } from "../../src/rules/experience.ts";
import { type Block, block, dice, join } from "../bytes.ts";
import { capitals, speciesOf } from "../creatures/facts/facts.ts";

/** A Pokémon as the handheld games store it. */

export type Generation = 3 | 4 | 5 | 6 | 7;
export type Trainer = { name: string; id: number };

/** In its generation's own numbers. What isn't said follows from the species and level, the same at every run. */
export type HandheldPokemon = {
  national: number;
  /** Traded from them; else it is the player's own. */
  from?: Trainer;
  level?: number;
  form?: number;
  nickname?: string;
  rnd?: number;
  shiny?: boolean;
  /** From the fifth generation on, apart from the personality. */
  nature?: number;
  gender?: 0 | 1 | 2;
  item?: number;
  moves?: number[];
  /** HP, Attack, Defense, Speed, Sp. Atk, Sp. Def. */
  ivs?: number[];
  evs?: number[];
  /** By name; else the species' first. */
  ability?: string;
  hidden?: boolean;
  language?: number;
  egg?: boolean;
  /** Its checksum is wrong. */
  damaged?: boolean;
  /** Changes its bytes before they are summed, shuffled and enciphered. */
  patch?(plain: Block): void;
};

const ORDERS =
  "ABCD ABDC ACBD ACDB ADBC ADCB BACD BADC BCAD BCDA BDAC BDCA CABD CADB CBAD CBDA CDAB CDBA DABC DACB DBAC DBCA DCAB DCBA".split(
    " ",
  );
const ORIGINS = { 3: 3, 4: 12, 5: 21, 6: 24, 7: 30 };
const LAST_MOVES = { 3: 354, 4: 467, 5: 559, 6: 621, 7: 742 };

function filledIn(generation: Generation, given: HandheldPokemon, player: Trainer) {
  const { national, level = 20, from: trainer = player } = given;
  const { species, abilities } = load(generation <= 4 ? 4 : generation <= 6 ? 6 : 7);
  const facts = species[national] ?? species[1]!;
  const roll = dice(national * 7919 + level * 101 + generation);
  const low = roll(0x10000);
  const apart = given.shiny ? roll(8) : 16 + roll(0xfff0);
  const learnt = facts.levelUp.filter(([at, move]) => at <= level && move <= LAST_MOVES[generation]);
  const ability = given.ability ?? (given.hidden ? facts.hidden : facts.abilities[0]);
  const ivs = given.ivs ?? Array.from({ length: 6 }, () => roll(32));
  const usualName = generation <= 4 ? capitals(facts.name) : facts.name;
  return {
    trainer,
    usualName,
    nickname: usualName,
    rnd: (((trainer.id >>> 16) ^ trainer.id ^ low ^ apart) & 0xffff) * 0x10000 + low,
    moves: [...new Set(learnt.map(([, move]) => move))].slice(-4),
    evs: [0, 0, 0, 0, 0, 0],
    nature: roll(25),
    gender: facts.gender === "genderless" ? 2 : Number(roll(100) < facts.gender),
    form: 0,
    item: 0,
    language: 2,
    ...given,
    level,
    // On the way to the next level.
    exp: expAt(facts.growthRate, level) + (level % 100),
    ivWord: ivs.reduce(
      (word, iv, stat) => word | (iv << (stat * 5)),
      (given.egg ? 1 << 30 : 0) | (given.nickname !== undefined && generation > 3 ? 1 << 31 : 0),
    ),
    ability: Number(Object.keys(abilities).find((number) => abilities[number]!.name === ability) ?? 0),
  };
}

const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
/** Characters whose codes follow one another, by the first code. */
const GBA = { 0: " ", 91: "サシ", 100: "ト", 161: "0123456789!?.-", 180: "'♂♀", 187: LETTERS };
const DS = { 289: `0123456789${LETTERS}`, 430: ".", 435: "'", 443: "♂♀", 446: "-", 478: " " };

function codeIn(table: Record<number, string>, letter: string): number {
  const [first, run] = Object.entries(table).find(([, all]) => all.includes(letter)) ?? [];
  if (run === undefined) throw new Error(`The world's handheld games can't write "${letter}".`);
  return Number(first) + run.indexOf(letter);
}

export const gbaLetters = (name: string, room: number): number[] =>
  Array.from({ length: room }, (_, i) => (i < name.length ? codeIn(GBA, name[i]!) : 0xff));

/** A name's 16-bit codes with the generation's ending. */
export function laterLetters(generation: Generation, name: string): number[] {
  const codes = [...name].map((letter) => (generation === 4 ? codeIn(DS, letter) : letter.charCodeAt(0)));
  return [...codes, generation <= 5 ? 0xffff : 0];
}

const words = (bytes: Uint8Array): Uint16Array => new Uint16Array(bytes.slice().buffer);
const sumOf = (bytes: Uint8Array, damaged = false): number =>
  words(bytes).reduce((sum, word) => sum + word, Number(damaged)) & 0xffff;

function shuffled(blocks: Uint8Array, order: number): Uint8Array<ArrayBuffer> {
  const size = blocks.length / 4;
  const starts = [...ORDERS[order % 24]!].map((letter) => "ABCD".indexOf(letter) * size);
  return join(...starts.map((start) => blocks.subarray(start, start + size)));
}

/** A party's 100 bytes, of which a box keeps the first 80. */
export function gbaPokemon(given: HandheldPokemon, player: Trainer): Uint8Array {
  const one = filledIn(3, given, player);
  const { trainer, usualName, nickname } = one;
  const plain = block(100)
    .u32le(0, one.rnd, trainer.id)
    // What stood in the field before shows behind a shorter name's end, as on the DS and 3DS.
    .put(8, gbaLetters(usualName, 10))
    .put(8, gbaLetters(nickname, Math.min(10, nickname.length + 1)))
    .u8(0x12, one.language, one.egg ? 6 : 2)
    .put(0x14, gbaLetters(trainer.name, 7))
    .u16le(0x20, one.national && speciesOf(one.national).id, one.item)
    .u32le(0x24, one.exp)
    .u8(0x29, 70)
    .u16le(0x2c, ...one.moves)
    .u8(0x34, ...one.moves.map(() => 40))
    .u8(0x38, ...one.evs)
    .u8(0x45, 16)
    .u16le(0x46, 5 | (ORIGINS[3] << 7) | (4 << 11))
    .u32le(0x48, one.ivWord)
    .u8(0x54, one.level, 0xff);
  one.patch?.(plain);
  const blocks = plain.bytes.subarray(0x20, 0x50);
  const keyed = new Uint32Array(shuffled(blocks, one.rnd).buffer).map((word) => word ^ one.rnd ^ trainer.id);
  return plain.u16le(0x1c, sumOf(blocks, one.damaged)).u32le(0x20, ...keyed).bytes;
}

type Complete = ReturnType<typeof filledIn>;

const dsPlain = (generation: Generation, one: Complete): Block =>
  block(136)
    .u32le(0, one.rnd)
    .u8(0x14, 70, one.ability, 0, one.language, ...one.evs)
    .u16le(0x28, ...one.moves)
    .u8(0x30, ...one.moves.map(() => 40))
    .u32le(0x38, one.ivWord)
    .u8(
      0x40,
      (one.form << 3) | (one.gender << 1),
      ...(generation === 5 ? [one.nature, one.hidden ? 1 : 0] : []),
    )
    .u16le(0x48, ...laterLetters(generation, one.usualName))
    .u16le(0x48, ...laterLetters(generation, one.nickname))
    .u8(0x5f, ORIGINS[generation])
    .u16le(0x68, ...laterLetters(generation, one.trainer.name))
    .u8(0x83, 4, 5);

const threeDsPlain = (generation: Generation, one: Complete): Block =>
  block(232)
    .u32le(0, Math.imul(one.rnd, 69069) + 1)
    .u8(0x14, one.ability, one.hidden ? 4 : 1)
    .u32le(0x18, one.rnd)
    .u8(0x1c, one.nature, (one.form << 3) | (one.gender << 1), ...one.evs)
    // Once its markings; the seventh generation keeps something else here.
    .u8(0x2a, generation === 7 ? 0x35 : 0)
    .u16le(0x40, ...laterLetters(generation, one.usualName))
    .u16le(0x40, ...laterLetters(generation, one.nickname))
    .u16le(0x5a, ...one.moves)
    .u8(0x62, ...one.moves.map(() => 40))
    .u32le(0x74, one.ivWord)
    .u16le(0xb0, ...laterLetters(generation, one.trainer.name))
    .u8(0xca, 70)
    .u8(0xdc, 4, 5, 0, ORIGINS[generation])
    .u8(0xe3, one.language);

function sealed(plain: Block, damaged?: boolean): Uint8Array {
  const blocks = plain.bytes.subarray(8);
  const first = new DataView(plain.bytes.buffer).getUint32(0, true);
  const sum = sumOf(blocks, damaged);
  let state = plain.bytes.length === 136 ? sum : first;
  const enciphered = words(shuffled(blocks, (first >>> 13) & 31)).map((word) => {
    state = (Math.imul(state, 0x41c64e6d) + 0x6073) >>> 0;
    return word ^ (state >>> 16);
  });
  return plain.u16le(6, sum, ...enciphered).bytes;
}

/** As a box of the DS or 3DS keeps it; an empty slot is enciphered zeros. */
export function laterPokemon(
  generation: Generation,
  given: HandheldPokemon | null | undefined,
  player: Trainer,
): Uint8Array {
  if (!given) return sealed(block(generation <= 5 ? 136 : 232));
  const one = filledIn(generation, given, player);
  const plain = (generation <= 5 ? dsPlain : threeDsPlain)(generation, one)
    .u16le(8, one.national, one.item)
    .u32le(0xc, one.trainer.id, one.exp);
  one.patch?.(plain);
  return sealed(plain, one.damaged);
}
