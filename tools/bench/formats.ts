/** How fast the player's disc is read. */
import fs, { mkdtempSync, rmSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import * as path from "node:path";
import { deflateRawSync, inflateRawSync } from "node:zlib";
import { withDisc } from "../../src/formats/disc.ts";
import { decode, GX, textureSize } from "../../src/formats/gx-texture.ts";
import { lzss } from "../../src/formats/lzss.ts";
import { dice, join } from "../../world/bytes.ts";
import { writeDisc } from "../../world/disc.ts";
import { lzssStream } from "../../world/fsys.ts";
import { messageBytes } from "../../world/messages.ts";
import type { Row } from "./row.ts";

/** The least time of many runs, in milliseconds: the one least disturbed by the rest of the computer. */
function fastest(run: () => void, runs = 40): number {
  let least = Number.POSITIVE_INFINITY;
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    run();
    least = Math.min(least, performance.now() - start);
  }
  return least;
}

/** Half rows that repeat with small changes, as the games' tables do, and half texts. */
function tablesAndTexts(size: number): Uint8Array {
  const roll = dice(1);
  const row = Uint8Array.from({ length: 0x11c }, () => (roll(3) ? 0 : roll(256)));
  const rows = Uint8Array.from({ length: size / 2 }, (_, i) => {
    if (!roll(12)) row[i % row.length] = roll(256);
    return row[i % row.length]!;
  });
  const words = Array.from({ length: 2000 }, () =>
    String.fromCharCode(...Array.from({ length: 2 + roll(8) }, () => 97 + roll(26))),
  );
  let text = "";
  while (text.length < size / 4) text += `${words[Math.min(roll(2000), roll(2000))]} `;
  return join(rows, messageBytes(text).subarray(0, size / 2));
}

export function unpacking(): Row[] {
  const data = tablesAndTexts(1 << 20);
  const packed = lzssStream(data);
  const deflated = deflateRawSync(data);
  const ours = fastest(() => lzss(packed));
  const theirs = fastest(() => inflateRawSync(deflated));
  return [
    { name: "Unpacking 1 MB of tables and texts, against zlib's inflate", value: ours / theirs, goal: 1 },
  ];
}

export function textures(): Row[] {
  const roll = dice(2);
  const side = 512;
  const source = Uint8Array.from({ length: textureSize(GX.RGBA8, side, side) }, () => roll(256));
  const palette = source.subarray(0, 32768);
  const pixels = new Uint8Array(side * side * 4);
  const copying = fastest(() => pixels.slice(), 200);
  return Object.entries(GX).map(([name, format]) => ({
    name: `Decoding a ${name} texture, against copying its pixels`,
    value: fastest(() => decode(format, side, side, source, palette)) / copying,
    goal: 25,
  }));
}

/** Counts the bytes that all of Node's synchronous reads take while `run` runs. */
function bytesRead(run: () => void): number {
  const { readSync } = fs;
  let total = 0;
  fs.readSync = ((...args: Parameters<typeof readSync>) => {
    const read = readSync(...args);
    total += read;
    return read;
  }) as typeof readSync;
  syncBuiltinESMExports();
  try {
    run();
  } finally {
    fs.readSync = readSync;
    syncBuiltinESMExports();
  }
  return total;
}

export function discReads(): Row[] {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-disc-"));
  try {
    const files = Object.fromEntries(
      Array.from({ length: 3000 }, (_, i) => [`pkx_${i}.fsys`, new Uint8Array(64)]),
    );
    const image = writeDisc(path.join(folder, "full.iso"), { files, size: 1_459_978_240 });
    const read = bytesRead(() => withDisc(image, (disc) => disc.file("pkx_2999.fsys")));
    if (!read) throw new Error("No read was counted.");
    return [
      {
        name: "Opening a full disc and reading one file, in MB read beside it",
        value: (read - 64) / 1e6,
        goal: 1,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

export const formats = (): Row[] => [...unpacking(), ...textures(), ...discReads()];
