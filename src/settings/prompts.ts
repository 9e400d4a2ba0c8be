import { type Bindings, type ControlId, keysFor, type PadButton, padLabel, padsFor } from "./bindings.ts";

/** Which buttons the game shows; Automatic follows the device used last. */
export const STYLES = [
  { id: "auto", label: "Automatic" },
  { id: "gamecube", label: "GameCube" },
  { id: "xbox", label: "Xbox" },
  { id: "playstation", label: "PlayStation 5" },
  { id: "steamdeck", label: "Steam Deck" },
  { id: "nintendo", label: "Nintendo Switch" },
  { id: "keyboard", label: "PC keyboard" },
] as const;
type PromptStyle = (typeof STYLES)[number]["id"];

/** How a controller's buttons look under Automatic. */
export const PAD_STYLES = [
  { id: "match", label: "Match my controller" },
  { id: "xbox", label: "Xbox" },
  { id: "playstation", label: "PlayStation 5" },
  { id: "steamdeck", label: "Steam Deck" },
  { id: "nintendo", label: "Nintendo Switch" },
  { id: "gamecube", label: "GameCube" },
] as const;
type PadStyle = (typeof PAD_STYLES)[number]["id"];

export const normalizeStyle = (value: unknown): PromptStyle =>
  STYLES.find(({ id }) => id === value)?.id ?? "auto";

export const normalizePad = (value: unknown): PadStyle =>
  PAD_STYLES.find(({ id }) => id === value)?.id ?? "match";

/** The styles with pictures of their own. */
export const DRAWN = ["gamecube", "xbox", "playstation", "steamdeck", "nintendo", "keyboard"] as const;
export type DrawnStyle = (typeof DRAWN)[number];
type ControllerStyle = Exclude<DrawnStyle, "gamecube" | "keyboard">;

/** The game takes each cell by its place, so their size is fixed. */
export const CELL = 64;

/** A strip's cells: the GameCube's buttons, then the directions that pick a Pokémon. */
const GLYPHS = ["A", "B", "X", "Y", "Z", "L", "R", "CSTICK"] as const;
const DIRECTIONS = ["UP", "DOWN", "LEFT", "RIGHT"] as const;
type Glyph = (typeof GLYPHS)[number];
export type Direction = (typeof DIRECTIONS)[number];
type Cell = Glyph | Direction | null;
export const CELLS: readonly Cell[] = [...GLYPHS, null, null, ...DIRECTIONS];

export type PadSymbol = "cross" | "circle" | "square" | "triangle";

/** What one cell shows. */
export type Icon =
  | { kind: "empty" }
  | { kind: "unbound"; text: string }
  | { kind: "face"; fill: string; text: string }
  | { kind: "face"; fill: string; symbol: PadSymbol; ink: string }
  | { kind: "shoulder"; text: string; fill?: string }
  | { kind: "trigger" | "pill"; text: string }
  | { kind: "stick"; text: string; fill?: string }
  | { kind: "dpad"; direction: Direction }
  | { kind: "key"; text: string }
  | { kind: "key"; arrow: Direction };

const GAMECUBE: Record<Glyph, Icon> = {
  A: { kind: "face", text: "A", fill: "#2fa14a" },
  B: { kind: "face", text: "B", fill: "#d0352b" },
  X: { kind: "face", text: "X", fill: "#9aa0a8" },
  Y: { kind: "face", text: "Y", fill: "#9aa0a8" },
  Z: { kind: "shoulder", text: "Z", fill: "#6b4fb8" },
  L: { kind: "trigger", text: "L" },
  R: { kind: "trigger", text: "R" },
  CSTICK: { kind: "stick", text: "C", fill: "#e8c21c" },
};

const symbol = (name: PadSymbol, ink: string): Icon => ({ kind: "face", fill: "#22252b", symbol: name, ink });
const letters = (fills: string | Record<"A" | "B" | "X" | "Y", string>) => {
  const face = (text: "A" | "B" | "X" | "Y"): Icon => ({
    kind: "face",
    text,
    fill: typeof fills === "string" ? fills : fills[text],
  });
  return { PAD_A: face("A"), PAD_B: face("B"), PAD_X: face("X"), PAD_Y: face("Y") };
};

type FaceButton = "PAD_A" | "PAD_B" | "PAD_X" | "PAD_Y";

/** Buttons go by the letter printed on them, as the game reads them: a Switch's A is `PAD_A` too. */
const FACE: Record<ControllerStyle, Record<FaceButton, Icon>> = {
  xbox: letters({ A: "#107c10", B: "#d0271d", X: "#1d66d0", Y: "#e2a90b" }),
  playstation: {
    PAD_A: symbol("cross", "#7ca7e8"),
    PAD_B: symbol("circle", "#e8707a"),
    PAD_X: symbol("square", "#da8cc6"),
    PAD_Y: symbol("triangle", "#5fc7a6"),
  },
  steamdeck: letters("#2b3138"),
  nintendo: letters("#1d1f23"),
};

const D_PAD: Partial<Record<string, Direction>> = {
  PAD_DPUP: "UP",
  PAD_DPDOWN: "DOWN",
  PAD_DPLEFT: "LEFT",
  PAD_DPRIGHT: "RIGHT",
} satisfies Partial<Record<PadButton, Direction>>;

