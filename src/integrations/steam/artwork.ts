import { retrying } from "../../main/retry.ts";
import { normalizeId } from "../../settings/games.ts";
import { fetchBounded, MIB } from "../bounded-fetch.ts";
import { artworkAddress } from "../publishing.ts";

/** A game's pictures in Steam's library, each saved under the shortcut's app id with its suffix. */

export const ICON = "_icon.png";
const SUFFIXES = ["p.png", ".png", "_hero.png", "_logo.png", ICON];

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const BOUNDS = { most: 32 * MIB, within: 30_000 };

type Piece = { suffix: string; url: string };
export type Artwork = Piece & { data: Buffer | null };

/** The pieces that this build of the launcher has an address for. */
export const artworkFor = (game: string): Piece[] =>
  SUFFIXES.flatMap((suffix) => {
    const url = artworkAddress(normalizeId(game), suffix);
    return url ? [{ suffix, url }] : [];
  });

export const downloadImage = (url: string): Promise<Buffer> =>
  retrying(() => fetchBounded(url, { ...BOUNDS, naming: `${url}: ` }));

const isPng = (data: Buffer): boolean =>
  data.length > PNG_SIGNATURE.length && PNG_SIGNATURE.equals(data.subarray(0, PNG_SIGNATURE.length));

/** Never fails: a piece that can't be had, or is an error page, stays without data. */
export const downloadArtwork = (download: typeof downloadImage, pieces: readonly Piece[]) =>
  Promise.all(
    pieces.map(async (piece): Promise<Artwork> => {
      const data = await download(piece.url).catch(() => null);
      return { ...piece, data: data && isPng(data) ? data : null };
    }),
  );
