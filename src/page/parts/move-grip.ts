/** A row whose move can change places with another's: by dragging its grip, Alt and an arrow, or pressing the grip. */
import { html, type TemplateResult } from "lit-html";

export type GripHooks = {
  /** Whether a slot holds a move that can be moved. */
  movable(slot: number): boolean;
  /** Whether another move can take a slot; always, unless given. */
  droppable?(slot: number): boolean;
  count(): number;
  reorder(from: number, to: number): void;
};

const OVER = "drop-here";

let dragged: number | null = null;
/** A controller can't drag: one press lifts a move, up and down carry it, and the next press puts it down. */
let lifted: { grip: HTMLElement; slot: number } | null = null;

const rowOf = ({ currentTarget }: Event) =>
  currentTarget instanceof Element ? currentTarget.closest(".grip-row") : null;
const gripsBeside = (event: Event) =>
  rowOf(event)?.parentElement?.querySelectorAll<HTMLElement>(".move-grip");

function endDrag(): void {
  dragged = null;
  for (const row of document.querySelectorAll(`.grip-row.${OVER}`)) row.classList.remove(OVER);
}

function putDown(): void {
  lifted?.grip.removeAttribute("aria-pressed");
  delete lifted?.grip.dataset.gamepadKeys;
  lifted = null;
}

function lift(grip: HTMLElement, slot: number): void {
  putDown();
  lifted = { grip, slot };
  grip.setAttribute("aria-pressed", "true");
  grip.dataset.gamepadKeys = "";
}

/** The rows of one Pokémon are siblings. */
export function gripRow(slot: number, hooks: GripHooks, content: unknown): TemplateResult {
  const takes = (to: number): boolean => hooks.droppable?.(to) ?? true;

  function start(event: DragEvent): void {
    if (hooks.movable(slot)) dragged = slot;
    else event.preventDefault();
  }
  function over(event: DragEvent): void {
    if (dragged === null || dragged === slot || !takes(slot)) return;
    event.preventDefault();
    rowOf(event)?.classList.add(OVER);
  }
  function drop(event: DragEvent): void {
    const from = dragged;
    endDrag();
    if (from === null || from === slot || !takes(slot)) return;
    event.preventDefault();
    hooks.reorder(from, slot);
  }
  function step(event: KeyboardEvent): void {
    const carried = lifted?.grip === event.currentTarget;
    if (carried && event.key === "Escape") {
      event.preventDefault();
      putDown();
    }
    if (!(event.altKey || carried) || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    const to = slot + (event.key === "ArrowUp" ? -1 : 1);
    if (!hooks.movable(slot) || to < 0 || to >= hooks.count() || !takes(to)) return;
    hooks.reorder(slot, to);
    const grip = gripsBeside(event)?.[to];
    grip?.focus();
    if (carried && grip) lift(grip, to);
  }
  function press(event: MouseEvent): void {
    const grips = [...(gripsBeside(event) ?? [])];
    const from = lifted && grips[lifted.slot] === lifted.grip ? lifted.slot : null;
    putDown();
    const grip = grips[slot];
    if (from === null && grip && hooks.movable(slot)) lift(grip, slot);
    else if (from !== null && from !== slot && takes(slot)) hooks.reorder(from, slot);
  }

  return html`<div
    class="grip-row"
    @dragover=${over}
    @dragleave=${(event: Event) => rowOf(event)?.classList.remove(OVER)}
    @drop=${drop}
  >
    <button
      type="button"
      class="quiet move-grip"
      draggable="true"
      title="Drag onto another move to swap them (or Alt+↑ / Alt+↓)"
      aria-label="Move ${slot + 1}: drag or press Alt+Up or Alt+Down to reorder"
      @dragstart=${start}
      @dragend=${endDrag}
      @keydown=${step}
      @click=${press}
    >⠿</button>
    ${content}
  </div>`;
}
