/** Effect files as models converted from Battle Revolution carry them: emitters, quads and their curves. */
import { type Block, block, join } from "../bytes.ts";

type Three<T = number> = [T, T, T];
/** A value and its random part. */
type Spread = number | [base: number, random: number];

/**
 * Times must rise strictly from key to key, because the file also stores 1 divided by the time
 * between neighbours. A single key has no neighbour and is written as one bare value.
 */
export type CurveSpec = {
  kind: "none" | "linear" | "step" | "hermite";
  /** Times run from 0 to 1. A hermite key has its slope as a third number. */
  keys: [time: number, value: number, slope?: number][];
  belowZero?: boolean;
};
type ColoursSpec = [time: number, colour: Three][];
/**
 * Sharing goes by object identity: one object named by several quads is stored once, while two
 * objects with equal texels are stored twice.
 */
export type EffectTexture = { code: number; width: number; height: number; texels: Uint8Array };

export type QuadSpec = {
  /** Half the width and height. */
  size: [number, number];
  sizeRandom?: [number, number];
  /** See `QUAD`; without any it is drawn added. */
  flags?: number;
  width?: CurveSpec;
  height?: CurveSpec;
  colours?: ColoursSpec;
  alpha?: CurveSpec;
  texture?: EffectTexture;
};

type ShapeSpec = { flags?: number; radius?: Spread } & (
  | { kind: "point" }
  | { kind: "line"; start: Three; line: Three }
  | { kind: "sphere"; direction: Three; tilt: Three; elevation: Spread }
  | { kind: "disc"; axis: Three; startDirection: Three }
);

/** Without a direction the children leave outward from the shape. */
type VelocitySpec = { speed: Spread; direction?: Three; tilt?: Three; cone?: Spread };

/**
 * The property `children` is what tells an emitter from a quad, so an emitter that has none still
 * needs the empty list.
 */
export type EmitterSpec = {
  /** See `EMITTER`. */
  flags?: number;
  pool?: number;
  phaseStep?: number;
  /** Children a second; with a window of 0, how many come in one burst. */
  rate: Spread;
  delay?: number;
  window?: Spread;
  life?: number;
  childLife?: Spread;
  childWeight?: Spread;
  shape?: ShapeSpec;
  velocity?: VelocitySpec;
  drag?: number;
  force?: Three;
  translation?: Three;
  tint?: ColoursSpec;
  alpha?: CurveSpec;
  /** A number is a record of that unknown type; "again" is one that names itself as the next. */
  children: (EmitterSpec | QuadSpec | number | "again")[];
};

export const EMITTER = { loops: 1, leavesBehind: 0x40, hidden: 0x80000000 };
export const QUAD = { opaque: 3, anyAngle: 0x40, smooth: 0x180 };

/**
 * A plain number gets a random part of 0, so 5 becomes [5, 0], and a value left out becomes [0,
 * 0]. The pair fills two neighbouring floats.
 */
const pair = (value: Spread = 0): number[] => (typeof value === "number" ? [value, 0] : value);

/**
 * For n keys this writes n values and then four runs of n - 1 numbers, one per gap: lengths, their
 * reciprocals, value steps (for hermite the slope at the start) and slopes at the end. The linear
 * keys [0, 0.3], [0.2, 1], [1, 0.15] give 0.3, 1, 0.15, then 0.2, 0.8, then 5, 1.25, then 0.7,
 * -0.85, then 0, 0.
 */
function curveBytes({ kind, keys, belowZero }: CurveSpec): Uint8Array {
  const gaps = keys.slice(1).map((key, i) => ({ from: keys[i]!, to: key, lasts: key[0] - keys[i]![0] }));
  const numbers = [
    ...keys.map(([, value]) => value),
    ...gaps.map(({ lasts }) => lasts),
    ...gaps.map(({ lasts }) => 1 / lasts),
    ...gaps.map(({ from, to }) => (kind === "hermite" ? (from[2] ?? 0) : to[1] - from[1])),
    ...gaps.map(({ to }) => to[2] ?? 0),
  ];
  // The kind takes the low two bits and `belowZero` the third, so a hermite curve that goes below
  // zero has 3 | 4 = 7.
  const code = ["none", "linear", "step", "hermite"].indexOf(kind) | (belowZero ? 4 : 0);
  return block(0x0c + numbers.length * 4)
    .u8(0, code, keys.length)
    .f32(0x0c, ...numbers).bytes;
}

