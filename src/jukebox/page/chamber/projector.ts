/** Where the processor draws, the page would stand still until each picture of the hall is done. */

/** The machine rests this many times as long as a picture took. The first ones, which make the shading, take seconds. */
const REST = { times: 2, mostMs: 250 };

export function hasGraphicsCard(): boolean {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("webgl2", { failIfMajorPerformanceCaveat: true });
  context?.getExtension("WEBGL_lose_context")?.loseContext();
  return context !== null;
}

/** Shows on `canvas` what is drawn `aside`, each picture once it is done. */
export function createProjector(canvas: HTMLCanvasElement, aside: OffscreenCanvas) {
  const screen = canvas.getContext("bitmaprenderer");
  canvas.classList.add("unfiltered");
  const gl = aside.getContext("webgl2")!;
  let drawn: WebGLSync | null = null;
  let began = 0;
  let restsUntil = 0;

  function showWhenDone(): void {
    if (!drawn) return;
    if (gl.getSyncParameter(drawn, gl.SYNC_STATUS) === gl.UNSIGNALED) {
      requestAnimationFrame(showWhenDone);
      return;
    }
    gl.deleteSync(drawn);
    drawn = null;
    screen?.transferFromImageBitmap(aside.transferToImageBitmap());
    const now = performance.now();
    restsUntil = now + Math.min(REST.mostMs, REST.times * (now - began));
  }

  return {
    isBusy: (): boolean => drawn !== null || performance.now() < restsUntil,
    /** What was drawn just now takes the place of a picture that isn't done. */
    show(): void {
      if (drawn) gl.deleteSync(drawn);
      else requestAnimationFrame(showWhenDone);
      drawn = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
      gl.flush();
      began = performance.now();
    },
    dispose(): void {
      drawn = null;
    },
  };
}
