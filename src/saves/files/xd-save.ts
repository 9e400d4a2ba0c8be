import { copy, dataView } from "../../formats/bytes.ts";
import { BLOCK } from "./card-files.ts";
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

/** The sections that the launcher reads: each one's number and size. */
const KNOWN_SECTIONS = {
  configuration: [CONFIGURATION, 0x88],
  hero: [1, 0x978],
  pc: [2, 0xbc50],
  dayCare: [4, 0xcc],
  darkPokemon: [7, 0x2400],
  reserve: [10, 0x400],
  chamber: [14, 0x2298],
} as const;

export type XdSections = Record<keyof typeof KNOWN_SECTIONS, number>;

/** Adds the key stream to a pack's words, or with `sign` -1 takes it off. */
function withKeys(from: Uint8Array, sign: 1 | -1): Uint8Array {
  const pack = copy(from);
  const view = dataView(pack);
  let k0 = view.getUint16(0);
  let k1 = view.getUint16(2);
  let k2 = view.getUint16(4);
  let k3 = view.getUint16(6);
  for (let at = SUMS; at < ENCIPHERED_END; at += 8) {
    view.setUint16(at, view.getUint16(at) + sign * k0);
    view.setUint16(at + 2, view.getUint16(at + 2) + sign * k1);
    view.setUint16(at + 4, view.getUint16(at + 4) + sign * k2);
    view.setUint16(at + 6, view.getUint16(at + 6) + sign * k3);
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

/** The plain bytes of a pack. */
export const decipher = (stored: Uint8Array): Uint8Array => withKeys(stored, -1);

/** Where a section begins in a plain pack. */
function sectionAt(plain: Uint8Array, section: number): number {
  const view = dataView(plain);
  const at = SECTION_PLACES + section * 4;
  return SECTIONS + view.getUint16(at) + view.getUint16(at + 2) * 0x10000;
}

/** Where the sections begin in a plain pack; null when one doesn't lie inside it. */
export function sectionsOf(plain: Uint8Array): XdSections | null {
  let inside = true;
  const at = (name: keyof XdSections): number => {
    const [section, size] = KNOWN_SECTIONS[name];
    const start = sectionAt(plain, section);
    inside &&= start + size <= ENCIPHERED_END;
    return start;
  };
  const sections = {
    configuration: at("configuration"),
    hero: at("hero"),
    pc: at("pc"),
    dayCare: at("dayCare"),
    darkPokemon: at("darkPokemon"),
    reserve: at("reserve"),
    chamber: at("chamber"),
  };
  return inside ? sections : null;
}

/** The start of reserve 1, which the GameCube game fills with noise and the port keeps its stamps in. */
export const stampAt = (plain: Uint8Array): number => sectionAt(plain, KNOWN_SECTIONS.reserve[0]);

/** The four sums as a pack stores them: the last lane first, each with its low half first. */
function sumsOf(plain: Uint8Array): Uint8Array {
  const view = dataView(plain);
  const sumOf = (from: number, to: number): number => {
    let sum = 0;
    for (let at = from; at < to; at += 4) {
      const pair = view.getInt32(at);
      sum = (sum + (pair >>> 16) + (pair & 0xffff)) | 0;
    }
    return sum;
  };
  const sums = new Uint8Array(SUMS_END - SUMS);
  for (let lane = 0; lane < LANES; lane++) {
    const sum = sumOf(lane * LANE_SIZE, (lane + 1) * LANE_SIZE) - (lane ? 0 : sumOf(SUMS, SUMS_END));
    dataView(sums).setUint32((LANES - 1 - lane) * 4, (sum << 16) | (sum >>> 16));
  }
  return sums;
}

function sumsHold(header: Uint8Array, plain: Uint8Array): boolean {
  const sections = sectionsOf(plain);
  if (!sections) return false;
  const headerSum = header.reduce((sum, byte) => sum + byte, 0);
  if (dataView(plain).getInt32(sections.configuration + HEADER_SUM) !== headerSum) return false;
  return sumsOf(plain).every((byte, i) => byte === plain[SUMS + i]);
}

/** Writes a changed pack back into its slot of a save file, with its own keys, count and order. */
export function storePack(data: Uint8Array, slot: number, plain: Uint8Array): void {
  plain.set(sumsOf(plain), SUMS);
  data.set(withKeys(plain, 1), SLOT_START + slot * SLOT_SIZE + HEADER_SIZE);
}

/** The pack that the game would load, and how many newer ones it would pass over as damaged. */
type NewestPack = { plain: Uint8Array; count: number; slot: number; damaged: number };

const slotsOf = (data: Uint8Array): Uint8Array[] =>
  Array.from({ length: SLOTS }, (_, slot) => {
    const start = SLOT_START + slot * SLOT_SIZE;
    return data.subarray(start, start + SLOT_SIZE);
  });

/** The slots that were ever written, the newest first. */
const writtenSlots = (data: Uint8Array) =>
  slotsOf(data)
    .map((bytes, slot) => {
      const count = bytes.length === SLOT_SIZE ? dataView(bytes).getInt32(COUNT) : 0;
      return { slot, bytes, count };
    })
    .filter(({ count }) => count > 0)
    .sort((a, b) => b.count - a.count);

/** The game makes a slot with a mark and zeros in its first block, and the other blocks erased. */
const isUnused = (byte: number, at: number): boolean =>
  at < COUNT || byte === 0 || (at >= BLOCK && byte === 0xff);

/** Whether the game ever saved into this file. Damage may have taken the slots' counts too. */
export const hasProgress = (data: Uint8Array): boolean =>
  !slotsOf(data).every((slot) => slot.every(isUnused));

/** The packs that the game could load, newest first, each deciphered only when it is asked for. */
export function* loadablePacks(data: Uint8Array): Generator<NewestPack, void> {
  for (const [damaged, { slot, bytes, count }] of writtenSlots(data).entries()) {
    const plain = decipher(bytes.subarray(HEADER_SIZE));
    if (sumsHold(bytes.subarray(0, HEADER_SIZE), plain)) yield { plain, count, slot, damaged };
  }
}

export const newestPack = (data: Uint8Array): NewestPack | null => loadablePacks(data).next().value ?? null;

export const teamOf = (plain: Uint8Array): Team =>
  readTeam("xd", plain, sectionAt(plain, KNOWN_SECTIONS.hero[0]));
