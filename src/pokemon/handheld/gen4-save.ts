/*
 * Reads a Generation 4 save into a HandheldSave. parseGen4 tries the block sizes of each game,
 * newestWhole picks the newest undamaged copy of a block, and the shared helpers take names and
 * Pokémon out of it. The general block and the storage block are chosen apart, so the trainer may
 * come from one copy and the boxes from the other.
 */
import { crc16, DS_POKEMON } from "./cipher.ts";
import {
  BOX_SLOTS,
  boxAt,
  boxesDamaged,
  codes,
  type HandheldSave,
  NAME_ENDS,
  partyAt,
} from "./handheld-save.ts";
import { le16, le32, listOf } from "./little-endian.ts";

/** Diamond, Pearl and Platinum: two copies, each a general block and a storage block that are saved apart. */

export const DS_SAVE_SIZE = 0x80000;

const GAMES = [
  { id: "dp", name: "Diamond/Pearl", general: 0xc100, storage: 0x121e0, trainer: 0x64, party: 0x98 },
  { id: "pt", name: "Platinum", general: 0xcf2c, storage: 0x121e4, trainer: 0x68, party: 0xa0 },
];
const COPIES = [0, 0x40000];
const FOOTER = { length: 0x14, saves: 0, blockSaves: 4, size: 8, magic: 0xc, crc: 0x12 };
const MAGIC = 0x20060623;
const TRAINER = { id: 0x10, secretId: 0x12, letters: 8 };
const PARTY_STEP = 236;
const BOXES = { count: 18, at: 4, names: 0x11ee4, letters: 20 };

/**
 * Keeps the copies whose footer has the right magic, size and checksum, and sorts them newest
 * first. The save counter decides, and the block's own counter only on a tie: saves of 4 and 5
 * give the second copy. Undefined when neither copy passes.
 */
function newestWhole(bytes: Uint8Array, at: number, size: number): Uint8Array | undefined {
  const footer = size - FOOTER.length;
  const later = (a: Uint8Array, b: Uint8Array, field: number) =>
    le32(b, footer + field) - le32(a, footer + field);
  return COPIES.map((copy) => bytes.subarray(copy + at, copy + at + size))
    .filter(
      (block) =>
        le32(block, footer + FOOTER.magic) === MAGIC &&
        le32(block, footer + FOOTER.size) === size &&
        le16(block, footer + FOOTER.crc) === crc16(block.subarray(0, footer)),
    )
    .sort((a, b) => later(a, b, FOOTER.saves) || later(a, b, FOOTER.blockSaves))[0];
}

/** Null for bytes that are no save of these games. */
export function parseGen4(bytes: Uint8Array): HandheldSave | null {
  if (bytes.length < DS_SAVE_SIZE) return null;
  for (const game of GAMES) {
    const general = newestWhole(bytes, 0, game.general);
    if (!general) continue;
    // Storage starts right where the general block ends, so game.general is both a size and an
    // offset.
    const storage = newestWhole(bytes, game.general, game.storage);
    // The general block has already settled the game, so a missing storage block is damage and not
    // an unknown file.
    if (!storage) throw boxesDamaged(game.name);
    return {
      game: game.id,
      gameName: game.name,
      trainer: codes(general, game.trainer, TRAINER.letters, NAME_ENDS[4]),
      trainerId: le16(general, game.trainer + TRAINER.id),
      secretId: le16(general, game.trainer + TRAINER.secretId),
      party: partyAt(general, DS_POKEMON, {
        at: game.party,
        count: le32(general, game.party - 4),
        step: PARTY_STEP,
      }),
      boxes: listOf(BOXES.count, (box) => ({
        name: codes(storage, BOXES.names + box * BOXES.letters * 2, BOXES.letters, NAME_ENDS[4]),
        pokemon: boxAt(storage, DS_POKEMON, BOXES.at + box * BOX_SLOTS * DS_POKEMON.size),
      })),
    };
  }
  return null;
}
