/*
 * Writes saves from the same contents for three generations of hardware layouts. `piecesOf`
 * encodes the trainer, party, boxes and names once for a generation, and each writer puts those
 * pieces at its game's own offsets. Checksums come last in every writer, because `sumAt` reads the
 * bytes as they stand at that moment: anything put into a summed range afterwards would make the
 * save count as damaged.
 */
import { type Block, block, join } from "../bytes.ts";
import { type HandheldContents, TRAINER } from "./gba.ts";
import { type Generation, laterLetters, laterPokemon } from "./pokemon.ts";

/** Saves of the DS games, and the 3DS games' decrypted "main" files. */

function crc(bytes: Uint8Array): number {
  // This is CRC-16 with the polynomial 0x1021, highest bit first. Starting from 0xffff makes
  // leading zeros count, and the mask after each shift keeps the sum at 16 bits.
  let sum = 0xffff;
  for (const byte of bytes) {
    sum ^= byte << 8;
    for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x8000 ? 0x1021 : 0)) & 0xffff;
  }
  return sum;
}

const sumAt = (save: Block, at: number, length: number): number => crc(save.bytes.subarray(at, at + length));

function piecesOf(generation: Generation, contents: HandheldContents) {
  const { trainer = TRAINER, party = [{ national: 25 }], boxes = {}, boxNames = {} } = contents;
  return {
    id: trainer.id,
    name: laterLetters(generation, trainer.name),
    count: party.length,
    // `step` is a party slot's size, which is larger than a boxed Pokémon. The DS's 136 bytes
    // leave 100 zeros in a slot of 236.
    party: (step: number) =>
      join(...party.map((one) => block(step).put(0, laterPokemon(generation, one, trainer)).bytes)),
    // All 30 slots are written, since an empty one is enciphered zeros and not plain ones.
    box: (box: number) =>
      join(...Array.from({ length: 30 }, (_, slot) => laterPokemon(generation, boxes[box]?.[slot], trainer))),
    boxName: (box: number) => laterLetters(generation, boxNames[box] ?? `BOX ${box + 1}`),
  };
}

const FOURTH = {
  dp: { general: 0xc100, storage: 0x121e0, trainer: 0x64, party: 0x98 },
  pt: { general: 0xcf2c, storage: 0x121e4, trainer: 0x68, party: 0xa0 },
};

/** The save counters of a copy's two blocks. */
type Gen4Copy = HandheldContents & { counters?: [general: number, storage: number] };

function gen4Copy(game: keyof typeof FOURTH, contents: Gen4Copy): Uint8Array {
  const at = FOURTH[game];
  const pieces = piecesOf(4, contents);
  const general = block(at.general)
    .u16le(at.trainer, ...pieces.name)
    .u32le(at.trainer + 0x10, pieces.id)
    .u32le(at.party - 4, pieces.count)
    .put(at.party, pieces.party(236));
  const storage = block(at.storage);
  for (let box = 0; box < 18; box++) {
    // A box takes 30 * 136 = 4080 bytes, so the eighteenth ends at 0x11ee4, just where the names
    // begin.
    storage.put(4 + box * 30 * 136, pieces.box(box)).u16le(0x11ee4 + box * 40, ...pieces.boxName(box));
  }
  // The last 0x14 bytes of each block are its footer, with the counter, the size, the block's
  // number and the sum. The sum leaves the footer out, as it couldn't cover itself.
  for (const [id, part] of [general, storage].entries()) {
    const size = part.bytes.length;
    part
      .u32le(size - 0x14, contents.counters?.[id] ?? 9, 1, size, 0x20060623)
      .u16le(size - 4, id, sumAt(part, 0, size - 0x14));
  }
  return join(general.bytes, storage.bytes);
}

/** Without a second copy the game has saved once. */
export function gen4Save(game: keyof typeof FOURTH, first: Gen4Copy = {}, second?: Gen4Copy): Uint8Array {
  const save = new Uint8Array(0x80000).fill(0xff);
  save.set(gen4Copy(game, first));
  // The second copy has the other half of the save to itself. Without one, that half stays 0xff.
  if (second) save.set(gen4Copy(game, second), 0x40000);
  return save;
}

