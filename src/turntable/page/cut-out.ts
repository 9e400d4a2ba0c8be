import type * as THREE from "three";

/**
 * What `render` draws, on a clear ground, as a PNG data URL. The canvas's own alpha doesn't say what a model covers
 * (added light has none); what it lets through of black and of white does.
 */
export function cutOut(renderer: THREE.WebGLRenderer, render: () => void): string {
  const gl = renderer.getContext();
  const { width, height } = renderer.domElement;
  function over(colour: number): Uint8Array {
    renderer.setClearColor(colour, 1);
    render();
    const pixels = new Uint8Array(width * height * 4);
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
    return pixels;
  }
  // A model's first frame can be drawn before all of its textures are in.
  over(0x000000);
  const [black, white] = [over(0x000000), over(0xffffff)];
  renderer.setClearColor(0x000000, 0);

  const picture = new ImageData(width, height);
  for (let at = 0; at < black.length; at += 4) {
    const through = (c: number) => white[at + c]! - black[at + c]!;
    const alpha = 255 - Math.max(0, through(0), through(1), through(2));
    if (!alpha) continue;
    // The rows were read from the bottom up.
    const to = at + (height - 1 - 2 * Math.floor(at / 4 / width)) * width * 4;
    for (let c = 0; c < 3; c++) picture.data[to + c] = Math.round((black[at + c]! * 255) / alpha);
    picture.data[to + 3] = alpha;
  }
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")?.putImageData(picture, 0, 0);
  return canvas.toDataURL("image/png");
}
