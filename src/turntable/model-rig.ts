/** Poses a battle model as the game does, and writes its vertices into the caller's meshes. */
import type { DrawEntry, DrawNode, Layer, ModelData, Shape } from "../formats/models/model-data.ts";
import { billboardMatrix } from "./billboards.ts";
import { copyMatrix, identity, invertAffine, type Matrix, multiply, type ReadMatrix } from "./matrices.ts";
import { createSkeleton, JOINT_VALUES, restValues } from "./skeleton.ts";

const ROTATION_Z = 5;

type Numbers = { [index: number]: number };
type VertexBuffer = { array: Numbers; needsUpdate: boolean };

/** Its buffers are `position` and `normal`, and for a shape with bump vectors `hsdBinormal` and `hsdTangent`. */
type RigMesh = { shape: Shape; geometry: { attributes: Record<string, VertexBuffer> } };

export type Rig<Mesh> = {
  meshes: Mesh[];
  /** Each joint's matrix in the model's space, as last posed; billboards aren't turned in it. */
  world: Matrix[];
  billboards: boolean;
  /** Nine values a joint, or the rest pose. `view` takes the model into the camera's space, for its billboards. */
  pose(values?: ArrayLike<number> | null, view?: ReadMatrix | null): void;
};

export function createRig<Mesh extends RigMesh>(
  model: Pick<ModelData, "joints" | "inverseBind" | "draw" | "shapes">,
  makeMesh: (shape: Shape, index: number) => Mesh,
): Rig<Mesh> {
  const { joints, draw } = model;
  const skeleton = createSkeleton(joints);
  const { world } = skeleton;
  const rest = restValues(model);
  const inverseBind = joints.map((_, j) => model.inverseBind[j] ?? identity());
  /** Each joint's matrix for vertices that stand in the pose they were bound in. */
  const bound = joints.map(identity);
  const facing = new Map(joints.flatMap(({ billboard }, j) => (billboard ? [[j, identity()] as const] : [])));
  const drawMatrices = new Float64Array(draw.length * 16);
  const entryMatrix = identity();
  const scratch = identity();
  const meshes = model.shapes.map((shape, index) => makeMesh(shape, index));

  function faceCamera(values: ArrayLike<number>, view: ReadMatrix | null | undefined): void {
    for (const [j, matrix] of facing) {
      copyMatrix(world[j]!, matrix);
      if (!view) continue;
      const { billboard, perspective } = joints[j]!;
      const turn = values[j * JOINT_VALUES + ROTATION_Z]!;
      billboardMatrix(billboard, perspective, turn, multiply(view, matrix, matrix), matrix);
      multiply(invertAffine(view, scratch), matrix, matrix);
    }
  }

  /** From the frame of the joint that owns a mesh into that of its skeleton. */
  function nodeMatrix({ owner, skeleton: top, kind }: DrawNode): Matrix {
    if (kind === "bind") return invertAffine(inverseBind[top]!, scratch);
    return multiply(invertAffine((kind === "root" ? world : bound)[top]!, scratch), world[owner]!, scratch);
  }

  function drawMatrix({ parts, node }: DrawEntry): Matrix {
    const [first] = parts;
    const rigid = parts.length === 1 && first?.weight === 1 && !first.inverse && !node;
    const turned = rigid && facing.get(first.joint);
    if (turned) return turned;
    entryMatrix.fill(0);
    for (const { joint, weight, inverse } of parts) {
      const matrix = (inverse ? bound : world)[joint]!;
      for (let i = 0; i < 16; i++) entryMatrix[i]! += matrix[i]! * weight;
    }
    return node ? multiply(entryMatrix, nodeMatrix(node), entryMatrix) : entryMatrix;
  }

  return {
    meshes,
    world,
    billboards: facing.size > 0,
    pose(given, view) {
      const values = given ?? rest;
      skeleton.pose(values);
      for (let j = 0; j < joints.length; j++) multiply(world[j]!, inverseBind[j]!, bound[j]);
      faceCamera(values, view);
      for (let i = 0; i < draw.length; i++) {
        const matrix = drawMatrix(draw[i]!);
        for (let k = 0; k < 16; k++) drawMatrices[i * 16 + k] = matrix[k]!;
      }
      for (const mesh of meshes) skin(mesh, drawMatrices);
    },
  };
}

function skin({ shape, geometry: { attributes } }: RigMesh, matrices: Float64Array): void {
  const write = (name: string, rest: Float32Array | null, kind: VertexKind) => {
    const buffer = attributes[name];
    if (!buffer || !rest) return;
    transform(buffer.array, rest, shape.drawIndex, matrices, kind);
    buffer.needsUpdate = true;
  };
  write("position", shape.position, "place");
  write("normal", shape.normal, "normal");
  // The length of these says how far a bump reaches.
  write("hsdBinormal", shape.binormal, "direction");
  write("hsdTangent", shape.tangent, "direction");
}

type VertexKind = "place" | "normal" | "direction";

function transform(
  out: Numbers,
  rest: Float32Array,
  entries: Uint16Array,
  m: Float64Array,
  kind: VertexKind,
) {
  const moved = kind === "place" ? 1 : 0;
  const normal = kind === "normal";
  for (let vertex = 0, i = 0; vertex < entries.length; vertex++, i += 3) {
    const at = entries[vertex]! * 16;
    const restX = rest[i]!;
    const restY = rest[i + 1]!;
    const restZ = rest[i + 2]!;
    const x = m[at]! * restX + m[at + 4]! * restY + m[at + 8]! * restZ + m[at + 12]! * moved;
    const y = m[at + 1]! * restX + m[at + 5]! * restY + m[at + 9]! * restZ + m[at + 13]! * moved;
    const z = m[at + 2]! * restX + m[at + 6]! * restY + m[at + 10]! * restZ + m[at + 14]! * moved;
    const by = normal ? 1 / (Math.sqrt(x * x + y * y + z * z) || 1) : 1;
    out[i] = x * by;
    out[i + 1] = y * by;
    out[i + 2] = z * by;
  }
}

/** Writes a layer's placement: what its coordinates are multiplied by across and down, then what is added to each. */
export function placeTexture<Out extends Numbers>(
  out: Out,
  { repeat, mirrorT }: Pick<Layer, "repeat" | "mirrorT">,
  translateU: number,
  translateV: number,
  scaleU: number,
  scaleV: number,
): Out {
  const s = Math.abs(scaleU) < Number.EPSILON ? 0 : repeat[0] / scaleU;
  const t = Math.abs(scaleV) < Number.EPSILON ? 0 : repeat[1] / scaleV;
  out[0] = s;
  out[1] = t;
  out[2] = -translateU * s;
  out[3] = -(translateV + (mirrorT && t ? 1 / t : 0)) * t;
  return out;
}
