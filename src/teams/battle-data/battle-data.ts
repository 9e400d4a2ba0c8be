/** The one reader of battle data in the main process. */
import { imageStamp } from "../../formats/disc/image-file.ts";
import { givingWay, type Steps } from "../../main/tasks/give-way.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { packTables } from "../../packs/tables.ts";
import { LATER_GENERATIONS } from "../../rules/generations.ts";
import { discOffer, readOfferFiles } from "./disc-offer.ts";
import { laterGeneration } from "./later-offer.ts";
import type { BattleData, LaterOffer } from "./offers.ts";

function* readBattleData(rom: string): Steps<BattleData> {
  const files = readOfferFiles(rom);
  yield;
  const disc = yield* discOffer(files);
  // Later generations are made from Colosseum's tables.
  if (files.xd) return { ...disc, generations: {} };
  yield;
  const tables = packTables(rom);
  const generations: Record<number, LaterOffer> = {};
  let before: LaterOffer | undefined;
  for (const generation of LATER_GENERATIONS) {
    yield;
    before = yield* laterGeneration(generation, { disc, tables, before });
    generations[generation] = before;
  }
  return { ...disc, generations };
}

/** All who ask for one disc share its reading, and each takes it further. */
type Reading = { stamp: string; steps: Steps<BattleData>; data?: BattleData; failure?: Error };

let kept: Reading | null = null;

function readingOf(rom: string): Reading {
  const stamp = imageStamp(rom);
  if (kept?.stamp !== stamp || kept.failure) kept = { stamp, steps: readBattleData(rom) };
  return kept;
}

function takeStep(reading: Reading): void {
  if (reading.failure) throw reading.failure;
  try {
    const step = reading.steps.next();
    if (step.done) reading.data = step.value;
  } catch (error) {
    reading.failure = asError(error);
    throw error;
  }
}

/** `rom` is the disc of `partyDisc()`. Everyone gets the same record: copy what is to be changed. */
export async function loadBattleData(rom: string): Promise<BattleData> {
  const reading = readingOf(rom);
  const giveWay = givingWay();
  while (!reading.data) {
    takeStep(reading);
    await giveWay();
  }
  return reading.data;
}

/** For those who can't wait. The first reading holds the main process for about a second. */
export function battleData(rom: string): BattleData {
  const reading = readingOf(rom);
  while (!reading.data) takeStep(reading);
  return reading.data;
}
