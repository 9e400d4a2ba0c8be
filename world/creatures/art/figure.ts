/** A creature's bones and surfaces. There are two shapes only: a blob, and a tube along a curve. */
import {
  along,
  cross,
  curve,
  dot,
  ease,
  minus,
  mix,
  type Picture,
  plus,
  times,
  towards,
  unit,
  type Vec,
} from "./space.ts";

export type Role =
  | "whole"
  | "body"
  | "chest"
  | "head"
  | "ear"
  | "arm"
  | "wing"
  | "tail"
  | "crown"
  | "flame"
  | "orbit"
  | "glow"
  | "leg"
  | "hip"
  | "knee"
  | "still";

export type Bone = {
  role: Role;
  parent?: Bone;
  at: Vec;
  /** Its place in a row of bones that move one after another. */
  order: number;
  /** A leg that the game bends: hip and knee reach for this bone. */
  foot?: Bone;
};

/** `sheer` is seen through, `bright` takes no shade, a `halo` is added to what is behind it. */
export type Look = { kind: "skin" | "sheer" | "bright" | "face" | "halo"; picture?: Picture };
const SKIN: Look = { kind: "skin" };
export const SHEER: Look = { kind: "sheer" };
export const BRIGHT: Look = { kind: "bright" };

export type Vertex = { at: Vec; normal: Vec; colour: Vec; uv: readonly [number, number] };
/** A row follows `bone`, and by `share` the `next`. */
export type Row = { vertices: Vertex[]; bone: Bone; next?: Bone; share: number };
/** Rows run so that a step to the next row and then along it turns left, seen from outside. */
export type Surface = { look: Look; rows: Row[]; closed: boolean };

export type Blob = {
  bone: Bone;
  at: Vec;
  size: Vec;
  colour: Vec;
  /** How much wider it is below than above. */
  pear?: number;
  snout?: number;
  look?: Look;
};

export type Tube = {
  bones: Bone[];
  path: Vec[] | ((t: number) => Vec);
  radii: number[];
  /** At its root, and at its tip, which begins at `tip` of its length. */
  colours: [Vec] | [Vec, Vec];
  tip?: number;
  /** Its thickness against its width, and where the flat side looks. */
  flat?: number;
  facing?: Vec;
  steps?: number;
  sides?: number;
  look?: Look;
};

const range = (count: number): number[] => Array.from({ length: count }, (_, i) => i);
const UP: Vec = [0, 1, 0];

/** The point of a blob's surface at a longitude and latitude. */
export function on({ at, size, pear = 0, snout = 0 }: Blob, around: number, up: number): Vec {
  const [x, y, z] = towards(around, up);
  const wide = 1 - pear * y;
  const nose = z > 0 ? snout * z * Math.exp(-(x * x * 5 + (y + 0.34) ** 2 * 11)) : 0;
  return plus(at, [x * size[0] * wide, y * size[1], (z * wide + nose) * size[2]]);
}

function withNormals(rows: Row[]): Row[] {
  for (const [r, { vertices }] of rows.entries()) {
    const [before, after] = [rows[r - 1], rows[r + 1]];
    for (const [c, vertex] of vertices.entries()) {
      const across = minus(vertices[(c + 1) % vertices.length]!.at, vertices.at(c - 1)!.at);
      if (before && after)
        vertex.normal = unit(cross(minus(after.vertices[c]!.at, before.vertices[c]!.at), across));
      else {
        const ring = (before ?? after)!.vertices;
        vertex.normal = unit(ring.reduce((sum, { at }) => plus(sum, minus(vertex.at, at)), times(UP, 0)));
      }
    }
  }
  return rows;
}

/** A large blob's rows and columns; a face lies on those named here. */
export const GRID = { rows: 16, columns: 24, face: { top: 5, rows: 7, columns: 4 } };

function blobSurface(blob: Blob): Surface {
  const radius = Math.max(...blob.size);
  const [down, round] =
    radius > 0.5 || blob.look?.picture ? [GRID.rows, GRID.columns] : radius > 0.22 ? [8, 12] : [6, 8];
  const rows = range(down + 1).map((r): Row => {
    const vertices = range(round).map((c): Vertex => {
      const at = on(blob, (c / round) * 2 * Math.PI, (0.5 - r / down) * Math.PI);
      // Both halves show the same picture, so there is no seam.
      return { at, normal: UP, colour: blob.colour, uv: [Math.min(c, round - c) / (round / 2), r / down] };
    });
    return { vertices, bone: blob.bone, share: 0 };
  });
  return { look: blob.look ?? SKIN, rows: withNormals(rows), closed: true };
}

