/** The pictures on a creature: its markings, its face in each mood, and light. */
import { GRID, type Look } from "./figure.ts";
import type { Genes } from "./genes.ts";
import { clamp, dot, ease, INK, mix, type Picture, towards, type Vec, WHITE } from "./space.ts";

/** Lays a colour over the texel at hand, as far as it covers it. */
type Brush = (colour: Vec, cover: number) => void;

/** What stays clear has the `ground` colour, so that no dark rim shows where texels are blended. */
function painted(
  width: number,
  height: number,
  ground: Vec,
  paint: (x: number, y: number, lay: Brush) => void,
): Picture {
  const rgba = new Uint8Array(width * height * 4);
  // Red, green, blue and alpha.
  const texel = new Float64Array(4);
  const lay: Brush = (over, cover) => {
    if (cover <= 0) return;
    texel[3]! += cover * (1 - texel[3]!);
    for (let c = 0; c < 3; c++) texel[c]! += (over[c]! - texel[c]!) * (cover / texel[3]!);
  };
  for (let i = 0; i < width * height; i++) {
    for (let c = 0; c < 4; c++) texel[c] = c < 3 ? ground[c]! : 0;
    paint(((i % width) + 0.5) / width, (Math.floor(i / width) + 0.5) / height, lay);
    for (let c = 0; c < 4; c++) rgba[i * 4 + c] = clamp(texel[c]!) * 255;
  }
  return { width, height, rgba };
}

const inside = (depth: number): number => ease(-0.03, 0.03, depth);
/** How deep a point lies in an ellipse around the origin. */
const oval = (x: number, y: number, across: number, down: number): number =>
  (1 - Math.sqrt((x / across) ** 2 + (y / down) ** 2)) * Math.min(across, down);

const COAT = 64;
const WAYS = Array.from({ length: COAT * COAT }, (_, i) =>
  towards((((i % COAT) + 0.5) / COAT) * Math.PI, (0.5 - (Math.floor(i / COAT) + 0.5) / COAT) * Math.PI),
);

/** Markings for a blob, painted by the direction from its middle. */
const markings = (ground: Vec, paint: (way: Vec, lay: Brush) => void): Look => ({
  kind: "skin",
  picture: painted(COAT, COAT, ground, (u, v, lay) => {
    lay(ground, 1);
    paint(WAYS[Math.floor(v * COAT) * COAT + Math.floor(u * COAT)]!, lay);
  }),
});

const SPOTS = [
  [1.3, 0.35, 0.2],
  [1.9, 0.75, 0.24],
  [2.05, 0.05, 0.22],
  [2.75, 0.4, 0.25],
  [1.5, -0.2, 0.13],
  [2.8, 1.1, 0.15],
  [2.7, -0.25, 0.15],
].map(([around = 0, up = 0, size = 0]) => ({ way: towards(around, up), size }));

function pattern(genes: Genes, way: Vec, lying: boolean, lay: Brush): void {
  const [, y, z] = way;
  const [lengthwise, back] = lying ? [z, y] : [y, -z];
  if (genes.pattern === "stripes")
    lay(genes.shade, inside((Math.cos(lengthwise * 13) - 0.75 + back * 1.1) * 0.16));
  if (genes.pattern === "saddle") lay(genes.shade, inside(back - 0.3 + Math.cos(lengthwise * 14) * 0.08));
  if (genes.pattern !== "spots") return;
  for (const spot of SPOTS)
    lay(
      genes.growth > 0.6 ? genes.accentLight : genes.belly,
      inside(spot.size - Math.sqrt(2 - 2 * dot(way, spot.way))),
    );
}

/** A trunk's coat; one that is `lying` has its belly below. */
export const trunkLook = (genes: Genes, lying: boolean): Look =>
  markings(genes.coat, (way, lay) => {
    const [x, y, z] = way;
    pattern(genes, way, lying, lay);
    lay(genes.belly, inside(lying ? z * 0.55 - y * 0.85 - 0.42 : z - y * 0.22 - 0.68));
    if (!lying && genes.growth > 0.7 && z > 0) lay(genes.accent, inside(0.2 - x * 1.2 - Math.abs(y + 0.05)));
  });

