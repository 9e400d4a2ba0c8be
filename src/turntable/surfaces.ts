/** What a motion changes of a model's materials: where their layers lie (faces slide along strips), and their alpha. */
import type { BakedClip, Material } from "../formats/models/model-data.ts";
import { placeTexture } from "./model-rig.ts";

/** One model material's moving values. Every shader material made for it reads these same objects. */
export type Surface = { alpha: { value: number }; placements: { value: number[] }[] };

export type Surfaces = {
  list: Surface[];
  /** Back to the materials' own values. */
  reset(): void;
  placeLayers(clip: BakedClip, frame: number): void;
  setAlphas(clip: BakedClip, frame: number): void;
};

export function createSurfaces(materials: readonly Material[]): Surfaces {
  const list = materials.map(({ alpha, layers }) => ({
    alpha: { value: alpha },
    placements: layers.map(() => ({ value: [1, 1, 0, 0] })),
  }));

  function reset(): void {
    for (const [m, { alpha, layers }] of materials.entries()) {
      list[m]!.alpha.value = alpha;
      for (const [i, layer] of layers.entries()) {
        placeTexture(list[m]!.placements[i]!.value, layer, ...layer.translate, ...layer.scale);
      }
    }
  }

  reset();
  return {
    list,
    reset,
    placeLayers(clip, frame) {
      const at = frame * 4;
      for (const { material, layer, values } of clip.materials) {
        const source = materials[material]?.layers[layer];
        if (!source) continue;
        const out = list[material]!.placements[layer]!.value;
        placeTexture(out, source, values[at]!, values[at + 1]!, values[at + 2]!, values[at + 3]!);
      }
    },
    setAlphas(clip, frame) {
      for (const { material, values } of clip.alphas) {
        const surface = list[material];
        if (surface) surface.alpha.value = values[frame]!;
      }
    },
  };
}
