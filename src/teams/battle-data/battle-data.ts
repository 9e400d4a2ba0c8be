/** The one reader of battle data in the main process. */
import { imageStamp } from "../../formats/disc/image-file.ts";
import { packTables } from "../../packs/tables.ts";
import { LATER_GENERATIONS } from "../../rules/generations.ts";
import { readDiscOffer } from "./disc-offer.ts";
import { laterGeneration } from "./later-offer.ts";
import type { BattleData, LaterOffer } from "./shapes.ts";

function readBattleData(rom: string): BattleData {
  const disc = readDiscOffer(rom);
  const tables = packTables(rom);
  const generations: Record<number, LaterOffer> = {};
  let before: LaterOffer | undefined;
  for (const { generation } of LATER_GENERATIONS) {
    before = laterGeneration(generation, { disc, tables, before });
    generations[generation] = before;
  }
  return { ...disc, generations };
}

let kept: { stamp: string; data: BattleData } | null = null;

/** `rom` is Colosseum's disc (`teamDisc()`). Everyone gets the same record: copy what is to be changed. */
export function battleData(rom: string): BattleData {
  const stamp = imageStamp(rom);
  if (kept?.stamp !== stamp) kept = { stamp, data: readBattleData(rom) };
  return kept.data;
}
