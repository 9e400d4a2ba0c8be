import { PNG } from "pngjs";
import type { GameId } from "../../src/settings/games.ts";
import type { WorldServer } from "../servers/server.ts";

/** Each game's five library pictures, at a tenth of their size: its sky, with its sun or moon in it. */

const SIZES: Record<string, [width: number, height: number]> = {
  "p.png": [60, 90],
  ".png": [92, 43],
  "_hero.png": [192, 62],
  "_logo.png": [64, 36],
  "_icon.png": [26, 26],
};

const SKIES: Record<GameId, { top: number[]; foot: number[]; disc: number[] }> = {
  colosseum: { top: [46, 16, 58], foot: [238, 122, 59], disc: [255, 226, 150] },
  xd: { top: [12, 15, 46], foot: [45, 143, 181], disc: [228, 251, 255] },
};

function sky(game: GameId, [width, height]: [number, number]): Buffer {
  const { top, foot, disc } = SKIES[game];
  const picture = new PNG({ width, height });
  for (let y = 0; y < height; y++) {
    const row = top.map((part, index) => part + ((foot[index]! - part) * y) / height);
    for (let x = 0; x < width; x++) {
      const inDisc = Math.hypot(x - width / 2, y - height * 0.6) < Math.min(width, height) / 4;
      picture.data.set([...(inDisc ? disc : row), 255], (y * width + x) * 4);
    }
  }
  return PNG.sync.write(picture);
}

/** Serves them, and gives their addresses as `publishing.json` holds them. */
export function serveArtwork(server: WorldServer) {
  const piecesOf = (game: GameId) =>
    Object.fromEntries(
      Object.entries(SIZES).map(([suffix, size]) => [
        suffix,
        server.serve(`/artwork/${game}${suffix}`, { body: sky(game, size) }),
      ]),
    );
  return { colosseum: piecesOf("colosseum"), xd: piecesOf("xd") };
}
