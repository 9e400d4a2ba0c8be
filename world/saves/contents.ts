/*
 * Fills the plain bytes of a save from a description of its contents, at offsets the caller gives,
 * and returns the side files that go with it. Party, boxes, day care and chamber all pass through
 * writeRow, which reports each Shadow Pokémon to noteShadow. That function shares two counters
 * across the rows, so the order in which rows are written decides the numbers given out. Side
 * files are hashed last, once the rows have filled them, and their ids go back into the save.
 */
import { createHash } from "node:crypto";
import type { GameId } from "../../src/settings/games.ts";
import { type Block, block } from "../bytes.ts";
import {
  FULL_HEART,
  noise,
  POKEMON_SIZE,
  type SavedPokemon,
  savedPokemon,
  TRAINERS,
  wholePokemon,
  writeName,
  xdShadowRecord,
} from "./pokemon.ts";

/** What is in a plain save of either game, and in the files beside it. */

/** Empty places are null. */
type Row = (SavedPokemon | null)[];

export type Contents = {
  trainer?: string;
  trainerId?: number;
  party?: Row;
  /** By box from 0. One past the GameCube game's own needs `extraBoxes`. */
  boxes?: Record<number, Row>;
  boxNames?: Record<number, string>;
  /** The save has all 32 boxes. */
  extraBoxes?: boolean;
  dayCare?: SavedPokemon;
  /** The first set of XD's Purify Chamber: four ordinary Pokémon, then the Shadow one. */
  chamber?: Row;
  run?: { seed: string; options: number; generations: number };
  /** The hero stamp's index. */
  hero?: number;
};

/** Where a game has them in the block that is written; `stamps` are the run's, the hero's and the side files'. */
export type SavePlaces = {
  hero: number;
  pc: number;
  dayCare: number;
  records: number;
  chamber?: number;
  stamps: number[];
};

const DEFAULT_PARTY = [
  { level: 26, species: 197 },
  { level: 25, species: 196 },
];
export const CARD_NAMES = { colosseum: "pokemon_colosseum", xd: "PokemonXD" } as const;
export const RETAIL_BOXES = { colosseum: 3, xd: 8 } as const;

/**
 * Order matters, as each word is mixed into the result so far. The product can reach about 2^56,
 * more than a plain number holds exactly, hence BigInt; `>>> 0` undoes the sign that `^` gives.
 */
const checkWord = (seed: number, words: number[]): number =>
  words.reduce((check, word) => Number((BigInt((check ^ word) >>> 0) * 0x1000193n) & 0xffffffffn), seed);

function writeStamps(to: Block, [runAt = 0, heroAt = 0]: number[], { run, hero }: Contents): void {
  if (run) {
    const seed = Number.parseInt(run.seed, 16);
    // Options 0x0102 with 3 generations give 0x020301, written as 0x01020301. Options above 0xffff
    // or generations above 255 would spill into a neighbouring field. The check covers these bytes
    // without the leading 0x1000000.
    const bytes = ((run.options & 255) << 16) | (run.generations << 8) | (run.options >> 8);
    to.text(runAt, "CRND").u32(runAt + 4, 0x1000000 + bytes, seed, checkWord(0x52554e31, [seed, bytes]));
  }
  // Index 0 is a valid hero, so only undefined skips the stamp.
  if (hero === undefined) return;
  // Hero 2 makes the second word 0x01025eed; here the check covers the words just as they are
  // written.
  const words = [0x43504852, 0x1000000 + (hero << 16) + 0x5eed, 0x0badcafe];
  to.u32(heroAt, ...words, checkWord(0x4845524f, words));
}

function noteColosseumShadow(to: Block, pokemon: SavedPokemon, order: number): void {
  const { shadow = { id: 0 }, species, rnd } = wholePokemon("colosseum", pokemon);
  to.u16(0x1b4ac + 0x18 * shadow.id + 0x16, (shadow.full ?? FULL_HEART) / 100);
  // A received Pokémon leaves only its heart value here, without order, species or flags.
  if (shadow.received) return;
  to.u32(0x1b01c, order + 1).u32(0x1b020 + 12 * shadow.id, 112, rnd, 3);
  to.u16(0x1b4ac + 0x18 * shadow.id + 0x10, species, 0, order);
  for (const first of [1235, 4307, 1043, ...(shadow.state === "purified" ? [1139] : [])]) {
    const flag = first + shadow.id;
    // Flags lie in 32-bit words with the highest byte first. For id 1 the first flag is 1236: word
    // 38, byte 3 - 2 = 1, so offset 153 from the base, with mask 0x10. The OR below keeps the
    // other flags in that byte.
    const at = 0x1be64 + 4 * Math.floor(flag / 32) + 3 - Math.floor((flag % 32) / 8);
    to.u8(at, to.bytes[at]! | (1 << (flag % 8)));
  }
}

