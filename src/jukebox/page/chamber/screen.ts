/** Draws the show on a canvas, as richly as a tier allows. */
import * as THREE from "three";
import type { Frame } from "../../dance/conductor.ts";
import type { Tier } from "../../dance/quality.ts";
import { createPost, type Drift } from "./glow.ts";
import { DEEP } from "./palette.ts";
import { createProjector } from "./projector.ts";
import type { Show } from "./show.ts";

function postIfPossible(renderer: THREE.WebGLRenderer) {
  try {
    return createPost(renderer);
  } catch {
    return null;
  }
}

/** Throws where there is no 3D context. */
export function createScreen(canvas: HTMLCanvasElement, hasCard = true) {
  const aside = hasCard ? null : new OffscreenCanvas(1, 1);
  const renderer = new THREE.WebGLRenderer({ canvas: aside ?? canvas, antialias: hasCard });
  const projector = aside && createProjector(canvas, aside);
  renderer.setClearColor(DEEP);
  // Asking whether a program is sound waits until it is made.
  renderer.debug.checkShaderErrors = false;
  const post = postIfPossible(renderer);
  const drift: Drift = { decay: 0, zoom: 1, turn: 0, inject: 0.4, aspect: 1 };

  return {
    wipeTrails: (): void => post?.wipe(),
    /** Makes the programs that the show is drawn with. */
    prepare: ({ scene, view }: Show): Promise<unknown> => renderer.compileAsync(scene, view.camera),
    fit(width: number, height: number, { pixels, glow }: Tier): void {
      renderer.setDrawingBufferSize(width, height, Math.min(devicePixelRatio, pixels));
      drift.aspect = width / height;
      if (glow) post?.resize(renderer.domElement.width, renderer.domElement.height, glow);
      else post?.free();
    },
    /** Whether the next picture has to wait. */
    isBusy: (): boolean => projector?.isBusy() ?? false,
    /** Trails run longer the more intense the song is and wind up before a drop; light colours glow less. */
    draw({ scene, view, palette, conductor }: Show, { step, still }: Frame, { mode }: Tier): void {
      const { energy, buildup } = conductor.mood;
      const glow = mode && !still ? post : null;
      const sixtieths = 60 * step;
      drift.decay = Math.min(0.9, 0.7 + 0.1 * energy + 0.05 * buildup) ** sixtieths;
      drift.zoom = 1 + (0.004 + 0.007 * energy + 0.012 * buildup) * sixtieths;
      drift.turn = (0.0015 + 0.006 * buildup) * sixtieths;
      glow?.prepare(scene, view.camera, mode === "full" ? drift : null);
      renderer.setClearColor(palette.bg);
      renderer.render(scene, view.camera);
      const dark = 1 - 0.65 * palette.tone;
      const bloom =
        (0.14 + 0.28 * energy + 0.18 * conductor.ear.pulse * energy) * (1 + 0.8 * conductor.effects.flash);
      glow?.composite((0.22 + 0.3 * buildup) * dark, bloom * dark);
      projector?.show();
    },
    dispose(): void {
      projector?.dispose();
      post?.dispose();
      renderer.dispose();
      renderer.forceContextLoss();
    },
  };
}
