/**
 * The definitions in a Battle Revolution effect file. Packs bring such files too, so nothing in them is trusted:
 * a definition that leads outside the section is left out, and each is read only when an effect comes to it.
 */
import { dataView } from "../../formats/bytes.ts";
import type { Particles, Quad, Triple } from "../../formats/models/model-data.ts";
import { type Random, readShape, readVelocity, type StartPoint, type StartVelocity } from "./births.ts";
import { type ColourCurve, type Curve, readColourCurve, readCurve } from "./curves.ts";
import { fieldsAt, type Spread } from "./fields.ts";

/**
 * The table of resources starts here, and the root's record follows its last entry.
 */
const RESOURCES = 0x10;
const RESOURCE_SIZE = 12;
const CHILD_SIZE = 0x10;
/**
 * The last field read is the pointer at 0x154, so a record that fits in the file can be read
 * without further checks.
 */
const EMITTER_SIZE = 0x158;
const QUAD_SIZE = 0x58;
const MAX_KIDS = 4;
/** Records of unknown types don't count toward the lists, so the walk along them has an end of its own. */
const MAX_RECORDS = 256;

export type EffectTexture = Particles["textures"][number];
type Curve3 = (t: number) => Triple;

export type QuadDefinition = {
  kind: "quad";
  flags: number;
  halfWidth: Spread;
  halfHeight: Spread;
  width: Curve;
  height: Curve;
  fixedAngle: number;
  startAngle: number;
  spin: Spread;
  angle: Curve;
  colour: ColourCurve | null;
  secondColour: ColourCurve | null;
  alpha: Curve;
  /** The texture coordinates s0, t0, s1, t1 of two opposite corners. */
  coordinates: Quad;
  texture: EffectTexture | null;
};

/**
 * One definition serves every emitter made from it, so it holds no state of the playing. What
 * changes from step to step is kept in `Emitter`.
 */
export type EmitterDefinition = {
  kind: "emitter";
  flags: number;
  /**
   * The most live children for each entry of `children()`, not for the emitter as a whole.
   */
  pool: number;
  /**
   * Multiplied by a child's number in order of birth, this gives the phase that places it on the
   * start shape.
   */
  phaseStep: number;
  rate: Spread;
  rateCurve: Curve;
  delay: number;
  window: Spread;
  childLife: Spread;
  /**
   * In seconds. The emitter's curves run over this span, though a looping root counts down its
   * delay and window instead.
   */
  life: number;
  childWeight: Spread;
  startPoint: StartPoint;
  startVelocity: StartVelocity;
  drag: number;
  force: Curve3;
  translation: Curve3;
  rotation: Curve3;
  spin(random: Random): Triple;
  spinCurve: Curve3;
  scale: Curve3;
  tint: ColourCurve | null;
  alpha: Curve;
  /**
   * A function rather than a list, because an emitter can be among its own descendants.
   */
  children(): Definition[];
};

type Definition = EmitterDefinition | QuadDefinition;

/**
 * Stands in for a curve that can't be read, so that whatever it multiplies stays as it is.
 */
const ONE: Curve = () => 1;

