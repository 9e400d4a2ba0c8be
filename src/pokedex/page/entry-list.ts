/** The list of Pokémon. Of its hundreds of rows only those in sight are on the page. */
import { html, nothing, render } from "lit-html";
import { spriteTile } from "../../page/parts/sprite-tile.ts";
import { type Entry, threeDigits } from "./catalogue.ts";

const DIMMED: Partial<Record<Entry["status"]["kind"], "faded" | "grey">> = {
  battle: "faded",
  hidden: "grey",
};
const STEPS: Readonly<Record<string, number>> = {
  ArrowDown: 1,
  ArrowUp: -1,
  PageDown: 10,
  PageUp: -10,
  End: Number.POSITIVE_INFINITY,
  Home: Number.NEGATIVE_INFINITY,
};

const ROW_REM = 3.5;
/** Rows beyond each edge: one for a controller to step on, more while scrolling so that their sprites come in time. */
const SPARE = { resting: 1, scrolling: 16 };

export function createEntryList(onPick: (entry: Entry) => void) {
  const element = Object.assign(document.createElement("div"), {
    id: "pokedex-list",
    className: "scrolls",
    role: "group",
    ariaLabel: "Pokémon",
  });
  const column = element.appendChild(Object.assign(document.createElement("div"), { className: "dex-rows" }));
  /** Each is made when it first comes into sight, and kept with its sprite. */
  const rows = new Map<Entry, HTMLElement>();
  let listed: readonly Entry[] = [];
  let shown: readonly Entry[] = [];
  let marked: Entry | undefined;
  let tabStop: Entry | undefined;
  /** In rows. Measured apart from a search, which would else wait for a layout. */
  let sight = { from: 0, length: 0 };
  let rowHeight = 0;

  function tile(entry: Entry) {
    const { status, name, pack } = entry;
    const number = `#${threeDigits(entry.national)}${status.kind === "pack" ? ` · ${pack?.name}` : ""}`;
    return spriteTile({
      layout: "row",
      key: entry.key,
      src: entry.sprite,
      dimmed: DIMMED[status.kind],
      name,
      caption: pack ? html`<span class="dex-added">${number}</span>` : number,
      title: `${name}: ${status.label}`,
      trailing: status.locked ? html`<i class="icon small icon-lock"></i>` : nothing,
      picked: entry === marked,
      tabindex: entry === tabStop ? 0 : -1,
      onPick: () => onPick(entry),
    });
  }

  function rowAt(at: number): HTMLElement {
    const entry = shown[at]!;
    const row = rows.get(entry) ?? document.createElement("div");
    rows.set(entry, row);
    row.style.top = `${at * ROW_REM}rem`;
    render(tile(entry), row);
    return row;
  }

  const buttonOf = (entry: Entry | undefined) => entry && rows.get(entry)?.querySelector("button");

  function focusedAt(): number {
    const row = document.activeElement?.parentElement;
    return row?.parentElement === column ? shown.findIndex((entry) => rows.get(entry) === row) : -1;
  }

  function place(spare = SPARE.resting): void {
    // Tab passes the list in one step; the arrow keys move within it.
    const stop = Math.max(0, marked ? shown.indexOf(marked) : 0);
    tabStop = shown[stop];
    const first = Math.floor(sight.from) - spare;
    const end = Math.ceil(sight.from + sight.length) + spare;
    const inSight = Array.from({ length: end - first }, (_, at) => first + at);
    const wanted = [...new Set([...inSight, stop, focusedAt()])]
      .filter((at) => shown[at])
      .sort((a, b) => a - b)
      .map(rowAt);
    // A row that stays is never moved: that would take the focus from it.
    for (const row of [...column.children]) if (!wanted.some((one) => one === row)) row.remove();
    for (const [at, row] of wanted.entries()) {
      if (column.children[at] !== row) column.insertBefore(row, column.children[at] ?? null);
    }
  }

  function measure(spare: number): void {
    const height = ROW_REM * Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
    // Rows grow with the window: the same ones stay in sight.
    if (height !== rowHeight) element.scrollTop = sight.from * height;
    rowHeight = height;
    sight = { from: element.scrollTop / height, length: element.clientHeight / height };
    place(spare);
  }

  element.addEventListener("scroll", () => measure(element.scrollTop ? SPARE.scrolling : SPARE.resting));
  new ResizeObserver(() => measure(SPARE.resting)).observe(element);

  const scrollToMarked = (): void => buttonOf(marked)?.scrollIntoView({ block: "nearest" });

  element.addEventListener("keydown", (event) => {
    const step = STEPS[event.key];
    if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    const from = focusedAt();
    const next = shown[Math.max(0, Math.min(shown.length - 1, from + step))];
    if (!next || next === shown[from]) return;
    onPick(next);
    buttonOf(marked)?.focus({ preventScroll: true });
    scrollToMarked();
  });

  /** Begins at the top, or with the marked entry in the middle. Gives how many are shown. */
  function filter(matches: (entry: Entry) => boolean, keepMarked = false): number {
    shown = listed.filter(matches);
    column.style.height = `${shown.length * ROW_REM}rem`;
    const middle = keepMarked && marked ? shown.indexOf(marked) - (sight.length - 1) / 2 : 0;
    const from = Math.max(0, Math.min(middle, shown.length - sight.length));
    if (from || sight.from) element.scrollTop = from * rowHeight;
    sight.from = from;
    place();
    return shown.length;
  }

  return {
    element,
    filter,
    scrollToMarked,
    /** Of those shown; one that is preferred goes before the others. */
    first: (isPreferred: (entry: Entry) => boolean): Entry | undefined => shown.find(isPreferred) ?? shown[0],
    /** None of them is shown before the next `filter`. */
    take(entries: readonly Entry[]): void {
      listed = entries;
      marked = undefined;
      rows.clear();
      filter(() => false);
    },
    mark(chosen: Entry): void {
      marked = chosen;
      place();
    },
    /** For entries whose sprites have changed. */
    redraw: () => place(),
  };
}
