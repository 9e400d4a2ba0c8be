/** What a battle model file says around its model: the battle's motions, the eyes' animations, the shiny filter. */
import { s32, u8, u32 } from "../bytes.ts";
import type { ModelHeader, MotionKind, ShinyFilter } from "./model-data.ts";

export const HEADER_SIZE = 0x40;
export const LOAD_MODE = 5;
export const HAS_SHINY = 0x80000000;
export const MOST_SLOTS = 32;
export const SLOT_SIZE = 0xd0;
export const SLOT_MOTIONS = 0x8c;
export const MOST_MOTIONS = 8;
export const SHINY_SIZE = 0x14;

const SLOT_KIND: readonly MotionKind[] = [
  "idle",
  "special",
  "physical",
  "physical",
  "physical",
  "physical",
  "special",
  "physical",
  "hit",
  "extra",
  "faint",
];
/** Slot 9 holds being hit and fainting together, so it comes after 10 and names only what no other slot has. */
const SLOT_ORDER = [0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 9, ...Array.from({ length: 21 }, (_, i) => 11 + i)];

export function align32(size: number): number {
  return Math.ceil(size / 32) * 32;
}

type Slots = { at: number; count: number };

/** Null where the file has none, or they don't fit it. */
export function slotsOf(pkx: Uint8Array): Slots | null {
  if (pkx.length < HEADER_SIZE || u32(pkx, 0x10) !== LOAD_MODE) return null;
  const at = HEADER_SIZE + align32(u32(pkx, 0x00)) + align32(u32(pkx, 0x04));
  const count = u32(pkx, 0x08);
  return count > MOST_SLOTS || at + count * SLOT_SIZE > pkx.length ? null : { at, count };
}

/** The model's own animations that a slot plays. */
function clipsInSlot(pkx: Uint8Array, slots: Slots, slot: number, animationCount: number): number[] {
  const at = slots.at + slot * SLOT_SIZE;
  return Array.from({ length: Math.min(u32(pkx, at + 4), MOST_MOTIONS) }, (_, n) => at + SLOT_MOTIONS + n * 8)
    .filter((motion) => u32(pkx, motion) === 0)
    .map((motion) => u32(pkx, motion + 4))
    .filter((index) => index < animationCount);
}

/** The first clip of each battle motion slot, -1 for an empty one. */
export function slotClips(pkx: Uint8Array, animationCount: number): number[] {
  const slots = slotsOf(pkx);
  if (!slots) return [];
  return Array.from(
    { length: slots.count },
    (_, slot) => clipsInSlot(pkx, slots, slot, animationCount)[0] ?? -1,
  );
}

function readMotions(
  pkx: Uint8Array,
  slots: Slots,
  animationCount: number,
  eyes: number[],
): ModelHeader["motions"] {
  const motions: ModelHeader["motions"] = [];
  const named = new Set(eyes);
  for (const slot of SLOT_ORDER) {
    if (slot >= slots.count) continue;
    for (const index of clipsInSlot(pkx, slots, slot, animationCount)) {
      if (named.has(index)) continue;
      named.add(index);
      motions.push({ index, kind: SLOT_KIND[slot] ?? "extra" });
    }
  }
  return motions;
}

function readShiny(pkx: Uint8Array, at: number): ShinyFilter | null {
  const route: ShinyFilter["route"] = [
    u32(pkx, at) & 3,
    u32(pkx, at + 4) & 3,
    u32(pkx, at + 8) & 3,
    u32(pkx, at + 12) & 3,
  ];
  const brightness = [u8(pkx, at + 19), u8(pkx, at + 18), u8(pkx, at + 17)] as const;
  if (route.every((from, to) => from === to) && brightness.every((value) => value === 0x7f)) return null;
  const [red, green, blue] = brightness;
  return { route, scale: [(red / 255) * 2, (green / 255) * 2, (blue / 255) * 2] };
}

/** A file whose header doesn't fit simply has no motions, and possibly no eye animations and no filter. */
export function readHeader(pkx: Uint8Array, animationCount: number): ModelHeader {
  const header: ModelHeader = { motions: [], sleep: -1, wake: -1, blink: -1, shiny: null };
  if (pkx.length < HEADER_SIZE || u32(pkx, 0x10) !== LOAD_MODE) return header;
  const eye = (at: number) => {
    const index = s32(pkx, at);
    return index >= 0 && index < animationCount ? index : -1;
  };
  header.sleep = eye(0x18);
  header.wake = eye(0x1c);
  header.blink = eye(0x20);

  const slots = slotsOf(pkx);
  if (!slots) return header;
  header.motions = readMotions(pkx, slots, animationCount, [header.sleep, header.wake, header.blink]);

  const filter = slots.at + align32(slots.count * SLOT_SIZE);
  if (u32(pkx, 0x14) & HAS_SHINY && filter + SHINY_SIZE <= pkx.length) header.shiny = readShiny(pkx, filter);
  return header;
}