/**
 * The colours come first, each with 255 as its fourth byte, then the times, then the reciprocals
 * of the gaps. Three keys put them at 0x0c, 0x18 and 0x24, and the last four of the block's 0x30
 * bytes stay unused, as there is one gap fewer than keys.
 */
function colourBytes(keys: ColoursSpec): Uint8Array {
  const times = keys.map(([time]) => time);
  return block(0x0c + keys.length * 12)
    .u8(0, keys.length)
    .u8(0x0c, ...keys.flatMap(([, colour]) => [...colour, 255]))
    .f32(0x0c + keys.length * 4, ...times, ...times.slice(1).map((time, i) => 1 / (time - times[i]!))).bytes;
}

function shapeBytes(shape: ShapeSpec = { kind: "point" }): Uint8Array {
  // A kind's place in this list is its number in the file, so the order must stay. A point gets
  // nothing beyond this halfword, not even its radius.
  const out = block(0x40).u16(
    0,
    ["line", "sphere", "point", "disc"].indexOf(shape.kind) | (shape.flags ?? 0),
  );
  // Each ends with how much of the way round it is used, the sphere's also with how much of the way up.
  const radius = pair(shape.radius);
  // The radius pair lands at 0x34 for a line, 0x1c for a sphere and 0x28 for a disc, so the
  // branches cannot share a common tail.
  if (shape.kind === "line") out.f32(4, ...shape.start, ...shape.line, 0, 1, 0, 1, 0, 0, ...radius, 1);
  else if (shape.kind === "sphere")
    out.f32(4, ...shape.direction, ...shape.tilt, ...radius, ...pair(shape.elevation), 1, 1);
  else if (shape.kind === "disc") out.f32(4, 0, 0, 0, ...shape.axis, ...shape.startDirection, ...radius, 1);
  return out.bytes;
}

function velocityBytes({ speed, direction, tilt = [1, 0, 0], cone }: VelocitySpec = { speed: 0 }) {
  const out = block(0x2c);
  // Without a direction the speed moves up to offset 4, where the direction would otherwise start,
  // and `tilt` and `cone` are left unwritten.
  if (!direction) return out.u16(0, 2).f32(4, ...pair(speed)).bytes;
  return out.f32(4, ...direction, ...tilt, ...pair(speed), ...pair(cone)).bytes;
}

function texturesOf(emitter: EmitterSpec, seen = new Set<EmitterSpec>()): EffectTexture[] {
  // The set is passed down through the recursion, which ends the walk when an emitter stands below
  // itself. Its textures were already gathered on the first visit.
  if (seen.has(emitter)) return [];
  seen.add(emitter);
  return emitter.children.flatMap((child) => {
    if (typeof child !== "object") return [];
    return "children" in child ? texturesOf(child, seen) : (child.texture ?? []);
  });
}

