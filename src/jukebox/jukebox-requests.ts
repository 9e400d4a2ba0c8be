/*
 * Joins each Jukebox request to the function that answers it. Most entries only reorder or tidy
 * arguments; the work and the state lie in the modules for the lanes, playlists, soundtrack,
 * dancers and window. What a page sends is treated as unknown here, whatever its declared type.
 */
import type { Answers } from "../main/bridge.ts";
import { activeGame } from "../main/preferences.ts";
import { textOf } from "../rules/values.ts";
import { dancerClip, dancerModel } from "./dancer-models.ts";
import type { jukeboxChannels } from "./jukebox-channels.ts";
import {
  closeJukeboxWindow,
  closePlayer,
  jukeboxWindowOpen,
  openJukeboxWindow,
  takeHandOver,
  takeReport,
} from "./jukebox-window.ts";
import { asked, jukeboxRender, jukeboxTracks } from "./lanes.ts";
import { readJukeboxPlaylists, saveJukeboxPlaylists } from "./playlists-file.ts";
import { openSoundtrack, replaceSong, restoreSong, soundtrackState } from "./soundtrack.ts";

/**
 * Track ids are text and are compared strictly, so a numeric 1 has to become "1" to be found.
 */
const idOf = (id: unknown): string => (typeof id === "number" ? String(id) : textOf(id));

/**
 * The sender is the first argument of every answer. Functions listed bare receive it directly:
 * closePlayer and takeReport use it to tell which window is asking.
 */
export const jukeboxRequests = {
  "jukebox-game": () => activeGame().id,
  "jukebox-tracks": jukeboxTracks,
  "jukebox-render": (_sender, id, lane, most) => jukeboxRender(idOf(id), lane, asked(most)),
  "jukebox-close": closePlayer,
  "jukebox-ludicolo-model": () => dancerModel("ludicolo"),
  "jukebox-ludicolo-clip": (_sender, index) => dancerClip("ludicolo", index),
  "jukebox-miror-model": () => dancerModel("miror"),
  "jukebox-miror-clip": (_sender, index) => dancerClip("miror", index),
  "jukebox-playlists": readJukeboxPlaylists,
  "jukebox-playlists-save": (_sender, list, game) => saveJukeboxPlaylists(list, game),
  "jukebox-window-open": (_sender, snapshot) => openJukeboxWindow(snapshot),
  "jukebox-window-take": takeHandOver,
  "jukebox-window-report": takeReport,
  "jukebox-window-close": closeJukeboxWindow,
  "jukebox-window-state": jukeboxWindowOpen,
  "soundtrack-state": soundtrackState,
  "soundtrack-replace": (sender, id) => replaceSong(sender, idOf(id)),
  "soundtrack-restore": (_sender, id) => restoreSong(idOf(id)),
  "soundtrack-open": openSoundtrack,
} satisfies Answers<typeof jukeboxChannels>;
