/** A scene file taken apart, so that it can be changed, added to and written again. */
import { copy, dataView, marked, u32 } from "../../formats/bytes.ts";
import { damaged } from "../../formats/models/hsd-file.ts";
import { align32 } from "../../formats/models/pkx-header.ts";

const HEADER = 0x20;
const ROOT_COUNT = 0x0c;
const REFERENCE_COUNT = 0x10;
const TABLE_ENTRY = 8;

export function joined(...parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

export class EditableDat {
  readonly #view: DataView;

  constructor(
    readonly header: Uint8Array,
    /** Every offset and pointer counts from its start. */
    readonly data: Uint8Array,
    /** The offsets of the words that are pointers. */
    readonly pointers: Set<number>,
    /** The roots' and references' entries, and their names. */
    readonly tables: Uint8Array,
  ) {
    this.#view = dataView(data);
  }

  #word(at: number): number {
    return at >= 0 && at + 4 <= this.data.length ? at : damaged();
  }

  u8(at: number): number {
    return this.data[at] ?? damaged();
  }

  u32(at: number): number {
    return this.#view.getUint32(this.#word(at));
  }

  f32(at: number): number {
    return this.#view.getFloat32(this.#word(at));
  }

  setU32(at: number, value: number): void {
    this.#view.setUint32(this.#word(at), value);
  }

  setF32(at: number, ...values: number[]): void {
    for (const [i, value] of values.entries()) this.#view.setFloat32(this.#word(at + i * 4), value);
  }

  /** A word that the file doesn't list as a pointer is none (0), whatever it holds. */
  pointer(at: number): number {
    return this.pointers.has(at) ? this.u32(at) : 0;
  }

  /** Keeps the list of pointers in step: a word that points at nothing leaves it. */
  setPointer(at: number, target: number): void {
    this.setU32(at, target);
    if (target) this.pointers.add(at);
    else this.pointers.delete(at);
  }

  /** Takes a pointer off and answers what it pointed at. */
  cut(at: number): number {
    const target = this.pointer(at);
    if (this.pointers.has(at)) this.setPointer(at, 0);
    return target;
  }

  /** The pointers of a list that ends with none. */
  list(at: number): number[] {
    const found: number[] = [];
    for (let to = at && this.pointer(at); to; to = this.pointer(at + found.length * 4)) found.push(to);
    return found;
  }

  /** The objects from `first` on, each naming the next at its own offset `next`. */
  chain(first: number, next: number): number[] {
    const found: number[] = [];
    for (let at = first; at; at = this.pointer(at + next)) {
      if (found.push(at) > this.pointers.size + 1) damaged();
    }
    return found;
  }

  /** Where in `tables` each root's and reference's entry lies. */
  entries(): number[] {
    const count = u32(this.header, ROOT_COUNT) + u32(this.header, REFERENCE_COUNT);
    if (count * TABLE_ENTRY > this.tables.length) damaged();
    return Array.from({ length: count }, (_, i) => i * TABLE_ENTRY);
  }

  /** Where the roots of that name stand. */
  roots(name: string): number[] {
    const entries = this.entries();
    const names = entries.length * TABLE_ENTRY;
    return entries
      .slice(0, u32(this.header, ROOT_COUNT))
      .filter((entry) => marked(this.tables, `${name}\0`, names + u32(this.tables, entry + 4)))
      .map((entry) => u32(this.tables, entry));
  }
}

/** Edits don't touch the caller's bytes. */
export function readDat(file: Uint8Array): EditableDat {
  if (file.length < HEADER) throw new Error("A model file ended early.");
  const size = u32(file, 0x00);
  const relocations = HEADER + u32(file, 0x04);
  const tables = relocations + u32(file, 0x08) * 4;
  if (size > file.length || tables > size) damaged();
  const pointers = new Set<number>();
  for (let at = relocations; at < tables; at += 4) pointers.add(u32(file, at));
  const part = (from: number, to: number) => copy(file.subarray(from, to));
  return new EditableDat(part(0, HEADER), part(HEADER, relocations), pointers, part(tables, size));
}

/** An object being added: where it will lie in the data, and its bytes. */
export type Block = { at: number; bytes: Uint8Array; view: DataView };

/** Bytes to go after data that ends at `base`. They begin at the next multiple of 32. */
export class Added {
  /** The data offsets of the pointers among them. */
  readonly pointers: number[] = [];
  readonly #base: number;
  readonly #blocks: Block[] = [];
  #end: number;

  constructor(base: number) {
    this.#base = base;
    this.#end = align32(base);
  }

  alloc(size: number, alignment = 4): Block {
    const bytes = new Uint8Array(size);
    const block = { at: Math.ceil(this.#end / alignment) * alignment, bytes, view: dataView(bytes) };
    this.#blocks.push(block);
    this.#end = block.at + size;
    return block;
  }

  /** Adds these bytes and answers where they lie. */
  put(bytes: Uint8Array, alignment = 4): number {
    const block = this.alloc(bytes.length, alignment);
    block.bytes.set(bytes);
    return block.at;
  }

  pointer(block: Block, offset: number, target: number): void {
    if (!target) return;
    block.view.setUint32(offset, target);
    this.pointers.push(block.at + offset);
  }

  /** Adds a list of pointers with its ending, and answers where it lies. */
  list(targets: readonly number[]): number {
    const block = this.alloc(targets.length * 4 + 4);
    for (const [i, target] of targets.entries()) this.pointer(block, i * 4, target);
    return block.at;
  }

  /** All from `base` on. */
  bytes(): Uint8Array<ArrayBuffer> {
    const whole = new Uint8Array(this.#end - this.#base);
    for (const { at, bytes } of this.#blocks) whole.set(bytes, at - this.#base);
    return whole;
  }
}

export function writeDat(
  { header, data, pointers, tables }: EditableDat,
  added?: Added,
): Uint8Array<ArrayBuffer> {
  const more = added?.bytes() ?? new Uint8Array(0);
  const sorted = Uint32Array.from([...pointers, ...(added?.pointers ?? [])]).sort();
  const relocations = new Uint8Array(sorted.length * 4);
  const table = dataView(relocations);
  for (const [i, at] of sorted.entries()) table.setUint32(i * 4, at);
  const file = joined(header, data, more, relocations, tables);
  const sizes = dataView(file);
  sizes.setUint32(0x00, file.length);
  sizes.setUint32(0x04, data.length + more.length);
  sizes.setUint32(0x08, sorted.length);
  return file;
}
