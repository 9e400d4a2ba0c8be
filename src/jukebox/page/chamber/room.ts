/** The hall: XD's is round, Colosseum's eight-sided on a star. Nothing in it is lit; its shading is painted on. */
import * as THREE from "three";
import type { GameId } from "../../../settings/games.ts";
import { DAIS, RING, SPOTS } from "../../dance/hall.ts";
import { ring, toward } from "../../dance/motion.ts";
import { ADDED, glowing, laidFlat, ringShape } from "./light.ts";
import type { Palette } from "./palette.ts";

/**
 * The floor lies a little under 0, so that the star at -0.005 and the light rings at 0 stay above
 * it and don't flicker through one another.
 */
const FLOOR = { radius: 9, y: -0.02 };
/**
 * The opacity of a held platform's edge light, before energy, beat and flash are counted in.
 */
const EDGE = 0.85;
/**
 * The level that an edge light sinks to while nobody stands on its platform.
 */
const BARE = 0.3;

/** `rings` are radius and opacity. */
const HALLS = {
  xd: {
    sides: { light: 96, dais: 48, pedestal: 40 },
    rings: [
      [8.6, 0.25],
      [6.4, 0.2],
      [RING + 0.9, 0.5],
      [1.6, 0.7],
    ],
  },
  colosseum: {
    sides: { light: 8, dais: 8, pedestal: 8 },
    rings: [
      [8.9, 0.2],
      [RING + 0.9, 0.45],
      [1.6, 0.7],
    ],
  },
} as const;

/** Darkens a shape vertex by vertex; its material gives the colour. */
function shaded(shape: THREE.BufferGeometry, light: (place: THREE.Vector3, normal: THREE.Vector3) => number) {
  // The shape needs its normals by now, since the shade may depend on where a vertex faces.
  const [places, normals] = [shape.getAttribute("position"), shape.getAttribute("normal")];
  const shades = Array.from({ length: places.count }, (_, i) =>
    light(
      new THREE.Vector3().fromBufferAttribute(places, i),
      new THREE.Vector3().fromBufferAttribute(normals, i),
    ),
  );
  // One shade goes into red, green and blue alike, so it only scales the material's colour. That
  // works because the room's materials are made with `vertexColors`.
  return shape.setAttribute(
    "color",
    new THREE.Float32BufferAttribute(
      shades.flatMap((s) => [s, s, s]),
      3,
    ),
  );
}

/** Its sides fall into shadow toward the floor. Its corners are those of the light on its edge. */
function platformShape(top: number, bottom: number, height: number, sides: number): THREE.BufferGeometry {
  // Without an index no two triangles share a vertex, so the normals made anew for eight sides
  // come out flat and the edges look hard. With more sides the cylinder's own smooth normals stay.
  const shape = new THREE.CylinderGeometry(top, bottom, height, sides, 1, false, Math.PI / 8).toNonIndexed();
  if (sides === 8) shape.computeVertexNormals();
  // The top is left at 1. The shape is centred on 0, so a side starts at 0.6 above and ends at
  // 0.16 below, and the card blends between them. A side that faces +x gets half of that (0.3 at
  // its upper edge), one that faces -x half as much again (0.9).
  return shaded(shape, ({ y }, normal) => (normal.y > 0.9 ? 1 : (y > 0 ? 0.6 : 0.16) * (1 - 0.5 * normal.x)));
}

/** Colosseum's: sixteen points, outer and inner in turn. */
function starPoints(): THREE.Vector2[] {
  // The outer points are turned by half of the 45 degrees between neighbours, which puts each
  // between two inner ones.
  const [inner, outer] = [ring(8, 5.2), ring(8, 8.4, Math.PI / 8)];
  return inner.flatMap((point, i) => [point, outer[i]!]).map(({ x, z }) => new THREE.Vector2(x, z));
}

/**
 * Puts the hall into the scene once; after that `update` only changes colours and opacities. The
 * palette is copied from on each update, as the materials and the fog have colour objects of their
 * own.
 */
