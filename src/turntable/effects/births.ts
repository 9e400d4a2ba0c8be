/** Where an emitter's children start and how fast. The random numbers are drawn in the game's order. */
import { addScaled, scaled, type Vector } from "../vectors.ts";
import type { Curve } from "./curves.ts";
import type { Fields } from "./fields.ts";
import { normalised, rotateAbout, ZERO } from "./placement.ts";

/** The game's full turn, to its eight digits. */
export const TWO_PI = 6.2831853;

const SHAPE = { line: 0, sphere: 1, disc: 3 };
const BY_CURVE = { position: 0x10, radius: 0x20, elevation: 0x40, azimuth: 0x80 };
const OUTWARD = 0x02;
const SPEED_BY_CURVE = 0x20;

export type Random = () => number;
export type StartPoint = (phase: number, random: Random) => { point: Vector; direction: Vector };
export type StartVelocity = (phase: number, random: Random, outward: Vector) => Vector;

/** Numbers from 0 to below 1, the same row for every player of effects. */
export function createRandom(): Random {
  // A fixed start makes each generator give the same row. The state belongs to the returned
  // function, so two generators don't disturb each other.
  let state = 0x2545f491;
  return () => {
    // Math.imul and the shift keep the state within 32 unsigned bits. Only the upper 16 are given
    // out, so the highest number is 65535 / 65536.
    state = (Math.imul(state, 0x343fd) + 0x269ec3) >>> 0;
    return (state >>> 16) / 65536;
  };
}

export function readShape(fields: Fields, curves: Record<keyof typeof BY_CURVE, Curve>): StartPoint {
  const { flags, number, vector, spread } = fields;
  // A factor that follows its curve draws no random number, so the flags also decide how many are
  // drawn. The scale applies to the curve alone.
  const factor = (name: keyof typeof BY_CURVE, scale = 1) => {
    return (phase: number, random: Random) =>
      flags & BY_CURVE[name] ? curves[name](phase) * scale : random();
  };
  // The low two bits are one number and not separate flags. The value 2 has no shape here and ends
  // at the last return, with no point, no direction and nothing drawn.
  const kind = flags & 3;
  const reach = factor("radius");
  const around = factor("azimuth", number(kind === SHAPE.line ? 0x3c : 0x30));

  if (kind === SHAPE.line) {
    const [start, line, axis, ring] = [vector(0x04), vector(0x10), vector(0x1c), vector(0x28)];
    const [along, radius] = [factor("position"), spread(0x34)];
    // Without a ring its two factors aren't asked, so they draw no numbers and the row stays in
    // step.
    const hasRing = number(0x34) !== 0 || number(0x38) !== 0;
    return (phase, random) => {
      let point = addScaled(start, line, along(phase, random));
      if (hasRing) {
        const out = radius(reach(phase, random));
        point = addScaled(point, rotateAbout(ring, axis, TWO_PI * around(phase, random)), out);
      }
      // Outward is away from the origin, not from the line.
      return { point, direction: normalised(point) };
    };
  }
  if (kind === SHAPE.sphere) {
    const [pole, tilt, radius, elevation] = [vector(0x04), vector(0x10), spread(0x1c), spread(0x24)];
    const raised = factor("elevation", number(0x2c));
    return (phase, random) => {
      // Radius, elevation, azimuth: changing the order of these calls would give each the number
      // of another.
      const out = radius(reach(phase, random));
      const tilted = rotateAbout(pole, tilt, elevation(raised(phase, random)));
      const direction = rotateAbout(tilted, pole, TWO_PI * around(phase, random));
      return { point: scaled(direction, out), direction };
    };
  }
  if (kind === SHAPE.disc) {
    const [centre, axis, first, radius] = [vector(0x04), vector(0x10), vector(0x1c), spread(0x28)];
    return (phase, random) => {
      const out = radius(reach(phase, random));
      const spoke = rotateAbout(first, axis, TWO_PI * around(phase, random));
      // Outward from a disc is along its axis, whatever the spoke.
      return { point: addScaled(centre, spoke, out), direction: axis };
    };
  }
  return () => ({ point: ZERO, direction: ZERO });
}

export function readVelocity({ flags, vector, spread }: Fields, speedCurve: Curve): StartVelocity {
  // An outward velocity has no direction or tilt of its own, so its speed lies where the direction
  // would otherwise begin.
  const base = spread(flags & OUTWARD ? 0x04 : 0x1c);
  // The base draws its number even when the curve then scales it.
  const speed = (phase: number, random: Random) =>
    base(random()) * (flags & SPEED_BY_CURVE ? speedCurve(phase) : 1);
  if (flags & OUTWARD) return (phase, random, outward) => scaled(outward, speed(phase, random));

  const [direction, tilt, cone] = [vector(0x04), vector(0x10), spread(0x24)];
  return (phase, random) => {
    // Three numbers are drawn in a fixed order: the angle off the direction, the turn about it
    // and, last, the speed.
    const tilted = rotateAbout(direction, tilt, cone(random()));
    return scaled(rotateAbout(tilted, direction, TWO_PI * random()), speed(phase, random));
  };
}
