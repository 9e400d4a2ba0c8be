/** The checks of a `pokemon.json`'s values. Each failure is a sentence that names the field. */
import { type AnyRecord, isRecord } from "../../rules/values.ts";

/** A stranger's value, short enough for a sentence. */
function quoted(value: unknown): string {
  const text = JSON.stringify(value) ?? "nothing";
  return text.length > 40 ? `${text.slice(0, 39)}…` : text;
}

export function bad(field: string, rule: string): never {
  throw new Error(`"${field}" ${rule}.`);
}

export const unknownName = (field: string, value: unknown, what: string): never =>
  bad(field, `names ${quoted(value)}, which isn't ${what}`);

export function within(field: string, value: unknown, low: number, high: number): number {
  if (typeof value === "number" && value >= low && value <= high) return value;
  return bad(field, `must be a number from ${low} to ${high}`);
}

export function whole(field: string, value: unknown, low: number, high: number): number {
  if (typeof value === "number" && Number.isInteger(value) && value >= low && value <= high) return value;
  return bad(field, `must be a whole number from ${low} to ${high}`);
}

export function list(field: string, value: unknown, least: number, most: number): readonly unknown[] {
  if (Array.isArray(value) && value.length >= least && value.length <= most) return value;
  return bad(field, `must be a list of ${least ? `${least} to` : "at most"} ${most}`);
}

export function text(field: string, value: unknown, most: number): string {
  if (typeof value !== "string") return bad(field, "must be a text");
  // The game takes U+FFFF for the start of a command.
  return value
    .replace(/[\p{Cc}\uffff]/gu, " ")
    .trim()
    .slice(0, most);
}

/** A mistyped key would otherwise change nothing, and say nothing. Keys beginning "_" are the author's notes. */
export function record(field: string, value: unknown, keys: readonly string[]): AnyRecord {
  if (!isRecord(value)) return bad(field, "must be an object, in { }");
  const other = Object.keys(value).find((key) => !keys.includes(key) && !key.startsWith("_"));
  return other === undefined ? value : bad(field, `has no field ${quoted(other)}`);
}
