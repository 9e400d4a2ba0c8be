/** A text field that opens a list of choices under it: for keyboard, mouse and controller. One list is open at a time. */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { searchKey } from "../../rules/search-key.ts";

/** A group's heading, or a choice. `name` lets a search that spells it out whole start on it. */
export type ListRow =
  { heading: string } | { value: number; cells: readonly unknown[]; name?: string; title?: string };

export type ListField = {
  /** Unique on its page: a controller finds the field again by it. */
  label: string;
  /** The name of what is chosen. */
  text: string;
  /** What is chosen: the list opens on it, and picking it changes nothing. */
  value?: number;
  placeholder?: string;
  id?: string;
  disabled?: boolean;
  /** Becomes the list's `data-kind`, for styles that set `--columns` and `--list-width`. */
  kind?: string;
  header?: readonly string[];
  /** `search` is what was typed, as `searchKey` reduces it; empty for every choice. */
  rows(search: string): readonly ListRow[];
  onPick(value: number): void;
  /** Backspace or Delete in the empty field. */
  onClear?(): void;
  /** After a pick with Enter: puts the focus where the player goes on. */
  onNext?(): void;
};

type OpenList = { field: HTMLInputElement; options: ListField; values: number[]; active: number };

const LIST_ID = "field-list";
/** Long enough for a controller to give a field the focus afresh, which it does to bring up a keyboard. */
const LEAVE_MS = 150;
/** In pixels. */
const PLACE = { gap: 4, margin: 10, side: 8, enough: 240, least: 150, most: 360 };

let open: OpenList | null = null;
let list: HTMLElement | null = null;

const controllerDrives = (): boolean => document.body.classList.contains("gamepad-active");

export function closeList(): void {
  open?.field.setAttribute("aria-expanded", "false");
  open?.field.removeAttribute("aria-controls");
  open?.field.removeAttribute("aria-activedescendant");
  open = null;
  list?.remove();
}

/** The scrolling part that a field stands in. */
function areaOf(field: Element): Element {
  let area = field.parentElement;
  while (area && !/auto|scroll/.test(getComputedStyle(area).overflowY)) area = area.parentElement;
  return area ?? document.documentElement;
}

function place(): void {
  if (!open || !list) return;
  const field = open.field.getBoundingClientRect();
  const area = areaOf(open.field).getBoundingClientRect();
  const below = area.bottom - field.bottom - PLACE.margin;
  const above = field.top - area.top - PLACE.margin;
  const under = below >= PLACE.enough || below >= above;
  const { style } = list;
  style.minWidth = `${field.width}px`;
  style.maxWidth = `${Math.max(field.width, area.width - 2 * PLACE.side)}px`;
  style.maxHeight = `${Math.min(PLACE.most, Math.max(PLACE.least, under ? below : above))}px`;
  style.top = under ? `${field.bottom + PLACE.gap}px` : "auto";
  style.bottom = under ? "auto" : `${innerHeight - field.top + PLACE.gap}px`;
  const furthest = area.right - PLACE.side - list.offsetWidth;
  style.left = `${Math.max(area.left + PLACE.side, Math.min(field.left, furthest))}px`;
}

function highlight(index: number, scroll: boolean): void {
  if (!open || !list) return;
  open.active = Math.min(index, open.values.length - 1);
  const option = list.querySelector(`#${LIST_ID}-${open.active}`);
  list.querySelector("[aria-selected]")?.removeAttribute("aria-selected");
  option?.setAttribute("aria-selected", "true");
  if (option) open.field.setAttribute("aria-activedescendant", option.id);
  else open.field.removeAttribute("aria-activedescendant");
  if (scroll) option?.scrollIntoView({ block: "nearest" });
}

function pick(index: number, byKey: boolean): void {
  const value = open?.values[index];
  if (!open || value === undefined) return;
  const { field, options } = open;
  closeList();
  if (value !== options.value) options.onPick(value);
  field.value = field.defaultValue;
  field.blur();
  if (byKey && !controllerDrives()) options.onNext?.();
}

function optionAt({ target }: Event): number {
  const option = target instanceof Element ? target.closest<HTMLElement>("[role=option]") : null;
  return Number(option?.dataset.index ?? -1);
}

function createList(): HTMLElement {
  const made = document.createElement("div");
  made.className = "field-list";
  made.tabIndex = -1;
  made.addEventListener("mousedown", (event) => {
    // The field keeps the focus.
    event.preventDefault();
    if (event.button === 0) pick(optionAt(event), false);
  });
  made.addEventListener("mousemove", (event) => {
    // A list that scrolls under a resting mouse gets these too.
    if ((event.movementX || event.movementY) && optionAt(event) >= 0) highlight(optionAt(event), false);
  });
  const isInside = ({ target }: Event) => target instanceof Node && made.contains(target);
  document.addEventListener("mousedown", (event) => {
    if (!isInside(event) && event.target !== open?.field) closeList();
  });
  const follow = (event: Event) => {
    if (!open || isInside(event)) return;
    if (document.activeElement === open.field) place();
    else closeList();
  };
  document.addEventListener("scroll", follow, true);
  window.addEventListener("resize", follow);
  return made;
}

