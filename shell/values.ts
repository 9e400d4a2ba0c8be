/**
 * Values on their way between the main process and a page. They cross as Electron's do (a structured
 * clone): typed arrays as typed arrays, functions not at all.
 */

/** Text of the value, and the bytes of its typed arrays, which are too big for text. */
export type Packed = { text: string; parts: Uint8Array[] };

const TAG = "$shell";
type Tagged = { [TAG]: string; value?: unknown; part?: number };

const ARRAYS = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};

const tagged = (kind: string, rest: Omit<Tagged, typeof TAG>): Tagged => ({ [TAG]: kind, ...rest });

/** Node.js cuts its small buffers out of shared ones of up to this size. */
const POOL = 64 * 1024;

function bytesOf(value: ArrayBufferView | ArrayBuffer): Uint8Array {
  if (!ArrayBuffer.isView(value)) return new Uint8Array(value);
  const { buffer, byteOffset, byteLength } = value;
  if (buffer.byteLength - byteLength > POOL) {
    throw new Error(`Electron would send all ${buffer.byteLength} bytes behind a view of ${byteLength}.`);
  }
  return new Uint8Array(buffer, byteOffset, byteLength);
}

function lift(value: unknown, parts: Uint8Array[]): unknown {
  if (value === null || typeof value === "string" || typeof value === "boolean") return value;
  if (typeof value === "number") {
    return Number.isFinite(value) ? value : tagged("number", { value: String(value) });
  }
  if (value === undefined) return tagged("undefined", {});
  if (typeof value === "bigint") return tagged("bigint", { value: String(value) });
  if (typeof value !== "object") throw new Error("An object could not be cloned.");
  if (Array.isArray(value)) return value.map((item) => lift(item, parts));
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) {
    const kind = Object.keys(ARRAYS).find((name) => value instanceof ARRAYS[name as keyof typeof ARRAYS]);
    return tagged(kind ?? "ArrayBuffer", { part: parts.push(bytesOf(value)) - 1 });
  }
  if (value instanceof Date) return tagged("Date", { value: lift(value.getTime(), parts) });
  if (value instanceof Map) return tagged("Map", { value: lift([...value], parts) });
  if (value instanceof Set) return tagged("Set", { value: lift([...value], parts) });
  if (value instanceof Error) return tagged("Error", { value: value.message });
  if (value instanceof Promise) throw new Error("An object could not be cloned.");
  const fields = Object.entries(value).map(([key, field]) => [key, lift(field, parts)]);
  return TAG in value ? tagged("fields", { value: fields }) : Object.fromEntries(fields);
}

function lower(value: unknown, parts: Uint8Array[]): unknown {
  if (value === null || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map((item) => lower(item, parts));
  if (!(TAG in value)) {
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, lower(field, parts)]));
  }
  const { [TAG]: kind, value: inner, part } = value as Tagged;
  if (part !== undefined) {
    // Each has a buffer of its own, as in Electron: the page may hand one on to a worker or a decoder.
    const { buffer } = parts[part]!.slice();
    return kind in ARRAYS ? new ARRAYS[kind as keyof typeof ARRAYS](buffer) : buffer;
  }
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(inner);
    case "bigint":
      return BigInt(inner as string);
    case "Date":
      return new Date(lower(inner, parts) as number);
    case "Map":
      return new Map(lower(inner, parts) as [unknown, unknown][]);
    case "Set":
      return new Set(lower(inner, parts) as unknown[]);
    case "Error":
      return new Error(inner as string);
    default:
      return Object.fromEntries(
        (inner as [string, unknown][]).map(([key, field]) => [key, lower(field, parts)]),
      );
  }
}

export function pack(value: unknown): Packed {
  const parts: Uint8Array[] = [];
  return { text: JSON.stringify(lift(value, parts)), parts };
}

export function unpack({ text, parts }: Packed): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(TAG) ? lower(value, parts) : value;
}

const aligned = (length: number): number => Math.ceil(length / 8) * 8;

/** One run of bytes: a table of lengths, the text, then each part on a multiple of eight. */
export function toBytes({ text, parts }: Packed): Uint8Array {
  const words = new TextEncoder().encode(text);
  const lengths = [words, ...parts].map((part) => part.length);
  const head = aligned(4 * (lengths.length + 1));
  const bytes = new Uint8Array(lengths.reduce((sum, length) => sum + aligned(length), head));
  new Uint32Array(bytes.buffer, 0, lengths.length + 1).set([lengths.length, ...lengths]);
  let at = head;
  for (const part of [words, ...parts]) {
    bytes.set(part, at);
    at += aligned(part.length);
  }
  return bytes;
}

export function fromBytes(bytes: Uint8Array): Packed {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const count = view.getUint32(0, true);
  let at = aligned(4 * (count + 1));
  const parts = Array.from({ length: count }, (_, index) => {
    const length = view.getUint32(4 * (index + 1), true);
    const part = bytes.subarray(at, at + length);
    at += aligned(length);
    return part;
  });
  return { text: new TextDecoder().decode(parts.shift()), parts };
}

const SEPARATOR = "\n";

/** The same as one text. Slower, but the page has no other way to send bytes. */
export function toText({ text, parts }: Packed): string {
  const encode = (bytes: Uint8Array): string => {
    const pieces: string[] = [];
    for (let at = 0; at < bytes.length; at += 0x8000) {
      pieces.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
    }
    return btoa(pieces.join(""));
  };
  return [text, ...parts.map(encode)].join(SEPARATOR);
}

export function fromText(whole: string): Packed {
  const [text = "", ...parts] = whole.split(SEPARATOR);
  return { text, parts: parts.map((part) => new Uint8Array(Buffer.from(part, "base64"))) };
}
