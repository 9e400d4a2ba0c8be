/** Writes pixels as a PNG file. */
import { crc32, deflateSync } from "node:zlib";

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

/** Whether bytes are a PNG file from its header to its end, every chunk with its true checksum. */
export function isWholePng(bytes: Buffer): boolean {
  if (!SIGNATURE.every((byte, at) => bytes[at] === byte)) return false;
  const types: string[] = [];
  let at = SIGNATURE.length;
  while (at + 12 <= bytes.length) {
    const end = at + 8 + bytes.readUInt32BE(at);
    if (end + 4 > bytes.length || crc32(bytes.subarray(at + 4, end)) !== bytes.readUInt32BE(end))
      return false;
    types.push(bytes.toString("latin1", at + 4, at + 8));
    at = end + 4;
  }
  return at === bytes.length && types[0] === "IHDR" && types.includes("IDAT") && types.at(-1) === "IEND";
}

function chunk(type: string, body: Uint8Array): Buffer {
  const bytes = Buffer.alloc(body.length + 12);
  bytes.writeUInt32BE(body.length, 0);
  bytes.write(type, 4, "latin1");
  bytes.set(body, 8);
  bytes.writeUInt32BE(crc32(bytes.subarray(4, body.length + 8)), body.length + 8);
  return bytes;
}

/** Four bytes a pixel, rows from the top; pixels that `rgba` lacks are transparent. `level` is zlib's. */
export function png(width: number, height: number, rgba: Uint8Array, level = 6): Buffer {
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  const row = width * 4;
  const rows = new Uint8Array(height * (row + 1));
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * row, (y + 1) * row), y * (row + 1) + 1);
  return Buffer.concat([
    Buffer.from(SIGNATURE),
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows, { level })),
    chunk("IEND", new Uint8Array()),
  ]);
}

const DATA_URL = "data:image/png;base64,";

export const pngUrl = (bytes: Buffer): string => DATA_URL + bytes.toString("base64");

/** The bytes of a PNG data URL; null for any other text. */
export const pngUrlBytes = (url: string): Buffer | null =>
  url.startsWith(DATA_URL) ? Buffer.from(url.slice(DATA_URL.length), "base64") : null;
