/** What the page remembers by itself. Without storage it goes by the defaults. */
import { oneOf } from "../../rules/values.ts";

/** One of the choices; the first is the default. */
export function remembered<const Choice extends string>(key: string, choices: readonly Choice[]): Choice {
  try {
    return oneOf(choices, localStorage.getItem(key), choices[0]!);
  } catch {
    return choices[0]!;
  }
}

export function remember(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // It holds until the page closes.
  }
}
