/** Plays the list's songs: each starts at once, and gives way to the next without a gap. */
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import type { Snapshot } from "../../snapshot.ts";
import { type Choice, following, poolOf, stepped, trackOf } from "../../what-next.ts";
import { load, state, update } from "../state.ts";
import { visualizer } from "../visualizer.ts";
import { Deck, type Playable, playableOf, type Start } from "./deck.ts";
import { forgetSongs, getSong, type HeldSong, heldSong, renderSelected } from "./held-songs.ts";

/** Fades, in seconds: into the song that follows, into one that was picked, and out of silence. */
const CROSS = 2.5;
const MANUAL = 0.7;
const QUICK = 0.12;
const HANDOVER = 0.06;
/** Only against a click. */
const AT_ONCE = 0.005;
const FADES = { seek: 0.05, stop: 0.4, close: 0.2, carryOn: 0.4, shortestCross: 0.6, overlap: 0.4 };
/** The most of a short song that may pass while it gives way to another, or another to it. */
const CROSSED_PART = 0.2;
/** The games' songs are made at this rate. A device at another would stretch them by straight lines, and lose treble. */
const SONG_RATE = 32_000;
/** A song of `HEAD_MIN` seconds or more starts from its first `HEAD`, which are made in a fraction of the time. */
const HEAD = 15;
const HEAD_MIN = 45;
const PREFETCH_MS = 3000;
const RELEASE_DEVICE_MS = 350;

export type Sounding = {
  id: string;
  /** Null while only its first seconds are there. */
  song: HeldSong | null;
  /** The length that the bar shows: without what rings on after the last note. */
  shown: number;
  /** The seconds over which it came in. */
  fade: number;
  /** Where to go on once the whole song is there. */
  wished?: number;
};

export let deck: Deck | null = null;
export let sounding: Sounding | null = null;
/** Moved on by whatever changes what should sound; what was begun before then drops its result. */
let token = 0;
let prefetching: ReturnType<typeof setTimeout> | undefined;

export const isPaused = (): boolean => sounding !== null && deck?.paused === true;
export const isPlaying = (): boolean => sounding !== null && !isPaused();
export const position = (): number =>
  deck && sounding ? (sounding.wished ?? Math.min(deck.place(), sounding.shown)) : 0;
const isEffect = (id: string): boolean => trackOf(state, id)?.kind === "sfx";

/**
 * How long what sounds may take to give way to what comes. An effect is heard whole and from its first moment, so
 * nothing crosses into or out of it.
 */
function crossing(next: string, wished: number): number {
  if (!sounding) return isEffect(next) ? AT_ONCE : Math.min(wished, QUICK);
  if (isEffect(next) || isEffect(sounding.id)) return AT_ONCE;
  const shortest = Math.min(sounding.shown, trackOf(state, next)?.seconds || Infinity);
  return Math.min(wished, CROSSED_PART * shortest);
}

/** In a playlist a song plays through once. */
const repeats = (): boolean => state.loop && !state.queue;

function openDeck(): Deck {
  deck ??= new Deck(new AudioContext({ latencyHint: "playback", sampleRate: SONG_RATE }), state.volume);
  return deck;
}

function start(id: string, sound: HeldSong | Playable, how: Start): void {
  const song = "study" in sound ? sound : null;
  const { duration } = sound.buffer;
  const listed = trackOf(state, id)?.seconds || duration;
  openDeck().start(sound, { ...how, repeats: repeats(), ended: () => ended(song !== null) });
  sounding = { id, song, shown: song ? Math.min(listed, duration) : listed, fade: how.fade };
  visualizer?.wake();
  prefetch();
}

function ended(whole: boolean): void {
  sounding = null;
  // A song that was picked meanwhile is on its way.
  const next = whole && !state.busy ? following(state) : null;
  if (next) void play(next);
  else update();
}

/** Not at once: making a song would stutter the start of this one. */
function prefetch(): void {
  clearTimeout(prefetching);
  const own = token;
  prefetching = setTimeout(() => {
    const next = own === token && sounding ? following(state) : null;
    if (next && next.id !== sounding?.id && !heldSong(next.id)) getSong(next.id, "ahead").catch(() => {});
  }, PREFETCH_MS);
}

/** Selects a song and runs `begin`, which asks `current` after every wait; its failure becomes the notice. */
async function pick({ id, queue }: Choice, begin: (current: () => boolean) => Promise<void>): Promise<void> {
  const own = ++token;
  const current = () => own === token;
  update({ selected: id, queue, notice: "", busy: true });
  try {
    await begin(current);
  } catch (error) {
    if (current()) {
      state.notice = errorText(error);
      if (sounding) sounding.wished = undefined;
    }
  }
  if (current()) update({ busy: false });
}

