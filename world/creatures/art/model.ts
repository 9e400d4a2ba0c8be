/** A creature as a battle model. */
import { type EmitterSpec, effectSection, flame, sparkles } from "../../models/effects.ts";
import type { ModelSpec } from "../../models/model.ts";
import {
  type AttributeSpec,
  type ClipSpec,
  type JointSpec,
  keyData,
  type LayerSpec,
  type MaterialSpec,
  type MeshSpec,
  PRIMITIVE,
  sceneFile,
  type TrackSpec,
} from "../../models/scene.ts";
import type { Creature } from "./creature.ts";
import type { Bone, Look, Row, Surface } from "./figure.ts";
import type { Genes } from "./genes.ts";
import { type Move, motionsOf, moveOf } from "./motions.ts";
import { MOODS, type Mood, sheen } from "./paint.ts";
import { RGB5A3, RGBA8, texels } from "./pictures.ts";
import { jointNumber, type Rigged, rig } from "./rigging.ts";
import { minus, type Picture, times, type Vec, WHITE } from "./space.ts";
import { inDrawingOrder, SHEER_ALPHA, shinyColour, shinyPicture } from "./sprites.ts";

const MODE = { vertexColour: 0x2, lit: 0x4, ownAlpha: 0x2000, noDepth: 0x20000000, seeThrough: 0x40000000 };
const LAYER = { masked: 0x010010, replacing: 0x450010, tinting: 0x340010, mirrored: 0x070081 };
const CULL_BACK = 0x8000;

/** Whole numbers of this many bytes, big-endian, with `fraction` bits behind the point. */
function fixed(values: number[], width: 1 | 2, fraction: number): Uint8Array {
  // Values out of range are not caught and lose their high bits. With 11 fraction bits, two bytes
  // hold -16 up to just under 16, so 1.5 becomes 3072 and is stored as 12, 0.
  const bytes = new Uint8Array(values.length * width);
  for (let i = 0; i < values.length; i++) {
    const value = Math.round(values[i]! * (1 << fraction));
    if (width === 2) bytes[i * 2] = value >> 8;
    bytes[i * width + width - 1] = value;
  }
  return bytes;
}

/**
 * Turns a grid of rows into triangle strips, with one matrix number per row. There must be at
 * least one row, and the others must be as long as the first, because vertex numbers are computed
 * as row times width.
 */
function meshOf({ look, rows, closed }: Surface, rigged: Map<Bone, Rigged>, tint?: Genes["shiny"]): MeshSpec {
  // A vertex's colour multiplies its picture, and only a halo is meant to be tinted so.
  const coloured = (colour: Vec): Vec =>
    look.picture && look.kind !== "halo" ? WHITE : tint ? shinyColour(colour, tint, 1) : colour;
  // The second bone is not compared, so blended rows with equal bone and share must also agree on
  // `next`: the first of them supplies the envelope for the others.
  const alike = (a: Row) => (b: Row) => a.bone === b.bone && a.share === b.share;
  const kinds = rows.filter((row, r) => rows.findIndex(alike(row)) === r);
  const [places, normals, colours, uvs]: [number[], number[], number[], number[]] = [[], [], [], []];
  for (const { vertices, bone, share } of rows) {
    // What follows one bone alone is kept in that bone's own space.
    const { inBone } = rigged.get(bone)!;
    for (const { at, normal, colour, uv } of vertices) {
      // A blended row follows two joints and so stays in the figure's space, while a rigid one is
      // measured from its bone's place. Normals are directions, so they skip that subtraction.
      places.push(...(share ? at : inBone(minus(at, bone.at))));
      normals.push(...(share ? normal : inBone(normal)));
      // Without the cap a bright 1.2 would become 306 and wrap round to 50 in one byte.
      for (const value of coloured(colour)) colours.push(Math.min(1, value) * 255);
      uvs.push(...uv);
    }
  }
  const width = rows[0]!.vertices.length;
  const kind = rows.length * width < 255 ? 2 : 3;
  const attributes: AttributeSpec[] = [
    { name: "position", kind, type: 3, fraction: 11, stride: 6, array: fixed(places, 2, 11) },
    { name: "normal", kind, components: 0, type: 1, fraction: 6, stride: 3, array: fixed(normals, 1, 6) },
    { name: "colour", kind, type: 1, stride: 3, array: fixed(colours, 1, 0) },
  ];
  if (look.picture)
    attributes.push({
      name: "coordinates",
      kind,
      type: 3,
      fraction: 14,
      stride: 4,
      array: fixed(uvs, 2, 14),
    });
  // A row's matrix number is three times its place in `kinds`: 0, 3, 6. The envelopes below are
  // built from the same list, so the two orders must stay in step.
  const matrices = rows.map((row) => kinds.findIndex(alike(row)) * 3);
  const list: number[] = [];
  // A closed surface repeats its first column: eight vertices a row make nine columns, and the
  // remainder below takes the ninth back to 0.
  const columns = width + (closed ? 1 : 0);
  for (let r = 1; r < rows.length; r++) {
    list.push(PRIMITIVE.strip, 0, columns * 2);
    for (let i = 0; i < columns * 2; i++) {
      // Even steps take row `r` and odd ones the row before: at width 4 the first strip runs 4, 0,
      // 5, 1. Swapping them would reverse the triangles' winding, which back-face culling depends
      // on.
      const row = r - 1 + ((i + 1) % 2);
      const index = row * width + ((i >> 1) % width);
      // The matrix number comes first because `matrix` heads the attribute list returned below.
      // The arrays run in parallel, so one vertex number is then repeated for each attribute.
      list.push(matrices[row]!);
      for (let n = 0; n < attributes.length; n++)
        if (kind === 3) list.push(index >> 8, index & 255);
        else list.push(index);
    }
  }
  const part = (bone: Bone, weight: number) => ({ joint: rigged.get(bone)!.joint, weight });
  // `share` is the weight of the next bone: 0.25 leaves 0.75 to `bone`. At 0 a single joint has
  // full weight and `next` is not read.
  return {
    flags: CULL_BACK,
    attributes: [{ name: "matrix", kind: 1 }, ...attributes],
    list: Uint8Array.from(list),
    envelopes: kinds.map(({ bone, next, share }) =>
      share ? [part(bone, 1 - share), part(next!, share)] : [part(bone, 1)],
    ),
  };
}

