/** What the list, the player bar and the favourites share. Each of the two windows has its own. */
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { chosenGame, current } from "../../page/record.ts";
import { normalize, type Playlists } from "../playlists.ts";
import type { SoundtrackState } from "../soundtrack.ts";
import type { Track } from "../tracks.ts";
import type { Standing } from "../what-next.ts";

type State = Standing & {
  /** Why there is no list. */
  failure: string;
  /** Takes the place of the player bar's status. */
  notice: string;
  soundtrack: SoundtrackState | null;
  volume: number;
  /** A song that was picked is being made. */
  busy: boolean;
  /** The Jukebox is out in its own window. */
  popped: boolean;
};

const OF_NO_DISC = { tracks: null, failure: "", playlists: [], soundtrack: null, tab: "music" } as const;

export const state: State = {
  ...OF_NO_DISC,
  selected: null,
  queue: null,
  loop: false,
  notice: "",
  volume: 100,
  busy: false,
  popped: false,
};

let drawing = (): void => {};
export function drawWith(given: () => void): void {
  drawing = given;
}

/** Changes the state, and draws the page and the bar from it. */
export function update(change: Partial<State> = {}): void {
  Object.assign(state, change);
  drawing();
}

/** The player's own file that the game plays for a song. */
export function ownFileOf(track: Track | undefined): string | null {
  const files = state.soundtrack?.files ?? {};
  return track?.file && Object.hasOwn(files, track.file) ? files[track.file]! : null;
}

/** The changed lists by their game, until they are saved: the other game may be chosen before that. */
export const unsaved = new Map<string, Playlists>();

let loading: Promise<void> | null = null;

/** Reads the chosen game's list once; after a failure the next caller tries again. */
export function load(): Promise<void> {
  if (loading) return loading;
  let notice = "";
  const asked = Promise.all([
    teko.jukeboxTracks(),
    teko.jukeboxPlaylists().catch((error) => {
      notice = errorText(error);
      return normalize([]);
    }),
    teko.soundtrackState().catch(() => null),
  ]);
  const own: Promise<void> = asked.then(
    ([tracks, playlists, soundtrack]) => {
      if (loading !== own) return;
      const changed = unsaved.get(chosenGame(current()).id);
      update({ tracks, playlists: changed ?? playlists, soundtrack, ...(notice && { notice }) });
    },
    (error: unknown) => {
      if (loading !== own) return;
      loading = null;
      update({ failure: errorText(error) });
    },
  );
  loading = own;
  update({ failure: "" });
  return own;
}

export function forgetDisc(): void {
  loading = null;
  update(OF_NO_DISC);
}
