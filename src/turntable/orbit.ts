/** How the camera stands to the model, and what the player can change of it. Angles are radians. */
import { clamp } from "./vectors.ts";

/** The camera's vertical field of view, in degrees. */
export const FOV = 30;
export const VIEW = { yaw: -0.45, pitch: 0.12, margin: 1.3 };
/** A portrait shows the top `span` of its model. */
export const PORTRAIT = { yaw: -0.3, pitch: 0.06, margin: 1.08, span: 0.4 };

const PITCH = { least: -0.7, most: 1.1 };
/** In framed distances. */
const ZOOM = { least: 0.35, most: 2.2 };

/** `home` is the distance from which the whole model is seen. */
export type Orbit = { yaw: number; pitch: number; distance: number; home: number };

export const turned = (orbit: Orbit, yaw: number, pitch: number): Orbit => ({
  ...orbit,
  yaw: orbit.yaw + yaw,
  pitch: clamp(orbit.pitch + pitch, PITCH.least, PITCH.most),
});

export const zoomed = (orbit: Orbit, by: number): Orbit => ({
  ...orbit,
  distance: clamp(orbit.distance * by, orbit.home * ZOOM.least, orbit.home * ZOOM.most),
});

export const atHome = ({ home }: Orbit): Orbit => ({
  yaw: VIEW.yaw,
  pitch: VIEW.pitch,
  distance: home,
  home,
});

/** The player's angles stay; the narrower of the camera's two angles decides the distance. */
export function framed(orbit: Orbit, radius: number, aspect: number, margin: number): Orbit {
  const home = (radius / (Math.tan((FOV / 2) * (Math.PI / 180)) * Math.min(1, aspect))) * margin;
  return { ...orbit, distance: home, home };
}
