import { expect, test } from "vitest";
import { block, dice, join, letters } from "../../../world/bytes.ts";
import { archive, lzssHeader } from "../../../world/discs/fsys.ts";
import { entries, firstEntryId } from "./fsys.ts";
import { lzss } from "./lzss.ts";

const text = (bytes: Uint8Array) => String.fromCharCode(...bytes);

test("an archive lists its entries and unpacks one when asked", () => {
  const roll = dice(5);
  const words = ["common", "title", "cry", "\0\0\0\0", "z"];
  const long = letters(Array.from({ length: 4000 }, () => words[roll(5)]).join(""));
  const bytes = archive([
    { name: "common_rel", id: 0x1b9, type: 2, data: long, packed: true },
    { name: "plain", id: 7, data: letters("as it is") },
  ]);
  const [packed, plain] = entries(bytes);
  expect(packed).toMatchObject({ id: 0x1b9, name: "common_rel", type: 2 });
  expect(Buffer.compare(packed!.data(), long)).toBe(0);
  expect(text(plain!.data())).toBe("as it is");
  // A stored entry is the archive's own bytes.
  plain!.data()[0] = 65;
  expect(text(plain!.data())).toBe("As it is");
  expect(firstEntryId(bytes)).toBe(0x1b9);
  expect(firstEntryId(bytes.subarray(0, 0x70))).toBeNull();
  expect(firstEntryId(letters("no archive".repeat(10)))).toBeNull();
});

test("damaged archives: what can be read is, the rest says so", () => {
  const none = "This file of the game disc isn't an archive.";
  expect(() => entries(block(0x3f).text(0, "FSYS").bytes)).toThrow(none);
  expect(entries(block(0x40).text(0, "FSYS").bytes)).toEqual([]);
  const bytes = archive([{ name: "cut", data: letters("0123456789").slice() }]);
  const record = 0x70;
  const cut = bytes.subarray(0, bytes.length - 0x20 + 4);
  expect(text(entries(cut)[0]!.data())).toBe("0123");
  const view = new DataView(bytes.buffer);
  view.setUint32(record + 0x24, bytes.length);
  view.setUint32(record + 0x04, bytes.length + 5);
  expect(entries(bytes)[0]).toMatchObject({ name: "" });
  expect(entries(bytes)[0]!.data()).toHaveLength(0);
  view.setUint32(0x0c, 0xffffffff);
  expect(() => entries(bytes)).toThrow("This file of the game disc is damaged.");
});

test("LZSS follows its ring", () => {
  const unpack = (size: number, ...coded: number[]) => text(lzss(join(lzssHeader(size), coded)));
  const a = 97;
  // A literal at ring place 0xFEE, then 18 bytes from there: a reference that repeats what it writes.
  expect(unpack(19, 0b01, a, 0xee, 0xff)).toBe("a".repeat(19));
  // The unpacked size ends a reference early.
  expect(unpack(5, 0b01, a, 0xee, 0xff)).toBe("aaaaa");
  // Places never written are zero, up to where writing began.
  expect(unpack(5, 0b01, a, 0xec, 0xf1)).toBe("a\0\0a\0");
  expect(unpack(3, 0, 0xee, 0xf0)).toBe("\0\0\0");
  // Cut after a flag byte, and within a reference.
  expect(unpack(9, 0b11111111, a, a, a, a, a, a, a, a, 1)).toBe("a".repeat(8));
  expect(unpack(9, 0b01, a, 0xee)).toBe("a");
  // A claimed size takes no memory that the coded bytes can't fill.
  expect(lzss(join(lzssHeader(0xffffffff), [1, a])).buffer.byteLength).toBeLessThan(20);
  expect(text(lzss(letters("not packed")))).toBe("not packed");
  expect(lzss(lzssHeader(9).subarray(0, 6))).toHaveLength(0);
});

/** The format word for word, with its ring: slow, and plainly right. */
function unpackWithRing(size: number, coded: number[]): number[] {
  const ring = new Uint8Array(4096);
  const out: number[] = [];
  let write = 0xfee;
  let at = 0;
  const put = (byte: number) => {
    if (out.length < size) out.push(byte);
    ring[write] = byte;
    write = (write + 1) % 4096;
  };
  while (out.length < size) {
    const flags = coded[at++];
    if (flags === undefined) return out;
    for (let bit = 0; bit < 8 && out.length < size; bit++) {
      const first = coded[at++];
      if (first === undefined) return out;
      if ((flags >> bit) & 1) {
        put(first);
        continue;
      }
      const second = coded[at++];
      if (second === undefined) return out;
      const place = first + (second >> 4) * 256;
      for (let i = 0; i < (second & 15) + 3; i++) put(ring[(place + i) % 4096]!);
    }
  }
  return out;
}

test("any coded bytes unpack as through the ring itself", () => {
  const roll = dice(11);
  for (let i = 0; i < 60; i++) {
    // References near the start of the ring's writing reach both written and unwritten places.
    const coded = Array.from({ length: 700 + roll(99) }, () => (roll(2) ? 0xee + roll(18) : roll(256)));
    const size = roll(9000);
    const unpacked = lzss(join(lzssHeader(size), coded));
    expect(Buffer.compare(unpacked, Uint8Array.from(unpackWithRing(size, coded)))).toBe(0);
  }
});
