/*
 * Draws the list of controls with what is bound to each, and lets the player change, add to or
 * reset them for keyboard or controller. The `bindings` object is shared with the settings code: a
 * draw fills it from the saved settings unless the page's own changes are ahead, and each change
 * here is written to it, drawn and then saved. While a control waits for a press, `capture` holds
 * it and ordinary draws leave the list alone; stopCapture ends every wait and draws what was held
 * back.
 */
import "./controls.css";
import { html, nothing, render } from "lit-html";
import { button, element, onClick, setAttribute, setDisabled, setText } from "../../page/dom.ts";
import { onDraw } from "../../page/draw.ts";
import { current } from "../../page/record.ts";
import type { Services } from "../../page/services.ts";
import { controlOf } from "../../page/settings/settings-controls.ts";
import { bindings, controlsAreAhead, saveSettings } from "../../page/settings/settings-save.ts";
import {
  CONTROLS,
  type ControlId,
  keyLabel,
  keysFor,
  normalize,
  normalizePads,
  PAD_BUTTONS,
  padLabel,
  padsFor,
  stickFor,
  sticksPushed,
} from "../../settings/bindings.ts";
import { awaitButton, awaitKey } from "./controls-capture.ts";
import { pads, padsSeen } from "./controls-pads.ts";
import { renderPrompts } from "./controls-prompts.ts";

/**
 * What differs between the two devices. The rest of the code goes through `MODES[mode]`, so `map`
 * must name a field of `bindings`, and `wait` must return the function that ends its waiting.
 */
const MODES = {
  keyboard: {
    map: "keyBindings",
    what: "key",
    bound: keysFor,
    label: keyLabel,
    normalize,
    wait: awaitKey,
    hint: "Choose Change, then press a key. Esc cancels.",
  },
  controller: {
    map: "padBindings",
    what: "button",
    bound: padsFor,
    label: padLabel,
    normalize: normalizePads,
    wait: awaitButton,
    hint:
      "Choose Change, then press a button on your controller, or hold two together, or pick the button from " +
      "the list. Esc, or holding a button, cancels. In the game the left stick always moves and the right stick " +
      "is the C-Stick: they light up below as you move them (press a button first if they don't, so the launcher " +
      "sees the controller), and buttons can be added to them too.",
  },
} as const;
type Mode = keyof typeof MODES;

let mode: Mode = "keyboard";

/** The control that waits for a press, and what is said to the player meanwhile. */
let capture: { id: ControlId; add: boolean; note: string; opener: Element | null; stop(): void } | null =
  null;
/** True for the frame after a capture, in which its last button is still held. */
let settling = false;

const list = () => element("binding-list");
const boundTo = (id: ControlId) => MODES[mode].bound(bindings[MODES[mode].map], id);

/**
 * Puts a new map in place of the old one, which may be the very object in the drawn settings. An
 * undefined `bound` stands for a reset; row takes any control with an entry in the map as changed,
 * so normalize must leave none for it.
 */
function setBound(id: ControlId, bound: readonly string[] | undefined): void {
  const { map, normalize } = MODES[mode];
  bindings[map] = normalize({ ...bindings[map], [id]: bound });
}

function startCapture(id: ControlId, add: boolean): void {
  // Ends an earlier wait first; otherwise its listeners would go on taking keys beside the new
  // ones.
  stopCapture();
  const started = { id, add, note: "", opener: document.activeElement, stop: () => {} };
  // Set before the wait begins, because awaitButton may call `say` at once when it sees no
  // controller, and that draws the list from `capture`.
  capture = started;
  started.stop = MODES[mode].wait({
    chosen: bind,
    cancelled: stopCapture,
    say(note) {
      // awaitButton repeats its note on every frame while a button is held; only a new one is
      // worth a redraw.
      if (note === started.note) return;
      started.note = note;
      renderCapture();
    },
  });
  renderCapture();
  // The keyboard can pick from the buttons too.
  list().querySelector("select")?.focus({ preventScroll: true });
}

