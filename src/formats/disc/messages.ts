/** The games' texts: tables of UTF-16 messages by id. */
import { u16, u32 } from "../bytes.ts";
import { MESSAGES } from "./game-tables.ts";

const CONTROL = 0xffff;
const NEW_LINE = 0;
const MOST_CONTROLS = 500;

/** The text that begins at `at`, in at most `limit` code units. A new line of the game's box reads as a space. */
export function messageText(data: Uint8Array, at: number, limit = 200): string {
  let text = "";
  // Damaged data may be control codes without end, which add nothing to the text.
  const end = Math.min(data.length, at + limit * 2 + MOST_CONTROLS * 3);
  for (let next = at; next + 1 < end && text.length < limit; next += 2) {
    const unit = u16(data, next);
    if (!unit) break;
    if (unit !== CONTROL) {
      text += String.fromCharCode(unit);
      continue;
    }
    if (data[next + 2] === NEW_LINE && text && !/[ -]$/.test(text)) text += " ";
    next++;
  }
  return text.trim();
}

/** Where each text of the tables at these places begins; the first text of an id holds. */
function messagePlaces(data: Uint8Array, tables: readonly number[]): Map<number, number> {
  const places = new Map<number, number>();
  for (const start of tables) {
    const rows = u16(data, start + 4);
    for (let row = start + 0x10; row < start + 0x10 + rows * 8; row += 8) {
      const id = u32(data, row);
      const text = u32(data, row + 4);
      if (!places.has(id)) places.set(id, start + text);
    }
  }
  return places;
}

/** Every text of the tables at these places by its id. */
export function readMessages(
  data: Uint8Array,
  limit = 200,
  tables: readonly number[] = MESSAGES,
): Map<number, string> {
  const messages = new Map<number, string>();
  for (const [id, at] of messagePlaces(data, tables)) messages.set(id, messageText(data, at, limit));
  return messages;
}

/** A lookup of messages as names are shown, empty where there is none. It reads only those that are asked for. */
export function messageNames(data: Uint8Array, tables: readonly number[] = MESSAGES): (id: number) => string {
  const places = messagePlaces(data, tables);
  return (id) => {
    const at = places.get(id);
    return at === undefined ? "" : displayName(messageText(data, at));
  };
}

/** A name in the game's capitals as it is shown: MR. MIME is Mr. Mime, HO-OH Ho-Oh, but TM10 stays and HP UP is HP Up. */
export const displayName = (text: string): string =>
  text
    .toLowerCase()
    .replace(/(?<=^|[\s.-])\p{L}/gu, (letter) => letter.toUpperCase())
    .replace(/\b(?:[TH]m(?=\d)|[HP]p\b)/g, (word) => word.toUpperCase());

/** Where a message's text begins, for whoever needs its control codes; null when no table has it. */
export function messagePlace(data: Uint8Array, tables: readonly number[], id: number): number | null {
  for (const start of tables) {
    const end = start + 0x10 + u16(data, start + 4) * 8;
    for (let row = start + 0x10; row < end; row += 8)
      if (u32(data, row) === id) return start + u32(data, row + 4);
  }
  return null;
}
