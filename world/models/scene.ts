/**
 * Scene files of the games' models, written from a description of joints, meshes, materials and animations. What
 * the description names twice (one material on two meshes, one image in two layers) the file shares.
 */
import { type Block, block, join, letters, roundUp } from "../bytes.ts";

export type ImageSpec = {
  format: number;
  width: number;
  height: number;
  texels: Uint8Array;
  mipmap?: boolean;
  palette?: PaletteSpec;
};
/**
 * The colours are halfwords, already encoded in the way `format` says.
 */
type PaletteSpec = { format: number; colours: number[] };

export type LayerSpec = {
  image?: ImageSpec | null;
  id?: number;
  source?: number;
  flags?: number;
  wrap?: [number, number];
  repeat?: [number, number];
  scale?: [number, number];
  translate?: [number, number];
  blending?: number;
  /** The layer's own colour stage, 32 bytes. */
  stage?: Uint8Array;
};

export type MaterialSpec = {
  mode?: number;
  layers?: LayerSpec[];
  colours?: { ambient: number[]; diffuse: number[]; specular: number[]; alpha: number; shininess: number };
  /** The pixel engine's settings, twelve bytes. */
  engine?: number[];
};

const ATTRIBUTES = {
  matrix: 0,
  position: 9,
  normal: 10,
  colour: 11,
  coordinates: 13,
  moreCoordinates: 14,
  bumpNormal: 25,
};

export type AttributeSpec = {
  name: keyof typeof ATTRIBUTES;
  /** 1 in the vertex itself, 2 a byte's index, 3 a halfword's index. */
  kind: number;
  components?: number;
  type?: number;
  fraction?: number;
  stride?: number;
  array?: Uint8Array;
};

/**
 * The weights are written as given and not scaled to a sum of 1.
 */
type EnvelopeSpec = { joint: JointSpec; weight: number }[];

export type MeshSpec = {
  flags?: number;
  attributes: AttributeSpec[];
  list: Uint8Array;
  envelopes?: EnvelopeSpec[];
};

/** A joint's flags. The parts of a limb that the game bends are 1, 2 and 3. */
export const JOINT = { skeleton: 1, root: 2, facesTheEye: 0x200, limb: (part: number) => part << 21 };
export const CONSTRAINT = { follows: 0x90000001, bendsTowards: 0x90000003, hint: 0xc0000000 };

export type ConstraintSpec = { flags: number; joint?: JointSpec; hint?: [length: number, turn: number] };

/**
 * A joint is known by its object: envelopes, constraints and the clips' maps look it up that way.
 * It may stand in the tree once, since it has a single link to its next sibling.
 */
export type JointSpec = {
  flags?: number;
  rotation?: number[];
  scale?: number[];
  translation?: number[];
  /** Three rows of four. */
  inverseBind?: number[];
  children?: JointSpec[];
  /** Display objects: meshes under one material, or under none. */
  drawn?: { material?: MaterialSpec; meshes: MeshSpec[] }[];
  constraints?: ConstraintSpec[];
};

export type TrackSpec = { type: number; keys: Uint8Array; start?: number; value?: number; slope?: number };

type MaterialAnimation = {
  alpha?: TrackSpec[];
  textures?: { id: number; tracks?: TrackSpec[]; images?: ImageSpec[]; swapsPalettes?: boolean }[];
};

export type ClipSpec = {
  end: number;
  tracks?: Map<JointSpec, TrackSpec[]>;
  /** For each joint one animation a display object, in order. Left out, the clip has none for the materials. */
  materials?: Map<JointSpec, MaterialAnimation[]>;
};

export type SceneSpec = { joints: JointSpec[]; clips?: ClipSpec[] };

