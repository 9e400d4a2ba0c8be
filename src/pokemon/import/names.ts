import { loadTransfer } from "../../generations/data-files.ts";
import { KNOWN } from "../handheld/gba-text.ts";

/** The later games' names, held to the characters that the game can show. */

const SPACE = 0x20;
const UNKNOWN = 0x3f;
/** The later games', and the GBA's. */
const [CURLY_APOSTROPHE, APOSTROPHE] = [0x2019, 0x27];
const [MALE, FEMALE] = [0x2642, 0x2640];
const GENDER_SIGNS = new Map([
  [0x246d, MALE],
  [0xe08e, MALE],
  [0x246e, FEMALE],
  [0xe08f, FEMALE],
]);

function shown(unit: number): number {
  if (/\s/.test(String.fromCharCode(unit))) return SPACE;
  if (unit === CURLY_APOSTROPHE) return APOSTROPHE;
  return KNOWN.has(unit) || (unit >= 0x20 && unit <= 0x7e) ? unit : UNKNOWN;
}

const dsLetter = (code: number): string => loadTransfer().text[code] ?? "?";

/** Pal Park keeps a GBA name's space as 0. */
export const dsText = (codes: readonly number[]): number[] =>
  codes.map((code) => (code ? shown(dsLetter(code).charCodeAt(0)) : SPACE));

export const unicodeText = (codes: readonly number[]): number[] =>
  codes.map((code) => shown(GENDER_SIGNS.get(code) ?? code));

/** A trainer's or a box's name, which only the launcher shows. */
export const dsTitle = (codes: readonly number[]): string => codes.map(dsLetter).join("").trim();
export const unicodeTitle = (codes: readonly number[]): string =>
  String.fromCharCode(...unicodeText(codes)).trim();
