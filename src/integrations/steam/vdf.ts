/**
 * Valve's binary VDF. What isn't changed is written back byte for byte: numbers that the launcher has no use
 * for stay bytes, and text that isn't plain ASCII keeps its bytes beside it, since it may not be UTF-8 at all.
 */

export const MAP = 0;
export const STRING = 1;
export const INT32 = 2;
const FLOAT32 = 3;
const UINT64 = 7;
const END = 8;

/** Steam's own lists are three maps deep. */
const DEEPEST = 200;

export const DAMAGED = "Steam's shortcuts.vdf could not be read, so it was left as it is.";

/** Bytes as text, one character each: the form in which JavaScript searches and joins them fastest. */
type Binary = string;

export type Value =
  | { readonly type: typeof MAP; readonly value: Entry[] }
  | { readonly type: typeof STRING; readonly value: string; readonly raw?: Binary }
  | { readonly type: typeof INT32; readonly value: number }
  | { readonly type: typeof FLOAT32 | typeof UINT64; readonly value: Binary };

export type Entry = Value & { readonly key: string; readonly rawKey?: Binary };

const NOT_ASCII = /[^\0-\x7f]/;
const textOf = (raw: Binary): string => (NOT_ASCII.test(raw) ? Buffer.from(raw, "latin1").toString() : raw);
const binaryOf = (text: string): Binary => Buffer.from(text).toString("latin1");

export function parseVdf(bytes: Uint8Array): Entry[] {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const file: Binary = buffer.toString("latin1");
  let at = 0;

  function untilNul(): Binary {
    const end = file.indexOf("\0", at);
    if (end < 0) throw new Error(DAMAGED);
    const raw = file.slice(at, end);
    at = end + 1;
    return raw;
  }

  /** Passes over a value, and tells where it began. */
  function pass(length: number): number {
    at += length;
    if (at > file.length) throw new Error(DAMAGED);
    return at - length;
  }

  function readEntry(type: number | undefined, depth: number): Entry {
    const rawKey = untilNul();
    const key = textOf(rawKey);
    if (type === INT32) return { type, key, rawKey, value: buffer.readInt32LE(pass(4)) };
    if (type === MAP && depth < DEEPEST) return { type, key, rawKey, value: readMap(depth + 1) };
    if (type === STRING) {
      const raw = untilNul();
      return { type, key, rawKey, value: textOf(raw), raw };
    }
    if (type !== FLOAT32 && type !== UINT64) throw new Error(DAMAGED);
    return { type, key, rawKey, value: file.slice(pass(type === FLOAT32 ? 4 : 8), at) };
  }

  function readMap(depth: number): Entry[] {
    const entries: Entry[] = [];
    for (let type = buffer[at++]; type !== END; type = buffer[at++]) entries.push(readEntry(type, depth));
    return entries;
  }

  const root = readMap(0);
  if (at !== file.length) throw new Error(DAMAGED);
  return root;
}

export function serializeVdf(root: readonly Entry[]): Buffer {
  let out = Buffer.allocUnsafe(1024);
  let at = 0;

  /** Writes bytes, and leaves room for the few that frame an entry. */
  function put(raw: Binary): void {
    const needed = at + raw.length + 8;
    if (needed > out.length) out = Buffer.concat([out], needed * 2);
    for (let index = 0; index < raw.length; index++) out[at++] = raw.charCodeAt(index);
  }

  function putText(raw: Binary): void {
    put(raw);
    out[at++] = 0;
  }

  function putMap(entries: readonly Entry[]): void {
    for (const entry of entries) {
      out[at++] = entry.type;
      putText(entry.rawKey ?? binaryOf(entry.key));
      if (entry.type === MAP) putMap(entry.value);
      else if (entry.type === STRING) putText(entry.raw ?? binaryOf(entry.value));
      else if (entry.type === INT32) at = out.writeInt32LE(entry.value | 0, at);
      else put(entry.value);
    }
    put(String.fromCharCode(END));
  }

  putMap(root);
  return out.subarray(0, at);
}

/** Steam's versions spell their keys differently: `Exe`, `exe`. */
function indexOf(entries: readonly Entry[], key: string): number {
  const wanted = key.toLowerCase();
  return entries.findIndex((entry) => entry.key.toLowerCase() === wanted);
}

export const field = (entries: readonly Entry[], key: string): Entry | undefined =>
  entries[indexOf(entries, key)];

/** A field's text; empty when it is missing or something else. */
export function textField(entries: readonly Entry[], key: string): string {
  const entry = field(entries, key);
  return entry?.type === STRING ? entry.value : "";
}

/** An existing field keeps its place and its spelling, and its bytes when it has that value already. */
export function setField(entries: Entry[], key: string, next: Value): void {
  const index = indexOf(entries, key);
  const old = entries[index];
  if (!old) entries.push({ key, ...next });
  else if (old.type !== next.type || old.value !== next.value) {
    entries[index] = { key: old.key, rawKey: old.rawKey, ...next };
  }
}
