import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { inflateRaw } from "node:zlib";

/** Reads ordinary zip archives: one file, no ZIP64, no encryption, entries stored or deflated. */

type ZipEntry = { name: string; method: number; packedSize: number; size: number; offset: number };

type Directory = {
  entries: ZipEntry[];
  /** False when the list of entries breaks off. */
  whole: boolean;
};

const END = Buffer.from("PK\x05\x06", "latin1");
const ENTRY = 0x02014b50;
const LOCAL = 0x04034b50;
const END_BYTES = 22;
const ENTRY_BYTES = 46;
const LOCAL_BYTES = 30;

const inflate = promisify(inflateRaw);
const view = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** The archive's entries, or null for no zip file. The end record lies at most `reach` bytes before its place. */
export function zipDirectory(archive: Uint8Array, reach = Number.POSITIVE_INFINITY): Directory | null {
  const bytes = view(archive);
  const last = bytes.length - END_BYTES;
  const end = last < 0 ? -1 : bytes.lastIndexOf(END, last);
  if (end < 0 || last - end > reach) return null;

  const entries: ZipEntry[] = [];
  const count = bytes.readUInt16LE(end + 10);
  let at = bytes.readUInt32LE(end + 16);
  for (let n = 0; n < count; n++) {
    if (at + ENTRY_BYTES > bytes.length || bytes.readUInt32LE(at) !== ENTRY) return { entries, whole: false };
    const [name = 0, extra = 0, comment = 0] = [28, 30, 32].map((field) => bytes.readUInt16LE(at + field));
    entries.push({
      name: bytes.toString("utf8", at + ENTRY_BYTES, at + ENTRY_BYTES + name),
      method: bytes.readUInt16LE(at + 10),
      packedSize: bytes.readUInt32LE(at + 20),
      size: bytes.readUInt32LE(at + 24),
      offset: bytes.readUInt32LE(at + 42),
    });
    at += ENTRY_BYTES + name + extra + comment;
  }
  return { entries, whole: true };
}

/** An entry's content; "damaged" when it isn't where the directory says, "unreadable" when it can't be unpacked. */
export async function zipContent(
  archive: Uint8Array,
  { method, packedSize, size, offset }: ZipEntry,
): Promise<Uint8Array | "damaged" | "unreadable"> {
  const bytes = view(archive);
  if (offset + LOCAL_BYTES > bytes.length || bytes.readUInt32LE(offset) !== LOCAL) return "damaged";
  const start = offset + LOCAL_BYTES + bytes.readUInt16LE(offset + 26) + bytes.readUInt16LE(offset + 28);
  const packed = bytes.subarray(start, start + packedSize);
  if (packed.length !== packedSize) return "damaged";
  if (method !== 0 && method !== 8) return "unreadable";
  try {
    // An entry can't unpack to more than it says.
    const content = method ? await inflate(packed, { maxOutputLength: Math.max(1, size) }) : packed;
    return content.length === size ? content : "unreadable";
  } catch {
    return "unreadable";
  }
}

/** One file of an archive on disk. */
export async function unzipEntry(archive: string, name: string): Promise<Uint8Array> {
  const bytes = await readFile(archive);
  const directory = zipDirectory(bytes);
  if (!directory) throw new Error("The archive is not a zip file.");
  const entry = directory.entries.find((candidate) => candidate.name === name);
  const content = entry ? await zipContent(bytes, entry) : "damaged";
  if (content === "damaged") throw new Error(`The archive has no ${name}.`);
  if (content === "unreadable") throw new Error(`Could not unpack ${name}.`);
  return content;
}
