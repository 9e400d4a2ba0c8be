/** The player's hands on the turntable: dragging and the arrow keys turn it, the wheel zooms. */
import { atHome, type Orbit, turned, zoomed } from "../orbit.ts";

/** Radians for each pixel dragged, and for each press of a key. */
const DRAG = { yaw: 0.01, pitch: 0.006 };
const KEYS: Record<string, [yaw: number, pitch: number]> = {
  ArrowLeft: [-0.2, 0],
  ArrowRight: [0.2, 0],
  ArrowUp: [0, -0.1],
  ArrowDown: [0, 0.1],
};
const BUTTON_TURN = Math.PI / 4;
const ZOOM_PER_DELTA = 0.001;

/** `act` hears everything the player does, with what it changes of the view. Gives whether a drag goes on. */
export function wireInput(
  canvas: HTMLCanvasElement,
  act: (change?: (orbit: Orbit) => Orbit) => void,
  signal: AbortSignal,
): () => boolean {
  let drag: { x: number; y: number } | null = null;
  const on = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    hear: (event: HTMLElementEventMap[Name]) => void,
  ) => canvas.addEventListener(name, hear, { signal, passive: false });

  on("pointerdown", ({ pointerId, clientX, clientY }) => {
    canvas.setPointerCapture(pointerId);
    drag = { x: clientX, y: clientY };
    act();
  });
  on("pointermove", ({ clientX: x, clientY: y }) => {
    const from = drag;
    if (!from) return act();
    drag = { x, y };
    act((orbit) => turned(orbit, (x - from.x) * DRAG.yaw, (y - from.y) * DRAG.pitch));
  });
  for (const name of ["pointerup", "pointercancel"] as const) {
    on(name, () => {
      drag = null;
    });
  }
  on("wheel", (event) => {
    event.preventDefault();
    act((orbit) => zoomed(orbit, Math.exp(event.deltaY * ZOOM_PER_DELTA)));
  });
  on("keydown", (event) => {
    const turn = KEYS[event.key];
    if (!turn) return act();
    event.preventDefault();
    act((orbit) => turned(orbit, ...turn));
  });
  // A controller's directions move the focus, so its button, which clicks without a pointer, turns the model.
  on("click", ({ detail }) => {
    if (detail === 0) act((orbit) => turned(orbit, BUTTON_TURN, 0));
  });
  on("dblclick", () => act(atHome));
  return () => drag !== null;
}
