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

type Defaults = Readonly<Record<ControlId, readonly string[]>>;
const defaultsOf = (kind: "keys" | "pads") =>
  Object.fromEntries(CONTROLS.map((control) => [control.id, control[kind] as readonly string[]])) as Defaults;
const DEFAULTS = defaultsOf("keys");
export const PAD_DEFAULTS = defaultsOf("pads");

/** Only what the player changed: every other control keeps the game's own keys or buttons. */
export type Bindings = Partial<Record<ControlId, string[]>>;

type Stick = { name: "Left stick" | "Right stick"; axis: number; sign: 1 | -1 };

/** What a controller's sticks do in the game, whatever is bound. Up and left are negative. */
const STICKS: Partial<Record<ControlId, Stick>> = {
  STICK_UP: { name: "Left stick", axis: 1, sign: -1 },
  STICK_DOWN: { name: "Left stick", axis: 1, sign: 1 },
  STICK_LEFT: { name: "Left stick", axis: 0, sign: -1 },
  STICK_RIGHT: { name: "Left stick", axis: 0, sign: 1 },
  CSTICK_UP: { name: "Right stick", axis: 3, sign: -1 },
  CSTICK_DOWN: { name: "Right stick", axis: 3, sign: 1 },
  CSTICK_LEFT: { name: "Right stick", axis: 2, sign: -1 },
  CSTICK_RIGHT: { name: "Right stick", axis: 2, sign: 1 },
};

/** The limits are the game's own. */
const MAX_KEYS = 8;
const MAX_PADS = 4;

const numbered = (code: string, name: string, from: number, to: number): [string, string][] =>
  Array.from({ length: to - from + 1 }, (_, index) => [`${code}${from + index}`, `${name}${from + index}`]);

/** Every key the game can read: the physical key's code, and the name the game knows it by. */
const KEY_NAMES = new Map([
  ...[..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"].map((letter): [string, string] => [`Key${letter}`, letter]),
  ...numbered("Digit", "", 0, 9),
  ...numbered("Numpad", "KP_", 0, 9),
  ...numbered("F", "F", 1, 12),
  ["Enter", "ENTER"],
  ["Escape", "ESCAPE"],
  ["Backspace", "BACKSPACE"],
  ["Tab", "TAB"],
  ["Space", "SPACE"],
  ["Minus", "MINUS"],
  ["Equal", "EQUALS"],
  ["BracketLeft", "LBRACKET"],
  ["BracketRight", "RBRACKET"],
  ["Semicolon", "SEMICOLON"],
  ["Quote", "APOSTROPHE"],
  ["Comma", "COMMA"],
  ["Period", "PERIOD"],
  ["Slash", "SLASH"],
  ["ArrowUp", "UP"],
  ["ArrowDown", "DOWN"],
  ["ArrowLeft", "LEFT"],
  ["ArrowRight", "RIGHT"],
  ["NumpadDivide", "KP_DIVIDE"],
  ["NumpadMultiply", "KP_MULTIPLY"],
  ["NumpadSubtract", "KP_MINUS"],
  ["NumpadAdd", "KP_PLUS"],
  ["NumpadEnter", "KP_ENTER"],
  ["ControlLeft", "LCTRL"],
  ["ShiftLeft", "LSHIFT"],
  ["AltLeft", "LALT"],
  ["ControlRight", "RCTRL"],
  ["ShiftRight", "RSHIFT"],
  ["AltRight", "RALT"],
]);
export const KEYS: ReadonlySet<string> = new Set(KEY_NAMES.values());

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
export type PadButton = (typeof PAD_BUTTONS)[number]["id"];
const PAD_LABELS: ReadonlyMap<string, string> = new Map(PAD_BUTTONS.map(({ id, label }) => [id, label]));

/** One button, or two different ones held together. */
function validPad(binding: string): boolean {
  const parts = binding.split("+");
  return (
    parts.length <= 2 && parts.every((part) => PAD_LABELS.has(part)) && new Set(parts).size === parts.length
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

export const keysFor = (bindings: Bindings, id: ControlId): readonly string[] => bindings[id] ?? DEFAULTS[id];
export const padsFor = (padBindings: Bindings, id: ControlId): readonly string[] =>
  padBindings[id] ?? PAD_DEFAULTS[id];

/** The game's name for a physical key, or null for one it can't read. */
export const keyFromCode = (code: string): string | null => KEY_NAMES.get(code) ?? null;
export const keyLabel = (key: string): string => key.replace("_", " ");

export const padFromIndex = (index: number): PadButton | null => PAD_BUTTONS[index]?.id ?? null;
export const padLabel = (binding: string): string =>
  binding
    .split("+")
    .map((part) => PAD_LABELS.get(part) ?? part)
    .join(" + ");

/** Two buttons held together; one pressed on two controllers is still one button. */
export const padCombo = (first: PadButton, second: PadButton): string =>
  first === second ? first : `${first}+${second}`;

export const stickFor = (id: ControlId): Stick | null => STICKS[id] ?? null;

type StickPad = { mapping: string; axes: readonly number[] };

/** The stick directions pushed now. Only the standard mapping tells which axis is which. */
export function sticksPushed(pads: readonly (StickPad | null)[], threshold = 0.5): Set<ControlId> {
  const standard = pads.filter((pad) => pad?.mapping === "standard");
  const directions = Object.entries(STICKS) as [ControlId, Stick][];
  const pushed = ({ axis, sign }: Stick) => standard.some((pad) => (pad?.axes[axis] ?? 0) * sign > threshold);
  return new Set(directions.filter(([, stick]) => pushed(stick)).map(([id]) => id));
}

const FILE_NOTE =
  "# Written by Quarn Launcher from Settings → Controls. Changes here are replaced on the next launch.";

/** The bindings file the game reads. Controller buttons the player didn't change are left to the game. */
export function fileText(bindings: Bindings, padBindings: Bindings = {}): string {
  const lines = CONTROLS.map(({ id }) =>
    [id, "=", ...keysFor(bindings, id), ...(padBindings[id] ?? [])].join(" "),
  );
  return [FILE_NOTE, ...lines, ""].join("\n");
}
