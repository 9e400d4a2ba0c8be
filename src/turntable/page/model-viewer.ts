/** The turntable: one battle model at a time on a canvas, posed and lit as the game draws it. */
import * as THREE from "three";
import type { BakedClip } from "../../formats/models/model-data.ts";
import { PLAIN_RATE } from "../animation.ts";
import { createFrameLoop } from "../frame-loop.ts";
import { VIEW } from "../orbit.ts";
import type { ShownModel } from "../shown-model.ts";
import { cutOut } from "./cut-out.ts";
import { type ModelOptions, TurntableScene } from "./turntable-scene.ts";
import { wireInput } from "./viewer-input.ts";

const MAX_PIXEL_RATIO = 2;

export type ViewerOptions = {
  /** Hears each drawn frame of a motion. */
  onFrame?(frame: number, frames: number): void;
  /** Hears when the graphics context is lost, and when it is back; the picture then returns by itself. */
  onContext?(alive: boolean): void;
  /** Frames head and shoulders, and draws only for `portraitPicture`. */
  portrait?: boolean;
  /** Stands the model on a patch of light with its shadow. Still pictures never have it. */
  floor?: boolean;
};

/** `zoom` counts in framed distances; `lift` is how many framing radii above the model's middle the camera looks. */
type Still = { size?: number; yaw?: number; pitch?: number; zoom?: number; lift?: number };

export type Viewer = {
  /** Its decoded HD images are the viewer's from here on. */
  setModel(model: ShownModel, clip: BakedClip | null, options?: ModelOptions): void;
  setClip(clip: BakedClip | null, options?: { blinks?: boolean }): void;
  /** Holds for every model shown afterwards. */
  setPaused(on: boolean): void;
  setFrame(index: number): void;
  /** Copies the texels into the model's own array, and draws them at once. */
  setTexels(index: number, rgba: ArrayLike<number>): void;
  /** Both give a PNG data URL, or null while no model is shown. */
  snapshot(still?: Still): string | null;
  portraitPicture(): string | null;
  /** What the graphics card holds for it, and how many frames it has drawn. */
  usage(): { geometries: number; textures: number; programs: number; frames: number };
  /** The canvas's context is gone for good: the next viewer needs a new canvas. */
  dispose(): void;
};

/** The canvas takes its size from its parent. Throws where the page gets no graphics context. */
export function createViewer(canvas: HTMLCanvasElement, options: ViewerOptions = {}): Viewer {
  const { onFrame, onContext, portrait = false, floor = false } = options;
  const renderer = new THREE.WebGLRenderer({ canvas, antialias: true, alpha: true });
  renderer.setClearColor(0x000000, 0);
  const room = new TurntableScene(portrait);
  room.floor.mesh.visible = floor;
  const listening = new AbortController();
  const { signal } = listening;
  let paused = false;

  const loop = createFrameLoop({
    now: () => performance.now(),
    requestFrame: (run) => requestAnimationFrame(run),
    rate: () => (dragging() ? Number.POSITIVE_INFINITY : (room.shown?.animation.rate ?? PLAIN_RATE)),
    resume: (now) => room.shown?.animation.resume(now),
    draw(now) {
      const animation = room.shown?.animation;
      const view = room.placeCamera();
      animation?.advance(now, paused, view);
      room.render(renderer);
      if (animation?.clip) onFrame?.(animation.frame, animation.clip.frames);
    },
  });
  if (portrait) loop.end();

  const dragging = wireInput(
    canvas,
    (change) => {
      if (!change) return loop.wake();
      room.orbit = change(room.orbit);
      loop.redraw();
    },
    signal,
  );

  function setSize(width: number, height: number, pixelRatio: number): void {
    renderer.setDrawingBufferSize(width, height, pixelRatio);
    room.setAspect(width / height);
  }

  function resize(): void {
    const { clientWidth = 0, clientHeight = 0 } = canvas.parentElement ?? {};
    if (!clientWidth || !clientHeight) return;
    setSize(clientWidth, clientHeight, Math.min(window.devicePixelRatio || 1, MAX_PIXEL_RATIO));
    // A new size clears the canvas, which would show until the next frame is due.
    if (room.shown && !portrait) drawStill();
    loop.redraw();
  }

  function drawStill(): void {
    const view = room.placeCamera();
    room.shown?.animation.show(view);
    room.render(renderer);
  }

  function contextBack(): void {
    onContext?.(true);
    loop.redraw();
  }

  window.addEventListener("blur", () => loop.setBackground(true), { signal });
  window.addEventListener("focus", () => loop.setBackground(false), { signal });
  document.addEventListener("visibilitychange", () => loop.setBackground(document.hidden), { signal });
  canvas.addEventListener("webglcontextlost", () => onContext?.(false), { signal });
  canvas.addEventListener("webglcontextrestored", contextBack, { signal });
  const sizes = new ResizeObserver(resize);
  if (canvas.parentElement) sizes.observe(canvas.parentElement);
  resize();

  return {
    setModel(model, clip, given = {}) {
      if (signal.aborted) return;
      room.setModel(model, clip, given);
      loop.redraw();
    },
    setClip(clip, { blinks = false } = {}) {
      if (!room.shown) return;
      room.shown.animation.setClip(clip, blinks, performance.now());
      loop.redraw();
    },
    setPaused(on) {
      paused = on;
      room.shown?.animation.resume(performance.now());
      loop.redraw();
    },
    setFrame(index) {
      room.shown?.animation.setFrame(index, performance.now());
      loop.redraw();
    },
    setTexels(index, rgba) {
      if (room.shown?.meshes.setTexels(index, rgba)) loop.redraw();
    },
    snapshot({ size = 128, yaw = VIEW.yaw, pitch = VIEW.pitch, zoom = 1, lift = 0 } = {}) {
      const { orbit, shown, turntable } = room;
      if (!shown) return null;
      const { x: width, y: height } = renderer.getSize(new THREE.Vector2());
      const pixelRatio = renderer.getPixelRatio();
      setSize(size, size, 1);
      room.orbit = { ...orbit, yaw, pitch, distance: orbit.home * zoom };
      turntable.position.y = -lift * shown.radius;
      room.floor.mesh.visible = false;
      try {
        drawStill();
        return canvas.toDataURL("image/png");
      } finally {
        room.floor.mesh.visible = floor;
        turntable.position.y = 0;
        room.orbit = orbit;
        setSize(width, height, pixelRatio);
        loop.redraw();
      }
    },
    portraitPicture() {
      if (!room.shown) return null;
      room.floor.mesh.visible = false;
      const picture = cutOut(renderer, drawStill);
      room.floor.mesh.visible = floor;
      return picture;
    },
    usage() {
      const { memory, programs, render } = renderer.info;
      const { geometries, textures } = memory;
      return { geometries, textures, programs: programs?.length ?? 0, frames: render.frame };
    },
    dispose() {
      if (signal.aborted) return;
      listening.abort();
      loop.end();
      sizes.disconnect();
      room.clear();
      room.floor.dispose();
      renderer.dispose();
      if (!renderer.getContext().isContextLost()) renderer.forceContextLoss();
    },
  };
}
