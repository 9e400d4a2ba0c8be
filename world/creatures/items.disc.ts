import { block } from "../bytes.ts";
import type { OnDisc } from "../discs/disc-part.ts";
import { messageTable } from "../discs/messages.ts";
import { capitals, inLines, itemsOf, NAME_IDS } from "./facts/facts.ts";

const ROW = 0x28;
/** Colosseum's are addresses of the main program, XD's places in common_rel. */
const TABLES = { colosseum: { slots: 0x803681e8, rows: 0x80363ce8 }, xd: { slots: 0x1dd90, rows: 0x1e234 } };
const BAG_TEXT = 0x2e90a00;
/** The last that both games have. */
const LAST_SHARED = 348;

/** The bag's pockets: balls, berries, machines, key items, and all else. */
function kindOf(id: number): number {
  if (id <= 12) return 1;
  if (id >= 133 && id <= 175) return 3;
  if (id >= 289 && id <= 346) return 4;
  return id >= 500 ? 5 : 2;
}

export const onDisc: OnDisc = (game) => {
  const items = itemsOf(game);
  // Numbers that no item has lead to a last row, named with question marks alone.
  const unused = items.length + 1;
  const slots = block((items.at(-1)!.id + 1) * 2).u16(2, ...Array<number>(LAST_SHARED).fill(unused));
  const rows = block((unused + 1) * ROW)
    .u8(unused * ROW, kindOf(LAST_SHARED))
    .u32(unused * ROW + 0x10, NAME_IDS.item);
  for (const [i, { id, price, held }] of items.entries()) {
    const at = (i + 1) * ROW;
    const coupons = held || kindOf(id) === 4 ? Math.max(500, Math.min(price * 2, 10_000)) : 0;
    slots.u16(id * 2, i + 1);
    rows
      .u8(at, kindOf(id))
      .u16(at + 6, price, coupons, held ? id : 0)
      .u32(at + 0x10, NAME_IDS.item + id, 15_000 + id);
  }
  const texts = items.flatMap(({ id, text }) => (text ? [[15_000 + id, inLines(text)] as const] : []));
  return {
    [game === "xd" ? "places" : "program"]: [
      [TABLES[game].slots, slots.bytes],
      [TABLES[game].rows, rows.bytes],
    ],
    entries: {
      "pocket_menu.fsys": [
        { name: "pocket_menu_text", id: BAG_TEXT, data: messageTable(texts), packed: true },
      ],
    },
    messages: [
      [NAME_IDS.item, "????????"],
      ...items.map(({ id, name }) => [NAME_IDS.item + id, capitals(name)] as const),
    ],
  };
};
