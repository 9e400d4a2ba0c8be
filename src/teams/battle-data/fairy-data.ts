/** What the Fairy type adds to a party whose generation doesn't have it. */
import { load, loadFairy } from "../../generations/data-files.ts";
import { numbersIn, parentsIn } from "../../generations/lookups.ts";
import { colosseumMove, FIRST_GEN7, gameSpecies } from "../../generations/numbering.ts";
import { config } from "../../main/preferences.ts";
import { withFairyType } from "../../packs/playable-settings.ts";
import { normalize } from "../../rules/generations.ts";
import { battleMove } from "./later-offer.ts";
import { fromGeneration, generationMoves, learnsetOf } from "./learning.ts";
import type { FairyData } from "./offers.ts";

/**
 * Both the file that `parentsIn` reads and the "(Gen 6)" put behind each way of learning come from
 * this one number.
 */
const FAIRY_GENERATION = 6;

/** Whether the settings ask for it and the installed game can play it. */
export const fairyIsOn = (): boolean => normalize(withFairyType(config.settings)).fairyType;

export function fairyData(): FairyData {
  const fairy = loadFairy();
  const parents = parentsIn(load(FAIRY_GENERATION));
  // Level-up moves are kept apart from the other lists, so the two are joined into one entry
  // first. A species with neither gives an empty list, not an error. "Lv. 20" comes out as "Lv. 20
  // (Gen 6)".
  const ownMoves = (national: number) =>
    fromGeneration(
      generationMoves({ ...fairy.learnsets[national], levelUp: fairy.levelUp[national] }),
      FAIRY_GENERATION,
    );
  // `learnsetOf` asks `ownMoves` for the earlier forms too, so a species can be listed for its
  // parent's moves alone. Those that end up with no move are dropped.
  const learnsets = numbersIn([1, FIRST_GEN7 - 1])
    .map((national) => [gameSpecies(national), learnsetOf(national, parents, ownMoves)] as const)
    .filter(([, learnset]) => learnset.length);
  // Object keys are strings, hence the `Number` before a key serves as a move's number.
  return {
    moves: Object.entries(fairy.newMoves).map(([number, entry]) =>
      battleMove(colosseumMove(Number(number)), entry),
    ),
    retyped: Object.keys(fairy.moves).map(Number),
    learnsets: Object.fromEntries(learnsets),
  };
}

export const fairyBattleData = (): FairyData | null => (fairyIsOn() ? fairyData() : null);
