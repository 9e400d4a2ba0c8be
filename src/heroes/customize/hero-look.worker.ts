/*
 * Runs in the reader thread and answers its questions about heroes and trainers. The model and
 * clip operations share one kept reader, so its remembered files last from request to request
 * until the disc or game changes. The index of HD images is kept apart, as it depends on the
 * folders alone.
 */
import { answerWith } from "../../main/workers/answer.ts";
import { indexFolders } from "../../port/textures/texture-names.ts";
import type { GameId } from "../../settings/games.ts";
import { setImported } from "../catalogue/catalogue.ts";
import type { ModelKind } from "../catalogue/hero-record.ts";
import type { TextureIndex } from "../colours/hd-images.ts";
import { createReader, type HeroReader } from "./hero-reader.ts";
import { readTrainer } from "./model-files.ts";

/** Where heroes come from. */
export type Sources = { rom: string; game: GameId; userData: string; imported: unknown[] };

let kept: { rom: string; game: GameId; reader: HeroReader } | undefined;
let images: { key: string; index: TextureIndex } | undefined;

function readerOf({ rom, game, userData, imported }: Sources): HeroReader {
  // Done on every request, even when the reader is kept: characters can come and go while disc and
  // game stay the same.
  setImported(imported);
  if (kept?.rom !== rom || kept.game !== game)
    kept = { rom, game, reader: createReader(rom, game, userData) };
  return kept.reader;
}

function indexOf(folders: string[]): TextureIndex {
  // The order of the folders counts: the same ones in another order are indexed again.
  const key = folders.join("\n");
  if (images?.key !== key) images = { key, index: indexFolders(folders) };
  return images.index;
}

const operations = {
  model: (sources: Sources, id: string, kind: ModelKind, folders: string[]) =>
    readerOf(sources).hero(id, kind, indexOf(folders)),
  clip: (sources: Sources, id: string, motion: string, wesMoves: boolean) =>
    readerOf(sources).clip(id, motion, { wesMoves }),
  trainer: readTrainer,
};
export type ReaderOperations = typeof operations;

answerWith(operations);
