/** Small true GameCube disc images of both games. */
import { mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { block, join, letters, roundUp } from "../bytes.ts";

type DiscContents = {
  game?: "colosseum" | "xd";
  gameId?: string;
  revision?: number;
  title?: string;
  /** Files by their path ("sound/a.samp"), in the file table's order; a text is Latin-1. */
  files?: Record<string, Uint8Array | string>;
  /** The whole main.dol; see `mainProgram`. */
  program?: Uint8Array;
};

const GAMES = {
  colosseum: { gameId: "GC6E01", title: "POKEMON COLOSSEUM" },
  xd: { gameId: "GXXE01", title: "POKEMON XD" },
};

type Section = { address: number; bytes: Uint8Array };

/** A main program whose sections lie at these addresses of the running game. */
export function mainProgram(...sections: Section[]): Uint8Array<ArrayBuffer> {
  const header = block(0x100).u32(0xe0, sections[0]?.address ?? 0);
  const parts: Uint8Array[] = [header.bytes];
  let offset = 0x100;
  for (const [i, { address, bytes }] of sections.entries()) {
    const size = roundUp(bytes.length, 0x20);
    header
      .u32(i * 4, offset)
      .u32(0x48 + i * 4, address)
      .u32(0x90 + i * 4, size);
    parts.push(block(size).put(0, bytes).bytes);
    offset += size;
  }
  return join(...parts);
}

const smallProgram = () => mainProgram({ address: 0x80003100, bytes: letters("The game's own code.") });

type Folder = Map<string, Folder | Uint8Array>;

function folders(files: Record<string, Uint8Array | string>): Folder {
  const root: Folder = new Map();
  for (const [path, data] of Object.entries(files)) {
    const names = path.split("/");
    const name = names.pop()!;
    let folder = root;
    for (const part of names) {
      const next = folder.get(part) ?? new Map();
      if (next instanceof Uint8Array) throw new Error(`${part} is a file and a folder.`);
      folder.set(part, next);
      folder = next;
    }
    folder.set(name, typeof data === "string" ? letters(data) : data);
  }
  return root;
}

/** The file table and the files after it, for a table that begins at `start` of the disc. */
function filesFrom(start: number, files: Record<string, Uint8Array | string>) {
  const entries: { kind: 0 | 1; name: string; parent: number; end: number; data?: Uint8Array }[] = [];
  const add = (folder: Folder, name: string, parent: number) => {
    const index = entries.length;
    const entry = { kind: 1 as const, name, parent, end: 0 };
    entries.push(entry);
    for (const [child, content] of folder) {
      if (content instanceof Uint8Array)
        entries.push({ kind: 0, name: child, parent: index, end: 0, data: content });
      else add(content, child, index);
    }
    entry.end = entries.length;
  };
  add(folders(files), "", 0);

  const names = entries.slice(1).map(({ name }) => letters(`${name}\0`));
  const table = block(entries.length * 12 + names.reduce((sum, name) => sum + name.length, 0));
  const stored: { offset: number; data: Uint8Array }[] = [];
  let nameAt = 0;
  let offset = roundUp(start + table.bytes.length, 0x20);
  for (const [i, entry] of entries.entries()) {
    table.u32(i * 12, (entry.kind << 24) | (i ? nameAt : 0));
    if (!entry.data) table.u32(i * 12 + 4, entry.parent, entry.end);
    if (!i) continue;
    table.put(entries.length * 12 + nameAt, names[i - 1]!);
    nameAt += names[i - 1]!.length;
  }
  // Where a file lies says nothing of its place in the table: the last one of all lies first.
  for (const [i, { data }] of [...entries.entries()].reverse()) {
    if (!data) continue;
    table.u32(i * 12 + 4, offset, data.length);
    stored.push({ offset, data });
    offset = roundUp(offset + data.length, 0x20);
  }
  return { table: table.bytes, stored, end: offset };
}

/** A plain image. */
export function discImage(contents: DiscContents = {}): Uint8Array<ArrayBuffer> {
  const { gameId, title } = GAMES[contents.game ?? "colosseum"];
  const program = contents.program ?? smallProgram();
  const programAt = 0x2600;
  const tableAt = roundUp(programAt + program.length, 0x100);
  const { table, stored, end } = filesFrom(tableAt, contents.files ?? {});
  const image = block(end)
    .text(0, contents.gameId ?? gameId)
    .u8(7, contents.revision ?? 0)
    .u32(0x1c, 0xc2339f3d)
    .text(0x20, contents.title ?? title)
    .u32(0x420, programAt, tableAt, table.length, table.length)
    // The apploader: its date, entry point, size and trailer size.
    .text(0x2440, "2004/01/01")
    .u32(0x2450, 0x81200000, 0x100, 0x20)
    .put(programAt, program)
    .put(tableAt, table);
  for (const { offset, data } of stored) image.put(offset, data);
  return image.bytes;
}

/** The same disc as a CISO image, which leaves out the blocks that hold only zeros (never the first). */
export function ciso(image: Uint8Array, blockSize = 0x800): Uint8Array<ArrayBuffer> {
  const header = block(0x8000).text(0, "CISO").u32le(4, blockSize);
  const stored: Uint8Array[] = [header.bytes];
  for (let i = 0; i * blockSize < image.length; i++) {
    const part = image.subarray(i * blockSize, (i + 1) * blockSize);
    if (i && part.every((byte) => byte === 0)) continue;
    header.u8(8 + i, 1);
    stored.push(block(blockSize).put(0, part).bytes);
  }
  return join(...stored);
}

/** Writes a disc image and answers its path. `size` makes it longer without taking room on the drive. */
export function writeDisc(
  path: string,
  contents: DiscContents & { layout?: "plain" | "ciso"; size?: number } = {},
): string {
  const image = discImage(contents);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, contents.layout === "ciso" ? ciso(image) : image);
  if (contents.size) truncateSync(path, contents.size);
  return path;
}
