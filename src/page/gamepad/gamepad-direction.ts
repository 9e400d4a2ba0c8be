import type { Direction } from "./gamepad-input.ts";

export type Rectangle = { left: number; top: number; right: number; bottom: number };

/** A rectangle seen along the way: `near` to `far` in the direction, `from` to `to` across it. */
type Lane = { near: number; far: number; from: number; to: number };

function lane({ left, top, right, bottom }: Rectangle, direction: Direction): Lane {
  if (direction === "right") return { near: left, far: right, from: top, to: bottom };
  if (direction === "left") return { near: -right, far: -left, from: top, to: bottom };
  if (direction === "down") return { near: top, far: bottom, from: left, to: right };
  return { near: -bottom, far: -top, from: left, to: right };
}

const holds = (outer: Lane, inner: Lane): boolean =>
  outer.near <= inner.near && outer.far >= inner.far && outer.from <= inner.from && outer.to >= inner.to;

/** Whether one lies that way from the other. Neighbours of uneven height are not above each other. */
function liesAhead(start: Lane, other: Lane, sideways: boolean): boolean {
  if (holds(start, other) || holds(other, start)) {
    // A small control within a row: reached, and left again, sideways.
    return sideways && other.near + other.far > start.near + start.far;
  }
  const shorter = Math.min(start.far - start.near, other.far - other.near);
  return other.near >= start.far - shorter / 2;
}

type Way = { ahead: number; end: number; aside: number; offCentre: number };

function way(start: Lane, other: Lane): Way {
  return {
    ahead: Math.max(0, other.near - start.far),
    end: Math.max(1, other.far - start.far),
    aside: Math.max(0, other.from - start.to, start.from - other.to),
    offCentre: Math.abs(other.from + other.to - start.from - start.to) / 2,
  };
}

/** A press sideways doesn't climb to another part of the page. */
const staysLevel = (start: Lane, { ahead, aside }: Way): boolean => aside <= ahead + start.to - start.from;

/**
 * Straight ahead beats aside; but going up or down, something far below in the same column does not
 * beat what stands before it a little to the side.
 */
function isNearer(a: Way, b: Way, sideways: boolean): boolean {
  if (!a.aside !== !b.aside) {
    const [straight, other] = a.aside ? [b, a] : [a, b];
    if (sideways || straight.ahead < other.end + other.aside) return straight === a;
  }
  const cost = ({ ahead, aside }: Way) => 13 * ahead ** 2 + aside ** 2;
  return cost(a) === cost(b) ? a.offCentre < b.offCentre : cost(a) < cost(b);
}

/** The index of the rectangle to go to from the focused one, or −1 when none lies that way. */
export function nextInDirection(
  focused: Rectangle,
  others: readonly Rectangle[],
  direction: Direction,
): number {
  const sideways = direction === "left" || direction === "right";
  const start = lane(focused, direction);
  let nearest = -1;
  let shortest: Way | undefined;
  others.forEach((rectangle, index) => {
    const other = lane(rectangle, direction);
    if (!liesAhead(start, other, sideways)) return;
    const found = way(start, other);
    if (sideways && !staysLevel(start, found)) return;
    if (shortest && !isNearer(found, shortest, sideways)) return;
    shortest = found;
    nearest = index;
  });
  return nearest;
}

/** The index of the rectangle closest to a place, or −1 without any. */
export function nearestTo(place: Rectangle, others: readonly Rectangle[]): number {
  const gap = (other: Rectangle) =>
    Math.hypot(
      Math.max(0, other.left - place.right, place.left - other.right),
      Math.max(0, other.top - place.bottom, place.top - other.bottom),
    );
  const gaps = others.map(gap);
  return gaps.indexOf(Math.min(...gaps));
}
