import { gzipSync } from "node:zlib";

/** An entry of a tar archive: a file unless it says otherwise. A name that ends in "/" is a folder. */
export type TarEntry = {
  name: string;
  body?: string | Uint8Array;
  mode?: number;
  /** What a symbolic link says. */
  symlink?: string;
  /** The entry a hard link shares its content with. */
  hardlink?: string;
};

const BLOCK = 512;
const MADE = 1_700_000_000;

function header({ name, mode = 0o644, symlink, hardlink }: TarEntry, size: number): Buffer {
  const block = Buffer.alloc(BLOCK);
  const octal = (value: number, at: number, length: number) =>
    block.write(`${value.toString(8).padStart(length - 1, "0")}\0`, at, "latin1");
  block.write(name, 0);
  octal(mode, 100, 8);
  octal(0, 108, 8);
  octal(0, 116, 8);
  octal(size, 124, 12);
  octal(MADE, 136, 12);
  block.write("        ", 148);
  block.write(
    symlink !== undefined ? "2" : hardlink !== undefined ? "1" : name.endsWith("/") ? "5" : "0",
    156,
  );
  block.write(symlink ?? hardlink ?? "", 157);
  block.write("ustar\u000000", 257, "latin1");
  const sum = block.reduce((total, byte) => total + byte, 0);
  block.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148, "latin1");
  return block;
}

/** A gzip-compressed tar archive in the ustar form. */
export function tarGz(entries: readonly TarEntry[]): Uint8Array {
  const blocks = entries.flatMap((entry) => {
    const body = Buffer.from(entry.body ?? "");
    return [header(entry, body.length), body, Buffer.alloc((BLOCK - (body.length % BLOCK)) % BLOCK)];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(2 * BLOCK)]), { level: 1 });
}
