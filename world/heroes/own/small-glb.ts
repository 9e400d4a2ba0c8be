/** The smallest .glb files, put together by hand so that they can be wrong in any way. */

const padded = (bytes: Buffer, filler: number): Buffer =>
  Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3, filler)]);
const words = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer);

export function glbFile(json: object | null, bin: Uint8Array = new Uint8Array(0)): Uint8Array {
  const chunk = (type: string, body: Buffer) => Buffer.concat([words(body.length), Buffer.from(type), body]);
  const chunks = Buffer.concat([
    ...(json ? [chunk("JSON", padded(Buffer.from(JSON.stringify(json)), 0x20))] : []),
    chunk("BIN\0", padded(Buffer.from(bin), 0)),
  ]);
  return Buffer.concat([Buffer.from("glTF"), words(2, 12 + chunks.length), chunks]);
}

export type Small = {
  /** Accessors of floats by kind; the first holds the positions. */
  data?: [type: string, values: number[], more?: object][];
  /** Laid over the one primitive. */
  primitive?: object;
  /** A picture, which the material shows. */
  image?: Uint8Array;
  material?: { pbrMetallicRoughness?: object; [field: string]: unknown };
  /** Laid over the whole description. */
  json?: object;
};

export const TRIANGLE: NonNullable<Small["data"]>[number] = ["VEC3", [0, 0, 0, 1, 0, 0, 0, 1.7, 0]];
const SIZES: Record<string, number> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT4: 16 };

/** One triangle, unless told otherwise. */
export function smallGlb({ data = [TRIANGLE], primitive, image, material, json }: Small = {}): Uint8Array {
  const parts = [
    ...data.map(([, values]) => new Uint8Array(Float32Array.from(values).buffer)),
    ...(image ? [image] : []),
  ];
  const pbrMetallicRoughness = { baseColorTexture: image && { index: 0 }, ...material?.pbrMetallicRoughness };
  const description = {
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, material: 0, ...primitive }] }],
    materials: [{ ...material, pbrMetallicRoughness }],
    textures: [{ source: 0 }],
    images: [{ bufferView: data.length }],
    accessors: data.map(([type, values, more], bufferView) => {
      return { bufferView, type, componentType: 5126, count: values.length / SIZES[type]!, ...more };
    }),
    bufferViews: parts.map(({ length }, i) => ({
      byteOffset: Buffer.concat(parts.slice(0, i)).length,
      byteLength: length,
    })),
    ...json,
  };
  return glbFile(description, Buffer.concat(parts));
}
