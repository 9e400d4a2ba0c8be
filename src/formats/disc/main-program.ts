/** The game's main program (main.dol): a header that places 18 sections in the running game's memory. */
import { u32 } from "../bytes.ts";

const SECTIONS = 18;
const HEADER = 0x100;

/** The sections that are there, in the header's order. */
function sections(dol: Uint8Array): { offset: number; address: number; size: number }[] {
  if (dol.length < HEADER) throw new Error("The game disc's main.dol appears to be damaged.");
  return Array.from({ length: SECTIONS }, (_, i) => ({
    offset: u32(dol, i * 4),
    address: u32(dol, 0x48 + i * 4),
    size: u32(dol, 0x90 + i * 4),
  })).filter(({ size }) => size > 0);
}

/** How long the whole program is, from its header. */
export function dolSize(header: Uint8Array): number {
  return Math.max(HEADER, ...sections(header).map(({ offset, size }) => offset + size));
}

/** Where an address of the running game lies in the main program's bytes. */
export function dolOffset(dol: Uint8Array, address: number): number {
  const home = sections(dol).find(
    (section) => section.address <= address && address < section.address + section.size,
  );
  if (!home) throw new Error("The game on this disc isn't laid out as it should be.");
  return home.offset + address - home.address;
}
