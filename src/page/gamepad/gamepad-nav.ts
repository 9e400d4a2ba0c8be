import { waitForFocus, waitingIn } from "../lost-focus.ts";
import { nearestTo, nextInDirection, type Rectangle } from "./gamepad-direction.ts";
import {
  combobox,
  cycle,
  endTyping,
  hold,
  isHeld,
  isTyping,
  listed,
  pressKey,
  release,
  slide,
  startTyping,
  type TextField,
} from "./gamepad-fields.ts";
import {
  createRepeater,
  createRestGate,
  type Direction,
  heldInputs,
  type Input,
  isDirection,
  nintendoLetters,
  type Pad,
  scrollAxis,
} from "./gamepad-input.ts";

const FOCUSABLE =
  'button:not(#window-strip *), select, input:not([type="hidden"]), textarea, summary, a[href], [tabindex]:not([tabindex="-1"])';
const OWN_CONTROL = "button, select, input, textarea, summary, a";

/** Each goes its own way: a press goes on in the one where the focus was. */
const PARTS = ".page, dialog, body > *";

/** They stand side by side, so up and down stay within each. */
const COLUMNS = ".panes > *, .side-page > *, .builder-body > *";

/** What a control that is being worked with takes for its own: an open list, or something lifted to be moved. */
const KEYS: Partial<Record<Input, string>> = {
  up: "ArrowUp",
  down: "ArrowDown",
  confirm: "Enter",
  back: "Escape",
};

/** Most of what switches its own button off is done sooner, and the focus then never leaves it. */
const LOOK_MS = 700;

type NavigationOptions = {
  document: Document;
  window: Window;
  /** A selector of rows that stand for the control inside them. */
  regions?: string;
  defaultFocus?: () => (Element | null | undefined)[];
  paused?: () => boolean;
  letters?: (pad: Pad) => boolean;
  actions?: Partial<Record<Input, () => void>>;
};

const isRange = (element: unknown): element is HTMLInputElement =>
  element instanceof HTMLInputElement && element.type === "range";

/** The shoulder buttons step it: not every controller has a keyboard to type with. */
const isNumber = (element: unknown): element is HTMLInputElement =>
  element instanceof HTMLInputElement && element.type === "number";

// Most of the document belongs to pages that aren't shown, so that is asked first.
const usable = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(":disabled") &&
  !element.closest("[inert]");

const scrolls = (element: Element): boolean => /^(auto|scroll)$/.test(getComputedStyle(element).overflowY);
const scrollable = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight + 1 && scrolls(element);

/** A part that takes the focus to be scrolled, and has nothing to scroll just now: what it holds is meant instead. */
const idle = (element: Element): boolean => scrolls(element) && !scrollable(element);

/** The scrolling part of the page that holds an element, short of the scope. */
function scrollerOf(element: Element | null, scope: Element): Element | null {
  let at = element;
  while (at && at !== scope && !scrollable(at)) at = at.parentElement;
  return at === scope ? null : at;
}

/** The edge over which a press in this direction enters an element. */
function edgeOf(element: Element, direction: Direction): Rectangle {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  const edge = direction === "down" ? top : bottom;
  return { left, right, top: edge, bottom: edge };
}

function inSight(element: Element, scroller: Element | null): boolean {
  if (!scroller) return true;
  const [box, view] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()];
  return box.bottom > view.top && box.top < view.bottom && box.right > view.left && box.left < view.right;
}

/** Where an element stands once its scroller has brought it into view. */
function boxInSight(element: Element, scroller: Element | null): Rectangle {
  const box = element.getBoundingClientRect();
  if (!scroller) return box;
  const view = scroller.getBoundingClientRect();
  const top = Math.max(view.top, Math.min(box.top, view.bottom - box.height));
  return { left: box.left, right: box.right, top, bottom: top + box.height };
}

/** The bar across the window that holds an element, or null on the page and on what floats over it. */
const barOf = (element: Element): Element | null =>
  element.closest("body > :is(header, nav, section, footer)");

/** The window's own buttons are met only along their bar: a minimized window hears no controller. */
const takesWindowAway = (control: Element, from: Element): boolean =>
  control.closest(".window-buttons") !== null && barOf(control) !== barOf(from);

