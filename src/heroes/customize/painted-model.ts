/** A disc hero's model as the Customize page draws and repaints it. */
import type { ModelData } from "../../formats/models/model-data.ts";
import type { DiscHero } from "../catalogue/hero-record.ts";
import { pictureOf, replacementsOf, type TextureIndex } from "../colours/hd-images.ts";
import { prepare } from "../colours/prepare.ts";
import type { HeroModel } from "./answers.ts";

/** The motorcycle's file holds its rider and luggage too; only their textures tell them from it. */
function withOnly(model: ModelData, wanted: readonly number[]): ModelData {
  // A texture's place in this list becomes its new number. With 4 and 7 wanted, texture 7 turns
  // into 1, and the layers are rewritten to match. Numbers past the model's end are dropped.
  const kept = wanted.filter((texture) => texture < model.textures.length);
  const isKept = ({ texture }: { texture: number }) => kept.includes(texture);
  return {
    ...model,
    textures: kept.map((texture) => model.textures[texture]!),
    materials: model.materials.map((material) => ({
      ...material,
      layers: material.layers.filter(isKept).map((one) => ({ ...one, texture: kept.indexOf(one.texture) })),
    })),
    shapes: model.shapes.filter(({ material }) => {
      // Judged by the layers before filtering, so a shape that mixes in an unwanted texture goes,
      // as does one with no layers. All materials stay, which keeps the shapes' material numbers
      // valid.
      const layers = model.materials[material]?.layers ?? [];
      return layers.length > 0 && layers.every(isKept);
    }),
  };
}

export async function paintedModel(
  hero: DiscHero,
  whole: ModelData,
  index: TextureIndex,
): Promise<Pick<HeroModel, "model" | "hd" | "refs" | "textures">> {
  const model = hero.previewTextures ? withOnly(whole, hero.previewTextures) : whole;
  const images = (await replacementsOf(index, model.textures)).map(pictureOf);
  // A picture's fields replace the texture's own, size included; without a picture the spread adds
  // nothing. `prepare` gets these and the disc's originals.
  const textures = model.textures.map(({ disc, ...texture }, at) => ({ ...texture, ...images[at] }));
  return {
    model: { ...model, textures },
    hd: images.filter(Boolean).length,
    ...prepare(hero, textures, model.textures),
  };
}