/** One effect file, without its textures. An emitter that is named twice, or below itself, is written once. */
function effectFile(root: EmitterSpec): { file: Block; textures: EffectTexture[] } {
  // The order here numbers the textures: quads store the index plus one, and `effectSection` fills
  // the head's entries in the same order.
  const textures = [...new Set(texturesOf(root))];
  const head = block(0x1c + textures.length * 12)
    .u32(0, 0x01f056da, 0x00030009)
    .u16(0x0a, textures.length);
  // The head goes first and takes offset 0, which lets 0 mean "none" wherever an offset is stored.
  const parts: Uint8Array[] = [head.bytes];
  const place = (bytes: Uint8Array): number => {
    const at = parts.reduce((sum, part) => sum + part.length, 0);
    parts.push(bytes);
    return at;
  };
  const curve = (spec?: CurveSpec) => (spec ? place(curveBytes(spec)) : 0);
  const colours = (spec?: ColoursSpec) => (spec ? place(colourBytes(spec)) : 0);

  // The curves and colours are placed while the arguments are worked out, so they lie before the
  // quad, and the quad's own offset is taken after them.
  const quad = (spec: QuadSpec): number =>
    place(
      block(0x58)
        .u32(0, spec.flags ?? 0)
        .f32(4, ...spec.size, ...(spec.sizeRandom ?? [0, 0]))
        .u32(0x14, curve(spec.width), curve(spec.height))
        .u32(0x3c, 0, colours(spec.colours), 0, curve(spec.alpha))
        .u16(0x4c, 0, 0, 1024, 1024)
        .u32(0x54, spec.texture ? textures.indexOf(spec.texture) + 1 : 0).bytes,
    );

  const written = new Map<EmitterSpec, number>();
  function emitter(spec: EmitterSpec): number {
    const known = written.get(spec);
    if (known) return known;
    const fields = block(0x158)
      .u32(0, spec.flags ?? 0, spec.pool ?? 256)
      .f32(8, spec.phaseStep ?? 0, ...pair(spec.rate))
      .f32(0x18, spec.delay ?? 0, ...pair(spec.window ?? 1), ...pair(spec.childLife ?? 1), spec.life ?? 1)
      .f32(0x30, ...pair(spec.childWeight))
      .put(0x38, shapeBytes(spec.shape))
      .put(0x78, velocityBytes(spec.velocity))
      .f32(0xa4, spec.drag ?? 0)
      .f32(0xb0, ...(spec.force ?? []))
      .f32(0xc8, ...(spec.translation ?? []))
      .f32(0x11c, 1, 1, 1)
      .u32(0x134, colours(spec.tint), curve(spec.alpha));
    const at = place(fields.bytes);
    // The offset has to be known before the children are walked. An emitter below itself then
    // finds it here instead of recursing without end.
    written.set(spec, at);
    // Holds the block and field that await the next record's offset: first the emitter's 0x13c,
    // then 0x0c of the latest record. After the last child that field keeps its 0 and ends the
    // chain.
    let link: [Block, number] = [fields, 0x13c];
    for (const child of spec.children) {
      const record = block(0x10);
      const recordAt = place(record.bytes);
      link[0].u32(link[1], recordAt);
      link = [record, 0x0c];
      // The record names itself as the next, so "again" belongs at the end of the list: a child
      // after it would write its own offset over that link.
      if (child === "again") record.u32(4, 9, 0, recordAt);
      else if (typeof child === "number") record.u32(4, child);
      else if ("children" in child) record.u32(4, 0, emitter(child));
      else record.u32(4, 1, quad(child));
    }
    return at;
  }

  head.u32(0x18 + textures.length * 12, emitter(root));
  const bytes = join(...parts);
  return { file: block(bytes.length).put(0, bytes), textures };
}

function textureBytes({ code, width, height, texels }: EffectTexture): Uint8Array {
  const header = block(0x50).u16(0, width, height).u32(8, code).u32(0x28, 0x50);
  return join(header.bytes, texels);
}

/** A model's `particles`: each effect on the joint of that number. They share their textures. */
export function effectSection(effects: { joint: number; root: EmitterSpec }[]): Uint8Array<ArrayBuffer> {
  const table = block(0x0c + effects.length * 12)
    .text(0, "PBRX")
    .u32(4, 1, effects.length);
  const parts: Uint8Array[] = [table.bytes];
  let end = table.bytes.length;
  const place = (bytes: Uint8Array): number => {
    parts.push(bytes);
    end += bytes.length;
    return end - bytes.length;
  };
  // All files are placed before the first texture, so the lengths in the table cover the files
  // alone and every texture lies behind them.
  const files = effects.map(({ joint, root }, i) => {
    const { file, textures } = effectFile(root);
    const at = place(file.bytes);
    table.u32(0x0c + i * 12, joint, at, file.bytes.length);
    return { file, textures, at };
  });
  const placed = new Map<EffectTexture, number>();
  for (const { file, textures, at } of files) {
    for (const [i, texture] of textures.entries()) {
      // Shared by all effects, so a texture is placed for the first file that names it and later
      // files point to the same bytes.
      if (!placed.has(texture)) placed.set(texture, place(textureBytes(texture)));
      // Texture offsets count from the start of the file that names them. A texture at 0x900 is
      // 0x800 to a file at 0x100.
      file.u8(0x10 + i * 12, i + 1).u32(0x18 + i * 12, placed.get(texture)! - at);
    }
  }
  return join(...parts);
}

