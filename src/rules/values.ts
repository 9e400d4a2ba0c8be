/** Reading values from records that come from outside: saved files, the page, a room. */

export type AnyRecord = Readonly<Record<string, unknown>>;

export const isRecord = (value: unknown): value is AnyRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const recordOf = (value: unknown): AnyRecord => (isRecord(value) ? value : {});

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** The number a value stands for, as saved settings count it: an empty text and null are 0. NaN for none. */
export function numberOf(value: unknown): number {
  if (value === null) return 0;
  return ["number", "string", "boolean"].includes(typeof value) ? Number(value) : Number.NaN;
}

export const oneOf = <const T>(choices: readonly T[], value: unknown, fallback: T): T =>
  choices.includes(value as T) ? (value as T) : fallback;

export const wholeWithin = (value: unknown, low: number, high: number, fallback: number): number =>
  Number.isInteger(value) && (value as number) >= low && (value as number) <= high
    ? (value as number)
    : fallback;
