/*
 * Lays out a PE file by hand: headers in the first 0x400 bytes, then one section with the import
 * descriptors and the DLL names. The machine also picks the 64-bit or 32-bit header layout.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

export const X64 = 0x8664;
export const I386 = 0x14c;

/** Writes a Windows program of headers alone: one section, at address 0x1000, holds its import table. */
export function writeProgram(file: string, dlls: string[] = [], machine = X64): string {
  // Each DLL takes a 20-byte descriptor and a 20-byte name slot; 20 zero bytes end the
  // descriptors.
  const bytes = Buffer.alloc(0x400 + dlls.length * 40 + 20);
  const plus = machine === X64;
  const optional = 0x98;
  const sections = optional + 240;
  bytes.write("MZ");
  bytes.writeUInt32LE(0x80, 0x3c);
  bytes.write("PE", 0x80);
  bytes.writeUInt16LE(machine, 0x84);
  bytes.writeUInt16LE(1, 0x86);
  bytes.writeUInt16LE(240, 0x94);
  bytes.writeUInt16LE(plus ? 0x20b : 0x10b, optional);
  bytes.writeUInt32LE(0x1000, optional + (plus ? 112 : 96) + 8);
  bytes.writeUInt32LE(0x1000, sections + 12);
  bytes.writeUInt32LE(bytes.length - 0x400, sections + 16);
  bytes.writeUInt32LE(0x400, sections + 20);
  for (const [n, dll] of dlls.entries()) {
    // With two DLLs the second name lies at 60 + 20 = 80: file offset 0x450, address 0x1050. A
    // slot holds 19 characters and the closing zero.
    const at = (dlls.length + 1) * 20 + n * 20;
    bytes.writeUInt32LE(0x1000 + at, 0x400 + n * 20 + 12);
    bytes.write(`${dll}\0`, 0x400 + at, "latin1");
  }
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, bytes);
  return file;
}
