/** A song's cover, drawn as a GameCube disc in a box of 100 by 100. */
import { html, nothing, type SVGTemplateResult, svg } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { keyed } from "lit-html/directives/keyed.js";
import { kindOf, palette, type SongKind } from "../../covers.ts";
import type { Track } from "../../tracks.ts";

/** Pictures for a disc's face, by the exact name of a song that has artwork of its own. */
const COVERS: ReadonlyMap<string, SVGTemplateResult> = new Map();

/**
 * Drawn around 0 0, because the face moves them to the middle of its upper half, at 50 27. Fill
 * and rounded line ends come from the group there, so a path states only what differs. A new kind
 * of song needs an entry here before this compiles.
 */
const EMBLEMS: Record<SongKind, SVGTemplateResult | typeof nothing> = {
  tune: svg`<path d="M-3.4 4V-8.5L8-11V1.6" fill="none" stroke="#fff" stroke-width="2.4"/>
    <circle cx="-5.5" cy="4" r="3.3"/><circle cx="5.9" cy="1.6" r="3.3"/>`,
  battle: svg`<path d="M3-11-7.5 2H-1.5L-3 11 7.5-2H1.5Z"/>`,
  jingle: svg`<path d="M0-10 2.7-3.7 9.5-3.1 4.4 1.4 5.9 8.1 0 4.6-5.9 8.1-4.4 1.4-9.5-3.1-2.7-3.7Z"/>`,
  effect: svg`<path d="M-10-3.5H-6L0-8.5V8.5L-6 3.5H-10Z"/>
    <path d="M3.5-3.5A5 5 0 0 1 3.5 3.5M6.5-7A10 10 0 0 1 6.5 7" fill="none" stroke="#fff" stroke-width="1.9"/>`,
  unused: svg`<path d="M-7 0H7" stroke="#fff" stroke-width="2.6"/>`,
  silence: nothing,
};

/**
 * The upper half of the face: an arc of radius 47 from 3 50 over the top to 97 50, closed along
 * the diameter. It has to keep the radius of the circle under it.
 */
const BAND = "M3 50A47 47 0 0 1 97 50Z";

/**
 * Painted from the bottom up: the coloured band lets a tenth of the dark one show through, and the
 * emblem comes last. The name has to be that of the disc around it, whose gradient the band refers
 * to.
 */
const face = (track: Track, name: string): SVGTemplateResult => svg`
  <circle cx="50" cy="50" r="47" fill="#e4e1ea"/>
  <path d=${BAND} fill="#1c1a22"/>
  <path d=${BAND} fill="url(#${name}-face)" opacity="0.9"/>
  <path d="M3 50H97" stroke=${palette(track).mid} stroke-width="2.2"/>
  <g fill="none" stroke="#000" stroke-width="1.1">
    <circle cx="50" cy="50" r="38" opacity="0.08"/>
    <circle cx="50" cy="50" r="29" opacity="0.06"/>
    <circle cx="50" cy="50" r="21" opacity="0.12"/>
  </g>
  <g transform="translate(50 27)" fill="#fff" opacity="0.92" stroke-linecap="round" stroke-linejoin="round">
    ${EMBLEMS[kindOf(track)]}
  </g>`;

/**
 * Only counts up, so the same song drawn in two places also gets two names, such as jc1 and jc2.
 */
let made = 0;

/**
 * The mask shows what is white and hides what is black, a circle's default fill, which cuts the
 * hole in the middle. Only the inner group is marked to spin. The two pale wedges lie outside it,
 * so the light stays where it is while the disc turns.
 */
function disc(track: Track) {
  // Several discs on one page must not share their gradients.
  const name = `jc${++made}`;
  const { light, mid, dark } = palette(track);
  return html`<svg class="jukebox-disc-svg" viewBox="0 0 100 100" aria-hidden="true" focusable="false" data-kind=${kindOf(track)}>
    <linearGradient id="${name}-rim" x2="1" y2="1">
      <stop stop-color="#f4f2f8"/><stop offset="0.5" stop-color="#c9c3d6"/><stop offset="1" stop-color="#eeeaf4"/>
    </linearGradient>
    <radialGradient id="${name}-face" gradientUnits="userSpaceOnUse" cx="38" cy="32" r="80">
      <stop stop-color="${light}"/><stop offset="0.55" stop-color="${mid}"/><stop offset="1" stop-color="${dark}"/>
    </radialGradient>
    <mask id="${name}-hole">
      <circle cx="50" cy="50" r="50" fill="#fff"/><circle cx="50" cy="50" r="5.2"/>
    </mask>
    <g mask="url(#${name}-hole)">
      <g class="disc-spin">
        <circle cx="50" cy="50" r="49.5" fill="url(#${name}-rim)"/>
        ${COVERS.get(track.name) ?? face(track, name)}
        <circle cx="50" cy="50" r="15.5" fill="#ebe8f1" stroke="#b9b2c8"/>
        <circle cx="50" cy="50" r="10.5" fill="none" stroke="#c9c3d6" stroke-width="1.4"/>
      </g>
      <path d="M50 50 84 14A49.5 49.5 0 0 1 96 38Z" fill="#fff" opacity="0.13"/>
      <path d="M50 50 16 86A49.5 49.5 0 0 1 4 62Z" fill="#fff" opacity="0.07"/>
    </g>
  </svg>`;
}

/** Made anew only for another song, so that its turning doesn't start over. */
export const cover = (track: Track) => guard([track], () => keyed(track, disc(track)));
