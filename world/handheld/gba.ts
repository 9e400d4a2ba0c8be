import { block, join } from "../bytes.ts";
import { gbaLetters, gbaPokemon, type HandheldPokemon, type Trainer } from "./pokemon.ts";

/** A Game Boy Advance's files: saves, Game Paks and its BIOS. */

export type HandheldContents = {
  trainer?: Trainer;
  party?: HandheldPokemon[];
  /** By box from 0; empty slots are null. */
  boxes?: Record<number, (HandheldPokemon | null)[]>;
  boxNames?: Record<number, string>;
};

export type GbaContents = HandheldContents & {
  playTime?: [hours: number, minutes: number];
  /** Ruby and Sapphire don't note it. */
  inPokemonCenter?: boolean;
  linkUnlocked?: boolean;
  /** SaveBlock2's word at 0xAC. */
  code?: number;
  /** Of the first and second copy. */
  counters?: [number, number];
  /** What the second copy holds, where it differs. */
  second?: GbaContents;
};

export type GbaGame = "rs" | "frlg" | "e";

export const TRAINER: Trainer = { name: "ROWAN", id: 0x51c3_1a2b };

const SECTION_SIZES = [3884, 3968, 3968, 3968, 3848, 3968, 3968, 3968, 3968, 3968, 3968, 3968, 3968, 2000];

function copyOf(game: GbaGame, contents: GbaContents, counter: number): Uint8Array {
  const { trainer = TRAINER, party = [{ national: 258 }], boxes = {}, boxNames = {} } = contents;
  const { playTime = [12, 5], inPokemonCenter = true, linkUnlocked = true } = contents;
  const code = contents.code ?? { rs: 0, frlg: 1, e: 0x7e31_c0de }[game];
  const sb2 = block(0xf80)
    .put(0, gbaLetters(trainer.name, 8))
    .u8(9, inPokemonCenter && game !== "rs" ? 2 : 0)
    .u32le(0xa, trainer.id)
    .u16le(0xe, playTime[0])
    .u8(0x10, playTime[1])
    .u32le(0xa8, Number(linkUnlocked && game !== "rs"), code);
  const partyAt = game === "frlg" ? 0x38 : 0x238;
  const sb1 = block(0xf80 * 4)
    .u8(partyAt - 4, party.length)
    .put(partyAt, join(...party.map((one) => gbaPokemon(one, trainer))))
    .u32le(0x490, game === "e" ? 5000 ^ code : 5000)
    .u8(0x1320, linkUnlocked && game === "rs" ? 2 : 0);
  const storage = block(0xf80 * 9);
  for (let box = 0; box < 14; box++) {
    storage.put(0x8344 + box * 9, gbaLetters(boxNames[box] ?? `BOX${box + 1}`, 9));
    for (const [slot, one] of (boxes[box] ?? []).entries()) {
      if (one) storage.put(4 + (box * 30 + slot) * 80, gbaPokemon(one, trainer).subarray(0, 80));
    }
  }

  const data = join(sb2.bytes, sb1.bytes, storage.bytes);
  const copy = block(0xe000);
  for (const [id, size] of SECTION_SIZES.entries()) {
    const piece = data.slice(id * 0xf80, id * 0xf80 + size);
    const sum = new Uint32Array(piece.buffer).reduce((all, word) => (all + word) >>> 0, 0);
    // The sections move on by one with every save.
    const at = ((id + counter) % 14) * 0x1000;
    // What lies past a section's size isn't summed.
    copy.bytes.fill(0x5a, at + size, at + 0xf80);
    copy
      .put(at, piece)
      .u16le(at + 0xff4, id, (sum >>> 16) + sum)
      .u32le(at + 0xff8, 0x08012025, counter);
  }
  return copy.bytes;
}

export function gbaSave(game: GbaGame, contents: GbaContents = {}): Uint8Array {
  const [first, second] = contents.counters ?? [38, 37];
  const copies = join(
    copyOf(game, contents, first),
    copyOf(game, { ...contents, ...contents.second }, second),
  );
  return block(0x20000).put(0, copies).bytes;
}

/** Only its header is true. */
export const gamePak = (code = "BPEE", title = "POKEMON EMER"): Uint8Array =>
  block(0x400).u32le(0, 0xea00002e).text(0xa0, title).text(0xac, code).text(0xb0, "01").u8(0xb2, 0x96).bytes;

/** Seven branches and nothing to branch to. */
export const gbaBios = (): Uint8Array =>
  block(16384).u32le(0, ...Array.from({ length: 7 }, (_, vector) => 0xea000018 + vector)).bytes;
