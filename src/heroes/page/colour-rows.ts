/** A hero's presets and regions. A region's name opens sliders, because a controller can't work the system's picker. */
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";
import { showUnfolded } from "../../page/dom.ts";
import type { Hero, HeroColors, Preset, Region } from "../catalogue/hero-record.ts";
import { effectiveColors } from "../colours/recolor.ts";
import { onStage } from "./hero-stage.ts";
import { colourOf, type Hsl, hslOf } from "./hsl.ts";
import { colorsOf, draw, setColors } from "./page-looks.ts";
import { swatch } from "./swatch.ts";

const CLASSIC: Preset = { id: "classic", label: "Classic", colors: {} };
/** What a picker shows while the model is read. */
const UNREAD = "#808080";

/**
 * The padSteps are what a controller's press adds to a slider: from hue 203, two presses to the
 * right give 215.
 */
const SLIDERS = [
  { key: "hue", label: "Hue", most: 360, padSteps: 6 },
  { key: "saturation", label: "Saturation", most: 100, padSteps: 3 },
  { key: "lightness", label: "Lightness", most: 100, padSteps: 2 },
] as const;

/** The region whose sliders are open. */
let opened: string | null = null;
/** Where the sliders stand: a grey says nothing of its hue, so the colour alone would lose it. */
let mixed = hslOf(UNREAD);

const valueIn = ({ target }: Event): string => (target instanceof HTMLInputElement ? target.value : "");

/**
 * The sliders work on `mixed`, which outlives a redraw, and hand each change to `pick` as a
 * colour. Only one region is open at a time, so one shared mix is enough.
 */
function sliders({ label: region }: Region, colour: string | undefined, pick: (colour: string) => void) {
  // The mix follows the region's colour only when the two disagree, as after a preset or on
  // opening another region. A slider's own change comes back equal to the mix and leaves it alone.
  // So lightness can go to 0, which is black, and come up again with the same hue.
  if (colour && colourOf(mixed) !== colour) mixed = hslOf(colour);
  function slide(key: keyof Hsl, event: Event): void {
    mixed = { ...mixed, [key]: Number(valueIn(event)) };
    pick(colourOf(mixed));
  }
  const { hue, saturation, lightness } = mixed;
  return html`<div class="hero-mixer" .style=${`--h: ${hue}; --s: ${saturation}%; --l: ${lightness}%`}>
    ${SLIDERS.map(
      ({ key, label, most, padSteps }) =>
        html`<label>
          <span>${label}</span>
          <input
            type="range"
            class=${key}
            max=${most}
            data-gamepad-steps=${padSteps}
            aria-label="${region}: ${label}"
            ?disabled=${!colour}
            .value=${live(String(Math.round(mixed[key])))}
            @input=${(event: Event) => slide(key, event)}
          />
        </label>`,
    )}
  </div>`;
}

function regionRow(hero: Hero, region: Region, colour: string | undefined) {
  const { id, label } = region;
  // The hero is part of the key, so a region of the same name on another hero doesn't open with
  // it.
  const key = `${hero.id}/${id}`;
  const isOpen = opened === key;
  // setColors takes the hero's whole set, as "Reset all colours" shows by passing an empty one.
  // The other regions must be copied in, or picking one colour would drop them.
  const pick = (picked: string) => setColors(hero.id, { ...colorsOf(hero.id), [id]: picked });
  function toggle({ currentTarget }: Event): void {
    // Opening a region closes the one that was open. The page must be drawn before the row is
    // shown unfolded, because the sliders are only then in it.
    opened = isOpen ? null : key;
    draw();
    if (currentTarget instanceof Element) showUnfolded(currentTarget.parentElement);
  }
  /** A controller's press is no true click, and it could neither work nor close the system's picker. */
  function pressed(event: Event): void {
    // A person's click is trusted and goes on to the system's picker. One sent by script is not:
    // its default is stopped and the sliders open in the picker's place.
    if (event.isTrusted) return;
    event.preventDefault();
    toggle(event);
  }
  // Finds the region's name as the element just before the button, so the two must stay neighbours
  // in the row below.
  function reset({ target }: Event): void {
    // The button is about to vanish, and the focus would with it.
    const name = target instanceof Element && target.previousElementSibling;
    if (name instanceof HTMLElement) name.focus();
    pick("");
  }
  return html`<li class="hero-region">
    <input
      type="color"
      aria-label="${label} colour"
      ?disabled=${!colour}
      .value=${live(colour ?? UNREAD)}
      @click=${pressed}
      @input=${(event: Event) => pick(valueIn(event))}
    />
    <button type="button" class="quiet hero-region-name" aria-expanded=${isOpen} ?disabled=${!colour} @click=${toggle}>
      ${label}
    </button>
    <button type="button" class="quiet small" title="${label} as on the disc" ?hidden=${!colorsOf(hero.id)[id]} @click=${reset}>
      Reset
    </button>
    ${isOpen ? sliders(region, colour, pick) : nothing}
  </li>`;
}

/**
 * Compares over the regions of both sets, so one that only a single side has counts as a
 * difference. Two empty sets are the same, which is why Classic shows as pressed for a hero
 * without chosen colours.
 */
const sameColors = (one: HeroColors, other: HeroColors): boolean =>
  Object.keys({ ...one, ...other }).every((region) => one[region] === other[region]);

export function colourSections(hero: Hero) {
  const chosen = colorsOf(hero.id);
  const { shown, read } = onStage;
  // The stage may still hold the model of the hero shown before. Its colours must not be taken for
  // this hero's, so until the right model is read there are none.
  const refs = read?.id === hero.id ? read.refs : null;
  const painted = refs ? effectiveColors(hero, refs, chosen) : {};
  // refs runs parallel to hero.regions. Before the model is read every region gets a row, without
  // a colour and so disabled. Afterwards a region without an entry in refs is left out, and the
  // others show their painted colour or else the disc's.
  const rows = hero.regions.flatMap((region, at) =>
    refs && !refs[at] ? [] : { region, colour: painted[region.id] ?? refs?.[at]?.color },
  );
  const preset = ({ label, colors }: Preset) =>
    html`<button type="button" aria-pressed=${sameColors(colors, chosen)} @click=${() => setColors(hero.id, colors)}>
      ${swatch(hero, colors)}${label}
    </button>`;
  return html`<section>
      <h3 class="kicker">Presets</h3>
      <div class="hero-presets" role="group" aria-label="Presets">${[CLASSIC, ...hero.presets].map(preset)}</div>
    </section>
    <section>
      <div class="spread">
        <h3 class="kicker">Colours</h3>
        <button type="button" class="quiet small" ?disabled=${!shown} @click=${() => setColors(hero.id, {})}>
          Reset all colours
        </button>
      </div>
      <ul id="customize-regions">
        ${repeat(
          rows,
          ({ region }) => `${hero.id}/${region.id}`,
          ({ region, colour }) => regionRow(hero, region, colour),
        )}
      </ul>
    </section>`;
}
