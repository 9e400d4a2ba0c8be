/** The game's menu pictures are renders of its models, so the Substitute doll needs a body and a face too. */
import type { PosedModel } from "../entries.ts";
import { dollCrops, type Square } from "./doll-crops.ts";
import { hiddenViewer } from "./hidden-viewer.ts";

const VIEW = { size: 256, yaw: 0.42, pitch: 0.14, zoom: 1 };
const SIZE = 128;

function stillOf({ model, clip }: PosedModel): string {
  const viewer = hiddenViewer(VIEW.size);
  try {
    viewer.setModel(model, clip);
    viewer.setPaused(true);
    viewer.setFrame(0);
    return viewer.snapshot(VIEW) ?? "";
  } finally {
    viewer.dispose();
  }
}

function surface(size: number): CanvasRenderingContext2D {
  const context = Object.assign(document.createElement("canvas"), { width: size, height: size }).getContext(
    "2d",
  );
  if (!context) throw new Error("there is no canvas to draw on");
  return context;
}

function cut(still: HTMLImageElement, { x, y, side }: Square, mirrored: boolean): string {
  const picture = surface(SIZE);
  picture.imageSmoothingQuality = "high";
  if (mirrored) picture.setTransform(-1, 0, 0, 1, SIZE, 0);
  picture.drawImage(still, x, y, side, side, 0, 0, SIZE, SIZE);
  return picture.canvas.toDataURL("image/png");
}

/** Both as PNG data URLs. */
export async function renderDollIcons(doll: PosedModel): Promise<{ body: string; face: string }> {
  const still = Object.assign(new Image(), { src: stillOf(doll) });
  await still.decode();
  const whole = surface(VIEW.size);
  whole.drawImage(still, 0, 0);
  const { body, face } = dollCrops(whole.getImageData(0, 0, VIEW.size, VIEW.size).data, VIEW.size);
  // The game's faces look to the right, and this view turns the doll to the left.
  return { body: cut(still, body, false), face: cut(still, face, true) };
}
