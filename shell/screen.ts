import { EventEmitter } from "node:events";
import type { Display, Screen } from "electron";

/** The installed browser fits its windows to the display by itself, so one plain display is enough. */
const area = { x: 0, y: 0, width: 1920, height: 1080 };
const display = {
  id: 1,
  bounds: area,
  workArea: area,
  size: area,
  workAreaSize: area,
  scaleFactor: 1,
} as unknown as Display;

export const screen = Object.assign(new EventEmitter(), {
  getPrimaryDisplay: (): Display => display,
  getDisplayMatching: (): Display => display,
}) satisfies Pick<Screen, "getPrimaryDisplay" | "getDisplayMatching">;
