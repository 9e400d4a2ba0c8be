/** A Pokémon's picture, alone or as a tile to press. */
import { html, nothing, type TemplateResult } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";

/** In the order they stand in, from the corner on. */
const MARKS = { shiny: "Shiny", shadow: "Shadow", edited: "Edited" } as const;
const EDITED_TITLE = "Modified with the save editor";
type Mark = keyof typeof MARKS;
const MARK_ORDER: readonly Mark[] = ["shiny", "shadow", "edited"];

export type Sprite = {
  /** The picture's address; without one, or where it can't be loaded, a "?" stands in its place. */
  src: string | null | undefined;
  /** 32, 40, 48 (unless given), 64 or 128 pixels. */
  size?: "tiny" | "small" | "medium" | "large" | "huge";
  marks?: Partial<Record<Mark, boolean>>;
  /** For a Pokémon that can't be had: it sits back, or is all grey. */
  dimmed?: "faded" | "grey" | null;
};

const markOf = (mark: Mark) =>
  html`<i class="sprite-mark ${mark}" role="img" aria-label=${MARKS[mark]} title=${mark === "edited" ? EDITED_TITLE : MARKS[mark]}></i>`;

function broken({ currentTarget }: Event): void {
  if (currentTarget instanceof HTMLElement) currentTarget.hidden = true;
}

function loaded({ currentTarget }: Event): void {
  if (currentTarget instanceof HTMLElement) currentTarget.classList.remove("outdated");
}

/**
 * Gives an image its address. The element stays for the next one, as a box of new ones takes twice as long to lay
 * out; the browser would show the last picture until the next has come, so it is kept out of sight meanwhile.
 */
const showing = directive(
  class extends Directive {
    render = (_src: string) => nothing;

    override update({ element: image }: ElementPart, [src]: [string]) {
      const before = image.getAttribute("src");
      if (src === before || !(image instanceof HTMLImageElement)) return;
      image.hidden = false;
      image.src = src;
      image.classList.toggle("outdated", before !== null && !image.complete);
    }
  },
);

const picture = (src: string): TemplateResult =>
  html`<img loading="lazy" decoding="async" draggable="false" alt="" ${showing(src)} @load=${loaded} @error=${broken} />`;

export function sprite({ src, size = "medium", marks = {}, dimmed }: Sprite): TemplateResult {
  const shown = MARK_ORDER.filter((mark) => marks[mark]);
  return html`<span class="sprite" data-size=${size} data-dimmed=${dimmed ?? nothing}
    >${src ? picture(src) : nothing}${
      shown.length ? html`<span class="sprite-marks">${shown.map(markOf)}</span>` : nothing
    }</span
  >`;
}

type Tile = Sprite & {
  name: string;
  /** A small line: its number, its level. */
  caption?: unknown;
  /** A `card` has its words under the picture, a `row` beside it; a `slot` of a box has only the picture. */
  layout?: "card" | "row" | "slot";
  /** What stands at a row's end: a lock, type pills. */
  trailing?: unknown;
  title?: string;
  /** For `data-key`, to find the tile again. */
  key?: string | number;
  /** Left out for a tile that isn't one of a choice. */
  picked?: boolean;
  disabled?: boolean;
  /** -1 for all but one tile of a grid that the arrow keys move through. */
  tabindex?: number;
  onPick?(event: MouseEvent): void;
};

export function spriteTile(tile: Tile): TemplateResult {
  const { name, caption, layout = "card", trailing, key, picked, disabled = false, tabindex, onPick } = tile;
  return html`<button
    type="button"
    class="sprite-tile"
    data-layout=${layout}
    data-key=${key ?? nothing}
    title=${tile.title ?? (layout === "slot" ? name : nothing)}
    aria-pressed=${picked ?? nothing}
    tabindex=${tabindex ?? nothing}
    ?disabled=${disabled}
    @click=${onPick}
  >
    ${sprite(tile)}
    <span class="tile-words">${caption ? html`<small>${caption}</small> ` : nothing}<strong>${name}</strong></span>
    ${trailing}
  </button>`;
}
