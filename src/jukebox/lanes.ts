/** The chosen game's list, and the three workers that render its tracks so that none waits behind another. */
import { withDisc } from "../formats/disc/disc.ts";
import { imageStamp } from "../formats/disc/image-file.ts";
import type { RenderedSong } from "../formats/sound/songs.ts";
import { log } from "../main/logs/log.ts";
import { config, requireFeature } from "../main/preferences.ts";
import { keptWorker } from "../main/workers/workers.ts";
import { validateRom } from "../port/disc-check.ts";
import { oneOf } from "../rules/values.ts";
import type { RenderOperations } from "./jukebox-render.worker.ts";
import { readTracks, type Track } from "./tracks.ts";

/** For the song just picked, the song to come, and the first seconds of the one just picked. */
const LANES = ["now", "ahead", "head"] as const;
export type Lane = (typeof LANES)[number];
const LONGEST_HEAD = 120;

const newLane = () =>
  keptWorker<RenderOperations>({
    name: "jukebox-render",
    ended: "The Jukebox was closed.",
    failed: (error) => log(`Jukebox: ${error.message}`),
  });
const jukeboxWorkers = { now: newLane(), ahead: newLane(), head: newLane() };

let list: { stamp: string; tracks: Track[] } | null = null;

export function jukeboxRom(): string {
  requireFeature("jukebox", "The Jukebox");
  return validateRom(config.rom, config.game);
}

export function jukeboxTracks(): Track[] {
  const rom = jukeboxRom();
  const stamp = imageStamp(rom);
  if (list?.stamp !== stamp) list = { stamp, tracks: withDisc(rom, readTracks) };
  return list.tracks;
}

/** The seconds to render; 0 is the whole song. */
export const asked = (most: unknown): number =>
  typeof most === "number" && Number.isFinite(most) && most > 0
    ? Math.min(LONGEST_HEAD, Math.max(1, most))
    : 0;

export async function jukeboxRender(id: string, lane: unknown, most: number): Promise<RenderedSong> {
  const track = jukeboxTracks().find((one) => one.id === id);
  if (!track) throw new Error("That song is not on the list.");
  return jukeboxWorkers[oneOf(LANES, lane, "now")].ask("render", jukeboxRom(), track.sound, most);
}

export function jukeboxStopWorker(): void {
  for (const worker of Object.values(jukeboxWorkers)) worker.end();
}
