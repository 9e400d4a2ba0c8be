/** What everything that shines in the hall is made of. */
import * as THREE from "three";

/** The render layer of what the trails and the bloom are made of. */
export const GLOW_LAYER = 1;

/** Adds its light to what is behind it. Order doesn't matter then, so both faces are drawn in one pass. */
export const ADDED = {
  transparent: true,
  blending: THREE.AdditiveBlending,
  depthWrite: false,
  side: THREE.DoubleSide,
  forceSinglePass: true,
} as const;

export function glowing<Thing extends THREE.Object3D>(thing: Thing): Thing {
  thing.layers.enable(GLOW_LAYER);
  return thing;
}

export const laidFlat = <Shape extends THREE.BufferGeometry>(shape: Shape): Shape =>
  shape.rotateX(-Math.PI / 2);

/** With eight sides its corners line up with the points of the star on Colosseum's floor. */
export const ringShape = (radius: number, sides: number): THREE.RingGeometry =>
  laidFlat(new THREE.RingGeometry(radius * 0.94, radius, sides, 1, Math.PI / 8));

export function painted(width: number, height: number, paint: (pen: CanvasRenderingContext2D) => void) {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const pen = canvas.getContext("2d");
  if (pen) paint(pen);
  const texture = new THREE.CanvasTexture(canvas);
  texture.colorSpace = THREE.SRGBColorSpace;
  return texture;
}

/** White that fades: down a beam from its lamp, or out from the middle of a pool of light. */
export function glowTexture(kind: "beam" | "pool"): THREE.Texture {
  const beam = kind === "beam";
  return painted(beam ? 4 : 64, beam ? 128 : 64, (pen) => {
    const fade = beam
      ? pen.createLinearGradient(0, 0, 0, 128)
      : pen.createRadialGradient(32, 32, 0, 32, 32, 32);
    fade.addColorStop(0, `rgb(255 255 255 / ${beam ? 0.95 : 0.9})`);
    fade.addColorStop(beam ? 0.35 : 0.5, "rgb(255 255 255 / 0.35)");
    fade.addColorStop(1, "rgb(255 255 255 / 0)");
    pen.fillStyle = fade;
    pen.fillRect(0, 0, 64, 128);
  });
}

/** Frees the geometries, materials and textures under `root`, the shared ones once. */
export function release(root: THREE.Object3D): void {
  const made = new Set<{ dispose(): void }>();
  root.traverse((thing) => {
    // All sprites of all scenes share one geometry.
    if (
      "geometry" in thing &&
      thing.geometry instanceof THREE.BufferGeometry &&
      !(thing instanceof THREE.Sprite)
    ) {
      made.add(thing.geometry);
    }
    if (!("material" in thing && thing.material instanceof THREE.Material)) return;
    made.add(thing.material);
    if ("map" in thing.material && thing.material.map instanceof THREE.Texture) made.add(thing.material.map);
  });
  for (const one of made) one.dispose();
}
