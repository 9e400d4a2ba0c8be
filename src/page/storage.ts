/** What the page remembers by itself, also over a restart. Without storage it goes by the defaults. */
import { oneOf } from "../rules/values.ts";

export function recall(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null forgets it. */
export function remember(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // It holds until the page closes.
  }
}

/** One of the choices; the first is the default. */
export const remembered = <const Choice extends string>(key: string, choices: readonly Choice[]): Choice =>
  oneOf(choices, recall(key), choices[0]!);
