/** The bar under every page while a song is selected. */
import { nothing, render } from "lit-html";
import {
  button,
  element,
  onClick,
  setAttribute,
  setDisabled,
  setText,
  setVisible,
} from "../../../page/dom.ts";
import { isFavorite } from "../../playlists.ts";
import { clock } from "../../song-list.ts";
import { poolOf, trackOf } from "../../what-next.ts";
import { cover } from "../list/cover.ts";
import { toggleStar } from "../list/favorites.ts";
import { ownFileOf, state } from "../state.ts";
import { replaceSong, restoreSong } from "./own-music.ts";
import {
  close,
  isPaused,
  isPlaying,
  playOrPause,
  position,
  seek,
  setLoop,
  setVolume,
  sounding,
  step,
  stop,
} from "./player.ts";

/**
 * The seek slider counts thousandths of the song, whatever its length: 500 in a song of 45 seconds
 * is 22.5 s.
 */
const SEEK_STEPS = 1000;
const SEEK_KEYS: Partial<Record<string, number>> = {
  ArrowLeft: -5,
  ArrowDown: -5,
  ArrowRight: 5,
  ArrowUp: 5,
};

const slider = (id: string) => element<HTMLInputElement>(id);
/**
 * While true, the thumb decides which place is shown, not the player.
 */
let dragging = false;

/**
 * Writes the value only when it differs. The filled part is a percentage of the slider's own
 * maximum: 250 of 1000 gives 25%.
 */
function setSlider(target: HTMLInputElement, value: number): void {
  if (target.valueAsNumber !== value) target.valueAsNumber = value;
  target.style.setProperty("--filled", `${(100 * value) / Number(target.max)}%`);
}

function setWords(id: string, words: string): void {
  for (const name of ["aria-label", "title"]) setAttribute(element(id), name, words);
}

const setPressed = (id: string, pressed: boolean) =>
  setAttribute(element(id), "aria-pressed", String(pressed));
const draggedTo = (): number => (slider("jukebox-seek").valueAsNumber / SEEK_STEPS) * (sounding?.shown ?? 0);

export function drawPlace(): void {
  const length = sounding?.shown ?? 0;
  // A drag ends with the sound it was made on, or the thumb would go on deciding the place in the
  // next song.
  dragging &&= sounding !== null;
  const place = dragging ? draggedTo() : position();
  const bar = slider("jukebox-seek");
  setDisabled(bar, !sounding);
  // Without a length there is nothing to divide by, so the thumb goes to the start. During a drag
  // this works out the value that the thumb already has, so the pointer keeps it.
  setSlider(bar, length ? Math.round((place / length) * SEEK_STEPS) : 0);
  setAttribute(bar, "aria-valuetext", clock(place));
  setText(element("jukebox-place"), clock(place));
  setText(element("jukebox-length"), clock(length));
}

/**
 * A notice takes the place of everything else, and preparing a song comes before what the old one
 * does. Otherwise the parts are joined, as in "Playing · Favorites, 2 of 9, shuffled · Yours in
 * the game"; `queue.at` counts from zero.
 */
function statusLine(yours: boolean): string {
  const { notice, busy, queue } = state;
  if (notice) return notice;
  const doing = busy ? "Preparing the song…" : isPaused() ? "Paused" : sounding ? "Playing" : "Ready";
  const from =
    queue && `${queue.name}, ${queue.at + 1} of ${queue.order.length}${queue.shuffled ? ", shuffled" : ""}`;
  return [doing, from, yours && "Yours in the game"].filter(Boolean).join(" · ");
}

export function drawBar(): void {
  const { selected, soundtrack, busy } = state;
  const bar = element("jukebox-bar");
  const track = trackOf(state, selected);
  const ownFile = ownFileOf(track);
  setVisible(bar, selected !== null);
  bar.classList.toggle("playing", isPlaying());
  render(track ? cover(track) : nothing, element("jukebox-cover"));
  setText(element("jukebox-name"), track?.name ?? "Nothing playing");
  const status = element("jukebox-status");
  setText(status, selected === null ? "" : statusLine(ownFile !== null));
  setAttribute(status, "title", status.textContent);
  status.classList.toggle("noticed", state.notice !== "");

  // Not `disabled`, which would take the keyboard's focus away from Next at every press.
  const isEmpty = !poolOf(state).length;
  // `wireBar` reads this attribute back at each click, as the browser doesn't hold back clicks for
  // it.
  setAttribute(element("jukebox-play"), "aria-disabled", String(busy || isEmpty));
  for (const id of ["jukebox-previous", "jukebox-next"])
    setAttribute(element(id), "aria-disabled", String(isEmpty));
  // What sounds but isn't playing is paused, so the second case means "Resume".
  setWords("jukebox-play", isPlaying() ? "Pause" : sounding ? "Resume" : "Play");
  setDisabled(button("jukebox-stop"), !sounding);
  setPressed("jukebox-loop", state.loop);

  // Needs both the soundtrack's state and a song with a file of its own that could be replaced.
  setVisible(element("jukebox-replace"), Boolean(soundtrack && track?.file));
  setWords(
    "jukebox-replace",
    ownFile
      ? `In the game, your ${ownFile} plays for this song. Choose another file`
      : "Play your own music in the game for this song",
  );
  setPressed("jukebox-replace", ownFile !== null);
  setVisible(element("jukebox-restore"), ownFile !== null);
  setDisabled(button("jukebox-star"), selected === null);
  setPressed("jukebox-star", selected !== null && isFavorite(state.playlists, selected));
  setSlider(slider("jukebox-volume"), state.volume);
  drawPlace();
}

function wireSeeking(bar: HTMLInputElement): void {
  bar.addEventListener("input", () => {
    dragging = true;
    drawPlace();
  });
  bar.addEventListener("change", () => {
    dragging = false;
    // `draggedTo` reads the slider and not `dragging`, and nothing has redrawn the bar since the
    // flag was cleared, so the thumb's last place is still there.
    seek(draggedTo());
  });
  // A drag that ends where it began is no change.
  bar.addEventListener("lostpointercapture", () => setTimeout(() => (dragging = false)));
  // The slider's own step, a thousandth, is less than the song moves on between two presses.
  bar.addEventListener("keydown", (event) => {
    const seconds = SEEK_KEYS[event.key];
    if (!seconds) return;
    // Keeps the slider from adding its own step to the five seconds. Keys that aren't in
    // `SEEK_KEYS` return before this and keep the browser's behavior.
    event.preventDefault();
    seek(position() + seconds);
  });
}

export function wireBar(): void {
  // The attribute is looked up at the click and not when wiring, since `drawBar` changes it.
  // Previous and Next are held back only by an empty pool, so they work while a song is being
  // prepared; Play waits.
  const unlessWaiting = (id: string, act: () => void) =>
    onClick(id, () => element(id).ariaDisabled !== "true" && act());
  unlessWaiting("jukebox-previous", () => step(-1));
  unlessWaiting("jukebox-play", playOrPause);
  unlessWaiting("jukebox-next", () => step(1));
  // `stop` takes a fade as its argument, so it is called with none and nothing from the click can
  // end up there.
  onClick("jukebox-stop", () => stop());
  onClick("jukebox-loop", () => setLoop(!state.loop));
  onClick("jukebox-replace", replaceSong);
  onClick("jukebox-restore", restoreSong);
  onClick("jukebox-star", () => state.selected && toggleStar(state.selected));
  onClick("jukebox-close", close);
  const volume = slider("jukebox-volume");
  volume.addEventListener("input", () => setVolume(volume.valueAsNumber));
  wireSeeking(slider("jukebox-seek"));
}