/** A data block that grows object by object. Offset 0 is never given out: there it would read as null. */
function dataBlock() {
  const objects: { at: number; bytes: Uint8Array }[] = [];
  // Fields that point at something are noted here and filled in by `file`, so an object can be
  // linked to others placed after it.
  const pointers: { at: number; to: number }[] = [];
  let size = 0x20;
  // Rounds the start up to a multiple of `unit`: with 0x22 bytes used, the next object goes to
  // 0x24 for a unit of 4 and to 0x40 for 32.
  const place = (bytes: Uint8Array, unit = 4): number => {
    const at = roundUp(size, unit);
    objects.push({ at, bytes });
    size = at + bytes.length;
    return at;
  };
  return {
    place,
    /** An object with fields; `links` maps places in it to what they point at (0 for null). */
    object({ bytes }: Block, links: Record<number, number> = {}): number {
      const at = place(bytes);
      for (const [field, to] of Object.entries(links)) if (to) pointers.push({ at: at + Number(field), to });
      return at;
    },
    // A null target leaves the field at zero and out of the relocations. A field should be linked
    // once, as each call adds a relocation.
    link(at: number, to: number): void {
      if (to) pointers.push({ at, to });
    },
    // The extra word stays zero and ends the list, so a target of 0 in the middle would read as
    // its end. It uses `this` and has to be called on the data block itself.
    list(targets: number[]): number {
      return this.object(
        block(targets.length * 4 + 4),
        Object.fromEntries(targets.map((to, i) => [i * 4, to])),
      );
    },
    // Joins a header of 0x20 bytes, the data, the places of all pointers, the table of roots and
    // their names. Pointers and root places count from the start of the data, not of the file.
    file(roots: { name: string; at: number }[]): Uint8Array<ArrayBuffer> {
      const data = block(roundUp(size, 0x20));
      for (const { at, bytes } of objects) data.put(at, bytes);
      // Has to follow the copying of the objects, whose own bytes still hold zeros in these
      // fields.
      for (const { at, to } of pointers) data.u32(at, to);
      const relocations = block(pointers.length * 4).u32(0, ...pointers.map(({ at }) => at));
      const table = block(roots.length * 8);
      const names: Uint8Array[] = [];
      let nameAt = 0;
      for (const [i, { name, at }] of roots.entries()) {
        table.u32(i * 8, at, nameAt);
        names.push(letters(`${name}\0`));
        // Counts one byte a character and one for the closing zero, so names have to keep to
        // single-byte letters.
        nameAt += name.length + 1;
      }
      const sections = [data.bytes, relocations.bytes, table.bytes, ...names];
      const length = 0x20 + sections.reduce((sum, section) => sum + section.length, 0);
      const header = block(0x20).u32(0, length, data.bytes.length, pointers.length, roots.length);
      return join(header.bytes, ...sections);
    },
  };
}

type Data = ReturnType<typeof dataBlock>;

/** Makes each object of a description once. */
function once<Spec extends object>(make: (spec: Spec) => number): (spec: Spec | null | undefined) => number {
  const made = new Map<Spec, number>();
  return (spec) => {
    if (!spec) return 0;
    // The place is remembered after `make` returns, so a description must not contain itself.
    // Equal but separate objects are made separately.
    const at = made.get(spec) ?? make(spec);
    made.set(spec, at);
    return at;
  };
}

/** Links a row of objects, each naming the next at `next`, and answers the first (0 for none). */
function chained(data: Data, objects: number[], next: number): number {
  // The link sits inside the object, so an object can be in one chain and once in it. That is why
  // layers, meshes and tracks are written anew for each use, while what they point at goes through
  // `once`.
  for (const [i, at] of objects.entries()) data.link(at + next, objects[i + 1] ?? 0);
  return objects[0] ?? 0;
}

