/** Makes a model of the game's from a rigged .glb, keeping its skeleton, weights, materials and animations. */
import { parseModel } from "../../../formats/models/hsd-model.ts";
import { listOf, recordOf } from "../../../rules/values.ts";
import { BUILDER } from "../../builder.ts";
import { asPkx } from "../../dat/pkx.ts";
import { bodyOf } from "../../pose/body.ts";
import type { CharacterInfo } from "../character.ts";
import { damaged, type Glb, readGlb } from "../gltf/glb.ts";
import { sceneNodes } from "../gltf/scene.ts";
import { readAnimations } from "./animations.ts";
import { standAsBound } from "./bind-pose.ts";
import type { Weights } from "./envelopes.ts";
import { isPlain, readMaterials } from "./materials.ts";
import { extentOf, type Mesh, type Model, readMesh, type Skinning } from "./mesh.ts";
import { painted } from "./painted.ts";
import { writeCharacter } from "./scene-writer.ts";
import { jointPlaces, readJoints } from "./skeleton.ts";
import { AWAY, facesAside, mendedStance, type Stance, stoodUpright } from "./stance.ts";

const UNITS_PER_METRE = 10;
/** About Wes's. */
const FALLBACK_HEIGHT = 16;
/** The heights that are taken to be in metres. */
const METRES = { least: 0.3, most: 3.5 };
/**
 * Tenths of a weight, shared among three joints at most.
 */
const FINE_WEIGHTS: Weights = { steps: 10, joints: 3 };

export type Conversion = { pkx: Uint8Array; info: CharacterInfo };

/** Brings the mesh to the game's units. */
function scaleToGame({ positions }: Mesh, warn: Model["warn"]): { scale: number; height: number } {
  // A mesh without any height counts as 1 tall, which avoids a division by zero and falls among
  // the metres.
  const height = extentOf(positions).height || 1;
  const inMetres = height >= METRES.least && height <= METRES.most;
  if (!inMetres) {
    warn(
      `The model is ${height.toPrecision(3)} units tall, too tall or short to be in metres, so it's made Wes's height.`,
    );
  }
  // A model 1.7 tall is multiplied by 10 and becomes 17; one of 170 is multiplied by 16/170 and
  // becomes 16.
  const scale = inMetres ? UNITS_PER_METRE : FALLBACK_HEIGHT / height;
  // The positions are changed in place, so this may run only once for a mesh, and before anything
  // is written from it.
  for (let at = 0; at < positions.length; at++) {
    positions[at]! *= scale;
    // A number that is finite here can still overflow as the 32-bit float it's stored as, so it is
    // rounded to one before the test.
    if (!Number.isFinite(Math.fround(positions[at]!))) damaged("a vertex lies nowhere");
  }
  return { scale, height: height * scale };
}

type Options = Partial<Skinning> & {
  /** With its animations. */
  animated?: boolean;
  /** To face the other way than it is found to. */
  turned?: boolean;
};

/** How a character must be put to stand as the game's people do shows only once it is read, so it is read again. */
function readStanding(
  file: Glb,
  skinning: Skinning,
  { warn, turned }: Pick<Model, "warn"> & { turned: boolean },
) {
  // Each reading starts again from the file's JSON, because standAsBound moves the nodes
  // themselves. It has to come before the joints and the mesh are read, as both are taken from the
  // scene.
  function read(stance: Stance) {
    const scene = sceneNodes(file.json, stance);
    const before = stance.bound ? standAsBound(file, scene) : null;
    const model: Model = { file, scene, skeleton: readJoints(file.json, scene, stance.hung), warn };
    return { stance, before, model, mesh: readMesh(model, skinning) };
  }
  // VRM 0 has everybody face away.
  const quarters = "VRM" in recordOf(file.json.extensions) ? AWAY : 0;
  // The bind pose is tried first, and each later step judges what the one before it found, so
  // their order matters. There are four readings at most.
  let found = read({ bound: true, quarters, moved: [0, 0, 0], hung: new Map() });
  // An empty map means that binding moved nothing, and a second reading would give the same.
  if (found.before?.size && stoodUpright(found.model.skeleton, found.mesh, found.before))
    found = read({ ...found.stance, bound: false });
  if (facesAside(found.mesh)) found = read({ ...found.stance, quarters: quarters + 1 });
  // Comes last, as it mends the stance settled so far; the caller's wish to be turned enters only
  // here.
  const mended = mendedStance(found.model.skeleton, found.mesh, found.stance, turned);
  return mended ? read(mended) : found;
}

/**
 * Everything after readStanding works on one settled model and mesh. The size is found first,
 * because the joints' places and the animations need the same scale as the vertices.
 */
export function convert(
  glb: Uint8Array,
  { weights = FINE_WEIGHTS, still = new Set(), animated = true, turned = false }: Options = {},
): Conversion {
  // A set, since the file may be read several times and would otherwise repeat its warnings.
  const warnings = new Set<string>();
  const warn = (warning: string) => void warnings.add(warning);
  const file = readGlb(glb);
  if (!listOf(file.json.meshes).length) throw new Error("That model has no meshes.");
  const { model, mesh } = readStanding(file, { weights, still }, { warn, turned });
  const { joints } = model.skeleton;

  const { scale, height } = scaleToGame(mesh, warn);
  const rest = jointPlaces(joints, ({ world }) => world, scale);
  const coloured = painted(
    mesh,
    (material) => isPlain(model, material),
    () => warn("Colours painted on a textured mesh were left out."),
  );
  // The materials go by the triangles of the mesh as read, with those that took on painted colours
  // handed in beside them.
  const materials = readMaterials(model, [...mesh.triangles.keys()], coloured.materials);
  const animations = animated && joints.length ? readAnimations(model, scale) : [];
  if (!joints.length)
    warn(
      "The model has no skeleton, so it can't move. Rig it (Mixamo does this for free), then import it again.",
    );

  const { dat, meshes } = writeCharacter({ joints, rest, mesh: coloured.mesh, materials, animations });
  const pkx = asPkx(dat);
  // Built after all the steps, so that it has every warning they gave.
  const info: CharacterInfo = {
    version: BUILDER,
    triangles: [...mesh.triangles.values()].reduce((sum, corners) => sum + corners.length / 3, 0),
    meshes,
    vertices: mesh.envelopeOf.length,
    joints: joints.length,
    height,
    materials: materials.map(({ name, width, height, alphaMode }) => {
      // Anything that isn't opaque needs the format with alpha, so the format follows from the
      // mode.
      return { name, width, height, format: alphaMode === "OPAQUE" ? "CMPR" : "RGB5A3", alphaMode };
    }),
    clips: animations.map(({ name, frames }) => ({ name, frames })),
    jointNames: joints.map(({ name }) => name),
    warnings: [...warnings],
    bytes: pkx.length,
  };
  return { pkx, info };
}

/** Refuses a character that the game's moves can't be put on. One without joints only stands still. */
export function checkStands(conversion: Conversion): Conversion {
  // Called only for the error it throws. It judges the pkx as written, read back by the game's
  // parser.
  if (conversion.info.joints) bodyOf(parseModel(conversion.pkx));
  return conversion;
}
