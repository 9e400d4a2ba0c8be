/** A hero's textures with the HD images that the game would load for them. For worker threads. */
import { readFileSync, statSync } from "node:fs";
import type { ModelTexture } from "../../formats/models/model-data.ts";
import type { Picture } from "../../formats/textures/gx-texture.ts";
import { png } from "../../formats/textures/png.ts";
import { decodePng } from "../../formats/textures/png-reader.ts";
import { attempt } from "../../main/files/files.ts";
import { findReplacement } from "../../port/textures/texture-names.ts";
import type { Hero, HeroColors } from "../catalogue/hero-record.ts";
import { prepare } from "./prepare.ts";
import { paintsFor, recolor } from "./recolor.ts";

export type TextureIndex = ReadonlyMap<string, string>;
type Replacement = { name: string; file: string } | null;

export const replacementsOf = (index: TextureIndex, textures: ModelTexture[]): Promise<Replacement[]> =>
  Promise.all(textures.map(({ disc }) => findReplacement(index, disc)));

/** An image that can't be read counts as none. */
export const pictureOf = (found: Replacement): Picture | null =>
  found && attempt(() => decodePng(readFileSync(found.file)));

/** What tells a made folder's key that an image has changed. */
export const stampsOf = (replacements: Replacement[]): [file: string, size: number, time: number][] =>
  replacements.flatMap((found) => {
    const stats = found && attempt(() => statSync(found.file));
    return found && stats ? [[found.file, stats.size, stats.mtimeMs]] : [];
  });

export const sortedPairs = (colors: HeroColors): [string, string][] =>
  Object.entries(colors).sort(([one], [other]) => (one < other ? -1 : 1));

/** Repaints a model's textures by their numbers. The HD images are read and sorted only when one is asked for. */
export function repainter(hero: Hero, colors: HeroColors, textures: ModelTexture[], found: Replacement[]) {
  function painter(pictures: Picture[]): (texture: number) => Picture {
    const sorted = prepare(hero, pictures, textures);
    const paints = paintsFor(hero, sorted.refs, colors);
    return (texture) => {
      const { width, height, rgba } = pictures[texture]!;
      return { width, height, rgba: recolor(rgba, sorted.textures[texture]!, paints) };
    };
  }
  let images: (Picture | null)[] | undefined;
  let paintHd: ReturnType<typeof painter> | undefined;
  return {
    atDiscSize: painter(textures),
    inHd(texture: number): Picture | null {
      images ??= found.map(pictureOf);
      if (!images[texture]) return null;
      paintHd ??= painter(images.map((image, at) => image ?? textures[at]!));
      return paintHd(texture);
    },
  };
}

export const asPng = ({ width, height, rgba }: Picture): Buffer => png(width, height, rgba);
