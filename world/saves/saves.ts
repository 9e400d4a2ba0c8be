import { createHash } from "node:crypto";
import type { GameId } from "../../src/settings/games.ts";
import { type Block, block, dice, join, roundUp } from "../bytes.ts";
import { CARD_NAMES, type Contents, writeContents } from "./contents.ts";
import { noise } from "./pokemon.ts";

/** Memory card saves of both games, as the games write them, and the GCI files that Dolphin makes of them. */

export type SaveContent = Contents & {
  /** How often each copy was written, in the file's order; 0 is a copy that never was. */
  counts?: number[];
  /** The copies, by their place in the file, whose checksums no longer hold. */
  damaged?: number[];
  /** What differs in every copy but the newest. */
  older?: Contents;
};

type Files = Record<string, Uint8Array>;
type Copy = { copy: Block; files: Files };

const sha1 = (bytes: Uint8Array) => createHash("sha1").update(bytes).digest();

const COLOSSEUM_COPY = 0x1e000;

function colosseumCopy(count: number, contents: Contents): Copy {
  const copy = block(COLOSSEUM_COPY).u8(0, 1, 1).u32(4, count).u8(8, 11, 3, 2, 2);
  // The card's identity, then the battle mode's parties and what else the launcher has no business with.
  copy.put(0x10, noise(8, 1)).put(0xda24, noise(0x1b01c - 0xda24, count));
  const stamps = [0x1df88, 0x1dfc8, 0x1dfa8];
  const places = { hero: 0x78, pc: 0xb90, dayCare: 0x8170, records: 0x1b4ac, stamps };
  const files = writeContents("colosseum", copy, places, contents);
  const digest = sha1(copy.bytes.subarray(0, 0x1dfd8));
  copy.put(0x1dfec, digest);
  let key: Uint8Array = digest.map((byte) => byte ^ 0xff);
  for (let i = 0; i < 6141; i++) {
    const at = 0x18 + i * 20;
    const masked = copy.bytes.subarray(at, at + 20);
    copy.put(
      at,
      masked.map((byte, k) => byte ^ key[k]!),
    );
    key = sha1(masked);
  }
  const header = Buffer.from(copy.bytes.buffer, 0, 0x20);
  let sum = 0;
  for (let at = 0; at < 0x20; at += 4) sum += header.readUInt32BE(at);
  return { copy: copy.u32(0x0c, -sum), files };
}

/** The sizes of XD's sections, by number. */
const XD_SECTIONS = [
  0x88, 0x978, 0xbc50, 0x4a, 0xcc, 0x1774, 0x364, 0x2400, 0x6b4, 0x0b, 0x400, 0x800, 0x1000, 0x2000, 0x2298,
  0xc800,
];
const XD_SLOT = 0x28000;

const mod16 = (value: number) => value & 0xffff;

