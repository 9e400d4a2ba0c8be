/** The Battle Revolution effects that a converted model carries: which joints they sit on, and their textures. */
import { type Allowance, allowance, copy, marked, u16, u32 } from "../bytes.ts";
import { decode, plainFormat, textureSize } from "../textures/gx-texture.ts";
import type { Particles } from "./model-data.ts";
import { align32, HEADER_SIZE } from "./pkx-header.ts";

const SECTION_HEADER = 0x0c;
const PE_MAGIC = 0x01f056da;
const PE_VERSION = 0x00030009;
const FILE_HEADER = 0x10;
const RESOURCE_SIZE = 12;
const TEXTURE = 0;
const TEXTURE_HEADER = 0x2c;

/** What looking at one resource counts for, in bytes made. */
const STEP = 32;

/**
 * The particle section, or null where the file has none of this kind. It never fails the model: what is damaged, or
 * asks for more than is within reason, is left out.
 */
export function readParticles(pkx: Uint8Array): Particles | null {
  if (pkx.length < HEADER_SIZE) return null;
  const start = HEADER_SIZE + align32(u32(pkx, 0));
  const size = u32(pkx, 4);
  if (size < SECTION_HEADER || start + size > pkx.length || !marked(pkx, "PBRX", start)) return null;
  const section = copy(pkx.subarray(start, start + size));

  const nodes: Particles["nodes"] = [];
  const count = Math.min(u32(section, 8), Math.floor((size - SECTION_HEADER) / 12));
  for (let i = 0; i < count; i++) {
    const entry = SECTION_HEADER + i * 12;
    const file = u32(section, entry + 4);
    const sound =
      file + FILE_HEADER <= size && u32(section, file) === PE_MAGIC && u32(section, file + 4) === PE_VERSION;
    if (sound) nodes.push({ joint: u32(section, entry), file });
  }
  if (!nodes.length) return null;

  const affords = allowance(2 ** 22 + 16 * size);
  const headers = new Set(nodes.flatMap(({ file }) => textureHeaders(section, file, affords)));
  const textures = Array.from(headers, (at) => readTexture(section, at, affords)).filter(
    (found) => found !== null,
  );
  return { section, nodes, textures };
}

function textureHeaders(section: Uint8Array, file: number, affords: Allowance): number[] {
  const found: number[] = [];
  const count = u16(section, file + 0x0a);
  if (!affords(count * STEP)) return found;
  for (let i = 0; i < count; i++) {
    const resource = file + FILE_HEADER + i * RESOURCE_SIZE;
    if (resource + RESOURCE_SIZE > section.length) break;
    if (u32(section, resource + 4) === TEXTURE) found.push(file + u32(section, resource + 8));
  }
  return found;
}

function readTexture(
  section: Uint8Array,
  at: number,
  affords: Allowance,
): Particles["textures"][number] | null {
  if (at + TEXTURE_HEADER > section.length) return null;
  const width = u16(section, at);
  const height = u16(section, at + 2);
  const format = plainFormat(u32(section, at + 8));
  if (format === null || !width || !height) return null;
  const texels = at + u32(section, at + 0x28);
  const end = texels + textureSize(format, width, height);
  if (end > section.length || !affords(width * height * 4)) return null;
  const rgba = decode(format, width, height, section.subarray(texels, end));
  if (!rgba) return null;
  return { at, width, height, rgba };
}
