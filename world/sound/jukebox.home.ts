import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Furnish } from "../home/furnishing.ts";
import { oneShot, TURN } from "./instruments.ts";
import { wavFile } from "./wav-file.ts";

/** A second of humming, as the plainest kind of WAV file. */
function hummingFile(): Uint8Array {
  const { wave, rate } = oneShot(1, (time) => Math.sin(TURN * 220 * time));
  return wavFile(Uint8Array.from(wave.map((value) => 128 + value * 100)), { rate, bits: 8 });
}

/** The player has a few favourites, and music of their own to put into a game. */
export const furnish: Furnish = ({ home, data }) => {
  const favorites = (...songs: string[]) => [{ id: "favorites", name: "Favorites", songs }];
  writeFileSync(
    join(data, "jukebox-playlists.json"),
    JSON.stringify({ colosseum: favorites("6", "3", "7"), xd: favorites("9", "3") }),
  );
  mkdirSync(join(home, "Music"), { recursive: true });
  writeFileSync(join(home, "Music", "Humming.wav"), hummingFile());
  return {};
};
