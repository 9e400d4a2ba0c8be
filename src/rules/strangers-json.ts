import { type AnyRecord, recordOf } from "./values.ts";

/** Twice what any message or replay has. */
const DEEPEST = 16;

function cutBelow(value: unknown, depth: number): void {
  if (typeof value !== "object" || value === null) return;
  for (const [key, inner] of Object.entries(value)) {
    if (depth > 1) cutBelow(inner, depth - 1);
    else Reflect.set(value, key, null);
  }
}

/**
 * The record in a stranger's text; an empty one when there is none. Any depth parses, but copying or writing
 * a deep one overflows the stack, so what lies too deep is dropped.
 */
export function recordIn(text: string): AnyRecord {
  try {
    const record = recordOf(JSON.parse(text));
    cutBelow(record, DEEPEST);
    return record;
  } catch {
    return {};
  }
}
