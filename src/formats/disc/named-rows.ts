/** The tables of moves and items, which both games lay out alike, each at a place of its own. */
import { s16, u16, view } from "../bytes.ts";
import { dolOffset } from "./main-program.ts";

export type NamedRow = { id: number; row: Uint8Array };

/** Message ids, as u32. */
export const MOVE_TEXTS = { name: 0x20, doc: 0x2c };
export const ITEM_TEXTS = { name: 0x10, doc: 0x14 };

const MOVE_SIZE = 0x38;
const ITEM_SIZE = 0x28;
/** With the Shadow moves, which come last. */
const MOVES = {
  colosseum: { at: 0x11c7c4, last: 356, power: 0x16 },
  xd: { at: 0xa0a60, last: 374, power: 0x18 },
};
/** Colosseum's are addresses of the main program, XD's places in common_rel. */
const ITEMS = {
  colosseum: { slots: 0x803681e8, rows: 0x80363ce8, last: 547, count: Infinity },
  xd: { slots: 0x1dd90, rows: 0x1e234, last: 593, count: 444 },
};

const gameOf = (xd: boolean) => (xd ? "xd" : "colosseum");

const from1 = (last: number): number[] => Array.from({ length: last }, (_, index) => index + 1);

/** `data` is common_rel's data section. There is a row before the first move, and in Colosseum one behind the last. */
export const moveRow = (data: Uint8Array, xd: boolean, id: number): Uint8Array =>
  view(data, MOVES[gameOf(xd)].at + id * MOVE_SIZE, MOVE_SIZE);

export function moveRows(data: Uint8Array, xd: boolean): (NamedRow & { power: number })[] {
  const { last, power } = MOVES[gameOf(xd)];
  return from1(last).map((id) => {
    const row = moveRow(data, xd, id);
    return { id, row, power: s16(row, power) };
  });
}

/** `dol` is the main program. */
export function itemRows({ data, dol }: { data: Uint8Array; dol: Uint8Array }, xd: boolean): NamedRow[] {
  const { slots, rows, last, count } = ITEMS[gameOf(xd)];
  const bytes = xd ? data : dol;
  const [slotsAt = 0, rowsAt = 0] = [slots, rows].map((place) => (xd ? place : dolOffset(dol, place)));
  return from1(last).flatMap((id) => {
    const slot = u16(bytes, slotsAt + id * 2);
    return slot && slot < count ? [{ id, row: view(bytes, rowsAt + slot * ITEM_SIZE, ITEM_SIZE) }] : [];
  });
}