function stopCapture(): void {
  if (!capture) return;
  const { stop, opener } = capture;
  // Asked before the redraw, which removes the select and its focus with it.
  const inList = document.activeElement?.matches("#binding-list select");
  capture = null;
  stop();
  settling = true;
  requestAnimationFrame(() => {
    settling = false;
  });
  // Draws were skipped during the wait, so this one also shows whatever changed meanwhile.
  renderBindings();
  if (inList && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
}

/**
 * Takes a binding from the waiting function or from the select. It is stored before stopCapture,
 * whose redraw then shows it.
 */
function bind(binding: string): void {
  if (!capture) return;
  const { id, add } = capture;
  // Adding a binding that is there already moves it to the end: A and B plus A gives B, A. Without
  // `add`, the new one replaces them all.
  setBound(id, [...(add ? boundTo(id).filter((bound) => bound !== binding) : []), binding]);
  stopCapture();
  void saveSettings();
}

/**
 * Leaves a wait on any row running; the redraw shows it again from `capture`.
 */
function reset(id: ControlId, button: HTMLElement): void {
  // The button goes with the change.
  (button.nextElementSibling as HTMLElement | null)?.focus();
  setBound(id, undefined);
  renderBindings();
  void saveSettings();
}

/**
 * Empties the map of the mode on show only; the other device keeps its changes.
 */
function resetAll(): void {
  stopCapture();
  bindings[MODES[mode].map] = {};
  renderBindings();
  void saveSettings();
}

/** Opens the list before a key could pick the first button in it unseen. */
function openChoice(event: KeyboardEvent): void {
  // Tab still leaves the list. A plain Escape doesn't get here, since takeKeys stops it at the
  // window and cancels the wait.
  if (event.key === "Tab") return;
  event.preventDefault();
  (event.currentTarget as HTMLSelectElement).showPicker();
}

function prompt(add: boolean): string {
  if (mode === "controller" && !padsSeen()) return "No controller seen yet: press a button on it…";
  if (add) return `Press a ${MODES[mode].what} to add…`;
  return mode === "controller" ? "Press a button, or two together…" : "Press a key…";
}

const padChoice = () => html`
  <select
    aria-label="Controller button"
    @keydown=${openChoice}
    @change=${({ target }: Event) => bind((target as HTMLSelectElement).value)}
  >
    <option value="">or choose…</option>
    ${PAD_BUTTONS.map(({ id, label }) => html`<option value=${id}>${label}</option>`)}
  </select>
`;

/**
 * The control's id in `data-stick` is what watchSticks looks up among the pushed sticks.
 */
function stickLabel(id: ControlId) {
  const stick = mode === "controller" && stickFor(id);
  if (!stick) return nothing;
  const title = `The ${stick.name.toLowerCase()} always does this in the game, and can't be changed. Buttons added here do it too.`;
  return html`<span class="stick" data-stick=${id} title=${title}>${stick.name}</span>`;
}

function boundKeys(id: ControlId) {
  const bound = boundTo(id);
  const fixed = stickLabel(id);
  // A control with a stick is never shown as None, even with no button bound.
  if (bound.length === 0 && fixed === nothing) return html`<span class="muted">None</span>`;
  return [fixed, ...bound.map((binding) => html`<kbd>${MODES[mode].label(binding)}</kbd>`)];
}

function row({ id, label }: (typeof CONTROLS)[number], busy: boolean) {
  const { map, what } = MODES[mode];
  // Goes by an entry in the map, not by a comparison with the defaults.
  const changed = id in bindings[map];
  const waiting = capture?.id === id ? capture : null;
  const action = (name: string, title: string, act: (event: Event) => void) => html`
    <button
      type="button"
      class="small quiet"
      title=${title}
      aria-label=${`${name}: ${label}`}
      ?disabled=${busy}
      @click=${act}
    >
      ${name}
    </button>
  `;
  return html`
    <div class=${`row binding${changed ? " changed" : ""}${waiting ? " capturing" : ""}`}>
      <span class="control">${label}</span>
      <span class="bound">
        ${
          waiting
            ? html`<strong>${prompt(waiting.add)}</strong>
                ${mode === "controller" ? padChoice() : nothing}`
            : boundKeys(id)
        }
      </span>
      <span class="actions">
        ${
          changed
            ? action("Reset", `Back to the default ${what}s`, ({ currentTarget }) =>
                reset(id, currentTarget as HTMLElement),
              )
            : nothing
        }
        ${action("Change", `Use one ${what} instead`, () => startCapture(id, false))}
        ${action("Add", `Add another ${what}`, () => startCapture(id, true))}
      </span>
      ${waiting ? html`<small role="status">${waiting.note}</small>` : nothing}
    </div>
  `;
}

function renderList(): void {
  // While the launcher has something active, the buttons of every row are disabled, as is the one
  // that resets all.
  const busy = Boolean(current()?.active);
  render(
    CONTROLS.map((control) => row(control, busy)),
    list(),
  );
}

function renderCapture(): void {
  renderList();
  // The waiting row grows by its prompt and note; `nearest` scrolls only if part of it is out of
  // view.
  list().querySelector(".capturing")?.scrollIntoView({ block: "nearest" });
}

let lights = 0;

/** Lights the labels of the sticks that are pushed, for as long as the player can see them. */
function watchSticks(): void {
  // Besides its own frames, each redraw and each newly connected controller calls this. Without
  // the cancelling, every such call would start one more loop.
  cancelAnimationFrame(lights);
  const shown = mode === "controller" && !list().closest("[hidden]") && padsSeen();
  // An empty set puts out any label still lit when the loop ends.
  const pushed = shown ? sticksPushed(pads()) : new Set<string>();
  for (const label of list().querySelectorAll<HTMLElement>(".stick")) {
    label.classList.toggle("lit", pushed.has(label.dataset.stick ?? ""));
  }
  if (shown) lights = requestAnimationFrame(watchSticks);
}

const modeButtons = () => element("binding-mode").querySelectorAll("button");

function renderBindings(): void {
  renderPrompts(bindings);
  for (const button of modeButtons()) {
    setAttribute(button, "aria-pressed", String(button.dataset.mode === mode));
  }
  setText(element("binding-hint"), MODES[mode].hint);
  renderList();
  // Comes last because it looks for the labels that renderList has just drawn. It also restarts a
  // loop that ended while the list was hidden.
  watchSticks();
}

function setMode(next: Mode): void {
  // A wait left running would store a key among the controller's buttons, since bind goes by the
  // current mode.
  stopCapture();
  mode = next;
  renderBindings();
}

for (const button of modeButtons()) {
  button.addEventListener("click", () => setMode(button.dataset.mode as Mode));
}
onClick("reset-bindings", resetAll);
// These two settings change only which pictures are shown, so the list needs no redraw.
for (const choice of ["buttonPrompts", "promptPad"] as const) {
  controlOf(choice).addEventListener("change", () => renderPrompts(bindings));
}

let begun = false;

/** The launcher opens on another page, which is there sooner when this one waits. */
function begin(): void {
  // Set now and not in the callback, so a draw before the idle time doesn't queue a second start.
  begun = true;
  const first = () => {
    // A draw in between may already have shown the list, and the player may be waiting on a press.
    if (!capture) renderBindings();
    // The browser takes a while to look for controllers.
    window.addEventListener("gamepadconnected", watchSticks);
  };
  requestIdleCallback(first, { timeout: 500 });
}

onDraw("controls", ({ active, config: { settings } }) => {
  // Copying the saved settings while the page is ahead would undo a change just made here.
  if (!controlsAreAhead()) {
    bindings.keyBindings = settings.keyBindings;
    bindings.padBindings = settings.padBindings;
  }
  setDisabled(button("reset-bindings"), active !== null);
  if (!begun) begin();
  else if (!capture) renderBindings();
});
export const controlsServices = {
  // Stays true for the frame after a wait, when the button that ended it may still be down.
  capturing: () => capture !== null || settling,
  endCapture: stopCapture,
  renderBindings,
} satisfies Partial<Services>;
