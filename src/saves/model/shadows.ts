import { copy, dataView, s32, u16, u32 } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import { COLOSSEUM, layoutOf, XD } from "../layouts.ts";
import type { PokemonPlace } from "../pokemon/identity.ts";
import type { SaveContext } from "./context.ts";
import { ENTRY_COUNT, ENTRY_SIZE, SIDE_HEADER } from "./side-data.ts";

/** What a save knows of its Shadow Pokémon: the story's flags and records, and the entries of received ones. */

const from1 = (last: number): number[] => Array.from({ length: last }, (_, index) => index + 1);

/** The other ids are the e-Reader cards'. */
export const COLOSSEUM_STORY_IDS: readonly number[] = [...from1(44), 0x37, 0x38, 0x39, 0x43];
export const XD_LAST_STORY_ID = 0x53;
export const XD_LUGIA_ID = 73;

/** The story's Shadow ids that can go from save to save. */
export const tradableIds = (game: GameId): number[] =>
  game === "xd" ? from1(XD_LAST_STORY_ID).filter((id) => id !== XD_LUGIA_ID) : [...COLOSSEUM_STORY_IDS];

const FLAG_NUMBERS = { isNew: 1043, purified: 1139, met: 1235, snagged: 4307 } as const;

export function colosseumFlag(plain: Uint8Array, kind: keyof typeof FLAG_NUMBERS, id: number) {
  const flag = FLAG_NUMBERS[kind] + id;
  const at = COLOSSEUM.save.flags + 4 * (flag >> 5) + 3 - ((flag & 31) >> 3);
  const mask = 1 << (flag & 7);
  return { at, mask, set: ((plain[at] ?? 0) & mask) !== 0 };
}

export const colosseumRecordAt = (id: number): number =>
  COLOSSEUM.save.shadowRecords + id * COLOSSEUM.record.size;

export const FIRST_ENTRY_ID = 0x100;
const ENTRY_RECORD = 8;

/** A received Shadow's entry: its story id (0 while unused), and in XD its record. */
export function entryOf({ side }: SaveContext, id: number): Uint8Array | null {
  const index = id - FIRST_ENTRY_ID;
  if (!side.shadows || index < 0 || index >= ENTRY_COUNT) return null;
  const at = SIDE_HEADER + index * ENTRY_SIZE;
  return side.shadows.subarray(at, at + ENTRY_SIZE);
}

export function fillEntry(entry: Uint8Array, storyId: number, record: Uint8Array | null): void {
  dataView(entry.fill(0)).setUint16(0, storyId);
  if (record) entry.set(record, ENTRY_RECORD);
}

/** The story's Shadow that an id stands for; 0 for an entry that isn't there. */
export function storyIdOf(ctx: SaveContext, id: number): number {
  if (id < FIRST_ENTRY_ID) return id;
  const entry = entryOf(ctx, id);
  return entry ? u16(entry, 0) : 0;
}

/** The save's own bytes of an XD Shadow record; null where it has none for the id. */
export function xdRecord(ctx: SaveContext, id: number): Uint8Array | null {
  if (ctx.game !== "xd") return null;
  if (id >= FIRST_ENTRY_ID) return entryOf(ctx, id)?.subarray(ENTRY_RECORD) ?? null;
  const at = ctx.sections.darkPokemon + id * XD.record.size;
  return id >= 0 && id < XD.record.count ? ctx.plain.subarray(at, at + XD.record.size) : null;
}

export const XD_STATUS = { met: 1, snagged: 3, purified: 4 } as const;
export const STATUS_SHIFT = 29;
const NEW_MARK = 1 << 21;
const WHERE_SHIFT = 15;
const WHERE = { party: 1, box: 2, tradedAway: 7 } as const;
const TRADED_IN = 0xd1;

export const xdStatus = (record: Uint8Array): number => u32(record, XD.record.state) >>> STATUS_SHIFT;

/** Most of the state's bits aren't understood, so only the three named change. */
function setStateField(record: Uint8Array, shift: number, value: number): void {
  const state = u32(record, XD.record.state);
  dataView(record).setUint32(XD.record.state, (state & ~(7 << shift)) | (value << shift));
}

/** Notes for XD's Shadow Monitor where the Pokémon is. */
export function noteWhere(record: Uint8Array, { area, box }: Omit<PokemonPlace, "slot">): void {
  setStateField(record, WHERE_SHIFT, WHERE[area]);
  record[XD.record.box] = area === "box" ? box : 0;
}

/** The receiving save's record for a received Shadow. `nextIndex` is its count of Shadows met. */
export function mergeXdRecord(
  sender: Uint8Array,
  receiver: Uint8Array,
  id: number,
  place: Omit<PokemonPlace, "slot">,
  nextIndex: number,
): Uint8Array {
  const at = XD.record;
  const record = copy(sender);
  const data = dataView(record);
  data.setUint16(at.species, u16(receiver, at.species));
  data.setUint16(at.id, id);
  data.setUint32(at.state, u32(record, at.state) | NEW_MARK);
  setStateField(record, STATUS_SHIFT, XD_STATUS.snagged);
  noteWhere(record, place);
  record[at.mark] = TRADED_IN;
  record[at.order] = xdStatus(receiver) >= XD_STATUS.met ? receiver[at.order]! : nextIndex;
  return record;
}

export const shadowIdOf = (game: GameId, bytes: Uint8Array, start = 0): number =>
  u16(bytes, start + layoutOf(game).at.shadowId);

export function setShadowId(game: GameId, bytes: Uint8Array, id: number): void {
  dataView(bytes).setUint16(layoutOf(game).at.shadowId, id);
}

/** Whether the Pokémon at `start` of the bytes is a Shadow that isn't purified yet. */
export function isShadow(ctx: SaveContext, bytes: Uint8Array, start = 0): boolean {
  const id = shadowIdOf(ctx.game, bytes, start);
  if (!id) return false;
  if (ctx.game === "colosseum") return s32(bytes, start + COLOSSEUM.at.heartGauge) >= 0;
  const record = xdRecord(ctx, id);
  return !record || xdStatus(record) < XD_STATUS.purified;
}

/** Copies of a Shadow Pokémon and its XD record to send: an entry's id means nothing in another save. */
export function outgoing(
  ctx: SaveContext,
  bytes: Uint8Array,
  ownRecord?: Uint8Array | null,
): { data: Uint8Array; record: Uint8Array | null } {
  const data = copy(bytes);
  const record = ownRecord ? copy(ownRecord) : null;
  const id = shadowIdOf(ctx.game, data);
  if (id < FIRST_ENTRY_ID) return { data, record };
  const storyId = storyIdOf(ctx, id);
  setShadowId(ctx.game, data, storyId);
  if (record) {
    dataView(record).setUint16(XD.record.id, storyId);
    setStateField(record, WHERE_SHIFT, WHERE.tradedAway);
    record[XD.record.mark] = 0;
    record[XD.record.box] = 0;
  }
  return { data, record };
}
