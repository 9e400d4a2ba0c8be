/** Battle model files in both games' layouts, with their motions, shiny filter and particles. */
import { block, join, roundUp } from "../bytes.ts";

export type SlotSpec = {
  motions?: { animation: number; inUse?: boolean }[];
  /** The slot's four timings in seconds. */
  timings?: number[];
  /** The joints that effects attach to; -1 for those left out. */
  joints?: number[];
};

export type ModelSpec = {
  /** The scene file; see `sceneFile`. */
  scene: Uint8Array;
  slots?: SlotSpec[];
  sleep?: number;
  wake?: number;
  blink?: number;
  shiny?: { route: number[]; red: number; green: number; blue: number };
  particles?: Uint8Array;
};

const SLOT = 0xd0;
const NO_FILTER = { route: [0, 1, 2, 3], red: 0x7f, green: 0x7f, blue: 0x7f };

/** A section padded to the next multiple of 32. */
const padded = (bytes: Uint8Array) => block(roundUp(bytes.length, 32)).put(0, bytes).bytes;

function motionSlots(slots: SlotSpec[], game: "colosseum" | "xd"): Uint8Array {
  const out = block(slots.length * SLOT);
  for (const [i, { motions = [], timings = [0, 0, 0, 0], joints = [] }] of slots.entries()) {
    const at = i * SLOT;
    out
      .u32(at + 4, motions.length)
      .u32(at + 0x4c, ...Array<number>(16).fill(-1))
      .u32(at + 0x4c, ...joints);
    if (game === "xd") out.f32(at + 0x10, ...timings);
    else out.u32(at + 0x10, ...timings.map((seconds) => Math.round(seconds * 60)));
    for (const [m, { animation, inUse = true }] of motions.entries()) {
      out.u32(at + 0x8c + m * 8, inUse === (game === "xd") ? 1 : 0, animation);
    }
  }
  return out.bytes;
}

/** Colosseum's layout, which every model reader takes. */
export function colosseumModel(spec: ModelSpec): Uint8Array<ArrayBuffer> {
  const { scene, slots = [], sleep = -1, wake = -1, blink = -1, shiny, particles = new Uint8Array(0) } = spec;
  const header = block(0x40)
    .u32(0x00, scene.length, particles.length, slots.length)
    .u32(0x10, 5, shiny ? 0x80000000 : 0, sleep, wake, blink);
  const { route, red, green, blue } = shiny ?? NO_FILTER;
  const filter = block(0x14)
    .u32(0, ...route)
    .u8(0x10, 0x7f, blue, green, red);
  return join(
    header.bytes,
    padded(scene),
    padded(particles),
    padded(motionSlots(slots, "colosseum")),
    filter.bytes,
  );
}

/** XD's own layout. */
export function xdModel(spec: ModelSpec): Uint8Array<ArrayBuffer> {
  const { scene, slots = [], shiny = NO_FILTER, particles = new Uint8Array(0) } = spec;
  const header = block(0x84)
    .u32(0x00, scene.length)
    .u32(0x08, particles.length)
    .u32(0x10, slots.length)
    .u32(0x70, ...shiny.route)
    .u8(0x80, shiny.blue, shiny.green, shiny.red, 0x7f);
  for (const [i, animation] of [spec.sleep, spec.wake, spec.blink].entries()) {
    if (animation !== undefined && animation >= 0)
      header.u8(0x1c + i * 19, 1).u8(0x1c + i * 19 + 18, animation);
  }
  return join(padded(join(header.bytes, motionSlots(slots, "xd"))), padded(particles), padded(scene));
}

/** A bare scene behind an empty header, as field models are read. */
export function bareModel(scene: Uint8Array): Uint8Array<ArrayBuffer> {
  return join(block(0x40).u32(0, scene.length).bytes, scene);
}
