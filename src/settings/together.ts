import { recordOf } from "../rules/values.ts";

/** A co-op code's characters: the digits, and the capitals without I, L, O and U. */
export const CODE_ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";

/** The co-op code in a text, or null; letters easily taken for digits count as those digits. */
export function parseCode(text: unknown): string | null {
  if (typeof text !== "string") return null;
  const code = text.toUpperCase().replace(/[\s-]/g, "").replace(/[IL]/g, "1").replace(/O/g, "0");
  return code.length === 6 && [...code].every((letter) => CODE_ALPHABET.includes(letter)) ? code : null;
}

/** What the preferences remember of co-op: the last code joined, and whether hosted rooms are public. */
export function remembered(value: unknown): { code: string; listed: boolean } {
  const saved = recordOf(value);
  return { code: parseCode(saved.code) ?? "", listed: Boolean(saved.listed) };
}
