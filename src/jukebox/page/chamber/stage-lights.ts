/** Ripples that run across the floor, and the six spotlights. */
import * as THREE from "three";
import type { Conductor } from "../../dance/conductor.ts";
import { DAIS, DANCERS, SPOTS } from "../../dance/hall.ts";
import { ring } from "../../dance/motion.ts";
import { ADDED, glowing, glowTexture, laidFlat, ringShape } from "./light.ts";
import type { Palette } from "./palette.ts";

/**
 * The most ripples at once; a further one takes over the mesh of the one that was started first,
 * even if that is still running.
 */
const RIPPLES = 28;
/**
 * The middle of the floor is about 12.1 from a lamp (7.5 across, 9.5 down), so a beam of 13
 * reaches it.
 */
const LAMP = { radius: 7.5, height: 9.5, reach: 13 };
/**
 * `patternOf` picks by index, so another order or length changes which bar gets which pattern.
 */
const PATTERNS = ["own", "middle", "across", "sweep", "fan"] as const;
type Pattern = (typeof PATTERNS)[number];
const QUIET = 0.35;

/**
 * A new material per call, because each mesh fades and is coloured by itself.
 */
const light = (map?: THREE.Texture) =>
  new THREE.MeshBasicMaterial({ ...ADDED, fog: false, map: map ?? null });

export function buildRipples(scene: THREE.Scene, palette: Palette) {
  // The shared ring has a radius of 1, so a mesh's scale is the ripple's radius.
  const shape = ringShape(1, 80);
  const ripples = Array.from({ length: RIPPLES }, () => {
    const mesh = glowing(new THREE.Mesh(shape, light()));
    mesh.visible = false;
    scene.add(mesh);
    // An age of 1 means over: `update` passes it by until `ripple` sets the age to 0.
    return { mesh, age: 1, strength: 0, size: 0, warm: false };
  });
  let next = 0;

  return {
    ripple(x: number, z: number, strength: number, size: number, warm: boolean): void {
      // The mesh stays as it was until the next `update`, which scales, colours and shows it.
      const ripple = ripples[next++ % RIPPLES]!;
      ripple.mesh.position.set(x, 0.06, z);
      ripple.age = 0;
      ripple.strength = strength;
      ripple.size = size;
      ripple.warm = warm;
    },
    update(step: number): void {
      for (const ripple of ripples) {
        if (ripple.age >= 1) continue;
        ripple.age += step;
        const { mesh, strength, size, warm } = ripple;
        const left = Math.max(0, 1 - ripple.age);
        // Fast at first, then slower: halfway through its one second a ripple of size 4 has a
        // radius of 0.5 + 4 * 0.78 = 3.6.
        mesh.scale.setScalar(0.5 + size * (1 - left ** 2.2));
        // Light colours add less, or the hall washes out to white.
        mesh.material.opacity = strength * left ** 1.5 * 0.6 * (1 - 0.3 * palette.tone);
        mesh.material.color.copy(warm ? palette.warm : palette.glow);
        // The update that takes the age past 1 still runs to here and hides the mesh; later ones
        // skip it.
        mesh.visible = left > 0;
      }
    },
  };
}

/** Where the lamps aim for a bar. In a break they gather on the star. */
export function patternOf(bar: number, energy: number, solo: number): Pattern {
  if (solo > 0.5) return "middle";
  if (energy < QUIET) return bar % 2 ? "sweep" : "own";
  // Mixes the bar's bits so that the patterns don't simply take turns, yet a bar gets the same one
  // whenever it is asked for. The `>>> 0` is needed: a negative number would give a negative
  // index.
  const mixed = Math.imul(bar + 7, 0x9e3779b1);
  return PATTERNS[((mixed ^ (mixed >>> 15)) >>> 0) % PATTERNS.length]!;
}

/**
 * Writes into `goal` and returns it, so a caller that keeps the result has to pass a vector of its
 * own.
 */
function aim(goal: THREE.Vector3, pattern: Pattern, lamp: number, seconds: number): THREE.Vector3 {
  if (pattern === "middle") return goal.set(0, DAIS, 0);
  // Lamps 0 to 5 aim at a row from -3.75 to 3.75.
  if (pattern === "fan") return goal.set((lamp - 2.5) * 1.5, 0, 1.2);
  if (pattern === "sweep") {
    // The lamps are 60 degrees apart on a circle that takes just under 8 seconds to go round.
    const angle = 0.8 * seconds + (lamp * Math.PI) / 3;
    return goal.set(3.8 * Math.sin(angle), 0, 3.8 * Math.cos(angle));
  }
  // For "across" the index moves on by half the dancers: of six, lamp 1 lights spot 4 and lamp 4
  // spot 1.
  const { x, z } = SPOTS[pattern === "own" ? lamp : (lamp + DANCERS / 2) % DANCERS]!;
  return goal.set(x, 0, z);
}

export function buildLamps(
  scene: THREE.Scene,
  palette: Palette,
  { ear, mood, effects }: Pick<Conductor, "ear" | "mood" | "effects">,
) {
  // Puts the narrow end at the origin and lets the beam run along +z, the side that `lookAt` turns
  // to the target. The cone then pivots at its lamp.
  const beam = new THREE.CylinderGeometry(0.05, 0.8, LAMP.reach, 28, 1, true)
    .translate(0, -LAMP.reach / 2, 0)
    .rotateX(-Math.PI / 2);
  const disc = laidFlat(new THREE.CircleGeometry(1, 40));
  const [beamMap, poolMap] = [glowTexture("beam"), glowTexture("pool")];
  const lamps = ring(DANCERS, LAMP.radius, Math.PI / DANCERS).map(({ x, z }, i) => {
    const [cone, pool] = [new THREE.Mesh(beam, light(beamMap)), new THREE.Mesh(disc, light(poolMap))];
    cone.position.set(x, LAMP.height, z);
    scene.add(cone, pool);
    return { cone, pool, target: aim(new THREE.Vector3(), "own", i, 0) };
  });
  // One vector for the lamps' goals in turn; it is read at once by `lerp` and not kept.
  const goal = new THREE.Vector3();

  return {
    update(step: number, seconds: number, shown: number): void {
      const { energy, power } = mood;
      const pattern = patternOf(Math.floor(ear.beat.b / 4), energy, effects.solo);
      // The share of the way left that a beam covers in a frame: at 60 frames a second 0.1 when
      // calm, 0.25 at full energy. Above 1 a long frame would carry it past its goal.
      const speed = Math.min(1, (6 + 9 * energy) * step);
      const brightness =
        (0.03 + 0.2 * energy) *
        (0.8 + 0.4 * ear.pulse) *
        (1 - 0.65 * effects.dimmer) *
        (1 - 0.4 * palette.tone) *
        power;
      for (let i = 0; i < lamps.length; i++) {
        const { cone, pool, target } = lamps[i]!;
        cone.visible = pool.visible = i < shown;
        // A hidden lamp's target stands still, so the beam resumes from there once it is shown
        // again.
        if (!cone.visible) continue;
        // `lerp` changes `target` itself, which is how a beam remembers between frames where it
        // points.
        cone.lookAt(target.lerp(aim(goal, pattern, i, seconds), speed));
        cone.material.color.copy(i % 2 ? palette.warm : palette.glow);
        cone.material.opacity = brightness * (1 + 0.6 * effects.solo);
        pool.position.set(target.x, 0.07, target.z);
        pool.scale.setScalar(0.7 + 0.6 * energy);
        pool.material.color.copy(cone.material.color);
        pool.material.opacity = Math.min(1, 1.6 * cone.material.opacity);
      }
    },
  };
}
