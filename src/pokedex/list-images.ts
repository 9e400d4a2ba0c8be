/** Lists carry short links to their pictures; the page loads those it shows. All is kept for the run. */
import { createHash } from "node:crypto";
import { pngUrlBytes } from "../formats/textures/png.ts";

export const TEXTURE_SCHEME = "teko-texture";
const IMAGE_LINK = `${TEXTURE_SCHEME}://image/`;

const listImages = new Map<string, () => Uint8Array | null>();

/** The link of a PNG that is made only when the page loads it. `source` is what tells that picture from all others. */
export function onDemandImageUrl(source: string | Uint8Array, make: () => Uint8Array | null): string {
  const link = IMAGE_LINK + createHash("sha1").update(source).digest("hex");
  listImages.set(link, make);
  return link;
}

export const listImageUrl = (png: Uint8Array | null | undefined): string | null =>
  png ? onDemandImageUrl(png, () => png) : null;

/** The PNG behind a list link or a data URL. */
export const listImageBytes = (url: string | null | undefined): Uint8Array | null =>
  url ? (listImages.get(url)?.() ?? pngUrlBytes(url)) : null;
