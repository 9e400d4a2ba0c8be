import { dataView, u16 } from "../../formats/bytes.ts";
import { COMMAND } from "../../rules/short-text.ts";
import { NAME_UNITS } from "../layouts.ts";

/** Names in a save: UTF-16 units up to a zero, after which lies whatever the console had in memory. */

export function readName(bytes: Uint8Array, at: number, most: number = NAME_UNITS): string {
  const units: number[] = [];
  for (let i = 0; i < most; i++) {
    const unit = u16(bytes, at + i * 2);
    if (!unit) break;
    units.push(unit);
  }
  return String.fromCharCode(...units);
}

/** Whether what stands in a name's room is one: the games copy it up to its zero, and run a command in it. */
export const isSoundName = (text: string): boolean => text.length <= NAME_UNITS && !text.includes(COMMAND);

/** A name's whole room: its units, then zeros. */
export const unitsOf = (name: string): number[] =>
  Array.from({ length: NAME_UNITS + 1 }, (_, i) => (i < NAME_UNITS && name.charCodeAt(i)) || 0);

export function textOfUnits(units: readonly number[]): string {
  const end = units.indexOf(0);
  return String.fromCharCode(...units.slice(0, end < 0 ? NAME_UNITS : Math.min(end, NAME_UNITS)));
}

export function writeName(bytes: Uint8Array, at: number, name: string): void {
  const data = dataView(bytes);
  for (const [i, unit] of unitsOf(name).entries()) data.setUint16(at + i * 2, unit);
}