function xdSlot(count: number, contents: Contents): Copy {
  // A slot that was never written holds its mark and nothing else.
  const slot = block(XD_SLOT).u8(0, 1, 1, 1, 0).u32(4, count);
  if (!count) return { copy: slot.put(0x2000, new Uint8Array(XD_SLOT - 0x2000).fill(0xff)), files: {} };
  // The keys, the reserves and all between the sections are random.
  slot.put(8, noise(XD_SLOT - 8, count)).u32(0x10, 0, 0, 0, 0);

  // Section 0 comes first, the others in an order of their own at every save.
  const random = dice(count * 7919);
  const left = XD_SECTIONS.map((_, i) => i).slice(1);
  const order = [0, ...XD_SECTIONS.slice(1).flatMap(() => left.splice(random(left.length), 1))];
  const places: number[] = [];
  let place = 0;
  for (const section of order) {
    places[section] = place;
    slot.u16(0x20 + section * 2, XD_SECTIONS[section]!);
    slot.u16(0x40 + section * 4, mod16(place), place >>> 16);
    if (section < 10 || section === 14) slot.put(0xa8 + place, new Uint8Array(XD_SECTIONS[section]!));
    place += roundUp(XD_SECTIONS[section]! + 0x10, 0x10);
  }
  const at = (section: number) => 0xa8 + places[section]!;
  const stamps = [0, 0x20, 0x40].map((offset) => at(10) + offset);
  const sections = { hero: at(1), pc: at(2), dayCare: at(4), records: at(7), chamber: at(14), stamps };
  const files = writeContents("xd", slot, sections, contents);

  const header = slot.bytes.subarray(0, 8).reduce((sum, byte) => sum + byte, 0);
  slot.u32(0xa8 + 0x38, header);
  const data = Buffer.from(slot.bytes.buffer);
  const sums = [0, 1, 2, 3].map((lane) => {
    let sum = 0;
    for (let at = 0; at < 0x9ff4; at += 2) sum += data.readUInt16BE(8 + lane * 0x9ff4 + at);
    return sum;
  });
  for (const [lane, sum] of sums.entries()) slot.u16(0x1c - 4 * lane, mod16(sum), mod16(sum / 0x10000));

  let keys = [8, 10, 12, 14].map((at) => data.readUInt16BE(at));
  for (let at = 0x10; at < 0x27fd8; at += 8) {
    for (const [i, key] of keys.entries()) slot.u16(at + i * 2, data.readUInt16BE(at + i * 2) + key);
    const grown = [0x43, 0x29, 0x17, 0x13].map((step, i) => mod16(keys[i]! + step));
    keys = keys.map((_, j) => grown.reduce((key, from, i) => key | (((from >> (4 * j)) & 15) << (4 * i)), 0));
  }
  return { copy: slot, files };
}

/** Every file of a save's card folder, by name: the save, its status file, and its side files. */
export function saveFiles(game: GameId, content: SaveContent = {}): Files {
  const { counts = game === "xd" ? [2, 3] : [5, 6, 7], damaged = [], older } = content;
  const name = CARD_NAMES[game];
  const all: Files = { [`${name}.stat`]: block(108).text(0, name).bytes };
  const copies = counts.map((count, i) => {
    const contents = count === Math.max(...counts) ? content : { ...content, ...older };
    const { copy, files } = (game === "xd" ? xdSlot : colosseumCopy)(count, contents);
    Object.assign(all, files);
    if (damaged.includes(i)) copy.u8(0x5000, copy.bytes[0x5000]! ^ 1);
    return copy.bytes;
  });
  const banner = block(0x6000).text(0, game === "xd" ? "Pokemon XD" : "Pokemon Colosseum");
  return { ...all, [`${name}.dat`]: join(banner.bytes, ...copies) };
}

/** The save's own file alone. */
export const cardSave = (game: GameId, content?: SaveContent): Uint8Array =>
  saveFiles(game, content)[`${CARD_NAMES[game]}.dat`]!;
export const colosseumSave = (content?: SaveContent): Uint8Array => cardSave("colosseum", content);
export const xdSave = (content?: SaveContent): Uint8Array => cardSave("xd", content);

type GciHeader = {
  code?: string;
  name?: string;
  blocks?: number;
  /** Seconds since 2000 on the console's clock. */
  time?: number;
};

/** A GCI file as Dolphin exports it: a memory card's directory entry, then the save's bytes. */
export function gciFile(data: Uint8Array, header: GciHeader = {}): Uint8Array {
  const {
    code = "GC6E01",
    name = "pokemon_colosseum",
    blocks = data.length / 0x2000,
    time = 0x12345678,
  } = header;
  const entry = block(0x40).text(0, code).u8(6, 0xff, 2).text(8, name);
  entry.u32(0x28, time, 0x40).u16(0x30, 0x5555, 0xaaaa).u8(0x34, 0x1c).u16(0x36, 5, blocks, 0xffff);
  return join(entry.bytes, data);
}

/** A save of another game that fills a whole memory card. */
export const otherGameGci = (): Uint8Array =>
  gciFile(new Uint8Array(59 * 0x2000), { code: "GZZE01", name: "another_game" });
