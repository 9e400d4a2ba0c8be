/*
 * Drives the pad-reading functions with hand-made pads and plain numbers for time, so no browser
 * or controller is needed. The stick and letter cases pass a list of pads straight to a function.
 * The rest gate and the repeater remember earlier calls, so each of their tests makes its own and
 * the order of its calls matters.
 */
import { describe, expect, it } from "vitest";
import {
  BUTTONS,
  createRepeater,
  createRestGate,
  heldInputs,
  type Input,
  nintendoLetters,
  type Pad,
  scrollAxis,
} from "./gamepad-input.ts";

/**
 * `press` lists button indexes and is taken out first, so that only real pad fields are spread
 * over the defaults.
 */
function pad(given: Partial<Omit<Pad, "buttons">> & { press?: number[] } = {}): Pad {
  const { press = [], ...rest } = given;
  const buttons = Array.from({ length: 17 }, (_, at) => ({ pressed: press.includes(at), value: 0 }));
  const standard = { connected: true, index: 0, id: "Some pad", mapping: "standard", axes: [0, 0, 0, 0] };
  return { ...standard, ...rest, buttons };
}
const names = (set: Set<Input>) => [...set];

describe("held inputs", () => {
  it.each<[string, number[], Input[]]>([
    ["a tie goes up or down", [0.6, -0.6], ["up"]],
    ["a stick a little off straight", [0.9, 0.55], ["right"]],
    ["inside the dead zone", [0.4, 0.1], []],
  ])("read the stick: %s", (_, axes, expected) => {
    expect(names(heldInputs([null, pad({ axes })]))).toEqual(expected);
  });

  it("follow the letters on Nintendo's own pads, not on the GameCube adapter", () => {
    const pro = { id: "Pro Controller (STANDARD GAMEPAD Vendor: 057e Product: 2009)" };
    const adapter = { id: "GameCube adapter (STANDARD GAMEPAD Vendor: 057e Product: 0337)" };
    const bottom = BUTTONS.confirm;
    // Swapped, `back` reads index 1 ^ 1 = 0, the button pressed here.
    expect(names(heldInputs([pad({ ...pro, press: [bottom] })], 0.5, nintendoLetters))).toEqual(["back"]);
    expect(names(heldInputs([pad({ ...adapter, press: [bottom] })], 0.5, nintendoLetters))).toEqual([
      "confirm",
    ]);
  });
});

describe("axes at rest", () => {
  it("a trigger resting at its end neither moves nor scrolls until it is used", () => {
    const gate = createRestGate();
    const at = (value: number) => gate([pad({ axes: [0, value, 0, value] })])[0]?.axes;
    expect(at(-1)).toEqual([0, 0, 0, 0]);
    // From the first reading of −1 this is 0.1 of travel, under the 0.25 needed; −0.7 makes 0.3
    // and opens the axis for good.
    expect(at(-0.9)).toEqual([0, 0, 0, 0]);
    expect(at(-0.7)).toEqual([0, -0.7, 0, -0.7]);
    expect(at(-1)).toEqual([0, -1, 0, -1]);
    // A frame without the pad drops its state, so −1 becomes a first reading again.
    gate([]);
    expect(at(-1), "plugged in again").toEqual([0, 0, 0, 0]);
  });

  it("scrolls only by pads whose right stick is known", () => {
    expect(scrollAxis([pad({ mapping: "", axes: [0, 0, 0, -1] })])).toBe(0);
    expect(scrollAxis([pad({ axes: [0, 0, 0, 0.2] }), pad({ axes: [0, 0, 0, -0.5] })])).toBe(-0.5);
  });
});

describe("repeating", () => {
  it("fires a direction at once, after 380 ms and every 110 ms; a button once", () => {
    const repeat = createRepeater();
    const held = new Set<Input>(["confirm", "down"]);
    // Firing at 380 sets the next time to 380 + 110 = 490, so 489 is still too early.
    const fired = [0, 379, 380, 489, 490].map((now) => repeat(held, now, false));
    expect(fired).toEqual([["confirm", "down"], [], ["down"], [], ["down"]]);
  });

  it("ignores what is still held when the game ends", () => {
    const repeat = createRepeater();
    const held = new Set<Input>(["confirm"]);
    expect(repeat(held, 0, true)).toEqual([]);
    expect(repeat(held, 1000, false)).toEqual([]);
    // Only a call without the button clears its endless wait.
    repeat(new Set(), 1100, false);
    expect(repeat(held, 1200, false)).toEqual(["confirm"]);
  });
});
