/** How fast the player's disc is read. */
import fs, { mkdtempSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import * as path from "node:path";
import { deflateRawSync, inflateRawSync } from "node:zlib";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { lzss } from "../../src/formats/disc/lzss.ts";
import { songRenderer } from "../../src/formats/sound/xd-songs.ts";
import { decode, GX, textureSize } from "../../src/formats/textures/gx-texture.ts";
import { block, dice, join } from "../../world/bytes.ts";
import { assembleDisc } from "../../world/discs/assemble.ts";
import { writeDisc } from "../../world/discs/disc.ts";
import { lzssStream } from "../../world/discs/fsys.ts";
import { messageBytes } from "../../world/discs/messages.ts";
import { xdStreams } from "../../world/sound/streams.ts";
import { type Row, took } from "../measuring.ts";

/** A third each of what the discs' archives hold: rows that repeat with small changes, texts and coordinates. */
function discLike(size: number): Uint8Array {
  const roll = dice(1);
  // A multiple of four, so the loop of four-byte coordinates ends exactly at the block's end. For
  // 1,048,576 bytes this gives 349,524, and three such parts come to 1,048,572, four bytes short
  // of the size asked for.
  const part = Math.floor(size / 12) * 4;
  const row = Uint8Array.from({ length: 0x11c }, () => (roll(3) ? 0 : roll(256)));
  // The row of 284 bytes is changed in place about once in twelve bytes, so a change stays in the
  // later repetitions. Neighbouring rows then differ in roughly 24 bytes, which leaves long
  // matches for a packer to find.
  const rows = Uint8Array.from({ length: part }, (_, i) => {
    if (!roll(12)) row[i % row.length] = roll(256);
    return row[i % row.length]!;
  });
  const letter = () => String.fromCharCode(97 + roll(26));
  const words = Array.from({ length: 2000 }, () => Array.from({ length: 2 + roll(8) }, letter).join(""));
  let text = "";
  // The lower of two rolls favours the front of the word list, so some words come up far more
  // often than others, as in real text. The surplus is cut off when the parts are joined.
  while (text.length < part / 2) text += `${words[Math.min(roll(2000), roll(2000))]} `;
  const coordinates = block(part);
  // The sine gives steps of a hundredth between -10 and 10, and the roll adds quarters up to 2.25,
  // so neighbouring floats are close but seldom equal.
  for (let i = 0; i < part; i += 4)
    coordinates.f32(i, Math.round(Math.sin(i / 200) * 1000) / 100 + roll(10) / 4);
  return join(rows, messageBytes(text).subarray(0, part), coordinates.bytes);
}

/** The least times of two ways, taken in turns so that whatever else the computer does slows both. */
function against(ours: () => void, theirs: () => void): number {
  let [a, b] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let i = 0; i < 300; i++) {
    a = Math.min(a, took(ours));
    b = Math.min(b, took(theirs));
  }
  // Below 1 our way is the faster one.
  return a / b;
}

function unpacking(): Row[] {
  const data = discLike(1 << 20);
  // Both packed forms are made before the clock starts, so the comparison covers unpacking alone.
  const packed = lzssStream(data);
  const deflated = deflateRawSync(data);
  const value = against(
    () => lzss(packed),
    () => inflateRawSync(deflated),
  );
  return [{ name: "Unpacking 1 MB of an archive, against zlib's inflate", value, goal: 1 }];
}

function textures(): Row[] {
  const roll = dice(2);
  const side = 512;
  // Sized for RGBA8 with its four bytes a texel, so the formats with fewer bits a texel find
  // enough data in the same bytes. The palette is a view onto their start, not a copy.
  const source = Uint8Array.from({ length: textureSize(GX.RGBA8, side, side) }, () => roll(256));
  const palette = source.subarray(0, 32768);
  const pixels = new Uint8Array(side * side * 4);
  return Object.entries(GX).map(([name, format]) => ({
    name: `Decoding a texture in ${name}, against copying its pixels`,
    value: against(
      () => decode(format, side, side, source, palette),
      () => pixels.slice(),
    ),
    goal: 25,
  }));
}

/** Counts the bytes that all of Node's synchronous reads take while `run` runs. */
function bytesRead(run: () => void): number {
  const { readSync } = fs;
  let total = 0;
  // The wrapper adds what a read returned, not what it asked for, since a read near the end of a
  // file can be shorter.
  fs.readSync = ((...args: Parameters<typeof readSync>) => {
    const read = readSync(...args);
    total += read;
    return read;
  }) as typeof readSync;
  // Replacing the property changes the default export alone. Modules that imported readSync by
  // name see the wrapper only after this call, and the original only after the same call in the
  // finally block, which runs even when `run` throws.
  syncBuiltinESMExports();
  try {
    run();
  } finally {
    fs.readSync = readSync;
    syncBuiltinESMExports();
  }
  return total;
}

function discReads(): Row[] {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-disc-"));
  const files = Object.fromEntries(
    Array.from({ length: 3000 }, (_, i) => [`pkx_${i}.fsys`, new Uint8Array(64)]),
  );
  const image = writeDisc(path.join(folder, "full.iso"), { files, size: 1_459_978_240 });
  const read = bytesRead(() => withDisc(image, (disc) => disc.file("pkx_2999.fsys")));
  // Reads that went past the wrapper would leave zero here, and the row would then meet its goal
  // without having measured anything.
  if (!read) throw new Error("No read was counted.");
  return [
    {
      name: "Opening a full disc and reading one file, in MB read beside it",
      value: (read - 64) / 1e6,
      goal: 1,
    },
  ];
}

function songs(): Row[] {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-song-"));
  const [rate, seconds] = [32000, 60];
  // A sawtooth from -8 to 7 that repeats every 16 samples, 1,920,000 samples long and used for
  // both channels.
  const channel = Array.from({ length: rate * seconds }, (_, i) => (i % 16) - 8);
  const song = xdStreams([
    { file: "stm_bgm_long.fsys", number: 1, sounds: [[1, { channels: [channel, channel], rate }]] },
  ]);
  const image = path.join(folder, "xd.iso");
  fs.writeFileSync(image, assembleDisc("xd", [song]));
  // The renderer is made once, outside the clock. Milliseconds divided by seconds are thousandths
  // of the length: 300 ms for 60 seconds gives 5, just the goal.
  const value = withDisc(image, (disc) => {
    const { render } = songRenderer(disc);
    return Math.min(...Array.from({ length: 5 }, () => took(() => render(1)))) / seconds;
  });
  return [{ name: "Rendering a song, in thousandths of its length", value, goal: 5 }];
}

export const formats = (): Row[] => [...unpacking(), ...textures(), ...discReads(), ...songs()];