const named = (names: string): Partial<Record<string, string>> => {
  const buttons = "LB RB LT RT BACK START LSTICK RSTICK GUIDE".split(" ");
  return Object.fromEntries(names.split(" ").map((name, index) => [`PAD_${buttons[index]}`, name]));
};
/** What each maker calls the other buttons. */
const OTHER: Record<ControllerStyle, Partial<Record<string, string>>> = {
  xbox: named("LB RB LT RT View Menu LS RS Xbox"),
  playstation: named("L1 R1 L2 R2 Create Options L3 R3 PS"),
  steamdeck: named("L1 R1 L2 R2 View Menu L3 R3 Steam"),
  nintendo: named("L R ZL ZR − + LS RS Home"),
};
const SHOULDERS = ["LB", "RB", "L1", "R1", "L", "R"];
const TRIGGERS = ["LT", "RT", "L2", "R2", "ZL", "ZR"];

const isFace = (binding: string): binding is FaceButton => binding in FACE.xbox;

/** How a style shows a controller binding. */
function padIcon(style: ControllerStyle, binding: string): Icon {
  if (isFace(binding)) return FACE[style][binding];
  const direction = D_PAD[binding];
  if (direction) return { kind: "dpad", direction };
  const text = OTHER[style][binding] ?? padLabel(binding);
  if (SHOULDERS.includes(text)) return { kind: "shoulder", text };
  return { kind: TRIGGERS.includes(text) ? "trigger" : "pill", text };
}

const KEY_LABELS: Partial<Record<string, string>> = {
  SPACE: "Space",
  ENTER: "Enter",
  ESCAPE: "Esc",
  BACKSPACE: "Bksp",
  TAB: "Tab",
  LSHIFT: "Shift",
  RSHIFT: "Shift",
  LCTRL: "Ctrl",
  RCTRL: "Ctrl",
  LALT: "Alt",
  RALT: "Alt",
  UP: "↑",
  DOWN: "↓",
  LEFT: "←",
  RIGHT: "→",
  MINUS: "-",
  EQUALS: "=",
  LBRACKET: "[",
  RBRACKET: "]",
  SEMICOLON: ";",
  COMMA: ",",
  PERIOD: ".",
  SLASH: "/",
  APOSTROPHE: "'",
  KP_DIVIDE: "Num/",
  KP_MULTIPLY: "Num*",
  KP_MINUS: "Num-",
  KP_PLUS: "Num+",
  KP_ENTER: "NumEnt",
};
/** A key's name as short as a key cap needs it. */
const keyLabel = (key: string): string => KEY_LABELS[key] ?? key.replace(/^KP_/, "Num");

const isDirection = (name: unknown): name is Direction => DIRECTIONS.includes(name as Direction);

/** A font's arrow is too thin to read at the size the game shows it, so arrows are drawn. */
const keyIcon = (key: string): Icon =>
  isDirection(key) ? { kind: "key", arrow: key } : { kind: "key", text: keyLabel(key) };

function keyboardCStick(keys: Bindings): Icon {
  const controls: ControlId[] = ["CSTICK_UP", "CSTICK_LEFT", "CSTICK_DOWN", "CSTICK_RIGHT"];
  const [up, ...others] = controls.map((id) => keysFor(keys, id)[0]);
  if (!up) return { kind: "unbound", text: "C" };
  const labels = [up, ...others].map((key) => (key ? keyLabel(key) : ""));
  return labels.every(({ length }) => length === 1) ? { kind: "key", text: labels.join("") } : keyIcon(up);
}

function directionIcon(style: DrawnStyle, direction: Direction, keys: Bindings, pads: Bindings): Icon {
  const marked: Icon = { kind: "dpad", direction };
  if (style === "gamecube") return marked;
  if (style !== "keyboard") {
    const [binding] = padsFor(pads, `DPAD_${direction}`);
    return binding ? padIcon(style, binding) : marked;
  }
  const bound = [...keysFor(keys, `STICK_${direction}`), ...keysFor(keys, `DPAD_${direction}`)];
  const shown = bound.includes(direction) ? direction : bound[0];
  return shown ? keyIcon(shown) : marked;
}

/** What a style shows in one cell, from the bindings the player changed. */
function icon(style: DrawnStyle, glyph: Cell, keyBindings: Bindings, padBindings: Bindings): Icon {
  if (!glyph) return { kind: "empty" };
  if (isDirection(glyph)) return directionIcon(style, glyph, keyBindings, padBindings);
  if (style === "gamecube") return GAMECUBE[glyph];
  if (style === "keyboard") {
    if (glyph === "CSTICK") return keyboardCStick(keyBindings);
    const [key] = keysFor(keyBindings, glyph);
    return key ? keyIcon(key) : { kind: "unbound", text: glyph };
  }
  // The game always reads the right stick as the C-Stick.
  if (glyph === "CSTICK") return { kind: "stick", text: style === "xbox" ? "RS" : "R" };
  const [binding] = padsFor(padBindings, glyph);
  return binding ? padIcon(style, binding) : { kind: "unbound", text: glyph };
}

export const icons = (style: DrawnStyle, keyBindings: Bindings, padBindings: Bindings): Icon[] =>
  CELLS.map((glyph) => icon(style, glyph, keyBindings, padBindings));
