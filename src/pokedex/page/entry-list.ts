/** The list of Pokémon. Its hundreds of rows are drawn once a list; a search or a choice touches only those it changes. */
import { html, nothing, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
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

/** Rows lie in groups, so that the browser passes over all that are out of sight at once. */
const GROUP = 16;
const ROW_REM = 3.5;
const LEFT_OUT = "dex-left-out";

type Row = { entry: Entry; button: HTMLElement };

export function createEntryList(onPick: (entry: Entry) => void) {
  const element = Object.assign(document.createElement("div"), {
    id: "pokedex-list",
    className: "scrolls",
    role: "group",
    ariaLabel: "Pokémon",
  });
  let rows: Row[] = [];
  let groups: HTMLElement[] = [];
  let shown: Row[] = [];
  let marked: Row | undefined;
  let tabStop: Row | undefined;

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
      picked: false,
      tabindex: -1,
      onPick: () => onPick(entry),
    });
  }

  /** Tab passes the list in one step; the arrow keys move within it. */
  function placeTabStop(): void {
    const next = marked && shown.includes(marked) ? marked : shown[0];
    if (tabStop && tabStop !== next) tabStop.button.tabIndex = -1;
    tabStop = next;
    if (tabStop) tabStop.button.tabIndex = 0;
  }

  element.addEventListener("keydown", (event) => {
    const step = STEPS[event.key];
    if (!step || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    const from = shown.findIndex(({ button }) => button === event.target);
    const next = shown[Math.max(0, Math.min(shown.length - 1, from + step))];
    if (!next || next.button === event.target) return;
    next.button.focus({ preventScroll: true });
    next.button.scrollIntoView({ block: "nearest" });
    onPick(next.entry);
  });

  return {
    element,
    draw(entries: readonly Entry[]): void {
      const grouped = Array.from(
        { length: Math.ceil(entries.length / GROUP) },
        (_, at) => html`<div class="dex-rows">${entries.slice(at * GROUP, (at + 1) * GROUP).map(tile)}</div>`,
      );
      render(keyed(entries, grouped), element);
      groups = [...element.querySelectorAll<HTMLElement>(".dex-rows")];
      rows = [...element.querySelectorAll("button")].map((button, at) => ({ button, entry: entries[at]! }));
      marked = undefined;
    },
    /** Gives how many are shown. */
    filter(matches: (entry: Entry) => boolean): number {
      shown = [];
      for (const [at, group] of groups.entries()) {
        const own = rows.slice(at * GROUP, (at + 1) * GROUP);
        const found = own.filter(({ entry }) => matches(entry));
        shown.push(...found);
        group.classList.toggle(LEFT_OUT, !found.length);
        if (!found.length) continue;
        group.style.height = `${found.length * ROW_REM}rem`;
        for (const row of own) row.button.classList.toggle(LEFT_OUT, !found.includes(row));
      }
      placeTabStop();
      return shown.length;
    },
    mark(chosen: Entry): void {
      if (marked) marked.button.ariaPressed = "false";
      marked = rows.find(({ entry }) => entry === chosen);
      if (marked) marked.button.ariaPressed = "true";
      placeTabStop();
    },
    scrollToMarked: (): void => marked?.button.scrollIntoView({ block: "nearest" }),
  };
}