function materialWriter(data: Data) {
  const palette = once(({ format, colours }: PaletteSpec) => {
    const entries = data.place(block(colours.length * 2).u16(0, ...colours).bytes, 32);
    return data.object(block(0x10).u32(4, format).u16(0x0c, colours.length), { 0: entries });
  });
  // Keyed by the array itself, so two images of different size or format can still share their
  // texels.
  const texels = once((bytes: Uint8Array) => data.place(bytes, 32));
  const image = once((spec: ImageSpec) =>
    data.object(
      block(0x18)
        .u16(4, spec.width, spec.height)
        .u32(8, spec.format, spec.mipmap ? 1 : 0),
      { 0: texels(spec.texels) },
    ),
  );
  // The palette hangs from the layer beside the image, not from the image. An image left out gives
  // null for both.
  const layer = (spec: LayerSpec): number =>
    data.object(
      block(0x5c)
        .u32(0x08, spec.id ?? 0, spec.source ?? 4)
        .f32(0x1c, ...(spec.scale ?? [1, 1]))
        .f32(0x28, ...(spec.translate ?? [0, 0]))
        .u32(0x34, ...(spec.wrap ?? [1, 1]))
        .u8(0x3c, ...(spec.repeat ?? [1, 1]))
        .u32(0x40, spec.flags ?? 0x40010)
        .f32(0x44, spec.blending ?? 1),
      {
        76: image(spec.image),
        80: palette(spec.image?.palette),
        88: spec.stage ? data.place(spec.stage) : 0,
      },
    );
  const material = once(({ mode = 0, layers = [], colours, engine }: MaterialSpec) => {
    // Ambient, diffuse and specular take four bytes each. A longer array would run into the colour
    // after it.
    const colourBlock =
      colours &&
      block(0x14)
        .u8(0, ...colours.ambient)
        .u8(4, ...colours.diffuse)
        .u8(8, ...colours.specular)
        .f32(0x0c, colours.alpha, colours.shininess);
    return data.object(block(0x18).u32(4, mode), {
      8: chained(data, layers.map(layer), 4),
      12: colourBlock ? data.object(colourBlock) : 0,
      20: engine ? data.place(Uint8Array.from(engine)) : 0,
    });
  });
  // `image` is handed out as well so that texture animations use the same memory of placed images
  // as the layers.
  return { material, image };
}

function meshWriter(data: Data, jointAt: (joint: JointSpec) => number) {
  const array = once((bytes: Uint8Array) => data.place(bytes, 32));
  // Lists are filled up with zeros to whole blocks of 32 bytes, and the mesh stores the number of
  // blocks: 33 bytes take 64 and count as 2.
  const displayList = once((bytes: Uint8Array) =>
    data.place(block(Math.ceil(bytes.length / 32) * 32).put(0, bytes).bytes, 32),
  );
  // Each part is a pointer to a joint and a weight, eight bytes together. Eight zero bytes end the
  // run, so two joints take 24.
  const envelope = once((parts: EnvelopeSpec) => {
    const run = block(parts.length * 8 + 8);
    for (const [i, { weight }] of parts.entries()) run.f32(i * 8 + 4, weight);
    return data.object(run, Object.fromEntries(parts.map(({ joint }, i) => [i * 8, jointAt(joint)])));
  });
  return ({ flags = 0, attributes, list, envelopes }: MeshSpec): number => {
    // One entry more than there are attributes, for the 0xff that closes the row.
    const entries = block((attributes.length + 1) * 0x18);
    const links: Record<number, number> = {};
    for (const [i, { name, kind, components = 1, type = 4, fraction = 0, ...held }] of attributes.entries()) {
      entries
        .u32(i * 0x18, ATTRIBUTES[name], kind, components, type)
        .u8(i * 0x18 + 0x10, fraction)
        .u16(i * 0x18 + 0x12, held.stride ?? 0);
      // An attribute held in the vertex itself has no array, and its pointer stays null.
      links[i * 0x18 + 0x14] = array(held.array);
    }
    entries.u32(attributes.length * 0x18, 0xff);
    // Left out, there is neither the flag 0x2000 nor a list. An empty array is not the same: it
    // sets the flag and points to a list that ends at once.
    const weights = envelopes?.map(envelope);
    const shape = block(0x18).u16(0x0c, flags | (weights ? 0x2000 : 0), Math.ceil(list.length / 32));
    return data.object(shape, {
      8: data.object(entries, links),
      16: displayList(list),
      20: weights ? data.list(weights) : 0,
    });
  };
}

