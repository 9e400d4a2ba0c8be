/** Draws a model's effects: all quads of one definition as one mesh. */
import * as THREE from "three";
import type { Particles } from "../../formats/models/model-data.ts";
import type { EffectTexture, QuadDefinition } from "../effects/effect-file.ts";
import { createEffectPlayer, type EffectPlayer } from "../effects/effect-player.ts";
import { type DrawnQuad, type Facing, TWO_COLOURS } from "../effects/quads.ts";
import type { Vector } from "../vectors.ts";
import { blended, createTexture, SUBTRACTED, UNBLENDED } from "./hsd-material.ts";
import { AFTER_MESHES, changing, orderedMesh } from "./model-meshes.ts";

const LINEAR_SMALL = 0x80;
const LINEAR_LARGE = 0x100;
/** The flags that say how a texture is sampled: those two and the wraps. */
const SAMPLING = 0xf180;
/**
 * Quads with this flag skip the depth test and show through what stands in front of them.
 */
const NO_DEPTH = 0x04000000;
const FIRST_CAPACITY = 64;
/**
 * Two triangles that share the diagonal from corner 0 to corner 2, so the corners must go round
 * the quad in order.
 */
const QUAD_INDICES = [0, 1, 2, 0, 2, 3];

/** By a quad's lowest three flags. */
const BLENDING: Record<number, THREE.ShaderMaterialParameters> = {
  0: blended(THREE.SrcAlphaFactor, THREE.OneFactor),
  1: SUBTRACTED,
  3: UNBLENDED,
};
/**
 * The colour is weighted by its alpha, but the alpha itself is added whole: 0.5 counts as 0.5,
 * where the colour's factor would make it 0.25.
 */
export const OVER = {
  ...blended(THREE.SrcAlphaFactor, THREE.OneMinusSrcAlphaFactor),
  blendSrcAlpha: THREE.OneFactor,
};

/**
 * `position`, `uv` and the matrices aren't declared here because three.js puts them in front of a
 * ShaderMaterial's source.
 */
const vertexShader = `
  attribute vec4 colour;
  attribute vec3 secondColour;
  varying vec4 vColour;
  varying vec3 vSecond;
  varying vec2 vUv;
  void main() {
    vColour = colour;
    vSecond = secondColour;
    vUv = uv;
    gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
  }`;

/**
 * Without a texture the texel is white and the vertex colour stays as it is. With two colours the
 * texel mixes them: at 0.25 it gives a quarter of the first plus three quarters of the second.
 */
const fragmentShader = ({ texture, flags, secondColour }: QuadDefinition) => `
  uniform sampler2D map;
  varying vec4 vColour;
  varying vec3 vSecond;
  varying vec2 vUv;
  void main() {
    vec4 texel = ${texture ? "texture2D(map, vUv)" : "vec4(1.0)"};
    vec4 colour = vColour * texel;
    ${flags & TWO_COLOURS && secondColour ? "colour.rgb += vSecond * (1.0 - texel.rgb);" : ""}
    gl_FragColor = clamp(colour, 0.0, 1.0);
  }`;

/**
 * Makes room for a fixed number of quads. The indices never change afterwards: quad 1 gets 4, 5,
 * 6, 4, 6, 7.
 */
function quadBuffers(capacity: number) {
  const corners = capacity * 4;
  const attributes = {
    position: changing(new Float32Array(corners * 3), 3),
    colour: changing(new Uint8Array(corners * 4), 4, true),
    secondColour: changing(new Uint8Array(corners * 3), 3, true),
    uv: changing(new Float32Array(corners * 2), 2),
  };
  const indices = Uint32Array.from(
    { length: capacity * 6 },
    (_, i) => Math.floor(i / 6) * 4 + QUAD_INDICES[i % 6]!,
  );
  const geometry = new THREE.BufferGeometry().setIndex(new THREE.BufferAttribute(indices, 1));
  for (const [name, attribute] of Object.entries(attributes)) geometry.setAttribute(name, attribute);
  return { capacity, geometry, attributes };
}

type Batch = ReturnType<typeof quadBuffers> & { mesh: THREE.Mesh; material: THREE.Material; order: number };

/**
 * Needs a batch with room for all the quads, as writing past the end of a typed array throws;
 * `draw` grows the batch first. With no quads the mesh is only hidden and keeps its buffers.
 */
