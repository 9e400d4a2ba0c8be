/**
 * Battle model files in the two games' layouts. Their motion slots differ in two things: Colosseum counts timings
 * in sixtieths of a second and marks a motion in use with 0; XD counts seconds and marks one that isn't with 0.
 */
import { dataView, s32, u32 } from "../../formats/bytes.ts";
import {
  align32,
  HEADER_SIZE,
  MOST_MOTIONS,
  MOST_SLOTS,
  SLOT_MOTIONS,
  SLOT_SIZE,
  slotsOf,
} from "../../formats/models/pkx-header.ts";
import { TIMING_RATE, TIMINGS, X_HEAD } from "../../formats/models/xd-model.ts";
import { joined } from "./editable-dat.ts";

export const SLOT_MOTION_COUNT = 0x04;
/** The joints that the battle's effects attach to, -1 for none. */
const SLOT_JOINTS = 0x4c;
const EFFECT_JOINTS = 16;

function damaged(): never {
  throw new Error("A battle model file is damaged.");
}

/** A bare scene file as the model reader takes it. */
export function asPkx(dat: Uint8Array): Uint8Array<ArrayBuffer> {
  const pkx = joined(new Uint8Array(HEADER_SIZE), dat);
  dataView(pkx).setUint32(0, dat.length);
  return pkx;
}

/** The scene file inside a file of Colosseum's layout; a view. */
export function bareDat(pkx: Uint8Array): Uint8Array {
  if (pkx.length < HEADER_SIZE) damaged();
  return pkx.subarray(HEADER_SIZE, HEADER_SIZE + u32(pkx, 0));
}

export function xdLayout(pkx: Uint8Array): { count: number; modelAt: number; size: number } {
  if (pkx.length < X_HEAD) damaged();
  const count = u32(pkx, 0x10);
  const modelAt = align32(X_HEAD + count * SLOT_SIZE) + align32(u32(pkx, 0x08));
  const size = u32(pkx, 0x00);
  if (count > MOST_SLOTS || modelAt + size > pkx.length) damaged();
  return { count, modelAt, size };
}

/** The sizes of the model (`dat`) and the particles (`gpt`), and the slots' number and place. */
export function colosseumLayout(pkx: Uint8Array): { dat: number; gpt: number; count: number; slots: number } {
  const { at: slots, count } = slotsOf(pkx) ?? damaged();
  return { dat: u32(pkx, 0x00), gpt: u32(pkx, 0x04), count, slots };
}

const slotFrom = (pkx: Uint8Array, first: number, slot: number) =>
  pkx.subarray(first + slot * SLOT_SIZE, first + (slot + 1) * SLOT_SIZE);

/** A slot's bytes, as a view. */
export const xdSlot = (pkx: Uint8Array, slot: number): Uint8Array => slotFrom(pkx, X_HEAD, slot);
export const colosseumSlot = (pkx: Uint8Array, slot: number): Uint8Array =>
  slotFrom(pkx, colosseumLayout(pkx).slots, slot);

/** The clip of an XD slot's first motion in use. */
export function slotClip(slot: Uint8Array): number | null {
  const count = Math.min(u32(slot, SLOT_MOTION_COUNT), MOST_MOTIONS);
  for (let at = SLOT_MOTIONS; at < SLOT_MOTIONS + count * 8; at += 8)
    if (u32(slot, at)) return u32(slot, at + 4);
  return null;
}

/** In either layout. */
export const slotJoints = (slot: Uint8Array): number[] =>
  Array.from({ length: EFFECT_JOINTS }, (_, entry) => s32(slot, SLOT_JOINTS + entry * 4));

export function setSlotJoints(slot: Uint8Array, joints: readonly number[]): void {
  for (const [entry, joint] of joints.entries()) dataView(slot).setInt32(SLOT_JOINTS + entry * 4, joint);
}

function otherLayout(slot: Uint8Array, retime: (view: DataView, at: number) => void): Uint8Array {
  const out = joined(slot);
  const view = dataView(out);
  for (let at = TIMINGS; at < TIMINGS + 16; at += 4) retime(view, at);
  for (let at = SLOT_MOTIONS; at < SLOT_MOTIONS + MOST_MOTIONS * 8; at += 8) {
    view.setUint32(at, view.getUint32(at) ? 0 : 1);
  }
  return out;
}

const slotAsXd = (slot: Uint8Array): Uint8Array =>
  otherLayout(slot, (view, at) => view.setFloat32(at, view.getUint32(at) / TIMING_RATE));

export const slotAsColosseum = (slot: Uint8Array): Uint8Array =>
  otherLayout(slot, (view, at) =>
    view.setUint32(at, Math.max(0, Math.round(view.getFloat32(at) * TIMING_RATE))),
  );

/** Sizes, slots, particles and model of a file of Colosseum's in XD's layout; the rest of the header stays zero. */
export function xdOf(pkx: Uint8Array): Uint8Array<ArrayBuffer> {
  const { dat, gpt, count } = colosseumLayout(pkx);
  const head = align32(X_HEAD + count * SLOT_SIZE);
  const out = new Uint8Array(head + align32(gpt) + dat);
  const view = dataView(out);
  view.setUint32(0x00, dat);
  view.setUint32(0x08, gpt);
  view.setUint32(0x10, count);
  view.setUint32(0x14, u32(pkx, 0x0c));
  for (let slot = 0; slot < count; slot++) xdSlot(out, slot).set(slotAsXd(colosseumSlot(pkx, slot)));
  const particles = HEADER_SIZE + align32(dat);
  out.set(pkx.subarray(particles, particles + gpt), head);
  out.set(bareDat(pkx), head + align32(gpt));
  return out;
}

/** A file of Colosseum's layout with another model in it; all else is kept. */
export function withColosseumModel(pkx: Uint8Array, model: Uint8Array): Uint8Array<ArrayBuffer> {
  const after = pkx.subarray(HEADER_SIZE + align32(colosseumLayout(pkx).dat));
  const out = joined(
    pkx.subarray(0, HEADER_SIZE),
    model,
    new Uint8Array(align32(model.length) - model.length),
    after,
  );
  dataView(out).setUint32(0, model.length);
  return out;
}

export function withXdModel(pkx: Uint8Array, model: Uint8Array): Uint8Array<ArrayBuffer> {
  const { modelAt, size } = xdLayout(pkx);
  const out = joined(pkx.subarray(0, modelAt), model, pkx.subarray(modelAt + size));
  dataView(out).setUint32(0, model.length);
  return out;
}
