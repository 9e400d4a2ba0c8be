/** Lists carry short links to their pictures; the page loads those it shows. All is kept for the run. */
import { createHash } from "node:crypto";
import { pngUrlBytes } from "../formats/textures/png.ts";

export const TEXTURE_SCHEME = "teko-texture";
const IMAGE_LINK = `${TEXTURE_SCHEME}://image/`;

const listImages = new Map<string, Uint8Array>();
const makers = new Map<string, () => string | null>();
const listLinks = new Map<string, string | null>();

export function listImageUrl(png: Uint8Array | null | undefined): string | null {
  if (!png) return null;
  const link = IMAGE_LINK + createHash("sha1").update(png).digest("hex");
  if (!listImages.has(link)) listImages.set(link, png);
  return link;
}

/** The link of a picture that is made, as a PNG data URL, only when the page loads it. `name` is that picture's alone. */
export function onDemandImageUrl(name: string, make: () => string | null): string {
  const link = IMAGE_LINK + createHash("sha1").update(name).digest("hex");
  makers.set(link, make);
  return link;
}

/** A PNG data URL as a link; anything else as it is. */
export function asListImage(url: string | null): string | null {
  if (!url) return url;
  if (!listLinks.has(url)) {
    const png = pngUrlBytes(url);
    if (!png) return url;
    listLinks.set(url, listImageUrl(png));
  }
  return listLinks.get(url) ?? null;
}

/** The PNG behind a list link or a data URL. */
export const listImageBytes = (url: string | null | undefined): Uint8Array | null =>
  url ? (listImages.get(url) ?? pngUrlBytes(makers.get(url)?.() ?? url)) : null;
