/** The shops, from the bag's module. The disc gives them no names. */
import { u8, u16, u32 } from "../../formats/bytes.ts";
import { entries } from "../../formats/disc/fsys.ts";
import type { Shop } from "../story-data.ts";
import type { OpenStory } from "./tables.ts";

/**
 * The module is recognised by its size, strictly between `least` and `most`, and by its number of
 * sections. The other values are offsets in its head and the section to take.
 */
const MODULE = {
  least: 0x40,
  most: 0x1000,
  sectionCount: 0x0c,
  sections: 9,
  sectionTable: 0x10,
  shopSection: 3,
};
/**
 * `kind` and `list` are offsets within a row of four bytes.
 */
const SHOP_ROW = { size: 4, kind: 1, list: 2 };

/** Without a name: Colosseum's list of TMs that no floor opens, and XD's Battle CD shops. */
const SHOPS = {
  colosseum: {
    rows: 0x1d8,
    lists: 0xe4,
    names: [
      "Outskirt Stand (start)",
      "Outskirt Stand (later)",
      "Outskirt Stand (end)",
      "Phenac City Poké Mart",
      "Phenac City Poké Mart (2F)",
      "Pyrite Town Poké Mart",
      "Agate Village Poké Mart",
      "The Under Poké Mart",
      "The Under herb shop",
      null,
      "The Under vending machine",
      "Poké Coupon exchange",
      "Poké Coupon exchange (GBA link)",
      "Mt. Battle Poké Coupon exchange",
    ],
  },
  xd: {
    rows: 0,
    lists: 0x138,
    names: [
      "Realgam Tower shop",
      "Phenac City Poké Mart",
      "Phenac City Poké Mart (2F)",
      "Pyrite Town Poké Mart",
      "Pyrite Town vending machine",
      "Agate Village Poké Mart",
      "Gateon Port Poké Mart",
      "Gateon Port herb shop",
      "Outskirt Stand",
      "Poké Coupon exchange (PC)",
      "Poké Coupon exchange (GBA link)",
      "Poké Coupon exchange (Mt. Battle)",
      "Agate Village Poké Mart (later)",
      "Pyrite Town Poké Mart (later)",
      "Gateon Port Poké Mart (later)",
      "Gateon Port Poké Mart (end of the story)",
      null,
      null,
      null,
      "Agate Village Poké Mart (end of the story)",
      "Gateon Port herb shop (later)",
    ],
  },
};

/**
 * Takes the first module that fits. The size is tested first, so that the section count lies
 * within the bytes when it is read.
 */
function shopSection(archive: Uint8Array): Uint8Array {
  for (const entry of entries(archive)) {
    const module = entry.data();
    if (module.length <= MODULE.least || module.length >= MODULE.most) continue;
    if (u32(module, MODULE.sectionCount) !== MODULE.sections) continue;
    // The section table has eight bytes for each section, so section 3 has its offset 24 bytes
    // into the table.
    const start = u32(module, u32(module, MODULE.sectionTable) + MODULE.shopSection * 8);
    // The lowest bit isn't part of the offset, so 0x1235 means 0x1234. The result runs on to the
    // module's end, not the section's.
    return module.subarray(start - (start % 2));
  }
  throw new Error("The shops on this disc aren't where they should be.");
}

export function readShops({ disc, game }: OpenStory): Shop[] {
  const section = shopSection(disc.file("pocket_menu.fsys"));
  const { rows, lists, names } = SHOPS[game];
  // A shop's id is its position in `names`, so the null entries must keep their places.
  return names.map((name, id) => {
    const row = rows + id * SHOP_ROW.size;
    const items: number[] = [];
    // The row counts its list's start in items of two bytes: in Colosseum, 5 means 0xe4 + 10 =
    // 0xee. A 0 ends the list, and the length check ends one that has no 0 before the data does.
    for (
      let at = lists + u16(section, row + SHOP_ROW.list) * 2;
      at + 2 <= section.length && u16(section, at);
      at += 2
    ) {
      items.push(u16(section, at));
    }
    return {
      id,
      kind: u8(section, row + SHOP_ROW.kind),
      items,
      name: name ?? `Shop ${id}`,
      locked: name === null,
    };
  });
}
