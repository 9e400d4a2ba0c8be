import { readFileSync } from "node:fs";
import { type AnyRecord, isRecord } from "../rules/values.ts";

/** The record that a JSON file holds; null when it can't be read or holds something else. */
export function readRecord(file: string): AnyRecord | null {
  try {
    const content: unknown = JSON.parse(readFileSync(file, "utf8"));
    return isRecord(content) ? content : null;
  } catch {
    return null;
  }
}
