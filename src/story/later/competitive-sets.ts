/** The moves that players use most on each species, in one game's numbers. */
import { load, loadTrainerSets } from "../../generations/data-files.ts";
import {
  colosseumMove,
  FIRST_FORM,
  moveFromColosseum,
  moveNumber,
  moveToColosseum,
  numberOfSpecies,
} from "../../generations/numbering.ts";
import type { GenerationSettings } from "../../rules/generations.ts";
import type { CompetitiveSets, DiscStory, Later } from "../story-data.ts";

/** They do damage although their power is 1 or less: SonicBoom, Seismic Toss, Dragon Rage… */
const SET_AMOUNT_MOVES = [49, 69, 82, 101, 149, 162, 283];
/** Self-Destruct, Explosion and Perish Song reach the partner whatever their range. */
const PARTNER_MOVES = [120, 153, 195];
/**
 * The same range as the generations' data and as the disc's own moves give it.
 */
const ALL_AROUND = { range: "RANGE_ALL_ADJACENT", target: 6 };
const FORM_KEYS = 1000;

/** `id` is Colosseum's. */
export const setKey = (id: number, national: number): number =>
  numberOfSpecies(id) >= FIRST_FORM ? FORM_KEYS + id : national;

/**
 * Each species' list alternates moves and levels, in the numbers of `game`. `attack` and `partner`
 * hold the moves that do damage and those that reach the partner.
 */
export function competitiveSets(
  { game, species, moves }: DiscStory,
  later: Pick<Later, "species" | "moves">,
  { battleRules, mechanics }: Pick<GenerationSettings, "battleRules" | "mechanics">,
): CompetitiveSets {
  const split = battleRules >= 7 ? 7 : battleRules >= 5 ? 6 : 4;
  // Without the physical/special split the era is 3 whatever the battle rules. With it, rules 5
  // and 6 both use 6, and anything lower uses 4.
  const era = mechanics.includes("physicalSpecialSplit") ? split : 3;
  const table = loadTrainerSets()[game][era] ?? {};
  const sets: CompetitiveSets = { era, species: {}, attack: [], partner: [] };
  const inGame = (value: number, i: number) =>
    i % 2 ? value : moveFromColosseum(game, colosseumMove(value));
  for (const one of [...species, ...later.species]) {
    const list = table["setKey" in one ? one.setKey : one.national];
    if (list) sets.species[one.id] ??= list.map(inGame);
  }

  // The newest data that isn't later than the rules, so 5 takes generation 4's although its era is
  // 6. Rules below 4 find none, and the disc's target decides the range.
  const generation = [7, 6, 4].find((known) => known <= battleRules);
  const rows = generation ? load(generation).moves : {};
  const note = (id: number, damages: boolean, hitsPartner: boolean): void => {
    if (damages) sets.attack.push(id);
    // For XD `partner` stays empty, so `careful` leaves out nothing there.
    if (hitsPartner && game !== "xd") sets.partner.push(id);
  };
  for (const { id, shadow, power, target } of moves) {
    if (shadow) continue;
    const range = rows[id]?.range;
    const around = range ? range === ALL_AROUND.range : target === ALL_AROUND.target;
    note(id, power > 1 || SET_AMOUNT_MOVES.includes(id), around || PARTNER_MOVES.includes(id));
  }
  for (const { id } of later.moves) {
    const number = moveNumber(moveToColosseum(game, id));
    // A later move that the chosen generation lacks is looked up in generation 7.
    const row = rows[number] ?? load(7).moves[number];
    note(id, (row?.power ?? 0) > 1, row?.range === ALL_AROUND.range);
  }
  return sets;
}
