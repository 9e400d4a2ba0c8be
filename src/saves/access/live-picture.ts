import { marked, u8, u32 } from "../../formats/bytes.ts";
import { ids } from "../../settings/games.ts";
import { layoutOf } from "../layouts.ts";
import { contextOf, type SaveContext } from "../model/context.ts";
import { modelOf } from "../model/read-model.ts";
import type { SaveModel } from "../model/save-model.ts";
import { gameCode, isSideData } from "../model/side-data.ts";
import type { LiveHead } from "./save-access.ts";

/** The save as the running game has it in memory: a header, the plain save, its side data. See docs/formats.md. */

export const LIVE_HEADER = 0x40;

const MARK = "CPLV";
const VERSION = 1;
const AT = { version: 4, game: 5, flags: 6, entries: 7, trainerId: 8, count: 12, sizes: 16 };
const FLAG = { loaded: 1, safe: 2, canSave: 4, busy: 8 };

/** The model and its bytes are null while no save is loaded. */
export type LivePicture = { head: LiveHead; model: SaveModel | null; ctx: SaveContext | null };

function readHead(bytes: Uint8Array): LiveHead {
  const flags = u8(bytes, AT.flags);
  return {
    loaded: (flags & FLAG.loaded) !== 0,
    safe: (flags & FLAG.safe) !== 0,
    canSave: (flags & FLAG.canSave) !== 0,
    busy: (flags & FLAG.busy) !== 0,
    trainerId: u32(bytes, AT.trainerId),
    entries: u8(bytes, AT.entries),
  };
}

/** Null for bytes that are no whole picture of this version. */
export function readPicture(bytes: Uint8Array): LivePicture | null {
  if (bytes.length < LIVE_HEADER || !marked(bytes, MARK) || u8(bytes, AT.version) !== VERSION) return null;
  const game = ids().find((id) => gameCode(id) === u8(bytes, AT.game));
  let end = LIVE_HEADER;
  const [plain, boxes = null, shadows = null] = [0, 1, 2].map((part) => {
    const start = end;
    end += u32(bytes, AT.sizes + part * 4);
    return end > start ? bytes.subarray(start, end) : null;
  });
  if (!game || end !== bytes.length) return null;
  const head = readHead(bytes);
  if (!head.loaded) return { head, model: null, ctx: null };
  if (plain?.length !== layoutOf(game).save.size) return null;
  if ((boxes && !isSideData(game, "boxes", boxes)) || (shadows && !isSideData(game, "shadows", shadows)))
    return null;
  const ctx = contextOf(game, plain, { boxes, shadows });
  return ctx && { head, model: modelOf(ctx, u32(bytes, AT.count), "live"), ctx };
}
