import { recordOf } from "../rules/values.ts";

/** The game's controls with its own keys and controller buttons, in the order of the Controls tab. */
export const CONTROLS = [
  { id: "STICK_UP", label: "Move up", keys: ["W", "UP"], pads: [] },
  { id: "STICK_DOWN", label: "Move down", keys: ["S", "DOWN"], pads: [] },
  { id: "STICK_LEFT", label: "Move left", keys: ["A", "LEFT"], pads: [] },
  { id: "STICK_RIGHT", label: "Move right", keys: ["D", "RIGHT"], pads: [] },
  { id: "HALF_TILT", label: "Walk (half tilt)", keys: ["LCTRL"], pads: [] },
  { id: "A", label: "A button (confirm, talk)", keys: ["SPACE", "X"], pads: ["PAD_A"] },
  { id: "B", label: "B button (back, run)", keys: ["LSHIFT", "C"], pads: ["PAD_B"] },
  { id: "X", label: "X button", keys: ["V"], pads: ["PAD_X"] },
  { id: "Y", label: "Y button", keys: ["F"], pads: ["PAD_Y"] },
  { id: "Z", label: "Z button", keys: ["Z"], pads: ["PAD_RB"] },
  { id: "L", label: "L trigger", keys: ["Q"], pads: ["PAD_LT"] },
  { id: "R", label: "R trigger", keys: ["E"], pads: ["PAD_RT"] },
  { id: "START", label: "Start", keys: ["ENTER"], pads: ["PAD_START"] },
  { id: "CSTICK_UP", label: "C-stick up", keys: ["I"], pads: [] },
  { id: "CSTICK_DOWN", label: "C-stick down", keys: ["K"], pads: [] },
  { id: "CSTICK_LEFT", label: "C-stick left", keys: ["J"], pads: [] },
  { id: "CSTICK_RIGHT", label: "C-stick right", keys: ["L"], pads: [] },
  { id: "DPAD_UP", label: "D-pad up", keys: ["1"], pads: ["PAD_DPUP"] },
  { id: "DPAD_DOWN", label: "D-pad down", keys: ["2"], pads: ["PAD_DPDOWN"] },
  { id: "DPAD_LEFT", label: "D-pad left", keys: ["3"], pads: ["PAD_DPLEFT"] },
  { id: "DPAD_RIGHT", label: "D-pad right", keys: ["4"], pads: ["PAD_DPRIGHT"] },
  { id: "FAST_FORWARD", label: "Fast-forward", keys: ["TAB"], pads: ["PAD_LB+PAD_RB"] },
  { id: "GBA", label: "Game Boy Advance: use it (hold: on or off)", keys: ["G"], pads: ["PAD_BACK"] },
] as const;
export type ControlId = (typeof CONTROLS)[number]["id"];

/** Only what the player changed: every other control keeps the game's own keys or buttons. */
export type Bindings = Partial<Record<ControlId, string[]>>;

/** The limits are the game's own. */
const MAX_KEYS = 8;
const MAX_PADS = 4;

const numbered = (prefix: string, from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `${prefix}${from + index}`);

/** Every key the game can read, by the name it knows it by. */
const KEYS: ReadonlySet<string> = new Set([
  ..."ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789",
  ...numbered("KP_", 0, 9),
  ...numbered("F", 1, 12),
  ..."ENTER ESCAPE BACKSPACE TAB SPACE MINUS EQUALS LBRACKET RBRACKET SEMICOLON".split(" "),
  ..."APOSTROPHE COMMA PERIOD SLASH UP DOWN LEFT RIGHT KP_DIVIDE KP_MULTIPLY KP_MINUS".split(" "),
  ..."KP_PLUS KP_ENTER LCTRL LSHIFT LALT RCTRL RSHIFT RALT".split(" "),
]);

/** Controller buttons in the order of the standard gamepad mapping. */
export const PAD_BUTTONS = [
  { id: "PAD_A", label: "A" },
  { id: "PAD_B", label: "B" },
  { id: "PAD_X", label: "X" },
  { id: "PAD_Y", label: "Y" },
  { id: "PAD_LB", label: "LB" },
  { id: "PAD_RB", label: "RB" },
  { id: "PAD_LT", label: "LT" },
  { id: "PAD_RT", label: "RT" },
  { id: "PAD_BACK", label: "Back" },
  { id: "PAD_START", label: "Start" },
  { id: "PAD_LSTICK", label: "Left stick press" },
  { id: "PAD_RSTICK", label: "Right stick press" },
  { id: "PAD_DPUP", label: "D-pad up" },
  { id: "PAD_DPDOWN", label: "D-pad down" },
  { id: "PAD_DPLEFT", label: "D-pad left" },
  { id: "PAD_DPRIGHT", label: "D-pad right" },
  { id: "PAD_GUIDE", label: "Guide" },
] as const;
const PAD_IDS: ReadonlySet<string> = new Set(PAD_BUTTONS.map(({ id }) => id));

/** One button, or two different ones held together. */
function validPad(binding: string): boolean {
  const parts = binding.split("+");
  return (
    parts.length <= 2 && parts.every((part) => PAD_IDS.has(part)) && new Set(parts).size === parts.length
  );
}

const same = (a: readonly string[], b: readonly string[]) => a.join(" ") === b.join(" ");

const texts = (list: readonly unknown[]) =>
  list.filter((item) => typeof item === "string" || typeof item === "number").map(String);

/** The keys that differ from the game's own; an empty list is a control without a key. */
export function normalize(input: unknown): Bindings {
  const asked = recordOf(input);
  const changed: Bindings = {};
  for (const { id, keys } of CONTROLS) {
    const list = asked[id];
    if (!Array.isArray(list)) continue;
    const known = [...new Set(texts(list))].filter((key) => KEYS.has(key)).slice(0, MAX_KEYS);
    if (!same(known, keys)) changed[id] = known;
  }
  return changed;
}

/** The controller buttons that differ from the game's own. */
export function normalizePads(input: unknown): Bindings {
  const asked = recordOf(input);
  const changed: Bindings = {};
  for (const { id, pads } of CONTROLS) {
    const list = asked[id];
    if (!Array.isArray(list)) continue;
    const known = [...new Set(texts(list))].filter(validPad).slice(0, MAX_PADS);
    if (known.length > 0 && !same(known, pads)) changed[id] = known;
  }
  return changed;
}
