/** Textures that slide and materials that fade: what plays beside an animation of a model's joints. */
import type { Dat } from "./hsd-file.ts";
import { type Joint, pairWithJoints } from "./joints.ts";
import { layerObjects } from "./material.ts";
import type { BakedClip } from "./model-data.ts";
import { eachDisplayObject } from "./shapes.ts";
import { readTracks, type Track } from "./track.ts";

/** Which of a layer's four values a track type sets: translation U, V and scale U, V. */
const TEXTURE_CHANNEL: Readonly<Record<number, number>> = { 2: 0, 3: 1, 4: 2, 5: 3 };
const MATERIAL_ALPHA = 10;

/** The materials' animations, matched to the model's animations by their place. */
export function readMaterialRoots(dat: Dat, set: number): number[] {
  return dat.list(dat.pointer(set + 0x08));
}

/** Every display object animation beside the display object it runs with, for one tree of material animations. */
function displayObjectPairs(dat: Dat, joints: Joint[], root: number) {
  return pairWithJoints(dat, joints, root).flatMap(({ node, joint }) => {
    const dobjs = dat.chain(dat.pointer(joints[joint]!.offset + 0x10), 0x04);
    const animations = dat.chain(dat.pointer(node + 0x08), 0x00);
    return animations.slice(0, dobjs.length).map((animation, i) => ({ animation, dobj: dobjs[i]! }));
  });
}

type Slide = { material: number; layer: number; values: Float32Array; current: Float32Array };
type Fade = { material: number; values: Float32Array; current: number };

/** The moving textures and alphas of a material animation tree (none for root 0), to be baked frame by frame. */
export function bakeTextureTracks(
  dat: Dat,
  joints: Joint[],
  root: number,
  frames: number,
): Pick<BakedClip, "materials" | "alphas"> & { bakeFrame(frame: number): void } {
  const slides = new Map<string, Slide>();
  const fades = new Map<number, Fade>();
  const players: Track[] = [];

  const drawn = new Map<number, { material: number; materialIndex: number }>();
  if (root) eachDisplayObject(dat, joints, (found) => drawn.set(found.dobj, found));

  for (const { animation, dobj } of displayObjectPairs(dat, joints, root)) {
    const shown = drawn.get(dobj);
    if (!shown) continue;
    const material = shown.materialIndex;
    const layers = layerObjects(dat, shown.material);
    for (const texAnim of dat.chain(dat.pointer(animation + 0x08), 0x00)) {
      const aobj = dat.pointer(texAnim + 0x08);
      const id = dat.u32(texAnim + 0x04);
      const layer = layers.findIndex((tobj) => dat.u32(tobj + 0x08) === id);
      if (!aobj || layer < 0) continue;
      const slide = getOrMake(slides, `${material} ${layer}`, () => {
        dat.spend(frames * 16);
        const at = layers[layer]!;
        const current = Float32Array.of(
          dat.f32(at + 0x28),
          dat.f32(at + 0x2c),
          dat.f32(at + 0x1c),
          dat.f32(at + 0x20),
        );
        return { material, layer, values: new Float32Array(frames * 4), current };
      });
      for (const { type, play } of readTracks(dat, aobj, frames)) {
        const slot = TEXTURE_CHANNEL[type];
        if (slot === undefined) continue;
        players.push(
          play((value) => {
            slide.current[slot] = value;
          }),
        );
      }
    }
    for (const { type, play } of readTracks(dat, dat.pointer(animation + 0x04), frames)) {
      if (type !== MATERIAL_ALPHA) continue;
      const fade = getOrMake(fades, material, () => ({
        material,
        values: new Float32Array(frames),
        current: 1,
      }));
      players.push(
        play((value) => {
          // The games store how clear the material is.
          fade.current = Math.min(Math.max(1 - value, 0), 1);
        }),
      );
    }
  }
  return {
    materials: Array.from(slides.values(), ({ material, layer, values }) => ({ material, layer, values })),
    alphas: Array.from(fades.values(), ({ material, values }) => ({ material, values })),
    bakeFrame(frame) {
      for (const player of players) player.advance(frame ? 1 : 0);
      for (const { values, current } of slides.values()) values.set(current, frame * 4);
      for (const { values, current } of fades.values()) values[frame] = current;
    },
  };
}

function getOrMake<K, V>(map: Map<K, V>, key: K, make: () => V): V {
  let value = map.get(key);
  if (value === undefined) {
    value = make();
    map.set(key, value);
  }
  return value;
}
