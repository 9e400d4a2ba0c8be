/*
 * Builds a disc image whose one listed file is a TGC, which holds client.bin: a nearly empty
 * unpacker with the packed GBA program behind it. The layers are made from the inside out, each
 * from the finished bytes of the one before. A caller's hook gets its block just before the next
 * layer is made, so what it changes is packed or wrapped too.
 */
import { type Block, block, join } from "../bytes.ts";
import { discImage } from "../discs/disc.ts";
import { gbaLetters } from "./pokemon.ts";

/** The Bonus Disc, with no more of its GBA program than the gift's tables. */

type Choices = {
  gameId?: string;
  /** Change the unpacked program, or the TGC. */
  program?(program: Block): void;
  tgc?(tgc: Block): void;
};

function giftProgram(): Block {
  const program = block(0xa000)
    .put(0x9e82, [...gbaLetters("JIRACHI", 8), 0x12, 0x34])
    .u16le(0x9e8c, 5, 409)
    .put(0x9ea0, gbaLetters("WISHMKR", 8))
    .u32le(0x9eac, 0x02019ea0, 20043)
    .u8(0x99c0, 100, 100, 100, 100, 100, 100)
    .u8(0x99d2, 100, 5, 0, 0, 32)
    .u16le(0x99dc, 512 + 273, 512 + 93, 5 * 512 + 156, 10 * 512 + 129, 0xffff)
    .u8(0x99f6, 2, 2);
  // Rows have 101 words, one for each level from 0, and this fills row 5. Level 5 gives 625 >> 2 =
  // 156.
  for (let level = 0; level <= 100; level++)
    program.u32le(0x86b4 + (5 * 101 + level) * 4, (5 * level ** 3) >> 2);
  for (const [move, pp] of [
    [273, 10],
    [93, 25],
    [156, 10],
    [129, 20],
  ] as const)
    program.u8(0x7610 + move * 12 + 4, pp);
  // Nature 7 raises stat 1 and lowers stat 2. Where both are the same, the row stays zero.
  for (let nature = 0; nature < 25; nature++) {
    const [up, down] = [Math.floor(nature / 5), nature % 5];
    if (up !== down) program.u8(0x7590 + nature * 5 + up, 1).u8(0x7590 + nature * 5 + down, -1);
  }
  return program.u8(0x3364, 0xa9, 0x20).u8(0x337a, 0xaa, 0x20).u8(0x7ba, 4, 0x20).u8(0x798, 255, 0x20);
}

/** LZ77 that packs only runs of one byte. */
function packed(data: Uint8Array): number[] {
  const stream = [...block(4).u32le(0, (data.length << 8) | 0x10).bytes];
  for (let at = 0; at < data.length; ) {
    const flags = stream.push(0) - 1;
    for (let bit = 0x80; bit && at < data.length; bit >>= 1) {
      let run = 0;
      // Past the data's end the comparison meets undefined, so a run can't overshoot.
      while (at && run < 18 && data[at + run] === data[at - 1]) run++;
      if (run < 3) stream.push(data[at++]!);
      else {
        stream[flags]! |= bit;
        // The zero means one byte back, so a run of 18 becomes 0xf0, 0.
        stream.push((run - 3) << 4, 0);
        at += run;
      }
    }
  }
  return stream;
}

export function bonusDisc(choices: Choices = {}): Uint8Array {
  const program = giftProgram();
  choices.program?.(program);
  // The unpacker's own code may look like a stream's start.
  const unpacker = block(0x100).u32le(0xc4, 0x00900010, 0xffffffff).bytes;
  const client = join(unpacker, packed(program.bytes));
  const [table, data, base] = [0x100, 0x200, 0x8000];
  // Offsets in the file table count from `base`: 0x8040 stands for 0x240 here, where client.bin is
  // put.
  const tgc = block(data + 0x40 + client.length)
    .u32(0, 0xae0f38a2)
    .u32(0x10, table, 24 + 11)
    .u32(0x24, data)
    .u32(0x34, base)
    .u32(table, 0x01000000, 0, 2, 0, base + 0x40, client.length)
    .text(table + 24, "client.bin")
    .put(data + 0x40, client);
  choices.tgc?.(tgc);
  const { gameId = "PC6E01" } = choices;
  return discImage({
    gameId,
    title: "Pokemon Colosseum Bonus Disc",
    files: { "tgc/pokedownload.tgc": tgc.bytes },
  });
}
