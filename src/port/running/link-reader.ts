/** The form of what the launcher and a running game tell each other: lines, each with a block of bytes or none. */

/** Fewer bytes than this stand in a line. */
export const LINE_MAX = 1024;
/** Ample for a whole save, which is below 1 MB. */
export const DATA_MAX = 64 * 1024 * 1024;

const LF = 0x0a;
const CR = 0x0d;

export type LinkMessage = {
  verb: string;
  fields: ReadonlyMap<string, string>;
  /** The line as it was read. */
  line: string;
  data: Buffer;
};

export type LinkFields = Readonly<Record<string, string | number>>;

/** One line with its end. Values hold neither blanks nor line ends; the fields keep their order. */
export function formatLine(verb: string, fields: LinkFields = {}, size = 0): Buffer {
  const words = [verb, ...Object.entries(fields).map(([key, value]) => `${key}=${value}`)];
  if (size > 0) words.push(`bytes=${size}`);
  // Looked at as bytes: a letter outside Latin-1 can become a line end on the way there.
  const line = Buffer.from(words.join(" "), "latin1");
  if (line.length >= LINE_MAX || line.includes(LF) || line.includes(CR)) {
    throw new Error("A launcher link line can't be sent like that.");
  }
  return Buffer.concat([line, Buffer.of(LF)]);
}

export function parseLine(line: string): Pick<LinkMessage, "verb" | "fields"> {
  const [verb = "", ...words] = line.split(" ").filter(Boolean);
  const fields = new Map<string, string>();
  for (const word of words) {
    const at = word.indexOf("=");
    if (at > 0) fields.set(word.slice(0, at), word.slice(at + 1));
  }
  return { verb, fields };
}

/** The size of the data after a line, or null for one that can't be. */
function dataSize(fields: LinkMessage["fields"], most: number): number | null {
  const text = fields.get("bytes") || "0";
  const size = /^\d+$/.test(text) ? Number(text) : Number.NaN;
  return size <= most ? size : null;
}

/**
 * Takes a stream apart into messages. Each push gives null, or why the stream is broken: then nothing more
 * is read. A message's data is joined once, when all of it is there; `most` says how much it may be now.
 */
export function createReader(
  deliver: (message: LinkMessage) => void,
  most = () => DATA_MAX,
): (chunk: Buffer) => string | null {
  let broken: string | null = null;
  /** The start of a line whose end hasn't come. */
  let started: Buffer = Buffer.alloc(0);
  let awaited: { message: Omit<LinkMessage, "data">; parts: Buffer[]; missing: number } | null = null;

  /** Both take what they need and give the rest, or null when there isn't enough. */
  function takeData(wanted: NonNullable<typeof awaited>, bytes: Buffer): Buffer | null {
    const part = bytes.subarray(0, wanted.missing);
    wanted.parts.push(part);
    wanted.missing -= part.length;
    if (wanted.missing) return null;
    awaited = null;
    deliver({ ...wanted.message, data: Buffer.concat(wanted.parts) });
    return bytes.subarray(part.length);
  }

  function takeLine(bytes: Buffer): Buffer | null {
    const end = bytes.indexOf(LF);
    if ((end < 0 ? started.length + bytes.length : started.length + end) >= LINE_MAX) {
      broken = "line too long";
      return null;
    }
    if (end < 0) {
      started = Buffer.concat([started, bytes]);
      return null;
    }
    const line = Buffer.concat([started, bytes.subarray(0, end)])
      .toString("latin1")
      .replace(/\r$/, "");
    started = Buffer.alloc(0);
    if (line) takeMessage(line);
    return broken ? null : bytes.subarray(end + 1);
  }

  function takeMessage(line: string): void {
    const message = { ...parseLine(line), line };
    const size = dataSize(message.fields, most());
    if (size === null) broken = "bad bytes=";
    else if (size) awaited = { message, parts: [], missing: size };
    else deliver({ ...message, data: Buffer.alloc(0) });
  }

  return (chunk) => {
    let rest: Buffer | null = chunk;
    while (!broken && rest?.length) rest = awaited ? takeData(awaited, rest) : takeLine(rest);
    return broken;
  };
}
