/** The games' message tables. */
import { block, join } from "../bytes.ts";

/** Starts a new line of the game's text box. */
export const NEW_LINE = "\uffff\0";

/** A text as the disc holds it. A control code is U+FFFF and one character for its single byte. */
export function messageBytes(text: string): Uint8Array<ArrayBuffer> {
  const bytes: number[] = [];
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    bytes.push(unit >> 8, unit & 255);
    if (unit === 0xffff) bytes.push(text.charCodeAt(++i));
  }
  return join(bytes, [0, 0]);
}

export function messageTable(
  messages: Iterable<readonly [id: number, text: string]>,
): Uint8Array<ArrayBuffer> {
  const rows = [...messages].map(([id, text]) => ({ id, bytes: messageBytes(text) }));
  const head = block(0x10 + rows.length * 8).u16(4, rows.length);
  let at = head.bytes.length;
  for (const [i, { id, bytes }] of rows.entries()) {
    head.u32(0x10 + i * 8, id, at);
    at += bytes.length;
  }
  return join(head.bytes, ...rows.map(({ bytes }) => bytes));
}