/** A head's coat; one that is the `whole` body wears the trunk's pattern behind. */
export const headLook = (genes: Genes, whole: boolean): Look =>
  markings(genes.coat, (way, lay) => {
    const [x, y, z] = way;
    const front = ease(0, 0.25, z);
    const eye = Math.sin((genes.eyeGap * Math.PI) / 180);
    if (whole) pattern(genes, way, false, (colour, cover) => lay(colour, cover * ease(0.5, 0.3, z)));
    const chin = inside(z * 0.45 - y - 0.62);
    if (genes.mask === "cap")
      lay(genes.shade, inside(y - 0.5 + 0.22 * front * Math.exp(-x * 7) - Math.min(z, 0) * 0.6));
    if (genes.mask === "heart")
      lay(
        genes.belly,
        front * inside(Math.max(oval(x - eye * 0.85, y + 0.06, 0.45, 0.5), oval(x, y + 0.42, 0.74, 0.42))),
      );
    if (genes.mask === "blaze")
      lay(genes.belly, front * inside(0.1 + 0.5 * ease(-0.1, -0.6, y) - y * 0.06 - x));
    if (genes.mask === "patches") lay(genes.belly, front * inside(oval(x - eye * 0.8, y - 0.44, 0.13, 0.08)));
    lay(genes.belly, Math.max(chin, front * inside(oval(x, y + 0.42, 0.4, 0.27))));
  });

export const shellLook = (genes: Genes): Look =>
  markings(genes.accent, (way, lay) => {
    for (const spot of [...SPOTS, { way: towards(0.5, 0.9), size: 0.24 }])
      lay(genes.accentLight, inside(spot.size - Math.sqrt(2 - 2 * dot(way, spot.way))));
  });

export const MOODS = ["calm", "drowsy", "shut", "hurt", "glad"] as const;
export type Mood = (typeof MOODS)[number];

/** A face is drawn in degrees of its head: x from the middle outwards, y up from the equator. */
const FACE = {
  across: (GRID.face.columns * 360) / GRID.columns,
  top: 90 - (GRID.face.top * 180) / GRID.rows,
  down: (GRID.face.rows * 180) / GRID.rows,
};
const sharp = (depth: number): number => clamp(depth * 1.4 + 0.5);

/** How deep a point lies in a stroke along `height(x)` from `from` to `to`. */
function stroke(
  x: number,
  y: number,
  [from, to]: [number, number],
  height: (x: number) => number,
  width: number,
): number {
  const near = Math.max(from, Math.min(to, x));
  const slope = (height(near + 0.1) - height(near - 0.1)) * 5;
  const off = (y - height(near)) / (near === x ? Math.sqrt(1 + slope * slope) : 1);
  return width - Math.sqrt((x - near) ** 2 + off * off);
}

const EYES = {
  bead: { wide: 8, tall: 10 },
  round: { wide: 12.5, tall: 13.5 },
  tall: { wide: 10, tall: 14.5 },
};

