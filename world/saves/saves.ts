import { createHash } from "node:crypto";
import type { GameId } from "../../src/settings/games.ts";
import { type Block, block, dice, join, roundUp } from "../bytes.ts";

/** Memory card saves of both games, as the games write them, and the GCI files that Dolphin makes of them. */

type SavedMember = { nickname: string; level: number; species?: number };

export type SaveContent = {
  trainer?: string;
  /** Empty places are null. */
  party?: (SavedMember | null)[];
  /** How often each copy was written, in the file's order; 0 is a copy that never was. */
  counts?: number[];
  /** The copies, by their place in the file, whose checksums no longer hold. */
  damaged?: number[];
};

const DEFAULT_PARTY = [
  { nickname: "UMBREON", level: 26, species: 197 },
  { nickname: "ESPEON", level: 25, species: 196 },
];

/** A text in the games' form: big-endian UTF-16 units, after whose end the console leaves what it had there. */
function writeName(to: Block, at: number, name: string, room = 11): void {
  const units = [...name].map((letter) => letter.charCodeAt(0));
  for (let i = 0; i < room; i++)
    to.u16(at + i * 2, i < units.length ? units[i]! : i === units.length ? 0 : 0x41);
}

const sha1 = (bytes: Uint8Array) => createHash("sha1").update(bytes).digest();

function writeParty(to: Block, at: number, party: (SavedMember | null)[], size: number, places: PartyPlaces) {
  for (const [i, member] of party.entries()) {
    if (!member) continue;
    const start = at + i * size;
    to.u16(start, member.species ?? 1).u8(start + places.level, member.level);
    writeName(to, start + places.nickname, member.nickname);
  }
}
type PartyPlaces = { level: number; nickname: number };

const COLOSSEUM_COPY = 0x1e000;

function colosseumCopy(count: number, trainer: string, party: (SavedMember | null)[]): Block {
  const copy = block(COLOSSEUM_COPY).u8(0, 1, 1).u32(4, count);
  writeName(copy, 0x78, trainer);
  writeParty(copy, 0xa8, party, 0x138, { level: 0x60, nickname: 0x2e });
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
  return copy.u32(0x0c, -sum);
}

/** `pokemon_colosseum.dat`. */
export function colosseumSave(content: SaveContent = {}): Uint8Array {
  const { trainer = "WES", party = DEFAULT_PARTY, counts = [5, 6, 7], damaged = [] } = content;
  const banner = block(0x6000).text(0, "Pokemon Colosseum");
  const copies = counts.map((count, i) => {
    const copy = colosseumCopy(count, trainer, party);
    if (damaged.includes(i)) copy.u8(0x5000, copy.bytes[0x5000]! ^ 1);
    return copy.bytes;
  });
  return join(banner.bytes, ...copies);
}

/** The sizes of XD's sections, by number. */
const XD_SECTIONS = [
  0x88, 0x978, 0xbc50, 0x4a, 0xcc, 0x1774, 0x364, 0x2400, 0x6b4, 0x0b, 0x400, 0x800, 0x1000, 0x2000, 0x2298,
  0xc800,
];
const XD_SLOT = 0x28000;

const mod16 = (value: number) => value & 0xffff;

function xdSlot(count: number, trainer: string, party: (SavedMember | null)[]): Block {
  const random = dice(count);
  const slot = block(XD_SLOT).u8(0, 1, 1, 1, 0).u32(4, count);
  slot.u16(8, random(0x10000), random(0x10000), random(0x10000), random(0x10000));

  // Section 0 comes first, the others in an order of their own at every save.
  const order = XD_SECTIONS.map((_, i) => i).sort((a, b) =>
    a && b ? ((a * 7 + count) % 16) - ((b * 7 + count) % 16) : a - b,
  );
  const places: number[] = [];
  let place = 0;
  for (const section of order) {
    places[section] = place;
    slot.u16(0x20 + section * 2, XD_SECTIONS[section]!);
    slot.u16(0x40 + section * 4, mod16(place), place >>> 16);
    place += roundUp(XD_SECTIONS[section]! + 0x10, 0x10);
  }
  const hero = 0xa8 + places[1]!;
  writeName(slot, hero, trainer);
  writeParty(slot, hero + 0x30, party, 0xc4, { level: 0x11, nickname: 0x4e });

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
  return slot;
}

/** `PokemonXD.dat`. */
export function xdSave(content: SaveContent = {}): Uint8Array {
  const { trainer = "MICHAEL", party = DEFAULT_PARTY, counts = [2, 3], damaged = [] } = content;
  const slots = counts.map((count, i) => {
    // A slot that was never written holds its mark and nothing else.
    if (!count)
      return block(XD_SLOT)
        .u8(0, 1, 1, 1, 0)
        .put(0x2000, new Uint8Array(XD_SLOT - 0x2000).fill(0xff)).bytes;
    const slot = xdSlot(count, trainer, party);
    if (damaged.includes(i)) slot.u8(0x5000, slot.bytes[0x5000]! ^ 1);
    return slot.bytes;
  });
  return join(block(0x6000).text(0, "Pokemon XD").bytes, ...slots);
}

export const cardSave = (game: GameId, content?: SaveContent): Uint8Array =>
  game === "xd" ? xdSave(content) : colosseumSave(content);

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
