import { join } from "node:path";
import { dataView, u8, u32 } from "../../formats/bytes.ts";
import { fileState } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import type { GameId } from "../../settings/games.ts";
import { normalizeSeed, PARTS, type Run } from "../../settings/randomizer.ts";
import { cardFileName } from "../files/card-files.ts";
import { stampAt } from "../files/xd-save.ts";
import { COLOSSEUM, XD } from "../layouts.ts";
import { checkWord } from "./check-word.ts";
import { loadedPlain } from "./loaded-plain.ts";

/** The record in a save that says which randomizer run it plays. Without one it is the normal game. */

const STAMP = COLOSSEUM.save.runStamp;
const STAMP_SIZE = 0x20;
/** Where the game's own half begins: the starters that the player chose. */
const CHOSEN = 0x10;
const STAMP_MAGIC = 0x43524e44;
const STAMP_VERSION = 1;
const AT = { version: 4, optionsLow: 5, generations: 6, optionsHigh: 7, seed: 8, check: 12 };
const CHECK_SEED = 0x52554e31;
const ALL_GENERATIONS = 0x7f;

/** Over the seed and the three bytes after the version. */
const checkOf = (plain: Uint8Array, at: number): number =>
  checkWord(CHECK_SEED, [u32(plain, at + AT.seed), u32(plain, at + AT.version) & 0xffffff]);

export const runStampAt = (game: GameId, plain: Uint8Array): number =>
  game === "xd" ? stampAt(plain) + XD.save.runStamp : STAMP;

export function runOf(plain: Uint8Array, at: number = STAMP): Run | null {
  if (!(at >= 0 && at + CHOSEN <= plain.length)) return null;
  if (u32(plain, at) !== STAMP_MAGIC || u8(plain, at + AT.version) !== STAMP_VERSION) return null;
  if (u32(plain, at + AT.check) !== checkOf(plain, at)) return null;
  return {
    seed: normalizeSeed(u32(plain, at + AT.seed).toString(16)),
    options: u8(plain, at + AT.optionsLow) + 256 * u8(plain, at + AT.optionsHigh),
    generations: u8(plain, at + AT.generations),
  };
}

/** Null, or a run that changes nothing, makes the save the normal game. */
export function writeStamp(plain: Uint8Array, at: number, run: Run | null): void {
  if (!(at >= 0 && at + STAMP_SIZE <= plain.length)) {
    throw new Error("Save buffer is too small for the randomizer stamp.");
  }
  plain.fill(0, at, at + CHOSEN);
  const seed = normalizeSeed(run?.seed);
  if (!run || !seed || !(run.options & PARTS) || !(run.generations & ALL_GENERATIONS)) return;
  const data = dataView(plain);
  data.setUint32(at, STAMP_MAGIC);
  plain.set([STAMP_VERSION, run.options, run.generations, run.options >> 8], at + AT.version);
  data.setUint32(at + AT.seed, Number.parseInt(seed, 16));
  data.setUint32(at + AT.check, checkOf(plain, at));
}

export type SaveSummary = { exists: boolean; run: Run | null };

export function readSave(folder: string, game: GameId = "colosseum"): SaveSummary {
  const plain = loadedPlain(folder, game);
  return { exists: plain !== null, run: plain && runOf(plain, runStampAt(game, plain)) };
}

/** `readSave` that reads again only once the save's file has changed. */
export function createSaveReader() {
  let known: { key: string; summary: SaveSummary } | null = null;
  const reader = (folder: string, game: GameId = "colosseum"): SaveSummary => {
    const key = `${game}:${folder}:${fileState(join(folder, cardFileName(game)))}`;
    if (known?.key !== key) known = { key, summary: readSave(folder, game) };
    return known.summary;
  };
  const invalidate = (): void => {
    known = null;
  };
  return Object.assign(reader, { invalidate });
}

/** The launcher's one reader. */
export const saveRun = createSaveReader();

/** Where the game tells what the run of the save that it last loaded changed. */
export const spoilerFile = (game: GameId): string =>
  join(dataFolder(), game === "colosseum" ? "randomizer-spoiler.txt" : `randomizer-spoiler-${game}.txt`);

export const isRun = (folder: string, game: GameId): boolean => saveRun(folder, game).run !== null;
