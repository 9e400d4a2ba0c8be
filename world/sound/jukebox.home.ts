import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { block, join as joinBytes } from "../bytes.ts";
import type { Furnish } from "../home/furnishing.ts";
import { oneShot, TURN } from "./instruments.ts";

/** A second of humming, as the plainest kind of WAV file. */
function hummingFile(): Uint8Array {
  const { wave, rate } = oneShot(1, (time) => Math.sin(TURN * 220 * time));
  const head = block(44)
    .text(0, "RIFF")
    .u32le(4, 36 + wave.length)
    .text(8, "WAVEfmt ")
    .u32le(16, 16, 0x10001, rate, rate, 0x80001)
    .text(36, "data")
    .u32le(40, wave.length);
  return joinBytes(
    head.bytes,
    wave.map((value) => 128 + value * 100),
  );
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
