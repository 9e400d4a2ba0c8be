/** Long descriptions show two lines and a More, so that a tab reads as a list of settings. */

const ROWS = [
  // A slider keeps a controller's left and right for itself, so a More beside it would be out of reach.
  ":scope > .rows > :is(.switch, .field):not(:has(> .range))",
  "#randomizer-options > :is(.switch, .field)",
  "#rules-panel > .switch",
].join(", ");

const toggles = new Map<Element, HTMLElement>();
const isOpen = (note: Element): boolean => note.classList.contains("open");

/** Shows More only where something is cut off. All heights are read before anything is written. */
function measure(notes: readonly Element[]): void {
  const closed = notes.filter((note) => !isOpen(note));
  const fits = closed.map((note) => note.scrollHeight <= note.clientHeight + 1);
  closed.forEach((note, index) => {
    const toggle = toggles.get(note);
    if (toggle) toggle.hidden = fits[index] ?? true;
  });
}
const watcher = new ResizeObserver((entries) => measure(entries.map(({ target }) => target)));

function drawToggle(note: Element, toggle: HTMLElement): void {
  const word = isOpen(note) ? "Less" : "More";
  toggle.textContent = word;
  // Several on one tab would sound alike.
  toggle.ariaLabel = `${word} about ${note.parentElement?.firstElementChild?.textContent}`;
  toggle.setAttribute("aria-expanded", String(isOpen(note)));
}

/**
 * Not a real button: as the first control inside the row's label it would take the label's clicks, and a
 * press anywhere on the row would open the text instead of flipping the switch.
 */
function addToggle(note: Element): void {
  const toggle = document.createElement("span");
  toggle.className = "more";
  toggle.role = "button";
  toggle.tabIndex = 0;
  toggle.hidden = true;
  drawToggle(note, toggle);
  const flip = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
    note.classList.toggle("open");
    drawToggle(note, toggle);
  };
  toggle.addEventListener("click", flip);
  toggle.addEventListener("keydown", (event) => {
    if (event.key === "Enter" || event.key === " ") flip(event);
  });
  note.classList.add("clamped");
  note.after(toggle);
  toggles.set(note, toggle);
  watcher.observe(note);
}

/** All panes at once, so that the page is laid out once for them. */
export function clampDescriptions(panes: readonly Element[]): void {
  const rows = panes.flatMap((pane) => [...pane.querySelectorAll(ROWS)]);
  const notes = rows.flatMap((row) => row.querySelector(":scope > .words > small:not(.locked)") ?? []);
  for (const note of notes) if (!toggles.has(note)) addToggle(note);
  measure(notes);
}