const FIFTH = {
  bw: { table: 0x23f00, tableLength: 0x8c, trainerLength: 0x68, version: 21 },
  b2w2: { table: 0x25f00, tableLength: 0x94, trainerLength: 0xb0, version: 22 },
};

export function gen5Save(game: keyof typeof FIFTH, contents: HandheldContents = {}): Uint8Array {
  const { table, tableLength, trainerLength, version } = FIFTH[game];
  const pieces = piecesOf(5, contents);
  const save = block(0x80000)
    .u8(0x18e04, pieces.count)
    .put(0x18e08, pieces.party(220))
    .u16le(0x19404, ...pieces.name)
    .u32le(0x19414, pieces.id)
    .u8(0x1941f, version);
  // The order matters, because a block's index is also its place in the table of sums: box 0 is
  // the fourth block, so its sum goes to table + 6. The first block holds the boxes' names.
  const blocks: [at: number, length: number][] = [
    [0, 0x3e0],
    [0x18e00, 0x534],
    [0x19400, trainerLength],
  ];
  for (let box = 0; box < 24; box++) {
    save.put(0x400 + box * 0x1000, pieces.box(box)).u16le(4 + box * 0x28, ...pieces.boxName(box));
    blocks.push([0x400 + box * 0x1000, 0xff0]);
  }
  for (const [index, [at, length]] of blocks.entries()) {
    const sum = sumAt(save, at, length);
    save.u16le(at + length + 2, sum).u16le(table + index * 2, sum);
  }
  // The table has a sum of its own, which can only be taken once every block's sum is in it.
  return save.u16le(table + tableLength + 0xe, sumAt(save, table, tableLength)).bytes;
}

/** `at` and `ids`: the trainer, the party, the boxes' names and the boxes. */
const THREE_DS = {
  xy: {
    generation: 6,
    size: 0x65600,
    version: 24,
    at: [0x14000, 0x14200, 0x4400, 0x22600],
    ids: [17, 18, 12, 53],
  },
  oras: {
    generation: 6,
    size: 0x76000,
    version: 27,
    at: [0x14000, 0x14200, 0x4400, 0x33000],
    ids: [17, 18, 12, 56],
  },
  sm: {
    generation: 7,
    size: 0x6be00,
    version: 31,
    at: [0x1200, 0x1400, 0x4800, 0x4e00],
    ids: [3, 4, 13, 14],
  },
  usum: {
    generation: 7,
    size: 0x6cc00,
    version: 32,
    at: [0x1400, 0x1600, 0x4c00, 0x5200],
    ids: [3, 4, 13, 14],
  },
} as const;
/**
 * In the order of `at` and `ids`, so that one index finds a block's place, number and length. The
 * boxes' length is exact: 31 * 30 * 232 = 0x34ad0.
 */
const LENGTHS = { 6: [0x170, 0x61c, 0x440, 0x34ad0], 7: [0xc0, 0x61c, 0x5e6, 0x36600] };

export function threeDsSave(game: keyof typeof THREE_DS, contents: HandheldContents = {}): Uint8Array {
  const { generation, size, version, at, ids } = THREE_DS[game];
  const [status, party, names, boxes] = at;
  const pieces = piecesOf(generation, contents);
  const save = block(size)
    .u32le(status, pieces.id, version)
    .u16le(status + (generation === 6 ? 0x48 : 0x38), ...pieces.name)
    .put(party, pieces.party(260))
    .u8(party + 0x618, pieces.count)
    .u32le(size - 0x1f0, 0x42454546);
  for (let box = 0; box < (generation === 6 ? 31 : 32); box++) {
    save.put(boxes + box * 30 * 232, pieces.box(box)).u16le(names + box * 0x22, ...pieces.boxName(box));
  }
  for (const [i, length] of LENGTHS[generation].entries()) {
    // Entries are eight bytes each and placed by the block's number, not by the order of this
    // loop. In X and Y the trainer's, number 17, is at 0x65414 + 17 * 8 = 0x6549c.
    const entry = size - 0x1ec + ids[i]! * 8;
    save.u32le(entry, length).u16le(entry + 4, ids[i]!, generation === 6 ? sumAt(save, at[i]!, length) : 0);
  }
  return save.bytes;
}
