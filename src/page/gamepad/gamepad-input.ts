/** What the connected controllers hold down, read from the standard gamepad mapping. */

export const BUTTONS = {
  confirm: 0,
  back: 1,
  alternate: 2,
  previous: 4,
  next: 5,
  view: 8,
  menu: 9,
  up: 12,
  down: 13,
  left: 14,
  right: 15,
} as const;

export type Input = keyof typeof BUTTONS;
export type Direction = "up" | "down" | "left" | "right";
export const DIRECTIONS: readonly Direction[] = ["up", "down", "left", "right"];
export const isDirection = (input: Input): input is Direction => DIRECTIONS.includes(input as Direction);

export type Pad = {
  connected: boolean;
  index: number;
  id: string;
  mapping: string;
  axes: readonly number[];
  buttons: readonly { pressed: boolean; value: number }[];
};
/** The runtime leaves gaps in its list. */
type Pads = readonly (Pad | null)[];

const present = (pads: Pads): Pad[] => pads.filter((pad): pad is Pad => pad?.connected === true);

/**
 * Nintendo's own pads are mapped by position, which swaps what their letters say. The GameCube
 * adapter shares their vendor but has no standard layout to swap.
 */
export function nintendoLetters(pad: Pick<Pad, "id" | "mapping">): boolean {
  if (pad.mapping !== "standard" || /product: ?0337/i.test(pad.id)) return false;
  return /vendor: ?057e|pro controller|joy-con|nintendo switch/i.test(pad.id);
}

function stickDirection([x = 0, y = 0]: readonly number[], deadzone: number): Direction | null {
  if (Math.max(Math.abs(x), Math.abs(y)) < deadzone) return null;
  if (Math.abs(x) > Math.abs(y)) return x < 0 ? "left" : "right";
  return y < 0 ? "up" : "down";
}

export function heldInputs(pads: Pads, deadzone = 0.5, letters: (pad: Pad) => boolean = () => false) {
  const held = new Set<Input>();
  for (const pad of present(pads)) {
    const swap = letters(pad);
    for (const [name, place] of Object.entries(BUTTONS) as [Input, number][]) {
      const button = pad.buttons[swap && place < 4 ? place ^ 1 : place];
      if (button && (button.pressed || button.value > 0.5)) held.add(name);
    }
    const pushed = stickDirection(pad.axes, deadzone);
    if (pushed) held.add(pushed);
  }
  return held;
}

/** Without the standard mapping the fourth axis may be a trigger resting at its end. */
export function scrollAxis(pads: Pads, deadzone = 0.25): number {
  let strongest = 0;
  for (const pad of present(pads)) {
    const value = pad.mapping === "standard" ? (pad.axes[3] ?? 0) : 0;
    if (Math.abs(value) > Math.abs(strongest)) strongest = value;
  }
  return Math.abs(strongest) < deadzone ? 0 : strongest;
}

/**
 * Controllers at rest may report axes away from their centre: an adapter's empty ports, a trigger
 * read as an axis. Such an axis counts only once it has come to the centre or clearly moved.
 */
export function createRestGate({ centre = 0.5, moved = 0.25 } = {}) {
  let known = new Map<string, { first: readonly number[]; live: boolean[] }>();
  return (pads: Pads): Pads => {
    const now: typeof known = new Map();
    const gated = pads.map((pad) => {
      if (!pad?.connected) return pad;
      const key = `${pad.index}:${pad.id}`;
      const state = known.get(key) ?? { first: [...pad.axes], live: [] };
      now.set(key, state);
      const axes = pad.axes.map((value, axis) => {
        const travelled = Math.abs(value - (state.first[axis] ?? value));
        state.live[axis] ||= Math.abs(value) < centre || travelled > moved;
        return state.live[axis] ? value : 0;
      });
      const { connected, index, id, mapping, buttons } = pad;
      return { connected, index, id, mapping, axes, buttons };
    });
    known = now;
    return gated;
  };
}

/** Buttons fire once a press, directions again while they are held. */
export function createRepeater({ delay = 380, interval = 110 } = {}) {
  const due = new Map<Input, number>();
  return (held: ReadonlySet<Input>, now: number, quiet: boolean): Input[] => {
    for (const name of due.keys()) if (!held.has(name)) due.delete(name);
    return [...held].filter((name) => {
      const next = due.get(name);
      if (quiet) {
        // Still held when the game ends: no effect until it is let go.
        due.set(name, Number.POSITIVE_INFINITY);
        return false;
      }
      if (next === undefined) {
        due.set(name, now + delay);
        return true;
      }
      if (!isDirection(name) || now < next) return false;
      due.set(name, now + interval);
      return true;
    });
  };
}
