/** Tells a Pokémon Battle Revolution disc by its header, in whichever container it lies. */
import { statSync } from "node:fs";
import { constants, inflateSync } from "node:zlib";
import { marked, zeroEnded } from "../../formats/bytes.ts";
import { attempt } from "../../main/files/files.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { requireSize, type SourceFile, type Verdict, withSourceFile } from "./source-file.ts";

/**
 * Enough of the disc's start for all that is read from it: the id at 0, the magic words at 0x18
 * and 0x1c, and the title from 0x20 up to 0x60.
 */
const HEADER = 0x80;
const WII = 0x5d1c9ea3;
const GAMECUBE = 0xc2339f3d;
const WHOLE_DISC = 4_699_979_776;
const REGIONS: Readonly<Record<string, string>> = {
  RPBE01: "North America",
  RPBP01: "Europe",
  RPBJ01: "Japan",
};
const NEEDED =
  "Choose a file of your own Pokémon Battle Revolution disc: .rvz, .iso, .wbfs, .ciso, .gcz or .wia.";

const CISO_START = 0x8000;
const GCZ_TABLE = 0x20;
const LARGEST_GCZ_BLOCK = 64 * 1024 * 1024;
/**
 * The top bit of a block's 64-bit offset says that the block is stored as it is, not deflated. It
 * needs a BigInt, as a number isn't exact that far up.
 */
const STORED = 1n << 63n;

/** `needed` is how long the file must be, and `size` how long it is with the parts that it goes on in. */
type Container = { kind: string; header: Buffer; needed: number; size?: number };

const damaged = (kind: string) => refused(`It is a damaged ${kind} file, or holds no disc. ${NEEDED}`);

function wbfs({ path, size, read }: SourceFile, head: Buffer): Container {
  if (!head[0x0c] || head[8]! > 24) throw damaged("WBFS");
  // The header gives the sector size as a power of two: 9 means 512 bytes. The limit of 24 above
  // keeps it to 16 MiB.
  const sector = 2 ** head[8]!;
  let all = size;
  // A split file goes on beside the first: "game.wbfs" loses its last letter and gets a digit,
  // from "game.wbf1" to "game.wbf9". A part that isn't there adds 0.
  for (let part = 1; part <= 9 && /\.wbfs$/i.test(path); part++)
    all += statSync(path.slice(0, -1) + part, { throwIfNoEntry: false })?.size ?? 0;
  return { kind: "WBFS", header: read(sector, HEADER), needed: head.readUInt32BE(4) * sector, size: all };
}

function ciso({ read }: SourceFile, head: Buffer): Container {
  if (head[8] !== 1) throw damaged("CISO");
  // One byte for each block of the disc, 1 if it is stored. The stored ones lie one after another,
  // so three blocks of 2 MiB need 32,768 + 2 × 2,097,152 + 1 = 4,227,073 bytes: two whole ones and
  // at least a byte of the third.
  const blocks = read(8, CISO_START - 8).filter((stored) => stored === 1).length;
  // The last block may be stored in part.
  return {
    kind: "CISO",
    header: read(CISO_START, HEADER),
    needed: CISO_START + (blocks - 1) * head.readUInt32LE(4) + 1,
  };
}

function gcz({ size, read }: SourceFile, head: Buffer): Container {
  const [all, blockSize, blocks] = [
    Number(head.readBigUInt64LE(8)),
    head.readUInt32LE(0x18),
    head.readUInt32LE(0x1c),
  ];
  if (!blocks || blockSize < HEADER || blockSize > LARGEST_GCZ_BLOCK) throw damaged("GCZ");
  // The data begin after two tables, with 8 and 4 bytes for each block. The size is checked here,
  // before the offsets are read, which is why the result needs 0.
  const start = GCZ_TABLE + 12 * blocks;
  requireSize(size, start + all);
  const first = head.readBigUInt64LE(GCZ_TABLE);
  const from = Number(first & ~STORED);
  // A block ends where the next one starts, or at the end of all the data if it is the only one.
  // Offsets 0 and 5,000 give a length of 5,000; the mark for stored blocks has to be masked off
  // both.
  const length = (blocks > 1 ? Number(head.readBigUInt64LE(GCZ_TABLE + 8) & ~STORED) : all) - from;
  if (length <= 0 || length > LARGEST_GCZ_BLOCK) throw damaged("GCZ");
  const block = read(start + from, length);
  // Z_SYNC_FLUSH lets inflateSync accept a stream that ends early, and the output may not grow
  // beyond the block size that the header names.
  const options = { maxOutputLength: blockSize, finishFlush: constants.Z_SYNC_FLUSH };
  const header = first & STORED ? block : attempt(() => inflateSync(block, options));
  if (!header || header.length < HEADER) throw damaged("GCZ");
  return { kind: "GCZ", header, needed: 0 };
}

function containerOf(file: SourceFile): Container {
  const head = file.read(0, 0x200);
  if (marked(head, "WBFS")) return wbfs(file, head);
  if (marked(head, "CISO")) return ciso(file, head);
  if (marked(head, "\x01\xc0\x0b\xb1")) return gcz(file, head);
  const kind = ["RVZ", "WIA"].find((name) => marked(head, `${name}\x01`));
  // These two keep the disc's first bytes uncompressed at 0x58 of their own header, so nothing has
  // to be unpacked, and their own full length at 0x2c.
  if (kind) return { kind, header: head.subarray(0x58), needed: Number(head.readBigUInt64BE(0x2c)) };
  if (marked(head, "NCSD", 0x100)) throw refused(`It is a Nintendo 3DS ROM, not a Wii disc. ${NEEDED}`);
  return { kind: "ISO", header: head, needed: 0 };
}

/** Fails with what the file is and what is needed. */
export const checkPbrDisc = (path: string): Verdict =>
  withSourceFile(path, (file) => {
    // Only WBFS gives a size of its own, with its further parts added; the others are measured by
    // the file itself.
    const { kind, header, needed, size = file.size } = containerOf(file);
    const id = header.toString("latin1", 0, 6);
    const title = zeroEnded(header, 0x20, 0x60)
      .replace(/[^ -~]/g, "")
      .trim();
    const named = [title, /^\w{6}$/.test(id) ? id : ""].filter(Boolean).join(", ") || "without a name";
    // The order decides which refusal the player reads: first a GameCube disc or another Wii game,
    // by name, then a file that is too short, and only then one that is no Wii disc at all.
    if (header.readUInt32BE(0x1c) === GAMECUBE)
      throw refused(`It is a GameCube disc (${named}), not a Wii disc. ${NEEDED}`);
    const isWii = header.readUInt32BE(0x18) === WII;
    if (isWii && !REGIONS[id]) throw refused(`It is another Wii game's disc (${named}). ${NEEDED}`);
    requireSize(size, needed);
    if (!isWii) throw refused(`It isn't a Wii disc. ${NEEDED}`);
    // Only a plain image can be held against the whole disc's size, as the other containers are
    // meant to be smaller. It gets a warning and still passes.
    const short = kind === "ISO" && size < WHOLE_DISC;
    return {
      description: `Pokémon Battle Revolution (${REGIONS[id]}, ${kind})`,
      warning: short
        ? "The file is smaller than a whole disc. A trimmed one works; if its models can't be made, copy your disc again."
        : "",
    };
  });
