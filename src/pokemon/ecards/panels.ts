/*
 * Walks the series records packed one after another in a fixed region of a save, and gives for
 * each series number a function that tells whether one place was won. The walk ends at a record
 * that starts with zero, at one with more levels, rows or columns than allowed, or at the region's
 * end. Those functions read views of the given bytes, not copies.
 */
import { u8, u16 } from "../../formats/bytes.ts";

/** What a Colosseum save notes of the card battles: for each series, a panel of places for each level. */

type Won = (level: number, row: number, column: number) => boolean;

const GRID = { at: 0x9a24, size: 0x4000 };
const HEADER = { size: 0x24, series: 0x1a, levels: 0x1b, rows: 0x1c, columns: 0x1d };
const MOST = { levels: 3, rows: 6, columns: 5 };
const LEVEL_HEADER = 0x76;
const PLACE = { size: 0x10, won: 0xc };

/** By series. */
export function panels(plain: Uint8Array | undefined): Map<number, Won> {
  const found = new Map<number, Won>();
  let area = plain?.subarray(GRID.at, GRID.at + GRID.size);
  if (area?.length !== GRID.size) return found;
  while (area.length >= HEADER.size && u16(area, 0) !== 0) {
    const levels = u8(area, HEADER.levels);
    const rows = u8(area, HEADER.rows);
    const columns = u8(area, HEADER.columns);
    if (levels > MOST.levels || rows > MOST.rows || columns > MOST.columns) break;
    // With 6 rows and 5 columns a level takes 0x76 + 30 * 0x10 = 598 bytes.
    const levelSize = LEVEL_HEADER + rows * columns * PLACE.size;
    const record: Uint8Array = area.subarray(0, HEADER.size + levels * levelSize);
    found.set(u8(area, HEADER.series), (level, row, column) => {
      // An unchecked column would run on into the next row. A level past the last lies beyond the
      // record and reads as not won.
      if (row < 0 || row >= rows || column < 0 || column >= columns) return false;
      const place = HEADER.size + level * levelSize + LEVEL_HEADER + (row * columns + column) * PLACE.size;
      return Boolean(record[place + PLACE.won]);
    });
    area = area.subarray(record.length);
  }
  return found;
}