export function buildRoom(scene: THREE.Scene, game: GameId, palette: Palette) {
  const { sides, rings } = HALLS[game];
  const fog = new THREE.FogExp2(palette.bg, 0.045);
  scene.fog = fog;
  const [floor, star, dais, base] = [0, 1, 2, 3].map(
    () => new THREE.MeshBasicMaterial({ vertexColors: true }),
  );
  // The lights that breathe together with the music; `base` is the opacity that energy and beat
  // scale.
  const pulsing: { material: THREE.MeshBasicMaterial | THREE.LineBasicMaterial; base: number }[] = [];

  function put(thing: THREE.Object3D, y: number, { x, z } = { x: 0, z: 0 }): void {
    thing.position.set(x, y, z);
    scene.add(thing);
  }

  // Makes a material for each ring, since opacity belongs to the material and the rings differ in
  // it.
  function glow(radius: number, y: number, spot?: { x: number; z: number }): THREE.MeshBasicMaterial {
    const material = new THREE.MeshBasicMaterial(ADDED);
    put(glowing(new THREE.Mesh(ringShape(radius, sides.light), material)), y, spot);
    return material;
  }

  // A dark floor leaves the lights something to shine on.
  const outward = (place: THREE.Vector3) => 0.42 - 0.3 * (place.length() / FLOOR.radius);
  // The shade falls from 0.42 in the middle to 0.12 at the rim, where the length equals the radius
  // of 9.
  put(new THREE.Mesh(shaded(laidFlat(new THREE.CircleGeometry(FLOOR.radius, 96)), outward), floor), FLOOR.y);
  if (game === "colosseum") {
    const points = starPoints();
    const filled = laidFlat(new THREE.ShapeGeometry(new THREE.Shape(points)));
    put(new THREE.Mesh(shaded(filled, outward), star), -0.005);
    const material = new THREE.LineBasicMaterial({ ...ADDED, fog: false });
    put(
      glowing(new THREE.LineLoop(laidFlat(new THREE.BufferGeometry().setFromPoints(points)), material)),
      0.02,
    );
    pulsing.push({ material, base: 0.8 });
  }
  for (const [radius, opacity] of rings) pulsing.push({ material: glow(radius, 0), base: opacity });
  // A cylinder's origin is in its middle, so half the height is added to stand it on the floor.
  // Its top is then at DAIS - 0.02, and the ring of light at DAIS - 0.01 lies just over it.
  put(new THREE.Mesh(platformShape(1.5, 1.7, DAIS, sides.dais), dais), FLOOR.y + DAIS / 2);
  pulsing.push({ material: glow(1.5, DAIS - 0.01), base: 0.9 });
  // One shape serves the pedestals at all spots. It is 0.22 high around 0.09, so it ends at 0.2,
  // and its edge light at 0.21 clears it.
  const pedestal = platformShape(1.15, 1.25, 0.22, sides.pedestal);
  // The order is that of SPOTS: the index here is the platform's number in `flashEdge` and its bit
  // in `held`.
  const edges = SPOTS.map((spot) => {
    put(new THREE.Mesh(pedestal, base), 0.09, spot);
    return { material: glow(1.2, 0.21, spot), level: 1, flash: 0 };
  });

  return {
    // Only sets the flash; `update` takes 4 off per second, so a flash of 1 is gone after a
    // quarter of one.
    flashEdge(platform: number, amount: number): void {
      edges[platform]!.flash = amount;
    },
    /** `held` has a bit for each platform with a dancer on it. */
    update(step: number, energy: number, pulse: number, held: number): void {
      const beat = 0.8 + 0.4 * pulse;
      fog.color.copy(palette.bg);
      floor!.color.copy(palette.floor);
      star!.color.copy(palette.floor).multiplyScalar(2.2);
      dais!.color.copy(palette.dais);
      base!.color.copy(palette.base);
      for (const light of pulsing) {
        light.material.color.copy(palette.glow);
        // With a base of 0.9, energy and pulse at 0 give 0.9 * 0.5 * 0.8 = 0.36; both at 1 would
        // give 1.3, which is cut to 1.
        light.material.opacity = Math.min(1, light.base * (0.5 + 0.7 * energy) * beat);
      }
      for (let i = 0; i < edges.length; i++) {
        const edge = edges[i]!;
        // Bit `i` decides whether the light heads for full or for BARE, and it gets there over
        // several frames instead of jumping.
        edge.level = toward(edge.level, held & (1 << i) ? 1 : BARE, 8 * step);
        edge.flash = Math.max(0, edge.flash - 4 * step);
        edge.material.color.copy(palette.glow);
        // A full flash multiplies the opacity by 2.6, so the cut at 1 matters most here.
        edge.material.opacity = Math.min(
          1,
          EDGE * edge.level * (0.6 + 0.6 * energy) * beat * (1 + 1.6 * edge.flash),
        );
      }
    },
  };
}
