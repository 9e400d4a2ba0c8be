/*
 * Reads the Jirachi gift out of a Bonus Disc image, going one container deeper at each step. The
 * disc's game ID is checked first, then the TGC image's header and file table lead to client.bin,
 * in which packed streams are searched for the program. A stream is accepted only if the gift read
 * from it equals the built-in one, because the fixed places in AT mean nothing in another program.
 * Anything else ends in an error with a sentence for the player, and the disc is closed either
 * way.
 */
import { isDeepStrictEqual } from "node:util";
import { s8, u8, u16, u32, view } from "../../formats/bytes.ts";
import { Disc, type DiscFile, parseFst } from "../../formats/disc/disc.ts";
import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { GBA_LETTERS } from "../handheld/gen3-pokemon.ts";
import { le16, le32, listOf } from "../handheld/little-endian.ts";
import { builtIn, type JirachiGift } from "./gift.ts";

/** The gift as the player's Bonus Disc has it: in a packed GBA program, in a small disc image (TGC) on the disc. */

const GAME_ID = "PC6E01";
/**
 * Apart from file, these are places in the TGC header of big-endian words, each giving an offset
 * or a size.
 */
const TGC = {
  file: "tgc/pokedownload.tgc",
  header: 0x38,
  table: 0x10,
  tableSize: 0x14,
  data: 0x24,
  base: 0x34,
};
const TGC_MAGIC = 0xae0f38a2;
const CLIENT = "client.bin";
const LARGEST = 0x1000000;

const LZ77 = 0x10;
/**
 * Bounds for the search: where it begins, which unpacked sizes are worth trying, and after how
 * many tries it gives up.
 */
const STREAMS = { from: 0xc0, smallest: 0x8000, largest: 0x40000, mostTried: 64 };

/**
 * The program holds the address of the trainer's name, not its place in these bytes. Taking this
 * away gives the place: 0x02019e00 is 0x9e00.
 */
const LOADED_AT = 0x02010000;
/** Counted from where the program is loaded. */
const AT = {
  nickname: 0x9e82,
  level: 0x9e8c,
  species: 0x9e8e,
  moves: 0x9e90,
  otNameAddress: 0x9eac,
  otId: 0x9eb0,
  otGender: 0x9eb4,
  baseStats: 0x99c0,
  friendship: 0x99d2,
  growthRate: 0x99d3,
  ability: 0x99d6,
  levelUp: 0x99dc,
  metGame: 0x99f6,
  language: 0x99f7,
  experience: 0x86b4,
  moveTable: 0x7610,
  natures: 0x7590,
  firstBerry: 0x3364,
  secondBerry: 0x337a,
  ball: 0x07ba,
  metLocation: 0x0798,
};
const MOVE = { size: 12, pp: 4 };
const LEVELS = 101;
const MOVS_R0 = 0x20;

/** The GBA BIOS's LZ77. Fails where a stream reaches outside its data or its output. */
function lz77(data: Uint8Array, from: number): Uint8Array {
  // The first word holds the type in its low byte and the unpacked size in the 24 bits above.
  const output = new Uint8Array(le32(data, from) >>> 8);
  let read = from + 4;
  let written = 0;
  while (written < output.length) {
    const flags = u8(data, read++);
    // Flags are used from the highest bit down: 0 is one plain byte, 1 a copy of earlier output.
    // The last group may end before its eight flags are used up.
    for (let bit = 0x80; bit && written < output.length; bit >>= 1) {
      if (!(flags & bit)) {
        output[written++] = u8(data, read++);
        continue;
      }
      const copy = u16(data, read);
      read += 2;
      const end = Math.min(output.length, written + (copy >> 12) + 3);
      // The top 4 bits are the length less 3, the low 12 the distance less 1: 0x2004 copies 5
      // bytes from 5 back. It has to go byte by byte, since a copy may read what it has just
      // written.
      for (; written < end; written++) output[written] = u8(output, written - (copy & 0xfff) - 1);
    }
  }
  return output;
}

