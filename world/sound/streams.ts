/** XD's songs and cries: streams, and the tables that lead to them. */
import { block, join } from "../bytes.ts";
import type { DiscPart } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { adpcm, PREDICTORS, type Samples } from "./adpcm.ts";

export type StreamParts = {
  channels: Samples[];
  rate?: number;
  count?: number;
  /** The number of channels it claims. */
  claimed?: number;
  /** Bytes of one channel's turn. */
  blockSize?: number;
  loop?: { flag?: number; start: number; end?: number };
};

/** A stream's two entries: its header and its data. */
export function stream(parts: StreamParts): { head: Uint8Array; data: Uint8Array } {
  const { channels, rate = 32000, blockSize = 0x20, loop } = parts;
  const frames = channels.map((samples) => adpcm(samples));
  const longest = Math.max(...frames.map(({ length }) => length));
  const head = block(0xc0)
    .text(0, "I_SF")
    .u32(0x08, rate, parts.count ?? channels[0]!.length)
    .u16(0x40, ...PREDICTORS)
    .u16(0x80, ...PREDICTORS)
    .u32(0x14, parts.claimed ?? channels.length, blockSize)
    .u32(0x1c, loop ? (loop.flag ?? 1) : 0, loop?.start ?? 0, loop?.end ?? longest * 2 - 1);
  const blocks: Uint8Array[] = [];
  for (let at = 0; at < longest; at += blockSize) {
    for (const bytes of frames)
      blocks.push(block(blockSize).put(0, bytes.subarray(at, at + blockSize)).bytes);
  }
  return { head: head.bytes, data: join(...blocks) };
}

type StreamArchive = {
  /** The disc file, "stm_bgm_title.fsys". */
  file: string;
  number: number;
  /** The number in the disc's list of archives, when it has another there. */
  listed?: number;
  /** Sound ids with their streams. One stream alone is found by type, several by entry id. */
  sounds: [sound: number, parts: StreamParts][];
};

/** `songs` are the sound ids of the game's own list of songs; `firstRow` is the first of the streams' rows. */
export function xdStreams(
  archives: StreamArchive[],
  { songs = [], firstRow = 1 }: { songs?: number[]; firstRow?: number } = {},
): DiscPart {
  const places: [number, Uint8Array][] = [[0x4bffc, block(songs.length * 2).u16(0, ...songs).bytes]];
  const files: Record<string, Uint8Array> = {};
  let row = firstRow;
  for (const { file, number, listed = number, sounds } of archives) {
    const entries = sounds.flatMap(([sound, parts]) => {
      const { head, data } = stream(parts);
      const id = 0x5000 + (row - firstRow + 1) * 2;
      const ids = sounds.length > 1 ? [id, id + 1] : [];
      places.push(
        [0x45ff0 + sound * 12, block(12).u8(2, 0x40).u16(6, row).bytes],
        [0x4a694 + row * 12, block(12).u32(0, listed, ...ids).bytes],
      );
      row++;
      return [
        { id: ids[0], type: 0x14, data: head },
        { id: ids[1], type: 0x15, data },
      ];
    });
    files[file] = archive(entries, { number });
  }
  return {
    files,
    places,
    counts: [
      [0xa63cc, 1 + Math.max(0, ...archives.flatMap(({ sounds }) => sounds.map(([sound]) => sound)))],
      [0xa63d0, row],
      [0xa63d8, songs.length],
    ],
    listed: archives.map(({ file, number, listed = number }) => [file, listed]),
  };
}