/**
 * Works in two passes: the first places all joints without links, the second writes what hangs
 * from them. An envelope or constraint can therefore name a joint that comes later in the tree.
 */
function writeJoints(data: Data, joints: JointSpec[], material: (spec?: MaterialSpec) => number) {
  const places = new Map<JointSpec, number>();
  const reserve = (joint: JointSpec) => {
    const { flags = 0, rotation = [0, 0, 0], scale = [1, 1, 1], translation = [0, 0, 0] } = joint;
    const fields = block(0x40)
      .u32(4, flags)
      .f32(0x14, ...rotation, ...scale, ...translation);
    places.set(joint, data.object(fields));
    joint.children?.forEach(reserve);
  };
  joints.forEach(reserve);

  // A reference to a joint of no model is one to some other object.
  const jointAt = (joint: JointSpec) => places.get(joint) ?? data.object(block(0x40));
  const mesh = meshWriter(data, jointAt);
  const constraint = ({ flags, joint, hint }: ConstraintSpec) => {
    // A joint takes precedence over a hint, and with neither the constraint points to nothing.
    const target = joint ? jointAt(joint) : hint ? data.object(block(8).f32(0, ...hint)) : 0;
    return data.object(block(0x0c).u32(4, flags), { 8: target });
  };
  const write = (siblings: JointSpec[]) => {
    for (const [i, joint] of siblings.entries()) {
      const at = jointAt(joint);
      const next = siblings[i + 1];
      const drawn = (joint.drawn ?? []).map((object) =>
        data.object(block(0x10), {
          8: material(object.material),
          12: chained(data, object.meshes.map(mesh), 4),
        }),
      );
      // The tree is stored as first child and next sibling, so a joint with three children links
      // to the first, which leads on to the others.
      data.link(at + 0x08, joint.children?.[0] ? jointAt(joint.children[0]) : 0);
      data.link(at + 0x0c, next ? jointAt(next) : 0);
      data.link(at + 0x10, chained(data, drawn, 4));
      data.link(at + 0x38, joint.inverseBind ? data.object(block(0x30).f32(0, ...joint.inverseBind)) : 0);
      data.link(at + 0x3c, chained(data, (joint.constraints ?? []).map(constraint), 0));
      write(joint.children ?? []);
    }
  };
  write(joints);
  // Needs at least one joint. Further roots are reached from the first as its siblings.
  return jointAt(joints[0]!);
}

