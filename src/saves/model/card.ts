import { join } from "node:path";
import { copy, u16 } from "../../formats/bytes.ts";
import { FIRST_LATER_ROW, speciesToColosseum } from "../../generations/numbering.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { contentOf, readWhenFree } from "../../main/files/busy-files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { isRow, toRow, toStored } from "../../rules/form-rows.ts";
import type { GameId } from "../../settings/games.ts";
import { readSide, removeForgotten } from "../belongings.ts";
import { holdCard } from "../card-lock.ts";
import { cardFileName, cardFileSize } from "../files/card-files.ts";
import { storeCopy } from "../files/colosseum-save.ts";
import { loadableCopies, loadedSave } from "../files/loaded-save.ts";
import { isRefusal } from "../files/refusal.ts";
import type { CardFile } from "../files/replace-files.ts";
import { storePack } from "../files/xd-save.ts";
import { identityOf, keyOf } from "../pokemon/identity.ts";
import { hasVariant } from "../pokemon/variant.ts";
import { contextOf, type SaveContext } from "./context.ts";
import { allPlaces, bytesAt } from "./places.ts";
import { modelOf } from "./read-model.ts";
import type { SaveModel } from "./save-model.ts";
import { idOf, namedId, nameId, SIDE_KINDS, type SideKind, sideFileName } from "./side-data.ts";

/** A game's save on its memory card: every copy that the game could load, with the files beside it. */

type CardCopy = { index: number; count: number; ctx: SaveContext };

/** A card's copies mostly name the same files: `newer`, while it is unchanged, saves reading and proving them again. */
function withSides(folder: string, game: GameId, plain: Uint8Array, newer?: SaveContext): SaveContext | null {
  const side = (kind: SideKind): Uint8Array | null => {
    const id = namedId(game, plain, kind);
    if (!id) return null;
    const known = newer && namedId(game, newer.plain, kind) === id && newer.side[kind];
    return known ? copy(known) : readSide(folder, game, kind, id);
  };
  return contextOf(game, plain, { boxes: side("boxes"), shadows: side("shadows") });
}

/** Newest first, each as it is stored, and read only when it is asked for. Change none before the last is read. */
function* storedCopies(folder: string, game: GameId, data: Uint8Array): Generator<CardCopy, void> {
  if (game === "colosseum" && data.length !== cardFileSize(game)) {
    throw new Error(
      "This save is damaged: it isn't the size the game writes. Restore a backup from the Saves tab.",
    );
  }
  let newer: SaveContext | undefined;
  for (const { slot, count, plain } of loadableCopies(game, data)) {
    const ctx = withSides(folder, game, plain, newer);
    if (!ctx) continue;
    newer = ctx;
    yield { index: slot, count, ctx };
  }
}

function withRows(one: CardCopy, places = allPlaces(one.ctx)): CardCopy {
  const { ctx } = one;
  for (const spot of places) {
    if (hasVariant(ctx.game, spot.buffer, spot.at)) toRow(bytesAt(ctx, spot), ctx.game);
  }
  return one;
}

function formRowsIn(ctx: SaveContext, places = allPlaces(ctx)): Uint8Array[] {
  const isForm = (species: number) =>
    species >= FIRST_LATER_ROW && isRow(speciesToColosseum(ctx.game, species));
  return places.filter(({ buffer, at }) => isForm(u16(buffer, at))).map((spot) => bytesAt(ctx, spot));
}

/** Fails when the save's file is missing. */
export function cardCopies(folder: string, game: GameId): { data: Uint8Array; copies: CardCopy[] } {
  const data = readWhenFree(join(folder, cardFileName(game)));
  return { data, copies: [...storedCopies(folder, game, data)].map((one) => withRows(one)) };
}

/** The copy that the game would load; null when there is no save's file, or no such copy in it. */
export function newestCopy(folder: string, game: GameId): CardCopy | null {
  const data = contentOf(join(folder, cardFileName(game)));
  const [newest] = data ? storedCopies(folder, game, data) : [];
  return newest ? withRows(newest) : null;
}