/** The bar, or the page between the bars, which may mark a bar of its own; null on what floats over them. */
const bandOf = (element: Element): Element | null =>
  element.closest("[data-gamepad-bar]") ?? barOf(element) ?? element.closest("main");

function inOtherColumn(control: Element, from: Element): boolean {
  const column = from.closest(COLUMNS);
  return column !== null && !column.contains(control) && column.parentElement!.contains(control);
}

function isBeside(one: Element, other: Element, direction: Direction): boolean {
  const [box, from] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
  return direction === "left" ? box.right <= from.left : box.left >= from.right;
}

function isBetween(band: Element | null, one: Element, other: Element): boolean {
  if (!band || !bandOf(one) || !bandOf(other) || band.contains(one) || band.contains(other)) return false;
  return band.compareDocumentPosition(one) !== band.compareDocumentPosition(other);
}

/**
 * Each control's region. A row stands for its own control; another one within the row, such as the
 * More of a long description, stands for itself, or it could never be reached.
 */
function regionsOf(candidates: readonly HTMLElement[], selector: string): Map<Element, Element> {
  const owners = new Map<Element, Element>();
  const rows = candidates.map((candidate) => (selector ? candidate.closest(selector) : null));
  candidates.forEach((candidate, index) => {
    const row = rows[index];
    if (!row) return;
    const owner = owners.get(row);
    if (!owner || (!owner.matches(OWN_CONTROL) && candidate.matches(OWN_CONTROL))) owners.set(row, candidate);
  });
  return new Map(
    candidates.map((candidate, index) => {
      const row = rows[index];
      return [candidate, row && owners.get(row) === candidate ? row : candidate];
    }),
  );
}