/** Null when it can't be made: the whole song plays then. */
const headOf = (id: string): Promise<Playable | null> =>
  renderSelected(id, "head", HEAD)
    .then((head) => playableOf({ ...head, loop: null }))
    .catch(() => null);

export function play(choice: Choice): Promise<void> {
  const { id } = choice;
  return pick(choice, async (current) => {
    const long = !heldSong(id) && (trackOf(state, id)?.seconds ?? 0) >= HEAD_MIN;
    // The whole song waits: made at the same time, it would hold up its own first seconds.
    const first = (long && (await headOf(id))) || (await getSong(id));
    if (!current()) return;
    const fade = crossing(id, isPaused() ? QUICK : MANUAL);
    await openDeck().wake();
    if (!current()) return;
    start(id, first, { fade });
    if ("study" in first) return;
    // The first seconds may be over before the whole song is there.
    const opening = sounding;
    update({ busy: false });
    const song = await getSong(id);
    if (!current()) return;
    if (sounding) start(id, song, { takesOver: true, fade: HANDOVER });
    else start(id, song, { place: first.buffer.duration, fade: QUICK });
    if (opening?.wished !== undefined) seek(opening.wished);
  });
}

/** Goes on with the music of the other window. */
export async function carryOn(snapshot: Snapshot | null): Promise<void> {
  if (!snapshot) return;
  const { id, position: place, paused, volume, loop } = snapshot;
  state.loop = loop;
  if (volume !== null) setVolume(volume);
  await pick(snapshot, async (current) => {
    await load();
    const song = current() && (await getSong(id));
    if (!song || !current()) return;
    if (paused) await openDeck().hold();
    else await openDeck().wake();
    if (current()) start(id, song, { place, fade: FADES.carryOn });
  });
}

export const snapshot = (): Snapshot | null =>
  sounding && {
    id: sounding.id,
    position: position(),
    paused: isPaused(),
    volume: state.volume,
    loop: state.loop,
    queue: state.queue,
  };

/** Crosses into the next song shortly before this one is last heard; one that isn't ready waits for the very end. */
export function watchEnd(): void {
  if (!deck || !sounding?.song || deck.paused || deck.repeats || state.busy) return;
  const { buffer, study } = sounding.song;
  const left = Math.min(study?.heard.end ?? Infinity, buffer.duration) - deck.place();
  const next = left <= CROSS ? following(state) : null;
  const song = next && next.id !== sounding.id && heldSong(next.id);
  const most = song ? crossing(next.id, CROSS) : 0;
  if (!song || most === AT_ONCE || left > most) return;
  token++;
  void getSong(next.id);
  Object.assign(state, { selected: next.id, queue: next.queue, notice: "" });
  const fade = Math.min(most, Math.max(FADES.shortestCross, left + FADES.overlap));
  start(next.id, song, { place: song.study?.heard.lead ?? 0, fade });
  update();
}

export function playOrPause(): void {
  if (!deck || !sounding) {
    const id = state.selected ?? poolOf(state)[0]?.id;
    if (id) void play({ id, queue: null });
    return;
  }
  if (deck.paused) {
    deck.resume().catch((error: unknown) => update({ notice: errorText(error) }));
    visualizer?.wake();
  } else {
    deck.pause();
  }
  update();
}

export function step(by: -1 | 1): void {
  const choice = stepped(state, by);
  if (choice) void play(choice);
}

export function seek(seconds: number): void {
  if (sounding?.song) {
    const { loop } = sounding.song;
    const place = loop && repeats() && seconds >= loop.end - 0.001 ? loop.start : seconds;
    start(sounding.id, sounding.song, { place, fade: FADES.seek });
  } else if (sounding) {
    sounding.wished = Math.max(0, Math.min(seconds, sounding.shown));
  }
  update();
}

export function setVolume(value: number): void {
  const volume = Math.max(0, Math.min(100, value || 0));
  deck?.setVolume(volume);
  update({ volume });
}

export function setLoop(loop: boolean): void {
  update({ loop });
  const end = sounding?.song?.loop?.end ?? Infinity;
  // From what rings on after the repeating part, the browser would cut back to its start with a click.
  if (deck && repeats() && deck.place() >= end) seek(end);
  else deck?.setRepeats(repeats());
  prefetch();
}

export function stop(fade = FADES.stop): void {
  token++;
  deck?.silence(fade);
  sounding = null;
  update({ busy: false });
}

/** Puts the player away with all it holds: the songs, the workers and the sound device. */
export function close(): void {
  stop(FADES.close);
  clearTimeout(prefetching);
  forgetSongs();
  const context = deck?.context;
  deck = null;
  setTimeout(() => void context?.close().catch(() => {}), RELEASE_DEVICE_MS);
  teko.jukeboxClose().catch(() => {});
  update({ selected: null, queue: null, notice: "" });
}
