import { dataView } from "../../formats/bytes.ts";
import { readTeam, type Team } from "./team.ts";

/**
 * XD's save file: a banner, then two slots that the game writes in turn. A slot is an 8-byte header and a pack:
 * four random keys, sums, a table of places, and sixteen sections that lie in a new order after every save.
 */
const SLOT_START = 0x6000;
const SLOT_SIZE = 0x28000;
const SLOTS = 2;

const COUNT = 0x04;
const HEADER_SIZE = 8;

// Places in a pack.
const SUMS = 0x08;
const SUMS_END = 0x18;
const SECTION_PLACES = 0x38;
const SECTIONS = 0xa0;
const ENCIPHERED_END = 0x27fd0;
const LANE_SIZE = 0x9ff4;
const LANES = 4;

const CONFIGURATION = 0;
const HEADER_SUM = 0x38;
const HERO = 1;
const HERO_SIZE = 0x978;

/** The plain bytes of a pack. */
export function decipher(stored: Uint8Array): Uint8Array {
  const pack = Uint8Array.from(stored);
  const view = dataView(pack);
  let k0 = view.getUint16(0);
  let k1 = view.getUint16(2);
  let k2 = view.getUint16(4);
  let k3 = view.getUint16(6);
  for (let at = SUMS; at < ENCIPHERED_END; at += 8) {
    view.setUint16(at, view.getUint16(at) - k0);
    view.setUint16(at + 2, view.getUint16(at + 2) - k1);
    view.setUint16(at + 4, view.getUint16(at + 4) - k2);
    view.setUint16(at + 6, view.getUint16(at + 6) - k3);
    const a = k0 + 0x43;
    const b = k1 + 0x29;
    const c = k2 + 0x17;
    const d = k3 + 0x13;
    // The next keys are the columns of the four numbers' digits.
    k0 = (a & 15) | ((b & 15) << 4) | ((c & 15) << 8) | ((d & 15) << 12);
    k1 = ((a >> 4) & 15) | (b & 0xf0) | ((c & 0xf0) << 4) | ((d & 0xf0) << 8);
    k2 = ((a >> 8) & 15) | ((b >> 4) & 0xf0) | (c & 0xf00) | ((d & 0xf00) << 4);
    k3 = ((a >> 12) & 15) | ((b >> 8) & 0xf0) | ((c >> 4) & 0xf00) | (d & 0xf000);
  }
  return pack;
}

/** Where a section begins in a plain pack. */
function sectionAt(plain: Uint8Array, section: number): number {
  const view = dataView(plain);
  const at = SECTION_PLACES + section * 4;
  return SECTIONS + view.getUint16(at) + view.getUint16(at + 2) * 0x10000;
}

function sumsHold(header: Uint8Array, plain: Uint8Array): boolean {
  const view = dataView(plain);
  const place = sectionAt(plain, CONFIGURATION) + HEADER_SUM;
  if (Math.max(place, sectionAt(plain, HERO)) + HERO_SIZE > plain.length) return false;
  if (view.getInt32(place) !== header.reduce((sum, byte) => sum + byte, 0)) return false;
  for (let lane = 0; lane < LANES; lane++) {
    let sum = 0;
    const start = lane * LANE_SIZE;
    for (let at = start; at < start + LANE_SIZE; at += 2) {
      if (at < SUMS || at >= SUMS_END) sum = (sum + view.getUint16(at)) >>> 0;
    }
    const stored = SUMS + 12 - lane * 4;
    if (view.getUint16(stored) !== (sum & 0xffff) || view.getUint16(stored + 2) !== sum >>> 16) return false;
  }
  return true;
}

/** The pack that the game would load, and how many newer ones it would pass over as damaged. */
type NewestPack = { plain: Uint8Array; count: number; slot: number; damaged: number };

/** The slots that were ever written, the newest first. */
function writtenSlots(data: Uint8Array) {
  return Array.from({ length: SLOTS }, (_, slot) => {
    const start = SLOT_START + slot * SLOT_SIZE;
    const bytes = data.subarray(start, start + SLOT_SIZE);
    return { slot, bytes, count: bytes.length === SLOT_SIZE ? dataView(bytes).getInt32(COUNT) : 0 };
  })
    .filter(({ count }) => count > 0)
    .sort((a, b) => b.count - a.count);
}

/** Whether the game ever saved into this file. */
export const hasProgress = (data: Uint8Array): boolean => writtenSlots(data).length > 0;

export function newestPack(data: Uint8Array): NewestPack | null {
  for (const [damaged, { slot, bytes, count }] of writtenSlots(data).entries()) {
    const plain = decipher(bytes.subarray(HEADER_SIZE));
    if (sumsHold(bytes.subarray(0, HEADER_SIZE), plain)) return { plain, count, slot, damaged };
  }
  return null;
}

export function teamOf(plain: Uint8Array): Team {
  const hero = sectionAt(plain, HERO);
  return readTeam(plain, { trainer: hero, party: hero + 0x30, size: 0xc4, nickname: 0x4e, level: 0x11 });
}
