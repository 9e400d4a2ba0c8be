/** A stage view with its playback bar: Pause, a slider over the motion's frames, and their count. */
import { html } from "lit-html";
import type { BakedClip } from "../../formats/models/model-data.ts";
import { createStageView } from "./stage-view.ts";

type Options = Omit<Parameters<typeof createStageView>[0], "onFrame"> & {
  /** Draws the page that the bar stands on. */
  draw(): void;
};

export function createPlayback({ draw, ...options }: Options) {
  // These two change with every frame, so no template draws them.
  const slider = Object.assign(document.createElement("input"), {
    type: "range",
    min: "0",
    ariaLabel: "Frame of the motion",
  });
  const frameText = Object.assign(document.createElement("span"), { className: "stage-frame figures" });
  const view = createStageView({ ...options, onFrame: showFrame });
  let paused = false;
  let dragging = false;

  function showFrame(frame: number, frames: number): void {
    if (!dragging) slider.valueAsNumber = frame;
    frameText.textContent = frames ? `${frame + 1} / ${frames}` : "";
  }

  function setPaused(on: boolean): void {
    paused = on;
    view.setPaused(on);
    draw();
  }

  slider.addEventListener("input", () => {
    const frame = slider.valueAsNumber;
    dragging = true;
    if (!paused) setPaused(true);
    view.viewer()?.setFrame(frame);
  });
  for (const end of ["change", "pointerup", "blur"]) {
    slider.addEventListener(end, () => {
      dragging = false;
    });
  }

  return {
    view,
    /** Sets the bar to the start of a clip, and answers its frames. */
    rewind(clip: BakedClip | null): number {
      const frames = clip?.frames ?? 0;
      slider.max = String(Math.max(0, frames - 1));
      dragging = false;
      showFrame(0, frames);
      return frames;
    },
    bar: () =>
      html`<button
          type="button"
          class="small stage-pause"
          aria-pressed=${paused}
          title=${paused ? "Play the motion on from here" : "Hold the motion at this frame"}
          @click=${() => setPaused(!paused)}
        >
          <i class="icon small ${paused ? "icon-play" : "icon-hold"}"></i>${paused ? "Play" : "Pause"}
        </button>
        ${slider}${frameText}`,
  };
}
