import { heldInputs, nintendoLetters } from "../../page/gamepad/gamepad-input.ts";
import { keyFromCode, type PadButton, padCombo, padLabel } from "../../settings/bindings.ts";
import { heldPadButtons, pads, padsSeen, stickAxes } from "./controls-pads.ts";

/** What comes of waiting for the player's press. */
type Outcome = {
  chosen(binding: string): void;
  cancelled(): void;
  /** Tells the player why the press didn't do. */
  say(note: string): void;
};
/** Ends the waiting. */
type Stop = () => void;

/** Runs on every frame until it is stopped. */
function everyFrame(step: () => void): Stop {
  let frame = requestAnimationFrame(function next() {
    frame = requestAnimationFrame(next);
    step();
  });
  return () => cancelAnimationFrame(frame);
}

const cancels = ({ key, shiftKey }: KeyboardEvent): boolean => key === "Escape" && !shiftKey;

/** Takes every key from the page, before anything on it sees the press. A list keeps its own keys. */
function takeKeys(down: (event: KeyboardEvent) => void, up: (event: KeyboardEvent) => void = () => {}): Stop {
  const take = (event: KeyboardEvent) => {
    if (event.target instanceof HTMLSelectElement && !cancels(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) (event.type === "keyup" ? up : down)(event);
  };
  window.addEventListener("keydown", take, true);
  window.addEventListener("keyup", take, true);
  return () => {
    window.removeEventListener("keydown", take, true);
    window.removeEventListener("keyup", take, true);
  };
}

/** A controller can't give a key, so its Back is the way out for a player without a keyboard. */
function watchBack(cancelled: () => void): Stop {
  const held = () => heldInputs(pads(), 0.5, nintendoLetters).has("back");
  let before = held();
  return everyFrame(() => {
    const now = held();
    if (now && !before) cancelled();
    before = now;
  });
}

/**
 * Waits for a key. Shift, Ctrl and Alt count once they are let go: Shift and Escape is the Escape key, and
 * some keyboards send Ctrl ahead of the right Alt.
 */
export function awaitKey({ chosen, cancelled, say }: Outcome): Stop {
  let modifier = "";
  const choose = (code: string) => {
    const key = keyFromCode(code);
    if (key) chosen(key);
    else say("The game cannot read that key. Try another, or Esc to cancel.");
  };
  const stopKeys = takeKeys(
    (event) => {
      if (cancels(event)) cancelled();
      else if (/^(Shift|Control|Alt)/.test(event.code)) modifier = event.code;
      else choose(event.code);
    },
    ({ code }) => {
      if (code === modifier) choose(code);
    },
  );
  const stopPads = watchBack(cancelled);
  return () => {
    stopKeys();
    stopPads();
  };
}

const STICKS_FIXED =
  "The sticks can't be changed: in the game the left stick always moves and the right stick is the C-Stick. " +
  "Press a button, or Esc to cancel.";
const NOT_FOUND =
  "No controller found yet. Press any button on it, or pick the button from the list. Esc cancels.";

/** Every button can be bound, so with a controller alone the way out is to hold on to one. */
const HOLD_MS = { told: 1000, cancels: 2500 };

/** Waits for a controller button, or two held together. */
export function awaitButton({ chosen, cancelled, say }: Outcome): Stop {
  /** Buttons held since before; each counts once it has been let go. */
  const heldBefore = new Set(heldPadButtons().keys());
  const sticksBefore = stickAxes();
  const taken = new Map<string, PadButton>();
  let takenAt = 0;
  const stickMoved = () =>
    [...stickAxes()].some(
      ([place, value]) => Math.abs(value) > 0.7 && Math.abs(value - (sticksBefore.get(place) ?? 0)) > 0.5,
    );

  if (!padsSeen()) say(NOT_FOUND);
  const stopPads = everyFrame(() => {
    const held = heldPadButtons();
    if (taken.size === 0 && stickMoved()) say(STICKS_FIXED);
    for (const [place, button] of held) if (!heldBefore.has(place)) taken.set(place, button);
    for (const place of heldBefore) if (!held.has(place)) heldBefore.delete(place);
    const [first, second] = taken;
    if (!first) return;
    const [place, button] = first;
    takenAt ||= performance.now();
    const heldFor = performance.now() - takenAt;
    if (second) chosen(padCombo(button, second[1]));
    else if (!held.has(place)) chosen(button);
    else if (heldFor > HOLD_MS.cancels) cancelled();
    else if (heldFor > HOLD_MS.told) say(`${padLabel(button)}: keep holding to cancel, or let go to use it.`);
    else say(`${padLabel(button)}: let go, or press another button with it.`);
  });
  const stopKeys = takeKeys((event) => {
    if (cancels(event)) cancelled();
  });
  return () => {
    stopKeys();
    stopPads();
  };
}
