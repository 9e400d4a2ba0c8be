/** Bodies for battle models: a small one with a bit of everything, and one of the size of the games' largest. */
import { block, dice } from "../bytes.ts";
import { colosseumModel, xdModel } from "./model.ts";
import {
  type AttributeSpec,
  type ClipSpec,
  type ImageSpec,
  JOINT,
  type JointSpec,
  keyData,
  type LayerSpec,
  type MaterialSpec,
  type MeshSpec,
  PRIMITIVE,
  primitive,
  type SceneSpec,
  sceneFile,
  type TrackSpec,
} from "./scene.ts";

export const floats = (...values: number[]) => block(values.length * 4).f32(0, ...values).bytes;
export const halfword = (value: number) => [value >> 8, value & 255];

/** Positions (0, 0, 0) to (7, 0, 0), named by a byte's index. */
export const numberedPositions: AttributeSpec = {
  name: "position",
  kind: 2,
  stride: 12,
  array: floats(...Array.from({ length: 8 }, (_, i) => [i, 0, 0]).flat()),
};

export const oneTriangle: MeshSpec = {
  attributes: [numberedPositions],
  list: primitive(PRIMITIVE.triangles, [[0], [1], [2]]),
};

/** A grey picture of 8 by 4 texels, a new one at each call. */
export function smallPicture(format = 1): ImageSpec {
  return { format, width: 8, height: 4, texels: new Uint8Array(32).fill(0x80) };
}

/** A texture of 8 by 8 texels in each format that models use. */
function commonImages(): ImageSpec[] {
  const sizes = { 0: 32, 1: 64, 2: 64, 3: 128, 4: 128, 5: 128, 6: 256, 8: 32, 9: 64, 14: 32 };
  return Object.entries(sizes).map(([format, size]) => ({
    format: Number(format),
    width: 8,
    height: 8,
    texels: new Uint8Array(size).fill(0x5a),
    palette: format === "8" || format === "9" ? { format: 1, colours: Array(16).fill(0xf800) } : undefined,
  }));
}

/**
 * A body of four joints: a rigid head, a skin between two bones, a material with a layer of each common format, and
 * three animations: one with a key of every kind, one that slides and fades the face, and a blink.
 */
export function smallBody(): SceneSpec & Record<"root" | "body" | "arm" | "head", JointSpec> {
  const layers: LayerSpec[] = commonImages().map((image, id) => ({ image, id }));
  const face: MaterialSpec = {
    mode: 4,
    layers,
    colours: {
      ambient: [128, 128, 128],
      diffuse: [255, 204, 51],
      specular: [255, 255, 255],
      alpha: 1,
      shininess: 20,
    },
  };
  const corners: AttributeSpec = {
    name: "position",
    kind: 2,
    stride: 12,
    array: floats(0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0),
  };
  const coordinates: AttributeSpec = {
    name: "coordinates",
    kind: 2,
    type: 0,
    fraction: 1,
    stride: 2,
    array: Uint8Array.of(0, 0, 2, 0, 0, 2, 2, 2),
  };
  const square = primitive(PRIMITIVE.strip, [
    [0, 0],
    [1, 1],
    [2, 2],
    [3, 3],
  ]);
  const skin = primitive(PRIMITIVE.quads, [
    [0, 0],
    [3, 1],
    [6, 3],
    [0, 2],
  ]);

  const arm: JointSpec = {
    flags: JOINT.skeleton,
    translation: [1, 0, 0],
    inverseBind: [1, 0, 0, -1, 0, 1, 0, 0, 0, 0, 1, 0],
  };
  const head: JointSpec = {
    translation: [0, 2, 0],
    drawn: [{ material: face, meshes: [{ attributes: [corners, coordinates], list: square }] }],
  };
  const body: JointSpec = {
    flags: JOINT.skeleton,
    inverseBind: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0],
    children: [arm, head],
  };
  const skinMesh: MeshSpec = {
    attributes: [{ name: "matrix", kind: 1 }, corners],
    list: skin,
    envelopes: [
      [{ joint: body, weight: 1 }],
      [
        { joint: body, weight: 0.5 },
        { joint: arm, weight: 0.5 },
      ],
      [{ joint: arm, weight: 1 }],
    ],
  };
  body.drawn = [{ meshes: [skinMesh] }];
  const root: JointSpec = { flags: JOINT.root, children: [body] };

  const everyKey = keyData(
    { op: "key", value: 1, wait: 2 },
    { op: "constant", value: 2, wait: 2 },
    { op: "linear", value: 4, wait: 2 },
    { op: "smooth", value: 2, wait: 2 },
    { op: "hermite", value: 1, slope: 1, wait: 2 },
    { op: "slope", slope: -1 },
    { op: "linear", value: 0 },
  );
  const ramp = keyData({ op: "linear", value: 0, wait: 8 }, { op: "linear", value: 1 });
  const clips: ClipSpec[] = [
    {
      end: 12,
      tracks: new Map([[arm, [1, 2, 3, 5, 6, 7, 8, 9, 10].map((type) => ({ type, keys: everyKey }))]]),
    },
    {
      end: 8,
      tracks: new Map([[head, [{ type: 6, keys: ramp }]]]),
      materials: new Map([
        [
          head,
          [{ alpha: [{ type: 10, keys: ramp }], textures: [{ id: 1, tracks: [{ type: 2, keys: ramp }] }] }],
        ],
      ]),
    },
    { end: 4, tracks: new Map([[head, []]]) },
  ];
  return { joints: [root], clips, root, body, arm, head };
}

