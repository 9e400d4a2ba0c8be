/** The hall's measures, in scene units: y is up, z toward the camera, and the floor's middle is the origin. */
import { ring } from "./motion.ts";

export const DANCERS = 6;
export const RING = 3.6;
export const DAIS = 0.75;
const HEIGHT = 1.9;
const STAR_HEIGHT = 2.5;
const PEDESTAL = 0.2;
/** The ring looks at this point on the z axis, between the middle and the camera, so that its faces are seen. */
const FACING = 7;

/** Turned by half a step: nobody stands straight before the camera or behind the dais. */
export const SPOTS = ring(DANCERS, RING, Math.PI / DANCERS);

export type Role = "ring" | "star";

export const ROLES = {
  ring: { spots: SPOTS, height: HEIGHT, floor: PEDESTAL },
  star: { spots: [{ x: 0, z: 0, yaw: 0 }], height: STAR_HEIGHT, floor: DAIS },
} as const;

export const facingOf = ({ x, z }: { x: number; z: number }): number => Math.atan2(-x, FACING - z);
