/** A Battle Revolution disc in each container, and a 3DS ROM, with creatures in them for the world's converters. */
import { deflateSync } from "node:zlib";
import { block, join, letters, roundUp } from "../bytes.ts";
import { type Files, under } from "../files.ts";
import { creatureFolder } from "./packs.ts";

/**
 * Packs files as a marker, the index's length, a JSON index and then the bodies end to end.
 * Offsets count from the first body: files of 5 and 3 bytes get [0, 5] and [5, 3]. Entries and
 * values come in the same order, which keeps the places true.
 */
function creatures(files: Files): Uint8Array {
  let offset = 0;
  const places = Object.entries(files).map(([name, { length }]) => {
    offset += length;
    return [name, [offset - length, length]];
  });
  const index = letters(JSON.stringify(Object.fromEntries(places)));
  const bodies = Object.values(files).map((file) => Buffer.from(file));
  return join(letters("CREATURES\0"), block(4).u32(0, index.length).bytes, index, ...bodies);
}

/**
 * The number leads each path, as in `387/face.png`, so creatures don't overwrite one another in
 * the flat result.
 */
const foldersOf = (numbers: readonly number[]): Files =>
  Object.assign({}, ...numbers.map((number) => under(String(number), creatureFolder(number))));

type Disc = { id?: string; title?: string; gamecube?: boolean; numbers?: readonly number[] };

/**
 * The creatures start at 0x8000, right after the header. Just one of the two magic numbers is
 * written, each at its own offset, and that tells a GameCube disc from a Wii one.
 */
export function wiiDisc({
  id = "RPBE01",
  title = "POKEMON BATTLE REVOLUTION",
  gamecube,
  numbers = [],
}: Disc = {}) {
  const header = block(0x8000).put(0, letters(id)).put(0x20, letters(title));
  header.u32(gamecube ? 0x1c : 0x18, gamecube ? 0xc2339f3d : 0x5d1c9ea3);
  return Buffer.from(join(header.bytes, creatures(foldersOf(numbers))));
}

/**
 * Given a total beyond its input, `Buffer.concat` fills the rest with zeros: 0x201 bytes with a
 * unit of 0x200 become 0x400.
 */
const padded = (bytes: Uint8Array, unit: number) => Buffer.concat([bytes], roundUp(bytes.length, unit));

/**
 * The sizes here are big-endian, unlike those of `ciso` and `gcz`. The disc's first 0x80 bytes are
 * also copied uncompressed into the header, so its ID can be read without inflating anything.
 */
function wia(mark: string, disc: Buffer): Buffer {
  const file = Buffer.concat([Buffer.alloc(0x200), deflateSync(disc)]);
  file.write(mark, "latin1");
  file.writeBigUInt64BE(BigInt(disc.length), 0x24);
  file.writeBigUInt64BE(BigInt(file.length), 0x2c);
  file.writeUInt32BE(2, 0x48);
  disc.copy(file, 0x58, 0, 0x80);
  return file;
}

export const CONTAINERS: Record<string, (disc: Buffer) => Buffer> = {
  iso: (disc) => disc,
  rvz: (disc) => wia("RVZ\x01", disc),
  wia: (disc) => wia("WIA\x01", disc),
  wbfs(disc) {
    // The disc starts at 0x200, after the room kept for the header, and the sector count below
    // takes in both.
    const file = padded(join(new Uint8Array(0x200), disc), 0x200);
    file.set(
      block(16)
        .put(0, letters("WBFS"))
        .u32(4, file.length / 0x200)
        .u8(8, 9, 21, 0, 0, 1).bytes,
    );
    return file;
  },
  ciso(disc) {
    const blocks = padded(disc, 0x4000);
    // One byte for each block, from offset 8, marks it as present. A disc of 0x9000 bytes is
    // padded to 0xc000, so bytes 8 to 10 are set.
    const map = Buffer.alloc(0x8000).fill(1, 8, 8 + blocks.length / 0x4000);
    map.write("CISO");
    map.writeUInt32LE(0x4000, 4);
    return Buffer.concat([map, blocks]);
  },
  gcz(disc) {
    // The first block is deflated and the second stored as it is, to have both kinds in one file.
    // The fixed count of two fits a disc longer than 0x8000 and no longer than 0x10000 bytes.
    const [first, second] = [deflateSync(disc.subarray(0, 0x8000)), padded(disc.subarray(0x8000), 0x8000)];
    const head = Buffer.alloc(0x20 + 2 * 12);
    head.writeUInt32LE(0xb10bc001, 0);
    head.writeUInt32LE(1, 4);
    head.writeBigUInt64LE(BigInt(first.length + second.length), 8);
    head.writeBigUInt64LE(BigInt(disc.length), 0x10);
    head.writeUInt32LE(0x8000, 0x18);
    head.writeUInt32LE(2, 0x1c);
    // The second block's offset is the first's compressed length, and the top bit marks it as
    // stored uncompressed. The first block's offset, at 0x20, stays zero.
    head.writeBigUInt64LE(BigInt(first.length) | (1n << 63n), 0x28);
    return Buffer.concat([head, first, second]);
  },
};

