/** What a visualizer hears of the player. It asks in every frame, so nothing here makes anything new. */
import type { ListeningSource } from "../../dance/ear.ts";
import type { Deck } from "./deck.ts";
import { studySong } from "./held-songs.ts";
import { deck, isPlaying, position, sounding } from "./player.ts";

const sourceOf = ({ analyser, context }: Deck): ListeningSource => ({
  analyser,
  playing: isPlaying,
  position,
  id: () => sounding?.id ?? null,
  fade: () => sounding?.fade ?? 0,
  grid: () => sounding?.song?.study?.grid ?? null,
  intensity: () => sounding?.song?.study?.intensity ?? null,
  latency: () => context.outputLatency || context.baseLatency || 0,
});

let source: ListeningSource | null = null;

/** Null while the player has no sound device. */
export function listen(): ListeningSource | null {
  if (source?.analyser !== deck?.analyser) source = deck && sourceOf(deck);
  return source;
}

/** The visualizer was turned on: the song that sounds was studied only for where it is heard. */
export function studyForVisualizer(): void {
  if (sounding?.song) void studySong(sounding.song, true);
}
