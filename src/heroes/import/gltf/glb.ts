/** A binary glTF 2.0 file: its two chunks, and the lists in its description. It is a stranger's, so nothing is trusted. */
import { dataView, marked } from "../../../formats/bytes.ts";
import { asError } from "../../../main/tasks/task-error.ts";
import { type AnyRecord, isRecord, listOf, recordOf, textOf } from "../../../rules/values.ts";

/** The shortest beginning that tells a .glb. */
export const GLB_HEAD = 20;
const FIRST_CHUNK = 12;
const JSON_CHUNK = 0x4e4f534a;
const BIN_CHUNK = 0x004e4942;
/** A model is whole without these: they change how it is lit, and where its textures lie. */
const HARMLESS = ["KHR_materials_unlit", "KHR_materials_pbrSpecularGlossiness", "KHR_texture_transform"];
/** Kinds of pictures. */
const PICTURES = ["EXT_texture_webp", "EXT_texture_avif", "KHR_texture_basisu"];
/** Many entries may name the same bytes, so the file's size alone doesn't bound what is read from it. */
const SPARE_VALUES = 2 ** 26;

export type Glb = {
  json: AnyRecord;
  bin: Uint8Array;
  /** How many more numbers may be read. */
  allowance: number;
};

export function damaged(what: string): never {
  throw new Error(`That model is damaged (${what}).`);
}

export function tooMany(count: number, things: string, most: number, advice: string): never {
  const [has, takes] = [count, most].map((number) => number.toLocaleString("en-US"));
  throw new Error(
    `That model has ${has} ${things}, more than the ${takes} this can take. ${advice}, then import it again.`,
  );
}

export function checkHead(bytes: Uint8Array): void {
  if (bytes.length < GLB_HEAD || !marked(bytes, "glTF"))
    throw new Error("That isn't a .glb file (a binary glTF model).");
  if (dataView(bytes).getUint32(4, true) !== 2) throw new Error("That .glb isn't glTF 2.0.");
}

function described(chunk: Uint8Array | undefined): AnyRecord {
  if (!chunk) throw new Error("That .glb has no model in it.");
  try {
    return recordOf(JSON.parse(new TextDecoder().decode(chunk)));
  } catch (error) {
    return damaged(asError(error).message);
  }
}

export function readGlb(bytes: Uint8Array): Glb {
  checkHead(bytes);
  const view = dataView(bytes);
  let description: Uint8Array | undefined;
  let bin = bytes.subarray(0, 0);
  for (let at = FIRST_CHUNK; at + 8 <= bytes.length; ) {
    const type = view.getUint32(at + 4, true);
    const end = at + 8 + view.getUint32(at, true);
    if (type === JSON_CHUNK) description = bytes.subarray(at + 8, end);
    if (type === BIN_CHUNK) bin = bytes.subarray(at + 8, end);
    at = end;
  }
  const json = described(description);
  const needed = listOf(json.extensionsRequired)
    .map(textOf)
    .filter((name) => !HARMLESS.includes(name));
  if (needed.length) {
    const advice = [
      needed.some((name) => !PICTURES.includes(name)) && "without compression",
      needed.some((name) => PICTURES.includes(name)) && "with PNG or JPEG pictures",
    ];
    throw new Error(
      `That model needs ${needed.join(", ")}, which this can't read. Export it again ${advice.filter(Boolean).join(" and ")}.`,
    );
  }
  const buffers = listOf(json.buffers);
  if (buffers.length > 1 || recordOf(buffers[0]).uri !== undefined)
    throw new Error("That model keeps its data in other files. Export it as a single .glb.");
  return { json, bin, allowance: bin.length + SPARE_VALUES };
}

/** The entry of a list that an index names; `what` is its kind with the article. */
export function entry(list: unknown, index: unknown, what: string): AnyRecord {
  const found = typeof index === "number" && listOf(list)[index];
  return isRecord(found) ? found : damaged(`${what} is missing`);
}

/** A count, an offset or an index. */
export const whole = (value: unknown, what: string): number =>
  typeof value === "number" && Number.isSafeInteger(value) && value >= 0 ? value : damaged(what);

/** As many numbers as `absent` has. */
export function numbers(value: unknown, absent: readonly number[], what: string): number[] {
  const list = listOf(value ?? absent);
  const found = list.filter((one): one is number => Number.isFinite(one));
  return list.length === absent.length && found.length === absent.length ? found : damaged(what);
}

export function imageBytes({ json, bin }: Glb, { bufferView }: AnyRecord): Uint8Array {
  if (bufferView === undefined)
    throw new Error("That model's textures aren't inside the .glb. Export it with its textures embedded.");
  const { byteOffset = 0, byteLength } = entry(json.bufferViews, bufferView, "a buffer view");
  const from = whole(byteOffset, "a buffer view's place");
  return bin.subarray(from, from + whole(byteLength, "a buffer view's length"));
}
