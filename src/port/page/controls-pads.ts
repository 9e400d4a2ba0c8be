import { nintendoLetters, type Pad } from "../../page/gamepad/gamepad-input.ts";
import { type PadButton, padFromIndex } from "../../settings/bindings.ts";

/** The controllers the page sees: the runtime tells of one only once a button of it was pressed. */
export const pads = (): Pad[] =>
  [...(navigator.getGamepads?.() ?? [])].filter((pad): pad is Gamepad => pad?.connected === true);

export const padsSeen = (): boolean => pads().length > 0;

/** Every button held, by its place: the controller's index and the button's. */
export function heldPadButtons(): Map<string, PadButton> {
  const held = new Map<string, PadButton>();
  for (const pad of pads()) {
    // The game goes by the letter printed on a button, the runtime by its place.
    const swap = nintendoLetters(pad);
    pad.buttons.forEach(({ pressed, value }, index) => {
      const button = padFromIndex(swap && index < 4 ? index ^ 1 : index);
      if (button && (pressed || value > 0.6)) held.set(`${pad.index}:${index}`, button);
    });
  }
  return held;
}

/** Where the sticks stand, by controller and axis. Only the standard mapping tells which axes are sticks. */
export function stickAxes(): Map<string, number> {
  const standard = pads().filter(({ mapping }) => mapping === "standard");
  return new Map(
    standard.flatMap(({ index, axes }) =>
      axes.slice(0, 4).map((value, axis): [string, number] => [`${index}:${axis}`, value]),
    ),
  );
}
