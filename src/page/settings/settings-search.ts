/** Finds settings over all tabs by the words they show. What doesn't match is marked, not removed. */
import { withoutAccents } from "../../rules/search-key.ts";

const MISS = "miss";
const ROWS = [
  ":scope > :is(.switch, .field, .row, .actions, details)",
  "#versions",
  "#randomizer-options",
  "#randomizer-options > *",
  "#rules-panel > .switch",
  "#mechanics-list > *",
].join(", ");

type Matches = (text: string) => boolean;

/** All the text something shows: its words, and for a list its choices. */
function wordsOf(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return node.textContent ?? "";
  const hidden = (child: Node) =>
    child instanceof HTMLElement && (child.hidden || child.matches(".more, .binding .actions"));
  return [...node.childNodes].map((child) => (hidden(child) ? "" : wordsOf(child))).join(" ");
}

export const matcher = (query: string): Matches => {
  const words = withoutAccents(query).split(/\s+/).filter(Boolean);
  return (text) => {
    const plain = withoutAccents(text);
    return words.every((word) => plain.includes(word));
  };
};

function hiddenForNow(element: Element, pane: Element): boolean {
  const off = element.closest("[hidden], .feature-off");
  return off !== null && off !== pane && pane.contains(off);
}

const mark = (element: Element, miss: boolean): void => void element.classList.toggle(MISS, miss);

/** Marks a group's rows, and tells how many results the player sees in it. */
function searchGroup(group: Element, pane: Element, whole: boolean, matches: Matches): number {
  const gathered = [...group.querySelectorAll(ROWS)];
  const isBox = (element: Element) => gathered.some((other) => other !== element && element.contains(other));
  const boxes = gathered.filter(isBox);
  const rows = gathered.filter((element) => !isBox(element));
  if (rows.length === 0) {
    return !hiddenForNow(group, pane) && (whole || matches(wordsOf(group))) ? 1 : 0;
  }

  const openedBoxes = boxes.filter((box) => {
    const summary = box.querySelector(":scope > summary");
    return summary !== null && matches(wordsOf(summary));
  });
  const hits = rows.filter(
    (row) => whole || openedBoxes.some((box) => box.contains(row)) || matches(wordsOf(row)),
  );
  for (const row of rows) mark(row, !hits.includes(row));
  let results = hits.filter((row) => !hiddenForNow(row, pane)).length;

  // Something hidden for now matches: the group shows its way in, such as the switch that brings it.
  // What the chosen game lacks has no way in.
  const [first] = rows;
  const canBeBrought = hits.some((row) => !row.closest(".feature-off"));
  if (results === 0 && canBeBrought && first && !hiddenForNow(first, pane)) {
    mark(first, false);
    results = 1;
  }
  for (const box of boxes) mark(box, !rows.some((row) => box.contains(row) && !row.classList.contains(MISS)));
  return results;
}

/** Marks everything in a tab's pane, and tells how many results the player sees in it. */
export function searchPane(pane: Element, label: string, matches: Matches): number {
  const wholePane = matches(label);
  let title: Element | null = null;
  let results = 0;
  for (const element of pane.children) {
    if (element.matches(".pane-title")) continue;
    if (!element.matches(".rows")) {
      if (element.matches(".group-title")) title = element;
      mark(element, true);
      continue;
    }
    const whole = wholePane || (title !== null && matches(wordsOf(title)));
    const found = searchGroup(element, pane, whole, matches);
    mark(element, found === 0);
    if (found > 0 && title) mark(title, false);
    results += found;
  }
  return results;
}

export function clearMisses(panes: Element): void {
  for (const element of panes.querySelectorAll(`.${MISS}`)) element.classList.remove(MISS);
}
