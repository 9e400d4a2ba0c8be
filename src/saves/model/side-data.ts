import { createHash } from "node:crypto";
import { dataView, marked, u8, u16 } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import { CARD_FILES, RETAIL } from "../files/card-files.ts";
import { stampAt } from "../files/xd-save.ts";
import { boxSize, COLOSSEUM, XD } from "../layouts.ts";

/**
 * What a save has no room for lies beside it in files named by their own content, and each copy of the save names
 * its own in a stamp. A changed file is thus a new file, and the old copy keeps its old one. See docs/formats.md.
 */

/** Each as its file's bytes; null where the save has none, or its file is gone. */
export type SideData = {
  /** The PC boxes past the GameCube game's. */
  boxes: Uint8Array | null;
  /** The entries of Shadow Pokémon received by Shadowtrade. */
  shadows: Uint8Array | null;
};
export type SideKind = keyof SideData;
export const SIDE_KINDS = ["boxes", "shadows"] as const;

export const SIDE_HEADER = 0x10;
export const ENTRY_SIZE = 0x50;
export const ENTRY_COUNT = 128;
const ALL_BOXES = 32;
const VERSION = 1;
const HEADER = { version: 4, game: 5, count: 6 };

const STAMP_MARK = "CPSD\x01\0\0\0";
const ID_SIZE = 8;

const KINDS = {
  boxes: { mark: "CPBX", idAt: 8, count: (game: GameId) => ALL_BOXES - RETAIL[game], size: boxSize },
  shadows: { mark: "CPSH", idAt: 16, count: () => ENTRY_COUNT, size: () => ENTRY_SIZE },
} satisfies Record<SideKind, object>;

export const gameCode = (game: GameId): number => (game === "xd" ? 2 : 1);

/** How many boxes or entries sound side data holds. */
export const sideCount = (data: Uint8Array | null): number => (data ? u16(data, HEADER.count) : 0);

export function isSideData(game: GameId, kind: SideKind, data: Uint8Array): boolean {
  const { mark, count, size } = KINDS[kind];
  return (
    data.length === SIDE_HEADER + count(game) * size(game) &&
    marked(data, mark) &&
    u8(data, HEADER.version) === VERSION &&
    u8(data, HEADER.game) === gameCode(game) &&
    sideCount(data) === count(game)
  );
}

export function newShadowEntries(game: GameId): Uint8Array {
  const data = new Uint8Array(SIDE_HEADER + ENTRY_COUNT * ENTRY_SIZE);
  data.set(Buffer.from(KINDS.shadows.mark));
  data.set([VERSION, gameCode(game)], HEADER.version);
  dataView(data).setUint16(HEADER.count, ENTRY_COUNT);
  return data;
}

export const idOf = (data: Uint8Array): string =>
  createHash("sha1").update(data).digest().toString("hex", 0, ID_SIZE);

export const sideFileName = (game: GameId, kind: SideKind, id: string): string =>
  `${CARD_FILES[game].name}-${id}.${kind}`;

export const isSideFile = (game: GameId, name: string): boolean =>
  name.startsWith(`${CARD_FILES[game].name}-`) && SIDE_KINDS.some((kind) => name.endsWith(`.${kind}`));

function stampOf(game: GameId, plain: Uint8Array): Buffer {
  const at = game === "xd" ? stampAt(plain) + XD.save.sideStamp : COLOSSEUM.save.sideStamp;
  return Buffer.from(plain.buffer, plain.byteOffset + at, STAMP_MARK.length + SIDE_KINDS.length * ID_SIZE);
}

/** The id of the file that a copy names, or null. */
export function namedId(game: GameId, plain: Uint8Array, kind: SideKind): string | null {
  const stamp = stampOf(game, plain);
  const id = stamp.subarray(KINDS[kind].idAt, KINDS[kind].idAt + ID_SIZE);
  return marked(stamp, STAMP_MARK) && id.some(Boolean) ? id.toString("hex") : null;
}

export function nameId(game: GameId, plain: Uint8Array, kind: SideKind, id: string): void {
  const stamp = stampOf(game, plain);
  if (!marked(stamp, STAMP_MARK)) stamp.fill(0).write(STAMP_MARK, "latin1");
  stamp.write(id, KINDS[kind].idAt, "hex");
}