/** Lets a game controller reach and operate every control of the page. */
export function start(options: NavigationOptions): void {
  const {
    document,
    window,
    regions = "",
    defaultFocus,
    paused,
    letters = nintendoLetters,
    actions,
  } = options;
  const { body } = document;
  const gate = createRestGate();
  const repeat = createRepeater();
  /** The list field whose open list the directions move through. */
  let choosing: TextField | null = null;
  /** Where the last press left the focus, for when its control is gone by the next. */
  let place: { part: Element | null; box: Rectangle } | null = null;
  let waiting = false;
  /** What is held as the window gets the focus was pressed elsewhere: B closes the Jukebox's own window. */
  let comesBack = false;
  let lastFrame = 0;
  let nextLook = 0;
  let isLost = false;

  const scope = (): Element =>
    [...document.querySelectorAll(":popover-open:not(#window-strip)")].at(-1) ??
    [...document.querySelectorAll("dialog[open]")].at(-1) ??
    body;
  const candidatesNow = (): HTMLElement[] =>
    [...scope().querySelectorAll<HTMLElement>(FOCUSABLE)].filter(usable);

  /** The one candidate that has the focus, without a look at all the others. */
  function focused(): Element | null {
    const { activeElement } = document;
    const isCandidate =
      activeElement?.matches(FOCUSABLE) && scope().contains(activeElement) && usable(activeElement);
    return isCandidate ? activeElement : null;
  }

  function focus(element: HTMLElement, region: Element = element): void {
    hold(element);
    element.focus({ preventScroll: true });
    region.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  function focusDefault(candidates: readonly HTMLElement[]): void {
    // Where a part of the page itself was given the focus, that part is meant.
    const active = document.activeElement as HTMLElement | null;
    const given = active === body || candidates.includes(active!) ? null : active;
    const regionOf = regionsOf(candidates, regions);
    const beside = candidates.filter((candidate) => place?.part?.contains(candidate));
    const boxes = beside.map((candidate) => (regionOf.get(candidate) ?? candidate).getBoundingClientRect());
    const meant =
      candidates.find((candidate) => given?.contains(candidate)) ??
      (place && beside[nearestTo(place.box, boxes)]);
    const preferred = (defaultFocus?.() ?? []) as (HTMLElement | null | undefined)[];
    const target =
      meant || (preferred.find((element) => element && candidates.includes(element)) ?? candidates[0]);
    if (!target) return;
    focus(target, regionOf.get(target));
    // Play can't have the focus while it is busy; the next press is meant for it again.
    const [wanted] = preferred;
    if (!meant && wanted && scope().contains(wanted)) waitForFocus(wanted, target);
  }

  function move(from: HTMLElement, candidates: readonly HTMLElement[], direction: Direction): void {
    const regionOf = regionsOf(candidates, regions);
    const start = regionOf.get(from) ?? from;
    const area = scope();
    const ownScroller = scrollerOf(from, area);
    const upright = direction === "up" || direction === "down";
    const others = candidates
      .map((control) => ({ control, region: regionOf.get(control) ?? control }))
      .filter(({ control, region }) => region !== start && !takesWindowAway(control, from))
      .filter(({ control }) => !upright || !inOtherColumn(control, from))
      .filter(({ control }) => !control.contains(from) || !idle(control))
      .map((other) => ({ ...other, scroller: scrollerOf(other.region.parentElement, area) }));
    const nearest = (places: typeof others, box: Rectangle = start.getBoundingClientRect()) => {
      const rectangles = places.map(({ region, scroller }) =>
        scroller === ownScroller ? region.getBoundingClientRect() : boxInSight(region, scroller),
      );
      return places[nextInDirection(box, rectangles, direction)];
    };
    // Up and down go through a scrolling list to its end before they leave it. What is scrolled out of
    // view elsewhere lies behind something else, not in this direction; only a list with nothing in view
    // has no other way in.
    const own = others.filter(({ scroller }) => scroller === ownScroller);
    const seen = others.filter(
      ({ region, scroller }) => scroller === ownScroller || inSight(region, scroller),
    );
    const entered = new Set(seen.map(({ scroller }) => scroller));
    const open = [...seen, ...others.filter(({ scroller }) => !entered.has(scroller))];
    // The bars lie above and below the page: nothing of another one is beside a control.
    const level = upright ? open : open.filter(({ control }) => barOf(control) === barOf(from));
    // A part that takes the focus to be scrolled is gone through from its edge.
    const inside = upright && scrolls(from) ? others.filter(({ control }) => from.contains(control)) : [];
    const columns = upright ? null : from.closest(COLUMNS)?.parentElement;
    const among = level.filter(({ control }) => columns?.contains(control));
    // All of a short column may stand higher up than what is beside its empty end.
    const nearestBeside = () => {
      const beside = among.filter(({ control, region }) => {
        return inOtherColumn(control, from) && isBeside(region, start, direction);
      });
      const boxes = beside.map(({ region }) => region.getBoundingClientRect());
      return beside[nearestTo(start.getBoundingClientRect(), boxes)];
    };
    let next =
      nearest(inside, edgeOf(from, direction)) ||
      (ownScroller && upright && nearest(own)) ||
      nearest(among) ||
      nearestBeside() ||
      nearest(level);
    // A bar across the window is never jumped, though none of its controls stands in this column; nor is the page,
    // which may still be on its way.
    for (let nearer = upright ? next : undefined; nearer; ) {
      next = nearer;
      const { control } = nearer;
      nearer = nearest(open.filter((other) => isBetween(bandOf(other.control), from, control)));
    }
    if (!next || (upright && isBetween(document.querySelector("main"), from, next.control))) return;
    const { control } = next;
    const held = others.filter((other) => other !== next && idle(control) && control.contains(other.control));
    const boxes = held.map(({ region }) => region.getBoundingClientRect());
    const meant = held[nearestTo(start.getBoundingClientRect(), boxes)] ?? next;
    focus(meant.control, meant.region);
  }

  function chooseInList(field: TextField, input: Input): boolean {
    const key = KEYS[input];
    if (!key) return false;
    if (!isDirection(input)) choosing = null;
    pressKey(field, key);
    if (isDirection(input)) return true;
    // Picking may have redrawn the field: the player goes on from the one in its place.
    const label = field.getAttribute("aria-label");
    const candidates = candidatesNow();
    const target = field.isConnected
      ? candidates.find((candidate) => candidate === field)
      : label && candidates.find((candidate) => candidate.getAttribute("aria-label") === label);
    if (target && target !== document.activeElement) focus(target);
    return true;
  }

  function confirm(control: HTMLElement): void {
    if (control instanceof HTMLSelectElement) cycle(control, 1);
    else if (combobox(control) && isHeld(control)) {
      if (!listed(control)) pressKey(control, "ArrowDown");
      if (listed(control)) choosing = control;
    } else if (isHeld(control)) startTyping(control);
    else control.click();
  }

  function operate(control: HTMLElement | undefined, candidates: readonly HTMLElement[], input: Input): void {
    if (choosing && (control !== choosing || !listed(choosing))) choosing = null;
    if (choosing && chooseInList(choosing, input)) return;
    const key = input !== "confirm" && KEYS[input];
    if (key && control?.dataset.gamepadKeys !== undefined) {
      pressKey(control, key);
    } else if (isTyping(control) && (input === "back" || isDirection(input))) {
      // The directions pick keys on the on-screen keyboard, and the page sees those presses too.
      if (input === "back") endTyping(control);
    } else if (isRange(control) && (input === "left" || input === "right")) {
      slide(control, input === "right" ? 1 : -1);
    } else if (isNumber(control) && (input === "previous" || input === "next")) {
      slide(control, input === "next" ? 1 : -1);
    } else if (control && isDirection(input)) {
      move(control, candidates, input);
    } else if (control && input === "confirm") {
      confirm(control);
    } else if (control instanceof HTMLSelectElement && input === "alternate") {
      cycle(control, -1);
    } else if (combobox(control) && input === "alternate") {
      startTyping(control);
    } else {
      actions?.[input]?.();
    }
  }

  function handle(input: Input): void {
    body.classList.add("gamepad-active");
    const candidates = candidatesNow();
    const control = candidates.find((candidate) => candidate === document.activeElement);
    if (!control && (isDirection(input) || input === "confirm")) {
      focusDefault(candidates);
      return;
    }
    operate(control, candidates, input);
    // The action may have hidden the control that had the focus.
    if (!focused() && !waitingIn(scope())) focusDefault(candidatesNow());
    const now = focused();
    if (now) place = { part: now.closest(PARTS), box: now.getBoundingClientRect() };
  }

  /**
   * What a press has brought about can take the focused control away much later, or keep it off for long. Then another
   * one has the focus, so that the player sees where they are.
   */
  function keepInSight(now: number): void {
    if (now < nextLook) return;
    nextLook = now + LOOK_MS;
    const wasLost = isLost;
    isLost = body.classList.contains("gamepad-active") && !focused();
    if (!wasLost || !isLost) return;
    const due = waitingIn(scope());
    focusDefault(candidatesNow());
    if (due) waitForFocus(due, document.activeElement);
  }

  function scrollBy(pixels: number): void {
    const area = scope();
    const scroller =
      scrollerOf(document.activeElement, area) ?? [...area.querySelectorAll("*")].find(scrollable);
    if (scroller) scroller.scrollTop += pixels;
  }

  function loop(now: number): void {
    waiting = false;
    const pads = gate(window.navigator.getGamepads?.() ?? []);
    if (!pads.some((pad) => pad?.connected)) return;
    const quiet = comesBack || !document.hasFocus() || Boolean(paused?.());
    comesBack = false;
    for (const input of repeat(heldInputs(pads, 0.5, letters), now, quiet)) handle(input);
    if (!quiet) keepInSight(now);
    const axis = quiet ? 0 : scrollAxis(pads);
    if (axis) scrollBy(axis * Math.min(50, now - lastFrame) * 0.9);
    lastFrame = now;
    wake();
  }
  function wake(): void {
    if (!waiting) window.requestAnimationFrame(loop);
    waiting = true;
  }

  document.addEventListener(
    "focus",
    ({ target }) => {
      if (!body.classList.contains("gamepad-active")) return;
      hold(target);
      // A whole part of the page doesn't show that it has the focus: the next frame gives it to a control there.
      if (target instanceof Element && !target.matches(FOCUSABLE)) [isLost, nextLook] = [true, 0];
    },
    true,
  );
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      body.classList.remove("gamepad-active");
      if (target === choosing) choosing = null;
      place = null;
      release(target);
    },
    true,
  );
  // A letter, typed on a keyboard beside the controller.
  document.addEventListener("keydown", ({ target, key }) => key.length === 1 && release(target), true);
  document.addEventListener("mousemove", ({ movementX, movementY }) => {
    if (movementX || movementY) body.classList.remove("gamepad-active");
  });
  window.addEventListener("focus", () => {
    comesBack = true;
  });
  window.addEventListener("gamepadconnected", wake);
  wake();
}
