/*
 * Names what the Jukebox's pages may ask of the main process, and the one event it sends them,
 * with the types of arguments and answers. The table of answers is checked against these types, so
 * a request added here needs its answer there. The Jukebox's own window may ask by name pattern: a
 * new name reaches it only if it begins with jukebox- or soundtrack-, or is one of the few others
 * listed there.
 */
import type { BakedClip } from "../formats/models/model-data.ts";
import type { RenderedSong } from "../formats/sound/songs.ts";
import { event, request } from "../main/bridge.ts";
import type { GameId } from "../settings/games.ts";
import type { ShownModel } from "../turntable/shown-model.ts";
import type { Lane } from "./lanes.ts";
import type { Playlists } from "./playlists.ts";
import type { Snapshot } from "./snapshot.ts";
import type { SoundtrackState } from "./soundtrack.ts";
import type { Track } from "./tracks.ts";

/**
 * Each entry gives the arguments, then the answer. Leaving out most in jukebox-render asks for the
 * whole song.
 */
export const jukeboxChannels = {
  "jukebox-tracks": request<[], Track[]>(),
  "jukebox-render": request<[id: string, lane?: Lane, most?: number], RenderedSong>(),
  "jukebox-close": request<[], void>(),
  "jukebox-game": request<[], GameId>(),
  "jukebox-ludicolo-model": request<[], ShownModel | null>(),
  "jukebox-ludicolo-clip": request<[index: number], BakedClip>(),
  "jukebox-miror-model": request<[], ShownModel | null>(),
  "jukebox-miror-clip": request<[index: number], BakedClip>(),
  "jukebox-playlists": request<[], Playlists>(),
  "jukebox-playlists-save": request<[list: Playlists, game: string], Playlists>(),
  "jukebox-window-open": request<[snapshot: Snapshot | null], true>(),
  "jukebox-window-take": request<[], Snapshot | null>(),
  "jukebox-window-report": request<[snapshot: Snapshot | null], void>(),
  "jukebox-window-close": request<[], true>(),
  "jukebox-window-state": request<[], boolean>(),
  "soundtrack-state": request<[], SoundtrackState>(),
  "soundtrack-replace": request<[id: string], SoundtrackState>(),
  "soundtrack-restore": request<[id: string], SoundtrackState>(),
  "soundtrack-open": request<[], string>(),
};

/**
 * The handoff is null on opening. On closing it is the window's last report, moved on by the time
 * since, or null without one.
 */
export const jukeboxEvents = {
  "jukebox-window": event<{ open: boolean; handoff: Snapshot | null }>(),
};