function paintEye(genes: Genes, mood: Mood, x: number, y: number, lay: Brush): void {
  const size = 1.12 - Math.min(genes.growth, 1) * 0.14;
  const [wide, tall] = [EYES[genes.eyes].wide * size, EYES[genes.eyes].tall * size];
  if (mood === "hurt") {
    lay(INK, sharp(stroke(x, Math.abs(y), [-8, 8], (at) => (at + 8) * 0.42, 1.7)));
    return;
  }
  if (mood === "shut" || mood === "glad") {
    const bow = mood === "glad" ? -1 : 0.7;
    lay(INK, sharp(stroke(x, y, [-wide, wide], (at) => bow * ((at / wide) ** 2 * 7 - 5), 1.7)));
    return;
  }
  // The grown look more resolute: their lids slope towards the nose.
  const lid = mood === "drowsy" ? -y : genes.growth > 0.7 ? tall * 0.62 + x * 0.36 - y : tall;
  const depth = Math.min(oval(x, y, wide, tall), lid);
  if (depth < -2) return;
  lay(INK, sharp(depth + 0.9));
  const open = sharp(Math.min(depth - 0.5, lid - 1.6));
  const white = genes.eyes === "round";
  const [px, iris] = white ? [x + 1.8, 0.76] : [x, 1];
  if (white) lay(WHITE, open);
  const ring = open * sharp(oval(px, y, wide * iris, tall * (white ? 0.84 : 1)));
  lay(
    mix(
      INK,
      mix(genes.iris, genes.accentLight, ease(-0.3, -1, y / tall)),
      ease(0.45, -0.5, y / tall) * (genes.eyes === "bead" ? 0.4 : 1),
    ),
    ring,
  );
  lay(INK, open * sharp(oval(px, y - 1, wide * iris * 0.55, tall * 0.52)));
  lay(WHITE, open * sharp(oval(px + wide * 0.22, y - tall * 0.3, wide * 0.33, wide * 0.36)));
  lay(WHITE, open * 0.85 * sharp(oval(px - wide * 0.32, y + tall * 0.38, wide * 0.14, wide * 0.14)));
}

const BLUSH: Vec = [1, 0.5, 0.55];
const THROAT: Vec = [0.5, 0.12, 0.22];

const catLip = (x: number): number => ((x - 4.5) / 4.5) ** 2 * 3.4 - 2.6;
const smile = (x: number): number => (x / 9) ** 2 * 3.6 - 2.6;

function paintMouth({ mouth, snout }: Genes, mood: Mood, x: number, y: number, lay: Brush): void {
  if (snout || mouth === "cat") lay(INK, sharp(oval(x, y - 6.5, Math.max(0.5, 3.4 + (y - 6.5) * 0.5), 2.2)));
  if (mood === "hurt") lay(THROAT, sharp(oval(x, y + 4, 4, 4.6)));
  else if (mood === "glad" || mouth === "open") {
    const depth = Math.min(oval(x, y, 8, 10), 0.5 - y);
    lay(THROAT, sharp(depth));
    lay(BLUSH, sharp(Math.min(depth - 0.7, oval(x, y + 9, 6, 5))));
  } else {
    if (mouth === "fang") lay(WHITE, sharp(Math.min(-1 - y, (y + 7) * 0.4 - Math.abs(x - 5))));
    lay(INK, sharp(stroke(x, y, [0, 9], mouth === "cat" ? catLip : smile, 1)));
  }
}

/** Half a face in each of the moods, one below the other. */
export const facePicture = (genes: Genes, beaked: boolean): Picture =>
  painted(80, 104 * MOODS.length, genes.coat, (u, v, lay) => {
    const row = Math.floor(v * MOODS.length);
    const mood = MOODS[row]!;
    const x = u * FACE.across;
    const y = FACE.top - (v * MOODS.length - row) * FACE.down;
    if (genes.growth < 0.7 && y < -10)
      lay(BLUSH, 0.45 * sharp(oval(x - genes.eyeGap - 14, y + 20, 8.5, 4.8)));
    if (Math.abs(x - genes.eyeGap) < 17 && Math.abs(y) < 19) paintEye(genes, mood, x - genes.eyeGap, y, lay);
    if (!beaked && x < 12 && y < -10) paintMouth(genes, mood, x, y + 22, lay);
  });

/** A round light that fades outwards. */
export const softLight = (): Picture =>
  painted(32, 32, WHITE, (u, v, lay) => lay(WHITE, clamp(oval(u - 0.5, v - 0.5, 0.48, 0.48) * 2.1) ** 2));

/** What a glossy coat mirrors: a window above, and a little light all round its rim. */
export const sheen = (): Picture =>
  painted(32, 32, [0, 0, 0], (u, v, lay) => {
    lay([0, 0, 0], 1);
    lay(
      WHITE,
      0.3 * ease(0, 0.09, oval(u - 0.36, v - 0.22, 0.15, 0.11)) +
        0.14 * ease(0.1, 0, oval(u - 0.5, v - 0.5, 0.5, 0.5)),
    );
  });
