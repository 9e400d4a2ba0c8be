/** An effect's quads as they are now, turned to the camera. */
import type { Triple } from "../../formats/models/model-data.ts";
import { add, addScaled, clamp, scaled, sub, type Vector } from "../vectors.ts";
import type { ColourCurve } from "./curves.ts";
import type { QuadDefinition } from "./effect-file.ts";
import type { Emitter, Particle } from "./emitters.ts";
import { placed, scaleAlong } from "./placement.ts";

/**
 * `&` with this bit gives a negative number, so the flag has to be tested for being nonzero, not
 * for being above 0.
 */
const HIDDEN_EMITTER = 0x80000000;
const SIZED_AS_TURNED = 0x10;
const FIXED_ANGLE = 0x200;
const ANGLE_BY_CURVE = 0x10000;
export const TWO_COLOURS = 0x02000000;
const WHITE: Vector = [255, 255, 255];

export type Facing = { right: Vector; up: Vector };

export type DrawnQuad = {
  def: QuadDefinition;
  /** Top left, top right, bottom right, bottom left. */
  corners: Triple[];
  /** From 0 to 255. */
  colour: Triple;
  /**
   * White when the definition lacks `TWO_COLOURS`, since a missing curve falls back to white and a
   * tint can't lighten that further.
   */
  secondColour: Triple;
  alpha: number;
};

/** A tint lightens: it takes each channel that part of its way to white. */
function tinted(curve: ColourCurve | null, t: number, tint: Vector): Triple {
  const colour = curve?.(t) ?? WHITE;
  // Adding 0.5 before truncating rounds the step: a channel of 100 with a tint of 0.5 gains 77.5,
  // rounded to 78, and becomes 178.
  const channel = (c: number) => Math.min(255, colour[c]! + Math.trunc((255 - colour[c]!) * tint[c]! + 0.5));
  return [channel(0), channel(1), channel(2)];
}

function drawPart(quad: Particle, owner: Emitter, { right, up }: Facing): DrawnQuad | null {
  const { def } = quad;
  // A particle with a frame of its own is placed by that; one without goes by its emitter's world
  // placement.
  const placement = quad.frame ?? owner.world;
  // The part of its life that has passed: with 10 left of 40 it is 0.75. A life of 0 counts as
  // over, which also avoids dividing by it.
  const t = quad.life > 0 ? 1 - quad.remaining / quad.life : 1;
  const hx = quad.hx * def.width(t);
  const hy = quad.hy * def.height(t);
  if (hx * hx + hy * hy < 1e-12) return null;

  const angle = quad.aoff + (def.flags & ANGLE_BY_CURVE ? def.startAngle * def.angle(t) : quad.angle);
  // A flip reverses the particle's own angle but not the definition's fixed one.
  const turn = (def.flags & FIXED_ANGLE ? def.fixedAngle : 0) + (quad.flip ? -angle : angle);
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
  const ownRight = addScaled(scaled(right, cos), up, sin);
  const ownUp = addScaled(scaled(up, cos), right, -sin);
  const asTurned = def.flags & SIZED_AS_TURNED;
  // `hx` and `hy` are half sizes, as the corners lie this far to both sides of the centre. The
  // placement's stretch is measured along the turned edges or along the camera's unturned ones,
  // which differ when its scale is uneven.
  const across = scaled(ownRight, scaleAlong(placement, asTurned ? ownRight : right) * hx);
  const high = scaled(ownUp, scaleAlong(placement, asTurned ? ownUp : up) * hy);
  const centre = placed(placement, quad.p);
  const [top, bottom] = [add(centre, high), sub(centre, high)];
  const corners = [sub(top, across), add(top, across), add(bottom, across), sub(bottom, across)];
  // A corner that is no number would make one of the camera's distance too.
  if (!corners.every(([x, y, z]) => Number.isFinite(Math.fround(x * x + y * y + z * z)))) return null;

  return {
    def,
    corners,
    colour: tinted(def.colour, t, owner.tint),
    secondColour: tinted(def.flags & TWO_COLOURS ? def.secondColour : null, t, owner.tint),
    alpha: clamp(Math.trunc(255 * def.alpha(t) * owner.alpha + 0.5), 0, 255),
  };
}

/**
 * Appends to `into` in the order of the lists, going down into child emitters where they stand
 * among them. A hidden emitter leaves out its whole subtree, not just its own particles.
 */
export function drawEmit(emitter: Emitter, facing: Facing, into: DrawnQuad[]): void {
  if (emitter.def.flags & HIDDEN_EMITTER) return;
  for (const list of emitter.kids) {
    if (list.kind === "emitter") {
      for (const child of list.live) drawEmit(child, facing, into);
      continue;
    }
    for (const quad of list.live) {
      const drawn = drawPart(quad, emitter, facing);
      if (drawn) into.push(drawn);
    }
  }
}