/** Alolan Vulpix, which has a row of its own, and a Mega, which is only a look. */
function forms(): Files {
  const form = (national: number, folder: string, label: string, types: string[]): Files => {
    const note = `A look of its own, with the ${types.join(" and ")} type.`;
    const listed = { forms: [{ folder, form: 1, label, title: `${label} Form`, note, info: { types } }] };
    return under(`beside/${national}/forms`, {
      "forms.json": JSON.stringify(listed),
      ...under(folder, creatureFolder(national, { form: 1, types })),
    });
  };
  return { ...form(37, "alola", "Alola", ["Ice"]), ...form(3, "mega", "Mega", ["Grass", "Poison"]) };
}

/**
 * Needs at least one number, since the item's picture is borrowed from the first creature's face.
 */
function extras(numbers: readonly number[]): Files {
  const folders = foldersOf(numbers);
  return {
    ...folders,
    ...forms(),
    "beside/mega-evolution.bin": block(8).put(0, letters("MGFX")).u32(4, 4).bytes,
    "items/1.png": folders[`${numbers[0]}/face.png`]!,
  };
}

type Rom = {
  title?: bigint;
  product?: string;
  encrypted?: boolean;
  flagged?: boolean;
  numbers?: readonly number[];
};

export function cardRom(rom: Rom = {}): Buffer {
  const {
    title = 0x00040000001b5000n,
    product = "CTR-P-A2AA",
    encrypted,
    flagged = !encrypted,
    numbers,
  } = rom;
  const files = creatures(numbers ? extras(numbers) : {});
  // `encrypted` changes only the opening bytes; the creatures after them stay readable. The
  // padding makes the size a whole number of 0x200-byte units, in which the headers count.
  const romFs = padded(join(letters(encrypted ? "\x93\x1f\x07\xe2" : "IVFC\0\0\x01\0"), files), 0x200);
  const game = Buffer.concat([Buffer.alloc(0x1000), romFs]);
  game.write("NCCH", 0x100);
  game.writeUInt32LE(game.length / 0x200, 0x104);
  game.writeBigUInt64LE(title, 0x118);
  game.write(product, 0x150);
  game[0x18f] = flagged ? 4 : 0;
  game.writeUInt32LE(0x1000 / 0x200, 0x1b0);
  game.writeUInt32LE(romFs.length / 0x200, 0x1b4);
  const card = Buffer.alloc(0x4000);
  card.write("NCSD", 0x100);
  card.writeUInt32LE(0x800000, 0x104);
  card.writeBigUInt64LE(title, 0x108);
  // The game starts where the card's header ends, at unit 0x20, which is 0x4000 / 0x200.
  card.writeUInt32LE(0x4000 / 0x200, 0x120);
  card.writeUInt32LE(game.length / 0x200, 0x124);
  // The manual's partition, which a trimmed dump lacks.
  card.writeUInt32LE((0x4000 + game.length) / 0x200, 0x128);
  card.writeUInt32LE(0x400, 0x12c);
  return Buffer.concat([card, game]);
}