function layerOf(picture: Picture, flags: number, kept = RGBA8): LayerSpec {
  const { width, height } = picture;
  return {
    flags,
    wrap: [0, 0],
    image: { format: kept.format, width, height, texels: texels(picture, kept) },
  };
}

/**
 * Only skin receives the gloss, and it can do without a picture. Face and halo must have one,
 * while bright and sheer take no layers.
 */
function materialOf({ kind }: Look, picture: Picture | undefined, gloss: LayerSpec[]): MaterialSpec {
  const colours = {
    ambient: [170, 166, 178],
    diffuse: [255, 255, 255],
    specular: [255, 255, 255],
    alpha: kind === "sheer" ? SHEER_ALPHA : 1,
    shininess: 30,
  };
  const own = MODE.vertexColour | MODE.ownAlpha;
  const clear = own | MODE.seeThrough | MODE.noDepth;
  switch (kind) {
    case "skin":
      return {
        mode: own | MODE.lit,
        colours,
        layers: [...(picture ? [layerOf(picture, LAYER.masked)] : []), ...gloss],
      };
    case "bright":
      return { mode: own, colours };
    case "sheer":
      return { mode: clear | MODE.lit, colours };
    case "face":
      return { mode: clear, colours, layers: [layerOf(picture!, LAYER.replacing, RGB5A3)] };
    case "halo":
      return { mode: clear, colours, layers: [layerOf(picture!, LAYER.tinting)] };
  }
}

const KEY_STEP = 2;
const KEY_FRACTION = 11;
const TRACKS = [
  ["turn", 1, "rotation", 0],
  ["shift", 5, "translation", 0],
  ["swell", 8, "scale", 1],
] as const;

/** Linear keys of 16 bits, in groups of eight. */
function track(type: number, values: number[]): TrackSpec {
  const bytes: number[] = [];
  for (let i = 0; i < values.length; i++) {
    const stored = Math.round(values[i]! * (1 << KEY_FRACTION));
    // The header holds the group's size less one. A 54-frame motion has 28 keys, in groups of 8,
    // 8, 8 and 4, with headers 0x72, 0x72, 0x72 and 0x32.
    if (i % 8 === 0) bytes.push(2 | ((Math.min(8, values.length - i) - 1) << 4));
    // Low byte first here, the reverse of `fixed`, and then the frames until the next key.
    bytes.push(stored & 255, (stored >> 8) & 255, KEY_STEP);
  }
  return { type, value: 0x20 | KEY_FRACTION, keys: Uint8Array.from(bytes) };
}

/**
 * Moves are offsets but tracks hold absolute values, so the joint's rest is added, or the usual 0
 * or 1 where it has none. An axis whose offsets are zero throughout gets no track.
 */
const tracksOf = (joint: JointSpec, moves: Move[]): TrackSpec[] =>
  TRACKS.flatMap(([field, type, rest, usual]) =>
    [0, 1, 2].flatMap((axis) => {
      const values = moves.map((move) => move[field]?.[axis] ?? 0);
      return values.some(Boolean)
        ? [
            track(
              type + axis,
              values.map((value) => value + (joint[rest]?.[axis] ?? usual)),
            ),
          ]
        : [];
    }),
  );

/** Slides the face's picture to each mood at its frame. */
function moodTrack(moods: [frame: number, mood: Mood][], end: number): TrackSpec {
  // Moods must be in order of time. Those of the physical motion fall on frames 0, 17 and 26 of
  // 42, and so wait 17, 9, 16 and, for the added last key, 0. `shut`, third of five, slides the
  // picture by -0.4.
  const keys = [...moods, [end, moods.at(-1)![1]] as const].map(([frame, mood], i, all) => ({
    op: "constant" as const,
    value: -MOODS.indexOf(mood) / MOODS.length,
    wait: (all[i + 1]?.[0] ?? frame) - frame,
  }));
  return { type: 3, keys: keyData(...keys) };
}

