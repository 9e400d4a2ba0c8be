/** The patch of light that a model stands on, with its soft shadow. It turns and tilts with the view. */
import * as THREE from "three";
import { clamp } from "../vectors.ts";
import { orderedMesh } from "./model-meshes.ts";
import { OVER } from "./pbr-particles.ts";

/** In framing radii: how far the light reaches, and how far below a hovering model the floor may lie. */
const LIGHT_REACH = 1.25;
const DEEPEST = 0.18;

const vertexShader = `
  varying vec2 vAt;
  void main() {
    vAt = position.xz;
    gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
  }`;

const fragmentShader = `
  uniform vec2 footprint;
  varying vec2 vAt;
  void main() {
    float light = 0.24 * (1.0 - smoothstep(0.1, 1.0, length(vAt)));
    float shadow = 0.66 * (1.0 - smoothstep(0.15, 1.0, length(vAt / footprint)));
    float cover = shadow + light * (1.0 - shadow);
    gl_FragColor = vec4(vec3(light * (1.0 - shadow) / max(cover, 0.0001)), cover);
  }`;

export type Floor = {
  mesh: THREE.Mesh;
  /** Lays it under a model's box, in the model's space. */
  layUnder(box: THREE.Box3, radius: number): void;
  dispose(): void;
};

export function createFloor(): Floor {
  const footprint = new THREE.Vector2();
  const geometry = new THREE.PlaneGeometry(2, 2).rotateX(-Math.PI / 2);
  // Among the solid things and before them all, so that it never lies over a foot or a tail.
  const material = new THREE.ShaderMaterial({
    uniforms: { footprint: { value: footprint } },
    vertexShader,
    fragmentShader,
    ...OVER,
    transparent: false,
    depthWrite: false,
  });
  const mesh = orderedMesh(geometry, material, -1);
  return {
    mesh,
    layUnder(box, radius) {
      const reach = radius * LIGHT_REACH;
      const size = box.getSize(new THREE.Vector3());
      footprint
        .set(size.x, size.z)
        .multiplyScalar(0.62 / reach)
        .clampScalar(0.3, 0.72);
      box.getCenter(mesh.position).setY(clamp(0, box.min.y - radius * DEEPEST, box.min.y));
      mesh.scale.setScalar(reach);
    },
    dispose() {
      geometry.dispose();
      material.dispose();
    },
  };
}