function giftOf(program: Uint8Array): JirachiGift {
  /** What a "movs r0, #n" instruction loads. */
  function immediate(at: number): number {
    // The number is the low byte and the instruction the high one, so the bytes 0xa9 0x20 give
    // 169. Another instruction here means another program.
    if (u8(program, at + 1) === MOVS_R0) return u8(program, at);
    throw new Error("The Bonus Disc's Jirachi program isn't the one the launcher knows.");
  }
  const levelUp: JirachiGift["levelUp"] = [];
  // Each entry packs the level above 9 bits of move, so 0x0a9c is level 5, move 156. 0xffff ends
  // the list.
  for (let at = AT.levelUp; le16(program, at) !== 0xffff; at += 2) {
    levelUp.push({ level: le16(program, at) >> 9, move: le16(program, at) & 0x1ff });
  }
  // Below, all from the first 0xff on becomes 0xff, so that leftover bytes behind the name's end
  // can't make the gift differ from the built-in one.
  const nickname = [...view(program, AT.nickname, GBA_LETTERS.nickname)];
  return {
    species: le16(program, AT.species),
    level: le16(program, AT.level),
    moves: listOf(4, (slot) => le16(program, AT.moves + slot * 2)),
    nickname: nickname.includes(0xff) ? nickname.fill(0xff, nickname.indexOf(0xff)) : nickname,
    otName: [...view(program, le32(program, AT.otNameAddress) - LOADED_AT, GBA_LETTERS.otName)],
    otId: le32(program, AT.otId),
    otGender: u8(program, AT.otGender),
    baseStats: [...view(program, AT.baseStats, 6)],
    friendship: u8(program, AT.friendship),
    ability: u8(program, AT.ability),
    // A growth rate's row has entries for levels 0 to 100, four bytes each: rate 1 at level 5 is
    // entry 106, 424 bytes in. It is read only when called.
    experience: (level) => le32(program, AT.experience + (u8(program, AT.growthRate) * LEVELS + level) * 4),
    levelUp,
    pp: (move) => u8(program, AT.moveTable + move * MOVE.size + MOVE.pp),
    natures: listOf(25, (nature) => listOf(5, (stat) => s8(program, AT.natures + nature * 5 + stat))),
    items: [immediate(AT.firstBerry), immediate(AT.secondBerry)],
    ball: immediate(AT.ball),
    metLocation: immediate(AT.metLocation),
    metGame: u8(program, AT.metGame),
    language: u8(program, AT.language),
  };
}

/** A gift's fields, and of its tables what a Pokémon of its level is made from. */
function essence({ experience, pp, levelUp, ...fields }: JirachiGift) {
  // Functions are equal only to themselves, so the two gifts are compared by what theirs answer:
  // at level 5, the experience and the PP of the moves learnt by then.
  const learnt = levelUp.filter(({ level }) => level <= fields.level);
  return { ...fields, learnt, experience: experience(fields.level), pp: learnt.map(({ move }) => pp(move)) };
}

/** The places above hold for one program only, which is known by giving the known gift. */
function knownGiftIn(client: Uint8Array): JirachiGift {
  let tried = 0;
  for (let at = STREAMS.from; at + 4 < client.length && tried < STREAMS.mostTried; at += 4) {
    const size = client[at] === LZ77 ? le32(client, at) >>> 8 : 0;
    // A chance 0x10 byte mostly gives an absurd size. Such places are passed over before unpacking
    // and don't count as tries.
    if (size < STREAMS.smallest || size > STREAMS.largest) continue;
    tried++;
    const gift = attempt(() => giftOf(lz77(client, at)));
    // Comparing calls experience and pp, which read the program only now and can fail on a wrong
    // one, hence a second attempt.
    if (gift && attempt(() => isDeepStrictEqual(essence(gift), essence(builtIn())))) return gift;
  }
  throw new Error("This Bonus Disc's Jirachi program isn't the North American one the launcher knows.");
}

function clientOf(disc: Disc, tgc: DiscFile): Uint8Array {
  // The disc's reader holds every read to the image's length.
  const part = (at: number, size: number) =>
    size > LARGEST ? null : attempt(() => disc.read(tgc.offset + at, size));
  // Offsets in the TGC header count from the start of the TGC, which part adds to. Sizes come from
  // the image itself and are held to LARGEST before anything is read.
  const header = part(0, TGC.header);
  const table =
    header && u32(header, 0) === TGC_MAGIC && part(u32(header, TGC.table), u32(header, TGC.tableSize));
  if (!table) throw new Error("The Bonus Disc's download program isn't there.");
  const file = attempt(() => parseFst(table).get(CLIENT));
  // The table's offsets count from base, while the files begin at data: with base 0x1000 and data
  // 0x8000, offset 0x1200 is at 0x8200.
  const client = file && part(file.offset - u32(header, TGC.base) + u32(header, TGC.data), file.size);
  if (!client) throw new Error(`The Bonus Disc's download program has no ${CLIENT}.`);
  return client;
}

function opened(file: string): Disc {
  try {
    return Disc(file);
  } catch (error) {
    throw new Error(`That file can't be read as a GameCube disc: ${asError(error).message}`);
  }
}

export function readBonusDisc(file: string): JirachiGift {
  const disc = opened(file);
  try {
    if (!disc.gameId.startsWith("PC6"))
      throw new Error(`That isn't the Pokémon Colosseum Bonus Disc (${GAME_ID}).`);
    // The ID's first three letters passed, so only the region or the rest differs: PC6J01 gets
    // this sentence, GC6E01 the one above.
    if (disc.gameId !== GAME_ID) {
      throw new Error(
        `That's another region's Bonus Disc: the launcher knows the North American one (${GAME_ID}).`,
      );
    }
    const tgc = disc.files.get(TGC.file);
    if (!tgc) throw new Error("That Bonus Disc has no Jirachi download program.");
    return knownGiftIn(clientOf(disc, tgc));
  } finally {
    disc.close();
  }
}