function write({ mesh, geometry, attributes }: Batch, quads: readonly DrawnQuad[]): void {
  mesh.visible = quads.length > 0;
  if (!mesh.visible) return;
  for (const [i, { def, corners, colour, secondColour, alpha }] of quads.entries()) {
    const [s0, t0, s1, t1] = def.coordinates;
    attributes.uv.set([s0, t0, s1, t0, s1, t1, s0, t1], i * 8);
    for (const [c, place] of corners.entries()) {
      const corner = i * 4 + c;
      attributes.position.set(place, corner * 3);
      attributes.colour.set(colour, corner * 4);
      // The fourth byte comes from the quad's own alpha. For corner 1 of quad 1, which is corner
      // 5, that is byte 23.
      attributes.colour.array[corner * 4 + 3] = alpha;
      attributes.secondColour.set(secondColour, corner * 3);
    }
  }
  // Quads left from a fuller frame stay in the buffers beyond this range and aren't drawn.
  geometry.setDrawRange(0, quads.length * 6);
  for (const attribute of Object.values(attributes)) {
    // A batch can be written again before it is uploaded, so old ranges are dropped first. Ranges
    // count array elements: three quads make 36 for the positions.
    attribute.clearUpdateRanges();
    attribute.addUpdateRange(0, quads.length * 4 * attribute.itemSize);
    attribute.needsUpdate = true;
  }
}

export type ParticlePlayer = Omit<EffectPlayer, "quads"> & {
  /** In the model's space: it goes wherever the model's meshes go. */
  group: THREE.Group;
  /** Lays the quads facing a camera whose right and up, in the model's space, are these. */
  draw(right: Vector, up: Vector): void;
  /** Grows a box to take in every quad. */
  extend(box: THREE.Box3): void;
  dispose(): void;
};

export function createParticles(particles: Particles): ParticlePlayer {
  const { quads, ...player } = createEffectPlayer(particles);
  const group = new THREE.Group();
  // Keyed by the definition object itself, so two definitions with equal contents still get a
  // batch each.
  const batches = new Map<QuadDefinition, Batch>();
  const textures = new Map<string, THREE.Texture>();
  // Lets `extend` work before the first `draw`.
  let facing: Facing = { right: [1, 0, 0], up: [0, 1, 0] };

  // Definitions share a texture when both the picture and the sampling flags agree. Flags of
  // 0x1080 give wrapS 1 and wrapT 0, keep the filter for shrinking and set the one for enlarging
  // to nearest.
  function textureFor(picture: EffectTexture, flags: number): THREE.Texture {
    const key = `${picture.at} ${flags & SAMPLING}`;
    const known = textures.get(key);
    if (known) return known;
    const texture = createTexture({
      ...picture,
      wrapS: (flags >> 12) & 3,
      wrapT: (flags >> 14) & 3,
      mipmap: false,
    });
    if (!(flags & LINEAR_SMALL)) texture.minFilter = THREE.NearestFilter;
    if (!(flags & LINEAR_LARGE)) texture.magFilter = THREE.NearestFilter;
    textures.set(key, texture);
    return texture;
  }

  const materialFor = (def: QuadDefinition) =>
    new THREE.ShaderMaterial({
      uniforms: { map: { value: def.texture && textureFor(def.texture, def.flags) } },
      vertexShader,
      fragmentShader: fragmentShader(def),
      side: THREE.DoubleSide,
      depthWrite: false,
      depthTest: !(def.flags & NO_DEPTH),
      depthFunc: THREE.LessDepth,
      ...(BLENDING[def.flags & 7] ?? OVER),
    });

  // Replaces a batch by a larger one, rounded up to a power of two: 65 quads get room for 128.
  // Material and order carry over, so the definition keeps its place among the effects. The old
  // contents aren't copied, because `draw` writes every batch straight afterwards.
  function grow(def: QuadDefinition, count: number): void {
    const old = batches.get(def);
    old?.mesh.removeFromParent();
    old?.geometry.dispose();
    const { material = materialFor(def), order = AFTER_MESHES + batches.size } = old ?? {};
    const buffers = quadBuffers(Math.max(FIRST_CAPACITY, THREE.MathUtils.ceilPowerOfTwo(count)));
    const mesh = orderedMesh(buffers.geometry, material, order);
    group.add(mesh);
    batches.set(def, { ...buffers, mesh, material, order });
  }

  return {
    ...player,
    group,
    draw(right, up) {
      facing = { right, up };
      const gathered = new Map<QuadDefinition, DrawnQuad[]>();
      for (const quad of quads(facing)) {
        // `push` gives the new length, which is never 0, so a list is started only where there was
        // none.
        if (!gathered.get(quad.def)?.push(quad)) gathered.set(quad.def, [quad]);
      }
      for (const [def, { length }] of gathered)
        if (length > (batches.get(def)?.capacity ?? 0)) grow(def, length);
      // Goes through all batches, not just the gathered ones, so that a definition without quads
      // this time is hidden.
      for (const [def, batch] of batches) write(batch, gathered.get(def) ?? []);
    },
    // Asks for the quads anew, facing as in the last `draw`, and leaves the buffers alone.
    extend(box) {
      const point = new THREE.Vector3();
      for (const { corners } of quads(facing))
        for (const corner of corners) box.expandByPoint(point.set(...corner));
    },
    dispose() {
      group.removeFromParent();
      for (const { geometry, material } of batches.values()) {
        geometry.dispose();
        material.dispose();
      }
      // Disposing a material doesn't free its textures, and several materials may share one, so
      // they are freed from the map, once each.
      for (const texture of textures.values()) texture.dispose();
    },
  };
}
