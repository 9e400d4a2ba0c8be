/** What a song's row is made of, in the list and among the favourites. */
import { html, nothing } from "lit-html";
import { palette } from "../../covers.ts";
import { lengthText, typeOf } from "../../song-list.ts";
import type { Track } from "../../tracks.ts";
import { isPlaying, sounding } from "../player/player.ts";
import { ownFileOf, state } from "../state.ts";
import { cover } from "./cover.ts";

export const marksOf = (id: string) => ({
  selected: state.selected === id,
  playing: isPlaying() && sounding?.id === id,
});

/** The page's security policy refuses style attributes, so the sleeve takes its colours as a picture. */
function sleeve(track: Track) {
  const { mid } = palette(track);
  return html`<svg class="sleeve" viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden="true">
    <rect width="100" height="100" fill=${mid} opacity="0.42"></rect>
    <path d="M0 0H58L42 100H0Z" fill=${mid} opacity="0.42"></path>
  </svg>`;
}

export function songButton(track: Track, onPress: () => void) {
  const ownFile = ownFileOf(track);
  // The second half of a double click would start a song again, over itself. An effect may be wanted twice.
  const pressed = ({ detail }: MouseEvent) => (detail < 2 || track.kind === "sfx") && onPress();
  return html`<button type="button" class="song-button" title=${track.name}
    aria-current=${state.selected === track.id ? "true" : nothing} @click=${pressed}>
    <span class="cover">${sleeve(track)}${cover(track)}</span>
    <span class="song-name"><span>${track.name}</span>${ownFile ? html`<span class="badge accent" title="In the game, your ${ownFile} plays in place of this song">Yours</span>` : nothing}</span>
    <span class="song-type">${typeOf(track)}</span>
    <span class="song-length figures">${track.seconds ? lengthText(track.seconds) : ""}</span>
  </button>`;
}