/** Eye animations after the motions: falling asleep, waking and blinking. */
const EYES: [frame: number, mood: Mood][][] = [
  [
    [0, "drowsy"],
    [3, "shut"],
  ],
  [
    [0, "drowsy"],
    [3, "calm"],
  ],
  [
    [0, "drowsy"],
    [1, "shut"],
    [2, "drowsy"],
    [3, "calm"],
  ],
];
/** The motion that each battle slot plays. */
const SLOTS = [0, 1, 2, 2, 2, 2, 1, 2, 3, 3, 4, 5];

/** A head's radius in the game's own units. */
const sizeOf = ({ growth }: Genes): number => 2.2 + growth * 1.6;

/** The grown of some types burn or sparkle. */
function effectOf({ genes, figure, head }: Creature): { bone: Bone; root: EmitterSpec } | undefined {
  const { types, growth, accentLight } = genes;
  if (growth < 0.7) return undefined;
  const fire = figure.bones.find(({ role }) => role === "flame");
  if (fire && types.includes("Fire")) return { bone: fire, root: flame(1.5) };
  const [red, green, blue] = times(accentLight, 255);
  const sparkling = growth > 1 || types.includes("Ice") || types.includes("Psychic");
  return sparkling ? { bone: head.bone, root: sparkles(2, [red, green, blue]) } : undefined;
}

/** With `shiny` its colours are the shiny ones themselves; else it carries the filter that makes them. */
export function modelOf(
  creature: Creature,
  { shiny = false, acts = motionsOf(creature.genes) } = {},
): ModelSpec {
  const { genes, figure } = creature;
  const effect = effectOf(creature);
  const { root, rigged } = rig(figure.bones, sizeOf(genes));
  const tint = shiny ? genes.shiny : undefined;
  const surfaces = inDrawingOrder(figure.surfaces);
  // Looks are told apart by identity, so surfaces share a material when they hold the same object,
  // not an equal one.
  const looks = [...new Set(surfaces.map(({ look }) => look))];
  const gloss = genes.glossy ? [{ ...layerOf(sheen(), LAYER.mirrored), id: 1 }] : [];
  root.drawn = looks.map((look) => ({
    material: materialOf(look, look.picture && tint ? shinyPicture(look.picture, tint) : look.picture, gloss),
    meshes: surfaces
      .filter((surface) => surface.look === look)
      .map((surface) => meshOf(surface, rigged, tint)),
  }));

  // The material list must follow the order of `looks` used for `root.drawn`, so kinds other than
  // a face get an empty entry to hold their place.
  const showing = (moods: [number, Mood][], end: number): ClipSpec["materials"] =>
    new Map([
      [
        root,
        looks.map(({ kind }) =>
          kind === "face" ? { textures: [{ id: 0, tracks: [moodTrack(moods, end)] }] } : {},
        ),
      ],
    ]);
  const motions = acts.map(({ frames, attitude, moods }): ClipSpec => {
    // Keys include both ends, so 54 frames give 28. An odd length would stop short of t = 1.
    const moments = Array.from({ length: frames / KEY_STEP + 1 }, (_, key) => (key * KEY_STEP) / frames);
    // An attitude is worked out once for each moment and shared by the bones. It is called apart
    // from its motion, so it cannot use `this`.
    const attitudes = moments.map(attitude);
    const tracks = [...rigged].map(
      ([bone, { joint }]) =>
        [
          joint,
          tracksOf(
            joint,
            moments.map((t, key) => moveOf(genes, bone, t, attitudes[key]!)),
          ),
        ] as const,
    );
    return {
      end: frames,
      tracks: new Map(tracks),
      materials: showing(
        moods.map(([t, mood]) => [Math.round(t * frames), mood]),
        frames,
      ),
    };
  });
  const eyes = EYES.map(
    (moods): ClipSpec => ({ end: 4, tracks: new Map([[root, []]]), materials: showing(moods, 4) }),
  );
  // Slots name clips by number, up to 5, and the eye clips follow the motions. With fewer than six
  // `acts` some slots would play eye clips; the usual six put sleep, wake and blink at 6, 7 and 8.
  return {
    scene: sceneFile({ joints: [root], clips: [...motions, ...eyes] }),
    slots: SLOTS.map((animation) => ({ motions: [{ animation }], timings: [0.2, 0.6, 1, 0] })),
    particles:
      effect &&
      effectSection([{ joint: jointNumber(root, rigged.get(effect.bone)!.joint), root: effect.root }]),
    sleep: motions.length,
    wake: motions.length + 1,
    blink: motions.length + 2,
    shiny: shiny ? undefined : genes.shiny,
  };
}