/** The root emitter of the effect file at `start` of the section, or null where it can't be read. */
export function readEffect({ section, textures }: Particles, start: number): EmitterDefinition | null {
  // The view runs from the effect's start to the end of the section, so offsets count from
  // `start`.
  const file = dataView(section.subarray(start));
  // Offset 0 means that there is nothing, so it fails here like one past the end.
  const holds = (at: number, size: number) => at > 0 && at + size <= file.byteLength;
  // Makes sure of the 16 bytes of header before the count at 0x0a is read.
  if (!holds(RESOURCES, 0)) return null;
  const rootRecord = RESOURCES + file.getUint16(0x0a) * RESOURCE_SIZE;
  // The table ends where this record starts, so the check covers the entries that `texture` walks
  // through as well. Two resources put the root at 0x10 + 2 * 12 = 0x28.
  if (!holds(rootRecord, RESOURCE_SIZE)) return null;

  // `field` is the place of a pointer within the file, not within a record, which is why callers
  // add `at`.
  const curve = (field: number) => readCurve(file, file.getUint32(field)) ?? ONE;
  const colours = (field: number) => readColourCurve(file, file.getUint32(field));
  // Three pointers in a row, for x, y and z. Each axis of `base` is multiplied by its own curve.
  function curve3(field: number, base: Triple = [1, 1, 1]): Curve3 {
    const [x, y, z] = [curve(field), curve(field + 4), curve(field + 8)];
    return (t) => [base[0] * x(t), base[1] * y(t), base[2] * z(t)];
  }

  function texture(id: number): EffectTexture | null {
    for (let at = RESOURCES; at < rootRecord; at += RESOURCE_SIZE) {
      if (file.getUint8(at) !== id || file.getUint32(at + 4) !== 0) continue;
      // The entry's offset counts from the effect, while `decoded.at` is compared as a place in
      // the section, so `start` is added first.
      const header = start + file.getUint32(at + 8);
      return textures.find((decoded) => decoded.at === header) ?? null;
    }
    return null;
  }

  const quad = once(QUAD_SIZE, (at): QuadDefinition => {
    const { number, spread } = fieldsAt(file, at);
    // Coordinates are signed fixed point numbers with ten bits of fraction: 1024 is 1, and -512 is
    // -0.5.
    const coordinate = (i: number) => file.getInt16(at + 0x4c + i * 2) / 1024;
    return {
      kind: "quad",
      flags: file.getUint32(at),
      halfWidth: spread(0x04, 0x0c),
      halfHeight: spread(0x08, 0x10),
      width: curve(at + 0x14),
      height: curve(at + 0x18),
      fixedAngle: number(0x24),
      startAngle: number(0x2c),
      spin: spread(0x30),
      angle: curve(at + 0x3c),
      colour: colours(at + 0x40),
      secondColour: colours(at + 0x44),
      alpha: curve(at + 0x48),
      coordinates: [coordinate(0), coordinate(1), coordinate(2), coordinate(3)],
      texture: texture(file.getUint8(at + 0x57)),
    };
  });

  const emitter = once(EMITTER_SIZE, (at): EmitterDefinition => {
    const { number, spread, vector } = fieldsAt(file, at);
    // Without a curve the phase passes through unchanged. `ONE` would give the same value for all
    // phases and put the children of a shape in one place.
    const ofPhase = (field: number): Curve => readCurve(file, file.getUint32(at + field)) ?? ((t) => t);
    const spins = [spread(0xf8, 0x104), spread(0xfc, 0x108), spread(0x100, 0x10c)] as const;
    let kids: Definition[] | undefined;
    return {
      kind: "emitter",
      flags: file.getUint32(at),
      pool: file.getUint16(at + 6),
      phaseStep: number(0x08),
      rate: spread(0x0c),
      rateCurve: curve(at + 0x14),
      delay: number(0x18),
      window: spread(0x1c),
      childLife: spread(0x24),
      life: number(0x2c),
      childWeight: spread(0x30),
      startPoint: readShape(fieldsAt(file, at + 0x38), {
        position: ofPhase(0x144),
        radius: ofPhase(0x148),
        elevation: ofPhase(0x14c),
        azimuth: ofPhase(0x150),
      }),
      startVelocity: readVelocity(fieldsAt(file, at + 0x78), ofPhase(0x154)),
      drag: number(0xa4),
      force: curve3(at + 0xbc, vector(0xb0)),
      translation: curve3(at + 0xd4, vector(0xc8)),
      rotation: curve3(at + 0xec, vector(0xe0)),
      // Draws three numbers, x first. All effects of a model share one row of random numbers, so
      // another order or count would change each later draw.
      spin: (random) => [spins[0](random()), spins[1](random()), spins[2](random())],
      spinCurve: curve3(at + 0x110),
      scale: curve3(at + 0x128, vector(0x11c)),
      tint: colours(at + 0x134),
      alpha: curve(at + 0x138),
      // Read at the first call and then kept. Reading the children along with the emitter would
      // recurse without end where one contains itself, as `once` stores a definition only after
      // its reading is done.
      children: () => (kids ??= children(file.getUint32(at + 0x13c))),
    };
  });

  // Follows a linked list whose records hold a type at 4, the definition's offset at 8 and the
  // next record's offset at 12. The list ends at offset 0, outside the file or at a record already
  // seen.
  function children(first: number): Definition[] {
    const found: Definition[] = [];
    const visited = new Set<number>();
    for (let at = first; holds(at, CHILD_SIZE) && !visited.has(at); at = file.getUint32(at + 0x0c)) {
      visited.add(at);
      // Type 0 is an emitter and 1 a quad. Other types find no reader, and a definition that
      // doesn't fit gives null; both are skipped without ending the list.
      const child = [emitter, quad][file.getInt32(at + 4)]?.(file.getUint32(at + 8));
      if (child) found.push(child);
      if (found.length === MAX_KIDS || visited.size === MAX_RECORDS) break;
    }
    return found;
  }

  // Keeps definitions by offset, so that two records that point to the same place share one
  // object. Offsets that don't fit give null and aren't stored.
  function once<Made>(size: number, read: (at: number) => Made): (at: number) => Made | null {
    const made = new Map<number, Made>();
    return (at) => {
      if (holds(at, size) && !made.has(at)) made.set(at, read(at));
      return made.get(at) ?? null;
    };
  }

  return emitter(file.getUint32(rootRecord + 8));
}
