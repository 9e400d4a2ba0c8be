/*
 * Reads a decrypted 3DS save into the common `HandheldSave` form. The file's exact size picks the
 * game and so the places of its four blocks; the table near the end must then agree with each
 * block before anything is taken from it. An unknown size gives null, while a known size with
 * wrong contents throws, so a caller can tell another kind of file from a damaged one.
 */
import { u8 } from "../../formats/bytes.ts";
import { crc16, THREE_DS_POKEMON } from "./cipher.ts";
import {
  BOX_SLOTS,
  boxAt,
  boxesDamaged,
  codes,
  type HandheldSave,
  NAME_ENDS,
  partyAt,
  trainerDamaged,
} from "./handheld-save.ts";
import { le16, le32, listOf } from "./little-endian.ts";

/** The decrypted "main" file of the sixth and seventh generations: blocks, and their table near the end. */

type Block = readonly [id: number, at: number, length: number];
type Game = { id: string; name: string; size: number } & Record<"status" | "party" | "layout" | "box", Block>;

/**
 * X/Y and Omega Ruby/Alpha Sapphire share these three blocks; only their box blocks differ, in
 * number and place.
 */
const SIXTH = {
  status: [17, 0x14000, 0x170],
  party: [18, 0x14200, 0x61c],
  layout: [12, 0x4400, 0x440],
} as const;

/**
 * Sizes must differ within a generation, as the first match wins. A box block is exactly full: 31
 * boxes of 30 Pokémon of 232 bytes make 0x34ad0, and 32 boxes make 0x36600.
 */
const GAMES: Record<6 | 7, Game[]> = {
  6: [
    { id: "xy", name: "X/Y", size: 0x65600, ...SIXTH, box: [53, 0x22600, 0x34ad0] },
    { id: "oras", name: "Omega Ruby/Alpha Sapphire", size: 0x76000, ...SIXTH, box: [56, 0x33000, 0x34ad0] },
  ],
  7: [
    {
      id: "sm",
      name: "Sun/Moon",
      size: 0x6be00,
      status: [3, 0x1200, 0xc0],
      party: [4, 0x1400, 0x61c],
      layout: [13, 0x4800, 0x5e6],
      box: [14, 0x4e00, 0x36600],
    },
    {
      id: "usum",
      name: "Ultra Sun/Ultra Moon",
      size: 0x6cc00,
      status: [3, 0x1400, 0xc0],
      party: [4, 0x1600, 0x61c],
      layout: [13, 0x4c00, 0x5e6],
      box: [14, 0x5200, 0x36600],
    },
  ],
};

/**
 * `nameAt` is the trainer's name within the status block.
 */
const GENERATIONS: Record<
  6 | 7,
  { games: string; boxes: number; nameAt: number; versions: Record<number, string> }
> = {
  6: {
    games: "X, Y, Omega Ruby or Alpha Sapphire",
    boxes: 31,
    nameAt: 0x48,
    versions: { 24: "X", 25: "Y", 26: "Alpha Sapphire", 27: "Omega Ruby" },
  },
  7: {
    games: "Sun, Moon, Ultra Sun or Ultra Moon",
    boxes: 32,
    nameAt: 0x38,
    versions: { 30: "Sun", 31: "Moon", 32: "Ultra Sun", 33: "Ultra Moon" },
  },
};

/**
 * `fromEnd` counts back from the end of the file; the other two count from the table's start. The
 * entry of block 17 is at 0x14 + 17 * 8 = 0x9c.
 */
const TABLE = { fromEnd: 0x200, magic: 0x10, entries: 0x14 };
const ENTRY = { size: 8, length: 0, id: 4, crc: 6 };
const BEEF = 0x42454546;
const STATUS = { id: 0, secretId: 2, version: 4, letters: 12 };
/**
 * Six places of 260 bytes end at 1560, or 0x618, where the count follows. Each place is longer
 * than the 232 bytes read, because of the battle stats.
 */
const PARTY = { step: 260, count: 0x618 };
const BOX_NAME = { step: 0x22, letters: 16 };

/** Null for bytes of no 3DS save's size. */
export function parse3ds(bytes: Uint8Array, generation: 6 | 7): HandheldSave | null {
  const game = GAMES[generation].find(({ size }) => size === bytes.length);
  if (!game) return null;
  const { games, boxes, nameAt, versions } = GENERATIONS[generation];
  const table = bytes.subarray(-TABLE.fromEnd);
  if (le32(table, TABLE.magic) !== BEEF) {
    throw new Error(`This isn't a decrypted Pokémon ${games} save (the "main" file), or it's damaged.`);
  }

  // `damaged` makes the error, so that the message can tell a broken trainer block from broken
  // boxes.
  function accepted([id, at, length]: Block, damaged: (game: string) => Error, name: string): Uint8Array {
    const entry = table.subarray(TABLE.entries + id * ENTRY.size);
    const block = bytes.subarray(at, at + length);
    // The seventh generation sums another way; every Pokémon has a checksum of its own.
    const sums = generation === 7 || le16(entry, ENTRY.crc) === crc16(block);
    if (le32(entry, ENTRY.length) !== length || le16(entry, ENTRY.id) !== id || !sums) throw damaged(name);
    return block;
  }

  const status = accepted(game.status, trainerDamaged, game.name);
  const party = accepted(game.party, trainerDamaged, game.name);
  const layout = accepted(game.layout, boxesDamaged, game.name);
  const stored = accepted(game.box, boxesDamaged, game.name);
  const ends = NAME_ENDS[generation];
  // The version byte names the exact game: 27 gives Omega Ruby. An unlisted one falls back to the
  // pair's name.
  return {
    game: game.id,
    gameName: versions[u8(status, STATUS.version)] ?? game.name,
    trainer: codes(status, nameAt, STATUS.letters, ends),
    trainerId: le16(status, STATUS.id),
    secretId: le16(status, STATUS.secretId),
    party: partyAt(party, THREE_DS_POKEMON, { at: 0, count: u8(party, PARTY.count), step: PARTY.step }),
    boxes: listOf(boxes, (box) => ({
      name: codes(layout, box * BOX_NAME.step, BOX_NAME.letters, ends),
      pokemon: boxAt(stored, THREE_DS_POKEMON, box * BOX_SLOTS * THREE_DS_POKEMON.size),
    })),
  };
}
