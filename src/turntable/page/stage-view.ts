/** The turntable as pages put it on their stage: a fresh canvas for each viewer, faded in once it has its picture. */
import type { BakedClip } from "../../formats/models/model-data.ts";
import { NO_3D_VIEW } from "../../page/parts/stage.ts";
import type { ShownModel } from "../shown-model.ts";
import { releaseHdImages } from "./hd-images.ts";
import { createViewer, type Viewer, type ViewerOptions } from "./model-viewer.ts";
import type { ModelOptions } from "./turntable-scene.ts";

type Options = Pick<ViewerOptions, "onFrame" | "onContext"> & {
  /** The canvas's id and accessible name. */
  id: string;
  label: string;
};

export type StageView = {
  /** For the stage's `view`. It must be on the page before a model is shown, because it gives the canvas its size. */
  element: HTMLElement;
  /** Null while none is made. */
  viewer(): Viewer | null;
  /** Makes a viewer if there is none. Where that fails, releases the model's images and throws `NO_3D_VIEW`. */
  show(model: ShownModel, clip: BakedClip | null, options?: ModelOptions): void;
  /** While the next model is on its way. */
  fadeOut(): void;
  /** Kept for every viewer made later. */
  setPaused(on: boolean): void;
  /** Frees all that the graphics card holds for it. */
  release(): void;
};

export function createStageView({ id, label, ...options }: Options): StageView {
  const element = Object.assign(document.createElement("div"), { className: "stage-view" });
  let canvas = freshCanvas();
  let viewer: Viewer | null = null;
  let paused = false;
  let fadingIn = 0;
  /** A context that doesn't come back would leave every later model unseen. */
  let lost = false;

  function onContext(alive: boolean): void {
    lost = !alive;
    options.onContext?.(alive);
  }

  function freshCanvas(): HTMLCanvasElement {
    const made = Object.assign(document.createElement("canvas"), {
      id,
      tabIndex: 0,
      role: "img",
      ariaLabel: label,
    });
    const focused = element.contains(document.activeElement);
    element.replaceChildren(made);
    if (focused) made.focus();
    return made;
  }

  function fadeOut(): void {
    cancelAnimationFrame(fadingIn);
    canvas.classList.remove("ready");
  }

  function release(): void {
    if (!viewer) return;
    fadeOut();
    viewer.dispose();
    viewer = null;
    lost = false;
    // A canvas without its context shows a broken picture.
    canvas = freshCanvas();
  }

  return {
    element,
    viewer: () => viewer,
    fadeOut,
    show(model, clip, given) {
      if (lost) release();
      try {
        if (!viewer) canvas = freshCanvas();
        viewer ??= createViewer(canvas, { ...options, onContext, floor: true });
      } catch (cause) {
        releaseHdImages(model);
        throw new Error(NO_3D_VIEW, { cause });
      }
      viewer.setPaused(paused);
      viewer.setModel(model, clip, given);
      cancelAnimationFrame(fadingIn);
      fadingIn = requestAnimationFrame(() => {
        fadingIn = requestAnimationFrame(() => canvas.classList.add("ready"));
      });
    },
    setPaused(on) {
      paused = on;
      viewer?.setPaused(on);
    },
    release,
  };
}
