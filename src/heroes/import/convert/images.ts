/** The pictures inside a model. */
import { decode } from "jpeg-js";
import { dataView } from "../../../formats/bytes.ts";
import type { Picture } from "../../../formats/textures/gx-texture.ts";
import { decodePng } from "../../../formats/textures/png-reader.ts";

const LARGEST_SIDE = 8192;
/** What the JPEG decoder may take for a picture of that size. */
const JPEG_MEGABYTES = 1536;
const MARKER = 0xff;
const JPEG_START = 0xd8;
const FRAME_HEADERS = [0xc0, 0xc1, 0xc2];

/** As its frame header says; 0 where none is found, which the decoder then tells of. */
function longerSide(jpeg: Uint8Array): number {
  const view = dataView(jpeg);
  for (let at = 2; at + 9 <= jpeg.length && jpeg[at] === MARKER; ) {
    if (FRAME_HEADERS.includes(jpeg[at + 1]!))
      return Math.max(view.getUint16(at + 5), view.getUint16(at + 7));
    at += jpeg[at + 1] === MARKER ? 1 : 2 + view.getUint16(at + 2);
  }
  return 0;
}

/** By what the bytes are: exporters name the wrong kind often enough. */
export function decodeImage(bytes: Uint8Array): Picture {
  if (bytes[0] !== MARKER || bytes[1] !== JPEG_START) return decodePng(bytes, { maxSide: LARGEST_SIDE });
  if (longerSide(bytes) > LARGEST_SIDE) throw new Error(`is over ${LARGEST_SIDE} pixels a side`);
  const { width, height, data } = decode(bytes, {
    useTArray: true,
    maxResolutionInMP: LARGEST_SIDE ** 2 / 1e6,
    maxMemoryUsageInMB: JPEG_MEGABYTES,
  });
  if (!width || !height) throw new Error("has no pixels");
  return { width, height, rgba: data };
}
