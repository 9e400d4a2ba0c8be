import type { ModelData, ModelTexture } from "../formats/models/model-data.ts";

/** `image` is an HD replacement's PNG file as it comes to the page, `bitmap` the same once decoded. */
export type ShownTexture = Omit<ModelTexture, "disc"> & { image?: Uint8Array; bitmap?: ImageBitmap };

/** A model as the page is given it; what `parseModel` gives is one too. */
export type ShownModel = Omit<ModelData, "textures"> & { textures: ShownTexture[] };
