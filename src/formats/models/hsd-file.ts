/** The games' scene files: one block of big-endian data, a table of which of its words are pointers, named roots. */
import { type Allowance, allowance, marked, u32 } from "../bytes.ts";

const HEADER = 0x20;
/** What stands in front of the scene in a battle model file. */
const PKX_HEADER = 0x40;

/** What following one pointer counts for, against `spend`. */
const STEP = 256;

export function damaged(): never {
  throw new Error("A model file is damaged.");
}

export class Dat {
  /** The data block, a view of the file. Every offset and pointer counts from its start. */
  readonly data: Uint8Array;
  readonly #file: Uint8Array;
  readonly #rootTable: { at: number; count: number; names: number };
  readonly #view: DataView;
  /** One bit for each offset of the data block: whether a pointer stands there. */
  readonly #pointers: Uint8Array;
  readonly #affords: Allowance;

  constructor(file: Uint8Array) {
    if (file.length < HEADER) throw new Error("A model file ended early.");
    const dataSize = u32(file, 0x04);
    const relocations = u32(file, 0x08);
    const rootCount = u32(file, 0x0c);
    const tables = HEADER + dataSize + relocations * 4;
    const names = tables + (rootCount + u32(file, 0x10)) * 8;
    if (u32(file, 0x00) > file.length || names > file.length) damaged();

    this.#file = file;
    this.#rootTable = { at: tables, count: rootCount, names };
    this.data = file.subarray(HEADER, HEADER + dataSize);
    this.#view = new DataView(file.buffer, file.byteOffset + HEADER, dataSize);
    const pointers = new Uint8Array((dataSize + 7) >> 3);
    const table = new DataView(file.buffer, file.byteOffset + HEADER + dataSize, relocations * 4);
    for (let i = 0; i < relocations; i++) {
      const offset = table.getUint32(i * 4);
      if (offset < dataSize) pointers[offset >> 3]! |= 1 << (offset & 7);
    }
    this.#pointers = pointers;
    this.#affords = allowance(2 ** 25 + 64 * dataSize);
  }

  /** Where the object of that name stands. Of two roots with one name the later holds. */
  root(name: string): number | undefined {
    const { at, count, names } = this.#rootTable;
    for (let entry = at + (count - 1) * 8; entry >= at; entry -= 8) {
      if (marked(this.#file, `${name}\0`, names + u32(this.#file, entry + 4))) return u32(this.#file, entry);
    }
  }

  #inside(at: number, size: number): number {
    return at >= 0 && at + size <= this.data.length ? at : damaged();
  }

  u8(at: number): number {
    return this.#view.getUint8(this.#inside(at, 1));
  }

  s8(at: number): number {
    return this.#view.getInt8(this.#inside(at, 1));
  }

  u16(at: number): number {
    return this.#view.getUint16(this.#inside(at, 2));
  }

  s16(at: number): number {
    return this.#view.getInt16(this.#inside(at, 2));
  }

  u32(at: number): number {
    return this.#view.getUint32(this.#inside(at, 4));
  }

  f32(at: number): number {
    return this.#view.getFloat32(this.#inside(at, 4));
  }

  /** The pointer at `at`. A word the file doesn't list as a pointer is null (0), whatever it holds. */
  pointer(at: number): number {
    return this.#pointers[at >> 3]! & (1 << (at & 7)) ? this.u32(at) : 0;
  }

  /** The pointers of a list that ends with null. */
  list(at: number): number[] {
    const found: number[] = [];
    for (let to = at && this.pointer(at); to; to = this.pointer(at + found.length * 4)) {
      this.spend(STEP);
      found.push(to);
    }
    return found;
  }

  /** The objects from `first` on, each naming the next at its own offset `next`. */
  chain(first: number, next: number): number[] {
    const found: number[] = [];
    for (let at = first; at; at = this.pointer(at + next)) {
      this.spend(STEP);
      found.push(at);
    }
    return found;
  }

  /** Every node of a tree of nodes that name their first child at +0 and their next sibling at +4. */
  tree(root: number): number[] {
    const found: number[] = [];
    const open = [root];
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      if (!at) continue;
      this.spend(STEP);
      found.push(at);
      open.push(this.pointer(at + 4), this.pointer(at));
    }
    return found;
  }

  /**
   * Every reader tells here what it does, in bytes made or work of that size. A damaged file whose structures loop,
   * or name one large thing a thousand times, runs out instead of taking all time and memory; a sound one, which
   * reads each of its bytes a few times, never comes near.
   */
  spend(work: number): void {
    if (!this.#affords(work)) damaged();
  }
}

/** A battle model file's scene, the model in it, and the first joint of that model. */
export function open(pkx: Uint8Array): { dat: Dat; set: number; firstJoint: number } {
  const size = pkx.length < PKX_HEADER + HEADER ? Number.NaN : u32(pkx, 0);
  if (!(PKX_HEADER + size <= pkx.length)) throw new Error("A Pokémon's model file is damaged.");
  const dat = new Dat(pkx.subarray(PKX_HEADER, PKX_HEADER + size));
  const scene = dat.root("scene_data");
  if (scene === undefined) throw new Error("A Pokémon's model file has no scene.");
  const set = dat.list(dat.pointer(scene))[0];
  if (!set) throw new Error("A Pokémon's model file has no model.");
  return { dat, set, firstJoint: dat.pointer(set) };
}