/** Writes a save's contents into its plain bytes, and gives the files that belong beside it. */
export function writeContents(
  game: GameId,
  to: Block,
  at: SavePlaces,
  contents: Contents,
): Record<string, Uint8Array> {
  const { trainer = TRAINERS[game].name, trainerId = TRAINERS[game].id, party = DEFAULT_PARTY } = contents;
  const size = POKEMON_SIZE[game];
  const boxSize = 0x14 + 30 * size;
  const retail = RETAIL_BOXES[game];
  const sideFile = (mark: string, count: number, each: number) =>
    block(0x10 + count * each)
      .text(0, mark)
      .u8(4, 1, game === "xd" ? 2 : 1)
      .u16(6, count);
  // Without `extraBoxes` there is no bank, and the box loop stops at the game's own boxes, so
  // later ones in `contents` are left out.
  const bank = contents.extraBoxes ? sideFile("CPBX", 32 - retail, boxSize) : null;
  const entries = sideFile("CPSH", 128, 0x50);
  let received = 0;
  let met = 0;

  /** Gives the Shadow id that the Pokémon carries. */
  function noteShadow(pokemon: SavedPokemon, box: number | null): number {
    if (!pokemon.shadow) return 0;
    const { id, received: traded } = pokemon.shadow;
    const entry = 0x10 + received * 0x50;
    // The id gives the entry's index: the second received Pokémon gets 0x101 and the entry at
    // 0x60. `entry` is worked out above, before the counter moves.
    const own = traded ? 0x100 + received++ : id;
    const order = traded ? 0 : met++;
    if (traded) entries.u16(entry, id);
    if (game === "colosseum") noteColosseumShadow(to, pokemon, order);
    else if (traded)
      entries.put(entry + 8, xdShadowRecord(pokemon, { box, id: own })).u8(entry + 8 + 0x43, 0xd1);
    else to.put(at.records + id * 0x48, xdShadowRecord(pokemon, { box, order })).u8(at.hero + 0x938, met);
    return own;
  }

  const empty = savedPokemon(game, null);
  function writeRow(
    into: Block,
    start: number,
    count: number,
    row: Row = [],
    box: number | null = null,
  ): void {
    for (let slot = 0; slot < count; slot++) {
      const given = row[slot];
      const pokemon = given && { otName: trainer, otId: trainerId, ...given };
      // noteShadow counts as it goes, so it must run just once for each filled slot. The Pokémon's
      // own otName and otId win over the trainer's.
      into.put(start + slot * size, pokemon ? savedPokemon(game, pokemon, noteShadow(pokemon, box)) : empty);
    }
  }

  // Comes before the rows, because XD's noteShadow puts its records into this same table.
  for (let id = 0; id <= (game === "xd" ? 127 : 96); id++) {
    if (game === "xd") to.u16(at.records + id * 0x48 + 0x3e, id);
    else
      to.u8(at.records + id * 0x18 + 0x0e, id).u16(at.records + id * 0x18 + 0x14, 0xffff, FULL_HEART / 100);
  }
  writeName(to.u32(at.hero + 0x2c, trainerId), at.hero, trainer);
  writeRow(to, at.hero + 0x30, 6, party);
  for (let box = 0; box < (bank ? 32 : retail); box++) {
    // With a bank, Colosseum's box 4 is the bank's second, at 0x10 + boxSize, since its own boxes
    // are 0 to 2.
    const [into, start] =
      bank && box >= retail ? [bank, 0x10 + (box - retail) * boxSize] : [to, at.pc + box * boxSize];
    writeName(into, start, contents.boxNames?.[box] ?? (box < retail ? `BOX ${box + 1}` : ""), 10);
    writeRow(into, start + 0x14, 30, contents.boxes?.[box], box);
  }
  // The Pokémon last collected stays behind in the day care's bytes.
  to.u8(at.dayCare, contents.dayCare ? 1 : 0).put(at.dayCare + 2, noise(2, trainerId));
  writeRow(to, at.dayCare + 8, 1, [
    contents.dayCare ?? (party[0] ? { ...party[0], shadow: undefined } : null),
  ]);
  // All nine sets are written, but only the first gets contents; the others are filled with empty
  // places.
  for (let set = 0; at.chamber && set < 9; set++)
    writeRow(to, at.chamber + set * 0x3d8, 5, set ? [] : contents.chamber);
  writeStamps(to, at.stamps, contents);

  const files: Record<string, Uint8Array> = {};
  const stamp = block(24).text(0, "CPSD").u8(4, 1);
  for (const [kind, file, idAt] of [
    ["boxes", bank, 8],
    ["shadows", received ? entries : null, 16],
  ] as const) {
    if (!file) continue;
    // The first 8 bytes of the hash name the file and are stamped into the save, so the file's
    // bytes must not change after this.
    const id = createHash("sha1").update(file.bytes).digest().subarray(0, 8);
    files[`${CARD_NAMES[game]}-${id.toString("hex")}.${kind}`] = file.bytes;
    // The same stamp block is used for both kinds, so a second file's write carries both ids. With
    // no side files nothing is stamped.
    to.put(at.stamps[2]!, stamp.put(idAt, id).bytes);
  }
  return files;
}
