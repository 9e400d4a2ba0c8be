/** One model on the graphics card: its meshes, materials and textures, with the rig that poses them. */
import * as THREE from "three";
import type { Material, Shape, ShinyFilter } from "../../formats/models/model-data.ts";
import { createRig, type Rig } from "../model-rig.ts";
import type { ShownModel } from "../shown-model.ts";
import { createSurfaces, type Surfaces } from "../surfaces.ts";
import { releaseHdImages } from "./hd-images.ts";
import { createMaterial, createTexture, type Lighting } from "./hsd-material.ts";

/** The game draws in three passes, each in the model's own order and never by distance. */
const PASS_SIZE = 65536;
export const AFTER_MESHES = 3 * PASS_SIZE;
const passOf = ({ xlu, zUpdate }: Material): number => (xlu ? (zUpdate ? 1 : 2) : 0);

/** Less alpha than this isn't seen. */
const CLEAR = 0.01;
const ALPHA_OP = { blend: 2, replace: 4, add: 6 };

const layerGivesAlpha = ({ layers }: Material): boolean =>
  layers.some(
    ({ alphaOp, blending }) =>
      alphaOp === ALPHA_OP.replace ||
      alphaOp === ALPHA_OP.add ||
      (alphaOp === ALPHA_OP.blend && blending > CLEAR),
  );

export type ModelMeshes = {
  group: THREE.Group;
  rig: Rig<{ shape: Shape; mesh: THREE.Mesh; geometry: THREE.BufferGeometry }>;
  surfaces: Surfaces;
  /** The box around what is seen of the model as it is posed; around all of it when nothing is seen. */
  bounds(): THREE.Box3;
  /** Copies new texels into the model's own array. False for another size, or a texture shown from an HD image. */
  setTexels(index: number, rgba: ArrayLike<number>): boolean;
  dispose(): void;
};

export const changing = (array: THREE.TypedArray, size: number, normalised = false) =>
  new THREE.BufferAttribute(array, size, normalised).setUsage(THREE.DynamicDrawUsage);

function geometryOf({ position, uv, color, binormal, index }: Shape): THREE.BufferGeometry {
  const geometry = new THREE.BufferGeometry().setIndex(new THREE.BufferAttribute(index, 1));
  for (const name of ["position", "normal", ...(binormal ? ["hsdBinormal", "hsdTangent"] : [])]) {
    geometry.setAttribute(name, changing(new Float32Array(position.length), 3));
  }
  for (const [set, values] of Object.entries(uv)) {
    geometry.setAttribute(`hsdUv${set}`, new THREE.BufferAttribute(values, 2));
  }
  if (color) geometry.setAttribute("hsdColor", new THREE.BufferAttribute(color, 4));
  return geometry;
}

/** A mesh whose vertices are moved on the processor: its bounds aren't kept, so they neither cull nor sort it. */
export function orderedMesh(
  geometry: THREE.BufferGeometry,
  material: THREE.Material,
  order: number,
): THREE.Mesh {
  geometry.boundingSphere = new THREE.Sphere();
  const mesh = new THREE.Mesh(geometry, material);
  mesh.frustumCulled = false;
  mesh.renderOrder = order;
  return mesh;
}

/** Textures that several copies of a model share stay the caller's to free, with their HD images. */
export function createModelMeshes(
  model: ShownModel,
  lighting: Lighting,
  shiny?: ShinyFilter | null,
  shared?: THREE.Texture[],
): ModelMeshes {
  const group = new THREE.Group();
  const textures = shared ?? model.textures.map(createTexture);
  const surfaces = createSurfaces(model.materials);
  const materials = new Map<string, THREE.ShaderMaterial>();

  const rig = createRig(model, (shape, index) => {
    const source = model.materials[shape.material]!;
    const variant = [shape.material, !shape.color, !shape.binormal, shape.doubleSided, shape.farSide].join();
    const material =
      materials.get(variant) ??
      createMaterial(source, textures, lighting, { shape, shiny, surface: surfaces.list[shape.material] });
    materials.set(variant, material);
    const geometry = geometryOf(shape);
    const mesh = orderedMesh(geometry, material, passOf(source) * PASS_SIZE + index);
    group.add(mesh);
    return { shape, mesh, geometry };
  });

  return {
    group,
    rig,
    surfaces,
    bounds() {
      const seen = rig.meshes.filter(
        ({ shape: { material } }) =>
          surfaces.list[material]!.alpha.value > CLEAR || layerGivesAlpha(model.materials[material]!),
      );
      const box = new THREE.Box3();
      const point = new THREE.Vector3();
      for (const { geometry } of seen.length ? seen : rig.meshes) {
        const position = geometry.getAttribute("position");
        for (let i = 0; i < position.count; i++) {
          if (Number.isFinite(point.fromBufferAttribute(position, i).lengthSq())) box.expandByPoint(point);
        }
      }
      return box;
    },
    setTexels(index, rgba) {
      const own = model.textures[index]?.rgba;
      const texture = textures[index];
      if (!(texture instanceof THREE.DataTexture) || own?.length !== rgba.length) return false;
      own.set(rgba);
      texture.needsUpdate = true;
      return true;
    },
    dispose() {
      group.removeFromParent();
      for (const made of [
        ...rig.meshes.map(({ geometry }) => geometry),
        ...materials.values(),
        ...(shared ? [] : textures),
      ]) {
        made.dispose();
      }
      if (!shared) releaseHdImages(model);
    },
  };
}
