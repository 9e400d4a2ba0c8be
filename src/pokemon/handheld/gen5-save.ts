/*
 * Reads a Generation 5 save into a HandheldSave. The checksum table, found at one of two
 * addresses, tells the pair of games. The trainer, the party, the box names and all 24 boxes must
 * then pass their own checksums before anything is read from them. A failure before the pair is
 * known gives null, a later one throws.
 */
import { u8 } from "../../formats/bytes.ts";
import { crc16, DS_POKEMON } from "./cipher.ts";
import { DS_SAVE_SIZE } from "./gen4-save.ts";
import {
  boxAt,
  boxesDamaged,
  codes,
  type HandheldSave,
  NAME_ENDS,
  partyAt,
  trainerDamaged,
} from "./handheld-save.ts";
import { le16, listOf } from "./little-endian.ts";

/** Black, White, Black 2 and White 2. Only the main copy is read. */

type Block = { at: number; length: number };

/** A pair is told by where its table of checksums checks out. */
const GAMES = [
  { id: "bw", name: "Black/White", table: { at: 0x23f00, length: 0x8c }, trainerLength: 0x68 },
  { id: "b2w2", name: "Black 2/White 2", table: { at: 0x25f00, length: 0x94 }, trainerLength: 0xb0 },
];
/**
 * The trainer block's version byte tells the two games of a pair apart. For a number not listed
 * here the pair's name is used.
 */
const VERSIONS: Record<number, string> = { 20: "White", 21: "Black", 22: "White 2", 23: "Black 2" };
const CRC_AFTER = { block: 2, table: 0xe };
const TRAINER = { at: 0x19400, name: 4, letters: 8, id: 0x14, secretId: 0x16, version: 0x1f };
const PARTY = { at: 0x18e00, length: 0x534, count: 4, first: 8, step: 220 };
const BOX_NAMES = { at: 0, length: 0x3e0, first: 4, step: 0x28, letters: 10 };
const BOXES = 24;

/**
 * Boxes start 0x1000 apart, so box 23 is at 0x400 + 0x17000 = 0x17400.
 */
const boxBlock = (box: number): Block => ({ at: 0x400 + 0x1000 * box, length: 0xff0 });

/** Null for bytes that are no save of these games. */
export function parseGen5(bytes: Uint8Array): HandheldSave | null {
  // The stored checksum lies gap bytes after the end of the block: for the Black/White table at
  // 0x23f00 + 0x8c + 0xe = 0x23f9a.
  const holds = ({ at, length }: Block, gap: number) =>
    crc16(bytes.subarray(at, at + length)) === le16(bytes, at + length + gap);
  const whole = (...blocks: Block[]) => blocks.every((block) => holds(block, CRC_AFTER.block));

  // The length is tested first, because le16 fails on a read past the end.
  const game = bytes.length >= DS_SAVE_SIZE && GAMES.find(({ table }) => holds(table, CRC_AFTER.table));
  if (!game) return null;
  if (!whole({ at: TRAINER.at, length: game.trainerLength }, PARTY)) throw trainerDamaged(game.name);
  if (!whole(BOX_NAMES, ...listOf(BOXES, boxBlock))) throw boxesDamaged(game.name);
  const trainer = bytes.subarray(TRAINER.at);
  return {
    game: game.id,
    gameName: VERSIONS[u8(trainer, TRAINER.version)] ?? game.name,
    trainer: codes(trainer, TRAINER.name, TRAINER.letters, NAME_ENDS[5]),
    trainerId: le16(trainer, TRAINER.id),
    secretId: le16(trainer, TRAINER.secretId),
    party: partyAt(bytes, DS_POKEMON, {
      at: PARTY.at + PARTY.first,
      count: u8(bytes, PARTY.at + PARTY.count),
      step: PARTY.step,
    }),
    boxes: listOf(BOXES, (box) => ({
      name: codes(bytes, BOX_NAMES.first + box * BOX_NAMES.step, BOX_NAMES.letters, NAME_ENDS[5]),
      pokemon: boxAt(bytes, DS_POKEMON, boxBlock(box).at),
    })),
  };
}
