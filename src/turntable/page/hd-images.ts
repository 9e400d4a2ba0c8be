import type { ShownModel } from "../shown-model.ts";

/** Decodes a model's HD images, all at once. One that can't be decoded leaves its texture the disc's texels. */
export async function decodeHdImages({ textures }: Pick<ShownModel, "textures">): Promise<void> {
  await Promise.all(
    textures.map(async (texture) => {
      if (!texture.image) return;
      const file = new Blob([texture.image.slice()], { type: "image/png" });
      texture.image = undefined;
      texture.bitmap = await createImageBitmap(file, {
        premultiplyAlpha: "none",
        colorSpaceConversion: "none",
      }).catch(() => undefined);
    }),
  );
}

/** For a model that won't be shown after all; one that was shown is released with its meshes. */
export function releaseHdImages({ textures }: Pick<ShownModel, "textures">): void {
  for (const texture of textures) {
    texture.bitmap?.close();
    texture.bitmap = undefined;
  }
}