/** The small body as a whole battle model: it stands, attacks and blinks. */
export function smallModel(game: "colosseum" | "xd" = "colosseum"): Uint8Array<ArrayBuffer> {
  const spec = {
    scene: sceneFile(smallBody()),
    slots: [{ motions: [{ animation: 0 }], timings: [0.5, 1, 0, 0] }, { motions: [{ animation: 1 }] }],
    blink: 2,
    shiny: { route: [2, 1, 0, 3], red: 0x7f, green: 0x90, blue: 0x60 },
  };
  return game === "xd" ? xdModel(spec) : colosseumModel(spec);
}

/** A model of the size of the games' largest: skinned strips over a chain of joints, every joint moving in each clip. */
export function largeModel({
  vertices = 5000,
  joints = 100,
  clips = 30,
  frames = 60,
} = {}): Uint8Array<ArrayBuffer> {
  const random = dice(1);
  const chain = Array.from(
    { length: joints },
    (_, i): JointSpec => ({
      flags: i ? JOINT.skeleton : JOINT.root,
      translation: [0, 1, 0],
      inverseBind: [1, 0, 0, 0, 0, 1, 0, -i, 0, 0, 1, 0],
      children: [],
    }),
  );
  // Limbs of ten joints, each on the joint before it, so that the tree is as deep as a real one.
  for (const [i, joint] of chain.entries()) {
    const parent = i && (i % 10 === 1 ? 0 : i - 1);
    if (i) chain[parent]!.children!.push(joint);
  }

  const meshes = 20;
  const each = Math.ceil(vertices / meshes);
  const skins = Array.from({ length: meshes }, (_, mesh): MeshSpec => {
    const numbers = Array.from({ length: each }, (_, i) => i);
    const near = Array.from({ length: 10 }, (_, i) => chain[(mesh * 5 + i) % joints]!);
    const strip = primitive(
      PRIMITIVE.strip,
      numbers.map((i) => [(i % 10) * 3, ...halfword(i), ...halfword(i), ...halfword(i)]),
    );
    return {
      attributes: [
        { name: "matrix", kind: 1 },
        { name: "position", kind: 3, type: 3, fraction: 8, stride: 6, array: noise(each * 6, random) },
        {
          name: "normal",
          kind: 3,
          components: 0,
          type: 1,
          fraction: 6,
          stride: 3,
          array: noise(each * 3, random),
        },
        { name: "coordinates", kind: 3, type: 3, fraction: 12, stride: 4, array: noise(each * 4, random) },
      ],
      list: strip,
      envelopes: near.map((joint, i) => [
        { joint, weight: 0.75 },
        { joint: near[(i + 1) % near.length]!, weight: 0.25 },
      ]),
    };
  });
  chain[0]!.drawn = skins.map((mesh) => {
    const image: ImageSpec = { format: 14, width: 128, height: 128, texels: noise(128 * 64, random) };
    return { material: { mode: 4, layers: [{ image }] }, meshes: [mesh] };
  });

  const moves = Array.from({ length: clips }, (): ClipSpec => {
    const track = (type: number): TrackSpec => {
      const keys = Array.from({ length: 7 }, () => ({
        op: "hermite" as const,
        value: random(100) / 100,
        wait: frames / 6,
      }));
      return { type, keys: keyData(...keys) };
    };
    return { end: frames, tracks: new Map(chain.map((joint) => [joint, [1, 2, 3, 5, 6, 7].map(track)])) };
  });
  return colosseumModel({
    scene: sceneFile({ joints: [chain[0]!], clips: moves }),
    slots: [{ motions: [{ animation: 0 }] }],
  });
}

function noise(size: number, random: (below: number) => number): Uint8Array {
  return Uint8Array.from({ length: size }, () => random(256));
}