export function readCard(folder: string, game: GameId): SaveModel | null {
  const newest = newestCopy(folder, game);
  return newest && modelOf(newest.ctx, newest.count, "card");
}

/** What is wrong with a save that has been written and can't be read, and what helps; null also for no save. */
export function damageOf(folder: string, game: GameId): string | null {
  const data = contentOf(join(folder, cardFileName(game)));
  try {
    if (data) loadedSave(game, data, "Restore a backup from the Saves tab.");
    return null;
  } catch (error) {
    return isRefusal(error) && error.code === "NO_PROGRESS" ? null : asError(error).message;
  }
}

const same = (a: Uint8Array, b: Uint8Array): boolean => Buffer.compare(a, b) === 0;

/** Changes one copy, and leaves it as a save stores it. Gives the side files that it now needs and hasn't got. */
function changeCopy<T>(one: CardCopy, change: (ctx: SaveContext) => T) {
  const { ctx } = one;
  const { game, plain } = ctx;
  const before = copy(plain);
  const sidesBefore = SIDE_KINDS.map((kind) => ctx.side[kind] && copy(ctx.side[kind]));
  const places = allPlaces(ctx);
  // Older games saved forms as their rows; a Pokémon that the change isn't about stays so.
  const savedAsRows = formRowsIn(ctx, places).map((bytes) => keyOf(identityOf(game, bytes)));
  const result = change(withRows(one, places).ctx);
  for (const bytes of formRowsIn(ctx)) {
    if (!savedAsRows.includes(keyOf(identityOf(game, bytes)))) toStored(bytes, game);
  }
  const files = SIDE_KINDS.flatMap((kind, index): CardFile[] => {
    const [data, old] = [ctx.side[kind], sidesBefore[index]];
    if (!data || (old && same(data, old))) return [];
    const id = idOf(data);
    nameId(game, plain, kind, id);
    return [{ name: sideFileName(game, kind, id), data }];
  });
  return { result, files, changed: files.length > 0 || !same(plain, before) };
}

function writeCardFile(folder: string, { name, data }: CardFile): void {
  const file = join(folder, name);
  writeWhole(file, data, { mode: 0o600, temporary: `${file}.${process.pid}.new` });
}

type EditOptions = {
  /**
   * Called once every copy has taken the change, and only when there is something to write. Side files that no copy
   * names any more are removed only after it.
   */
  backUp?: () => unknown;
};

/**
 * Runs a change on every copy that the game could load, newest first, under the card's lock. The newest copy's
 * result is the answer; when that is null, or the change fails on any copy, nothing is written.
 */
export function editCard<T>(
  folder: string,
  game: GameId,
  change: (ctx: SaveContext) => T | null | undefined,
  { backUp }: EditOptions = {},
): Promise<T | null> {
  return holdCard(game, async () => {
    const name = cardFileName(game);
    const data = contentOf(join(folder, name));
    const copies = data ? [...storedCopies(folder, game, data)] : [];
    if (!data || !copies.length) throw new Error("There is no save to change yet.");
    const files = new Map<string, CardFile>();
    let answer: T | null = null;
    for (const one of copies) {
      const { result, files: sideFiles, changed } = changeCopy(one, change);
      answer ??= result ?? null;
      if (answer === null) return null;
      for (const file of sideFiles) files.set(file.name, file);
      if (!changed) continue;
      (game === "xd" ? storePack : storeCopy)(data, one.index, one.ctx.plain);
      files.set(name, { name, data });
    }
    if (!files.delete(name)) return answer;

    await backUp?.();
    // The save goes last: until it does, its copies name the files they had.
    for (const file of [...files.values(), { name, data }]) writeCardFile(folder, file);
    if (backUp)
      removeForgotten(
        folder,
        game,
        copies.map(({ ctx }) => ctx.plain),
      );
    return answer;
  });
}