/** Rings beyond a tube's end that round it off, as angles of a half sphere. */
const CAP = [Math.PI / 2, Math.PI / 3, Math.PI / 6];

function tubeSurface(tube: Tube): Surface {
  const { bones, radii, colours, tip = 0.5, flat = 1, steps = 7, sides = 10 } = tube;
  const path = Array.isArray(tube.path) ? along(tube.path) : tube.path;
  const capOf = (radius = 0) => (radius > 0.1 ? CAP : CAP.slice(0, 1));
  const rings = [
    ...capOf(radii[0]).map((cap) => [0, -cap]),
    ...range(steps + 1).map((i) => [i / steps, 0]),
    ...capOf(radii.at(-1))
      .toReversed()
      .map((cap) => [1, cap]),
  ];
  let thin = tube.facing ?? unit([0.31, 0.17, 0.93]);
  const rows = rings.map(([t = 0, cap = 0]): Row => {
    const ahead = unit(minus(path(Math.min(1, t + 0.01)), path(Math.max(0, t - 0.01))));
    thin = unit(plus(thin, ahead, -dot(thin, ahead)));
    const wide = cross(thin, ahead);
    const radius = curve(radii, t);
    const middle = plus(path(t), ahead, Math.sin(cap) * radius);
    const colour = mix(colours[0], colours[1] ?? colours[0], ease(tip - 0.18, tip + 0.18, t));
    const vertices = range(sides).map((c): Vertex => {
      const [turn, reach] = [(c / sides) * 2 * Math.PI, Math.cos(cap) * radius];
      const at = plus(plus(middle, thin, Math.sin(turn) * reach * flat), wide, -Math.cos(turn) * reach);
      return { at, normal: UP, colour, uv: [0, 0] };
    });
    const place = Math.round(t * (bones.length - 1) * 4) / 4;
    return {
      vertices,
      bone: bones[Math.floor(place)]!,
      next: bones[Math.floor(place) + 1],
      share: place % 1,
    };
  });
  return { look: tube.look ?? SKIN, rows: withNormals(rows), closed: true };
}

/** The front of a head once more, a hair above it, showing the first of `frames` pictures one below the other. */
function faceSurface(head: Blob, picture: Picture, frames: number): Surface {
  const { top, rows, columns } = GRID.face;
  const skin = blobSurface(head).rows.slice(top, top + rows + 1);
  const lifted = skin.map((row, r) => ({
    ...row,
    vertices: range(columns * 2 + 1).map((c): Vertex => {
      const { at, normal } = row.vertices.at(c - columns)!;
      return {
        at: plus(at, normal, 0.015),
        normal,
        colour: [1, 1, 1],
        uv: [Math.abs(c - columns) / columns, r / rows / frames],
      };
    }),
  }));
  return { look: { kind: "face", picture }, rows: lifted, closed: false };
}

function haloSurface(bone: Bone, radius: number, colour: Vec, look: Look): Surface {
  const rows = [0, 1].map((v): Row => {
    const corner = (u: number): Vertex => ({
      at: plus(bone.at, [u * 2 - 1, 1 - v * 2, 0], radius),
      normal: [0, 0, 1],
      colour,
      uv: [u, v],
    });
    return { vertices: [corner(0), corner(1)], bone, share: 0 };
  });
  return { look, rows, closed: false };
}

export function newFigure() {
  const whole: Bone = { role: "whole", at: [0, 0, 0], order: 0 };
  const bones = [whole];
  const surfaces: Surface[] = [];
  function bone(role: Role, parent: Bone, at: Vec, order = 0): Bone {
    bones.push({ role, parent, at, order });
    return bones.at(-1)!;
  }
  return {
    whole,
    bones,
    surfaces,
    bone,
    /** Bones at these places, each on the one before. */
    chain(role: Role, parent: Bone, places: Vec[]): Bone[] {
      return places.map((at, i) => bone(role, i ? bones.at(-1)! : parent, at, i));
    },
    blob(blob: Blob): Blob {
      surfaces.push(blobSurface(blob));
      return blob;
    },
    ball(bone: Bone, at: Vec, radius: number, colour: Vec, look?: Look): void {
      surfaces.push(blobSurface({ bone, at, size: [radius, radius, radius], colour, look }));
    },
    tube: (tube: Tube): void => void surfaces.push(tubeSurface(tube)),
    face: (head: Blob, picture: Picture, frames: number): void =>
      void surfaces.push(faceSurface(head, picture, frames)),
    /** A patch of light that always turns to the eye. */
    halo(parent: Bone, at: Vec, radius: number, colour: Vec, look: Look): void {
      surfaces.push(haloSurface(bone("glow", parent, at), radius, colour, look));
    },
  };
}

export type Figure = ReturnType<typeof newFigure>;
