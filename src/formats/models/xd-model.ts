/** XD's battle model files in Colosseum's layout, the one that every reader of models takes. */
import { u8, u32 } from "../bytes.ts";
import {
  align32,
  HAS_SHINY,
  HEADER_SIZE,
  LOAD_MODE,
  MOST_MOTIONS,
  MOST_SLOTS,
  SHINY_SIZE,
  SLOT_MOTIONS,
  SLOT_SIZE,
} from "./pkx-header.ts";

export const X_HEAD = 0x84;
/** The eyes' and the mouth's animations: a flag, and at the end the animation. */
const PARTS = 0x1c;
/**
 * Each part takes 19 bytes, its flag first and its animation in byte 18, so the three begin at
 * 0x1c, 0x2f and 0x42.
 */
const PART = 19;
const FILTER = 0x70;
const BRIGHTNESS = 0x80;

/** The games count a slot's timings in frames of a sixtieth of a second; XD stores seconds. */
export const TIMINGS = 0x10;
export const TIMING_RATE = 60;

function damaged(): never {
  throw new Error("A Pokémon's model file is damaged.");
}

/**
 * Works in place on a slot already copied to the output. Its four timings go from float seconds to
 * whole frames, rounded to the nearest: 0.51 s gives 30.6, stored as 31.
 */
function rewriteSlot(out: DataView, slot: number): void {
  for (let at = slot + TIMINGS; at < slot + TIMINGS + 16; at += 4) {
    out.setUint32(at, Math.floor(out.getFloat32(at) * TIMING_RATE + 0.5));
  }
  // The count comes from the file, so it is capped before it bounds the loop.
  const motions = Math.min(out.getUint32(slot + 4), MOST_MOTIONS);
  for (let at = slot + SLOT_MOTIONS; at < slot + SLOT_MOTIONS + motions * 8; at += 8) {
    // Only the first word of each 8-byte motion changes, and its sense is turned round: 0 becomes
    // 1, and anything else becomes 0.
    out.setUint32(at, out.getUint32(at) ? 0 : 1);
  }
}

export function colosseumPkx(x: Uint8Array): Uint8Array<ArrayBuffer> {
  if (x.length < X_HEAD) damaged();
  const modelSize = u32(x, 0x00);
  const particleSize = u32(x, 0x08);
  const slotCount = u32(x, 0x10);
  const slotsSize = slotCount * SLOT_SIZE;
  const particles = align32(X_HEAD + slotsSize);
  const model = particles + align32(particleSize);
  // `subarray` shortens a range past the end without an error, so a cut file has to be refused
  // here, before the copying.
  if (slotCount > MOST_SLOTS || model + modelSize > x.length) damaged();

  // The order of the sections changes: slots, particles, model in the input become model,
  // particles, slots, filter in the output.
  const outParticles = HEADER_SIZE + align32(modelSize);
  const outSlots = outParticles + align32(particleSize);
  const outFilter = outSlots + align32(slotsSize);
  const pkx = new Uint8Array(outFilter + SHINY_SIZE);
  const out = new DataView(pkx.buffer);
  const put = (to: number, from: number, size: number) => pkx.set(x.subarray(from, from + size), to);

  out.setUint32(0x00, modelSize);
  out.setUint32(0x04, particleSize);
  out.setUint32(0x08, slotCount);
  put(0x0c, 0x14, 4);
  out.setUint32(0x10, LOAD_MODE);
  out.setUint32(0x14, HAS_SHINY);
  for (let part = 0; part < 3; part++) {
    const at = PARTS + part * PART;
    // A part whose flag is 0 gets -1, since 0 could be a real animation.
    out.setInt32(0x18 + part * 4, u8(x, at) ? u8(x, at + 18) : -1);
  }
  put(HEADER_SIZE, model, modelSize);
  put(outParticles, particles, particleSize);
  put(outSlots, X_HEAD, slotsSize);
  for (let slot = 0; slot < slotCount; slot++) rewriteSlot(out, outSlots + slot * SLOT_SIZE);
  put(outFilter, FILTER, 16);
  // The four brightness bytes turn by one place, the last coming first: a b c d is written as d a
  // b c.
  pkx.set(
    [u8(x, BRIGHTNESS + 3), u8(x, BRIGHTNESS), u8(x, BRIGHTNESS + 1), u8(x, BRIGHTNESS + 2)],
    outFilter + 16,
  );
  return pkx;
}