const cellsOf = (cells: readonly unknown[]) => cells.map((cell) => html`<span>${cell}</span>`);

function listContent({ label, header }: ListField, rows: readonly ListRow[]): TemplateResult {
  let index = -1;
  const rowOf = (row: ListRow) => {
    if ("heading" in row)
      return html`<div class="field-list-heading" role="presentation">${row.heading}</div>`;
    index++;
    return html`<div role="option" id="${LIST_ID}-${index}" data-index=${index} title=${row.title || nothing}>${cellsOf(row.cells)}</div>`;
  };
  return html`
    ${header && rows.length ? html`<div class="field-list-head" aria-hidden="true">${cellsOf(header)}</div>` : nothing}
    <div id=${LIST_ID} role="listbox" tabindex="-1" aria-label="Choices for ${label}">${rows.map(rowOf)}</div>
    ${rows.length ? nothing : html`<p class="field-list-empty" role="status">Nothing matches that.</p>`}
    <p class="field-list-hint" aria-hidden="true">A  choose    B  close    X  type to search</p>
  `;
}

function openList(field: HTMLInputElement, options: ListField, text: string): void {
  if (open?.field !== field) closeList();
  const search = searchKey(text);
  const rows = options.rows(search);
  const choices = rows.filter((row) => "value" in row);
  open = { field, options, values: choices.map(({ value }) => value), active: 0 };
  list ??= createList();
  list.dataset.kind = options.kind ?? "";
  render(listContent(options, rows), list);
  // Outside an open dialog nothing can be pressed.
  if (!list.isConnected) (field.closest("dialog") ?? document.body).append(list);
  field.setAttribute("aria-expanded", "true");
  field.setAttribute("aria-controls", LIST_ID);
  place();
  const isFirst = ({ name, value }: (typeof choices)[number]) =>
    search ? name && searchKey(name) === search : value === options.value;
  const first = choices.findIndex(isFirst);
  // Enter alone must not put another in the place of one that isn't on offer.
  highlight(first < 0 && (search || !options.value) ? 0 : first, true);
}

/** True when the key was the list's. */
function takeKey(key: string, field: HTMLInputElement, options: ListField): boolean {
  const own = open?.field === field ? open : null;
  if ((key === "Backspace" || key === "Delete") && !field.value && options.onClear) {
    options.onClear();
    field.select();
    openList(field, options, "");
  } else if (!own) {
    if (key !== "ArrowDown") return false;
    openList(field, options, "");
  } else if (key === "ArrowDown" || key === "ArrowUp")
    highlight(Math.max(0, own.active + (key === "ArrowUp" ? -1 : 1)), true);
  else if (key === "Enter") pick(own.active, true);
  else if (key === "Escape" || key === "Tab") closeList();
  else return false;
  return key !== "Tab";
}

function leave(field: HTMLInputElement): void {
  setTimeout(() => {
    if (document.activeElement === field) return;
    if (open?.field === field) closeList();
    field.value = field.defaultValue;
  }, LEAVE_MS);
}

/** Drawing it again leaves what is being typed alone, unless `text` has changed. */
export function listField(options: ListField): TemplateResult {
  const on =
    <Kind extends Event>(handle: (field: HTMLInputElement, event: Kind) => void) =>
    (event: Kind) => {
      if (event.currentTarget instanceof HTMLInputElement) handle(event.currentTarget, event);
    };
  return html`<input
    type="text"
    class="list-field"
    role="combobox"
    aria-autocomplete="list"
    aria-expanded="false"
    autocomplete="off"
    spellcheck="false"
    id=${options.id ?? nothing}
    aria-label=${options.label}
    placeholder=${options.placeholder ?? nothing}
    ?disabled=${options.disabled}
    .defaultValue=${options.text}
    .value=${options.text}
    @focus=${on((field) => {
      field.select();
      if (!controllerDrives()) openList(field, options, "");
    })}
    @click=${on((field) => {
      if (open?.field !== field) openList(field, options, "");
    })}
    @input=${on((field) => openList(field, options, field.value))}
    @blur=${on(leave)}
    @keydown=${on<KeyboardEvent>((field, event) => {
      if (event.isComposing || !takeKey(event.key, field, options)) return;
      event.preventDefault();
      event.stopPropagation();
    })}
  />`;
}
