/** The ring's dancer: the world's creature for Ludicolo, with an idle that bounces and a jump that goes somewhere. */
import { creatureOf } from "../creatures/art/creature.ts";
import { kinOf } from "../creatures/art/kin.ts";
import { modelOf } from "../creatures/art/model.ts";
import { motionsOf } from "../creatures/art/motions.ts";
import type { ModelSpec } from "../models/model.ts";

const LUDICOLO = 272;
const JUMP = { from: 0.26, to: 0.7, height: 1.7 };

export function dancingCreature(): ModelSpec {
  const creature = creatureOf(kinOf(LUDICOLO));
  // The order counts: the first motion is replaced by the bounce, the second lends the jump its
  // frames and pose, and the rest pass through unchanged.
  const [idle, special, ...others] = motionsOf(creature.genes);
  const bounce: NonNullable<typeof idle> = {
    frames: 48,
    moods: [[0, "glad"]],
    // Two bounces a loop, leaning to opposite sides: at t = 0 it crouches fully on the ground, at
    // 0.25 and 0.75 it is 0.44 up.
    attitude(t) {
      const sway = Math.sin(t * 2 * Math.PI);
      const up = Math.abs(sway);
      return {
        crouch: (1 - up) ** 2,
        lift: up,
        whole: { shift: [0, up * 0.44, 0], turn: [0, 0, sway * 0.1] },
      };
    },
  };
  const jump: typeof bounce = {
    ...special!,
    attitude(t) {
      // A parabola between the two times, highest at t = 0.48 with 1.7; outside them it would go
      // negative, so the maximum keeps the dancer on the ground.
      const way = (t - JUMP.from) / (JUMP.to - JUMP.from);
      return {
        ...special!.attitude(t),
        whole: { shift: [0, Math.max(0, 4 * way * (1 - way)) * JUMP.height, 0] },
      };
    },
  };
  return modelOf(creature, { acts: [bounce, jump, ...others] });
}
