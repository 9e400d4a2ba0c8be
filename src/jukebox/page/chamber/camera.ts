/** The camera drifts round the hall, kicks in on the beat, and pushes in on a drop. */
import * as THREE from "three";
import type { Conductor } from "../../dance/conductor.ts";
import { toward } from "../../dance/motion.ts";

const FOV = 38;
const LOOKS_AT = new THREE.Vector3(0, 0.9, 0);
/** The view's shift in shares of its size: behind the songs the hall stands toward the top right. */
const FRAMES = { backdrop: { x: -0.13, y: 0.19 }, watch: { x: 0, y: 0.02 } };
export type Framing = keyof typeof FRAMES;

export function createCamera({ mood, effects }: Pick<Conductor, "mood" | "effects">) {
  const camera = new THREE.PerspectiveCamera(FOV, 1, 0.1, 100);
  const size = { width: 1, height: 1 };
  const shift = { ...FRAMES.backdrop };
  let goal = FRAMES.backdrop;
  let distance = 12.2;

  function applyFraming(): void {
    const { width, height } = size;
    camera.setViewOffset(
      width,
      height,
      Math.round(width * shift.x),
      Math.round(height * shift.y),
      width,
      height,
    );
  }

  return {
    camera,
    frame(framing: Framing): void {
      goal = FRAMES[framing];
    },
    /** In a narrow window it stands further back, so that the whole ring stays in view. */
    resize(width: number, height: number): void {
      Object.assign(size, { width, height });
      distance = 12.2 * Math.max(1, 1.7 / (width / height));
      applyFraming();
    },
    update(step: number, seconds: number): void {
      if (Math.abs(goal.x - shift.x) + Math.abs(goal.y - shift.y) > 0.0005) {
        shift.x = toward(shift.x, goal.x, 5 * step);
        shift.y = toward(shift.y, goal.y, 5 * step);
        applyFraming();
      }
      const { kick, dolly, solo, shake } = effects;
      const orbit = 0.28 * Math.sin(0.11 * seconds);
      const push = 1 - 0.028 * kick * (0.4 + mood.energy) - 0.12 * dolly - 0.05 * mood.buildup - 0.04 * solo;
      const jolt = shake * shake;
      camera.position.set(
        Math.sin(orbit) * distance * push + THREE.MathUtils.randFloatSpread(0.14) * jolt,
        (5.2 + 0.2 * distance) * push +
          0.16 * Math.sin(0.27 * seconds) +
          THREE.MathUtils.randFloatSpread(0.1) * jolt,
        Math.cos(orbit) * distance * push,
      );
      camera.lookAt(LOOKS_AT);
      camera.updateMatrixWorld();
    },
  };
}
