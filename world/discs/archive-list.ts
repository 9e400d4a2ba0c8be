import { block, join, letters } from "../bytes.ts";

/** gsfsys.toc: archives by name with the numbers the game opens them by. */
export function archiveList(rows: (readonly [file: string, number: number])[]): Uint8Array<ArrayBuffer> {
  const names = rows.map(([file]) => letters(`${file.replace(/\.fsys$/, "")}\0`));
  const head = block(0x20 + rows.length * 16)
    .text(0, "GLLA")
    .u32(8, rows.length)
    .u32(0x10, 0x20);
  let at = head.bytes.length;
  for (const [i, [, number]] of rows.entries()) {
    head.u32(0x20 + i * 16, number, at);
    at += names[i]!.length;
  }
  return join(head.bytes, ...names);
}