/** A round light that fades to its edge: 32 by 32 texels of one byte, in tiles of 8 by 4. */
function glow(): EffectTexture {
  // A tile has 32 texels and a row four tiles. Texel 45 is in the second tile (45 >> 5 = 1), at
  // column 5 and row 1 within it, which gives x = 13 and y = 1.
  const texels = Uint8Array.from({ length: 32 * 32 }, (_, i) => {
    const x = ((i >> 5) % 4) * 8 + (i & 7);
    const y = (i >> 7) * 4 + ((i >> 3) & 3);
    // The centre lies between the four middle texels. Corners are farther off than 15.5, and
    // without the lower limit of 0 they would turn negative.
    const light = Math.max(0, 1 - Math.hypot(x - 15.5, y - 15.5) / 15.5);
    return Math.round(255 * light * (2 - light) ** 0.8);
  });
  return { code: 0x42, width: 32, height: 32, texels };
}

/**
 * Starts at 0.3, reaches 1 at `peak` and goes on to `end`. `peak` must lie strictly between 0 and
 * 1, or one gap has no length.
 */
const swell = (peak: number, end = 0): CurveSpec => ({
  kind: "linear",
  keys: [
    [0, 0.3],
    [peak, 1],
    [1, end],
  ],
});

/** A fire that burns for ever along its joint's Y axis, about `height` tall. */
export function flame(height: number): EmitterSpec {
  // Each call makes a texture of its own through `glow()`. To store it once for two joints, give
  // both the same emitter rather than calling this twice.
  const tongue: QuadSpec = {
    flags: QUAD.smooth,
    size: [height * 0.24, height * 0.3],
    width: swell(0.2, 0.15),
    height: swell(0.25, 0.4),
    alpha: swell(0.15),
    colours: [
      [0, [255, 215, 110]],
      [0.35, [255, 120, 30]],
      [1, [200, 30, 20]],
    ],
    texture: glow(),
  };
  return {
    flags: EMITTER.loops | EMITTER.leavesBehind,
    rate: 46,
    childLife: [0.5, 0.25],
    shape: { kind: "disc", axis: [0, 1, 0], startDirection: [1, 0, 0], radius: [0, height * 0.1] },
    velocity: { speed: [height * 1.1, height * 0.5], direction: [0, 1, 0], cone: [0, 0.2] },
    children: [tongue],
  };
}

/** Motes of one colour that twinkle for ever within `radius` of their joint. */
export function sparkles(radius: number, colour: Three): EmitterSpec {
  const mote: QuadSpec = {
    flags: QUAD.smooth,
    size: [radius * 0.05, radius * 0.05],
    sizeRandom: [radius * 0.05, radius * 0.05],
    alpha: swell(0.4),
    colours: [
      [0, [255, 255, 255]],
      [1, colour],
    ],
    texture: glow(),
  };
  return {
    flags: EMITTER.loops | EMITTER.leavesBehind,
    rate: 14,
    childLife: [0.9, 0.6],
    shape: {
      kind: "sphere",
      direction: [0, 1, 0],
      tilt: [1, 0, 0],
      radius: [radius * 0.7, radius * 0.3],
      elevation: [0.3, 2],
    },
    velocity: { speed: radius * 0.15, direction: [0, 1, 0] },
    children: [mote],
  };
}
