import { textOf } from "./values.ts";

/** The six characters that name a battle, co-op or trade room. Kept and sent bare, shown as KQ7-M2D. */

/** The digits, and the capitals without I, L, O and U. */
const CODE_ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

/** A co-op code, however it is spaced, or null; letters easily taken for digits count as those digits. */
export function parseCode(text: unknown): string | null {
  const code = textOf(text).toUpperCase().replace(/[\s-]/g, "").replace(/[IL]/g, "1").replace(/O/g, "0");
  return code.length === 6 && [...code].every((letter) => CODE_ALPHABET.includes(letter)) ? code : null;
}

/** A battle or trade room's code, which has at most one separator, in its middle; or null. */
export const parseRoomCode = (text: unknown): string | null =>
  /^[a-z0-9]{3}[-\s]?[a-z0-9]{3}$/i.test(textOf(text).trim()) ? parseCode(text) : null;

export const formatRoomCode = (code: string | null | undefined): string =>
  code ? `${code.slice(0, 3)}-${code.slice(3)}` : "";
