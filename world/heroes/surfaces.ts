/** Skins drawn over rows of rings: what people and their vehicles are made of. */
import { Vector3 } from "three";

export type Place = readonly [x: number, y: number, z: number];
/** The joints that a vertex follows, by name; weights are rounded to quarters. */
export type Weights = Readonly<Record<string, number>>;
/** Left, top, width and height in shares of a texture. */
export type Cell = readonly [number, number, number, number];

export type Point = { place: Vector3; uv: readonly [number, number]; weights: Weights };
export type Vertex = Point & { normal: Vector3 };
/** Triangles turn counter-clockwise seen from outside. */
export type Surface = { vertices: Vertex[]; triangles: [number, number, number][] };

export const vector = (place: Place): Vector3 => new Vector3(...place);
export const mix = (from: number, to: number, t: number): number => from + (to - from) * t;
export const within = (value: number, low = 0, high = 1): number => Math.min(high, Math.max(low, value));
export const smooth = (t: number): number => within(t) ** 2 * (3 - 2 * within(t));
/** From 0 to 1 in `count` steps, both ends included. */
export const steps = (count: number): number[] => Array.from({ length: count + 1 }, (_, i) => i / count);

export const inCell = ([left, top, width, height]: Cell, u: number, v: number): [number, number] => [
  left + width * u,
  top + height * v,
];

/** Joins rows of points. Normals are shared where points fall together, so seams and tips are smooth. */
export function sheet(rows: Point[][]): Surface {
  const points = rows.flat();
  const across = rows[0]!.length;
  const triangles: Surface["triangles"] = [];
  for (let at = 0; at < points.length - across; at++) {
    if ((at + 1) % across) triangles.push([at, at + across, at + 1], [at + 1, at + across, at + across + 1]);
  }
  const centre = points.reduce((sum, { place }) => sum.add(place), new Vector3()).divideScalar(points.length);
  const shared = new Map<string, Vector3>();
  const vertices = points.map((point) => {
    const key = point.place
      .toArray()
      .map((value) => Math.round(value * 1e5))
      .join();
    if (!shared.has(key)) shared.set(key, new Vector3());
    return { ...point, normal: shared.get(key)! };
  });
  let volume = 0;
  const solid = triangles.filter((corners) => {
    const [a, b, c] = corners.map((corner) => points[corner]!.place);
    const face = b!.clone().sub(a!).cross(c!.clone().sub(a!));
    for (const corner of corners) vertices[corner]!.normal.add(face);
    volume += face.dot(a!.clone().sub(centre));
    return face.lengthSq() > 1e-20;
  });
  for (const normal of shared.values()) normal.normalize().multiplyScalar(volume < 0 ? -1 : 1);
  return { vertices, triangles: volume < 0 ? solid.map(([a, b, c]) => [a, c, b]) : solid };
}

export type Ring = {
  at: Place;
  /** Its radius sideways, and toward the front. */
  size: readonly [number, number];
  /** The angle left open on either side of the front. */
  open?: number;
  front?: Place;
};

export type LoftOptions = {
  cell: Cell;
  weights?: Weights | ((place: Vector3) => Weights);
  sides?: number;
  front?: Place;
  /** The rings follow a curve instead of lying parallel. */
  bent?: boolean;
  /** Below 1 the rings near a rectangle. */
  round?: number;
};

/** Across its cell the texture runs from the front round to the front, and down it from the first ring to the last. */
export function loft(rings: readonly Ring[], options: LoftOptions): Surface {
  const { cell, weights = {}, sides = 12, front = [0, 0, 1], bent = false, round = 1 } = options;
  const centres = rings.map(({ at }) => vector(at));
  const whole = centres.at(-1)!.clone().sub(centres[0]!);
  const squared = (value: number) =>
    Math.sign(value) * Math.abs(value) ** round * Number(Math.abs(value) > 1e-9);
  return sheet(
    rings.map(({ size, open = 0, ...ring }, i) => {
      const centre = centres[i]!;
      const along = bent ? (centres[i + 1] ?? centre).clone().sub(centres[i - 1] ?? centre) : whole.clone();
      const ahead = vector(ring.front ?? front)
        .projectOnPlane(along.normalize())
        .normalize();
      const aside = ahead.clone().cross(along);
      const v = bent
        ? i / (rings.length - 1)
        : within(centre.clone().sub(centres[0]!).dot(whole) / whole.lengthSq());
      return steps(sides).map((u) => {
        const angle = mix(open, 2 * Math.PI - open, u);
        const place = centre
          .clone()
          .addScaledVector(aside, squared(Math.sin(angle)) * size[0])
          .addScaledVector(ahead, squared(Math.cos(angle)) * size[1]);
        return {
          place,
          uv: inCell(cell, u, v),
          weights: typeof weights === "function" ? weights(place) : weights,
        };
      });
    }),
  );
}

/** An egg with these radii, or with `round` below 1 a box with soft edges. */
export function blob([x, y, z]: Place, [wide, high, deep]: Place, options: LoftOptions): Surface {
  const { round = 1, sides = 12 } = options;
  const rings = steps(Math.max(4, Math.round(sides / 4) * 2)).map((t): Ring => {
    const [sin, cos] = [Math.sin(t * Math.PI), Math.cos(t * Math.PI)];
    const girth = t % 1 ? sin ** round : 0;
    return {
      at: [x, y + high * Math.sign(cos) * Math.abs(cos) ** round, z],
      size: [wide * girth, deep * girth],
    };
  });
  return loft(rings, options);
}

/** A closed rod through these places. */
export function rod(path: readonly Place[], radius: number, options: LoftOptions): Surface {
  const tip = (end: Place, inner: Place): Ring => ({
    at: vector(end)
      .sub(vector(inner))
      .setLength(radius * 0.6)
      .add(vector(end))
      .toArray(),
    size: [0, 0],
  });
  const rings = path.map((at): Ring => ({ at, size: [radius, radius] }));
  const ends = [tip(path[0]!, path[1]!), tip(path.at(-1)!, path.at(-2)!)] as const;
  return loft([ends[0], ...rings, ends[1]], { sides: 8, front: [0.31, 0.53, 0.79], bent: true, ...options });
}