function animationWriter(data: Data, image: (spec: ImageSpec) => number) {
  const keys = once((bytes: Uint8Array) => data.place(bytes));
  // No tracks at all gives null, while an empty array still gives an animation that has an end and
  // no tracks.
  const tracks = (end: number, specs: TrackSpec[] | undefined): number => {
    if (!specs) return 0;
    const objects = specs.map((track) =>
      data.object(
        block(0x14)
          .u32(4, track.keys.length)
          .f32(8, track.start ?? 0)
          .u8(0x0c, track.type, track.value ?? 0, track.slope ?? 0),
        { 16: keys(track.keys) },
      ),
    );
    return data.object(block(0x10).f32(4, end), { 8: chained(data, objects, 0) });
  };
  /** A tree of the joints' shape whose nodes hold at +8 what `held` gives for their joint. */
  const tree = (joints: JointSpec[], held: (joint: JointSpec) => number): number => {
    // Joints without an animation get a node too. A node carries no name or number of its joint,
    // so its position in the tree is all that pairs them.
    const nodes = joints.map((joint) =>
      data.object(block(0x14), { 0: tree(joint.children ?? [], held), 8: held(joint) }),
    );
    return chained(data, nodes, 4);
  };
  const texture = (
    end: number,
    { id, tracks: moved, images, swapsPalettes }: NonNullable<MaterialAnimation["textures"]>[number],
  ) =>
    data.object(
      block(0x18)
        .u32(4, id)
        .u32(0x10, swapsPalettes ? 1 : 0)
        .u16(0x14, images?.length ?? 0),
      { 8: tracks(end, moved), 12: images ? data.list(images.map(image)) : 0 },
    );
  // Takes the clip's end first, so that the result can be mapped over a joint's display objects.
  // One without tracks still needs an empty entry to keep the later ones in step.
  const material = (end: number) => (spec: MaterialAnimation) =>
    data.object(block(0x10), {
      4: tracks(end, spec.alpha),
      8: chained(
        data,
        (spec.textures ?? []).map((moved) => texture(end, moved)),
        0,
      ),
    });
  return {
    joints: (joints: JointSpec[], clip: ClipSpec) =>
      tree(joints, (joint) => tracks(clip.end, clip.tracks?.get(joint))),
    materials: (joints: JointSpec[], clip: ClipSpec) =>
      tree(joints, (joint) => chained(data, (clip.materials?.get(joint) ?? []).map(material(clip.end)), 0)),
  };
}

/** The scene file of one model. The materials' animations end with the last clip that has any. */
export function sceneFile({ joints, clips = [] }: SceneSpec): Uint8Array<ArrayBuffer> {
  const data = dataBlock();
  const { material, image } = materialWriter(data);
  const first = writeJoints(data, joints, material);
  const animation = animationWriter(data, image);
  // Clips without material animations before the last that has them stay in, so both lists keep
  // the same numbering. If clips 0 and 2 of five have some, three are written; if none has, the
  // list is empty.
  const moved = clips.slice(0, clips.findLastIndex((clip) => clip.materials) + 1);
  const set = data.object(block(0x10), {
    0: first,
    4: data.list(clips.map((clip) => animation.joints(joints, clip))),
    8: data.list(moved.map((clip) => animation.materials(joints, clip))),
  });
  const scene = data.object(block(0x10), { 0: data.list([set]) });
  return data.file([{ name: "scene_data", at: scene }]);
}

export const PRIMITIVE = { quads: 0x80, triangles: 0x90, strip: 0x98, fan: 0xa0, lines: 0xa8, points: 0xb8 };

/** One primitive of a display list; each vertex is its bytes. */
export function primitive(kind: number, vertices: ArrayLike<number>[]): Uint8Array<ArrayBuffer> {
  // The count takes two bytes, high one first: 300 vertices give 1 and 44. It must not exceed
  // 65535.
  return join([kind, vertices.length >> 8, vertices.length & 255], ...vertices);
}

const OPCODE = { constant: 1, linear: 2, smooth: 3, hermite: 4, slope: 5, key: 6 };

type KeySpec = { op: keyof typeof OPCODE; value?: number; slope?: number; wait?: number };

/** Key data with floats, each key in a group of its own. A slope alone has no wait. */
export function keyData(...keys: KeySpec[]): Uint8Array<ArrayBuffer> {
  // Key data holds its floats with the bytes in the opposite order to the fields of the other
  // objects.
  const float = (value: number) => block(4).f32(0, value).bytes.reverse();
  return join(
    ...keys.flatMap(({ op, value = 0, slope = 0, wait = 0 }) => [
      [OPCODE[op]],
      op === "slope" ? [] : float(value),
      op === "slope" || op === "hermite" ? float(slope) : [],
      op === "slope" ? [] : sevenBits(wait),
    ]),
  );
}

/**
 * Writes seven bits a byte, lowest first, with the top bit set while more follow: 300 becomes 172,
 * 2. The value has to be a whole number of 0 or more.
 */
function sevenBits(value: number): number[] {
  return value < 128 ? [value] : [(value & 127) | 128, ...sevenBits(value >> 7)];
}
