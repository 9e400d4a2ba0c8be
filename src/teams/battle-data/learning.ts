/** The ways by which a species comes by its moves. */
import { type Learnset, MOVE_LISTS } from "../../generations/data-types.ts";
import { withEarlierForms } from "../../generations/lookups.ts";
import { colosseumMove } from "../../generations/numbering.ts";
import type { Learned } from "./offers.ts";

export const EARLIER_FORM = "Earlier form";
export const WAYS = {
  tm: "TM",
  tutor: "Tutor",
  egg: "Egg",
  event: "Event",
  sketch: "Sketch",
  earlier: "Earlier game",
} as const;

export const atLevel = (level: number): string => `Lv. ${level}`;

/** An entry of a learnsets file, in the game's numbers. */
export function generationMoves(entry: Learnset = {}): Learned[] {
  return [
    ...(entry.levelUp ?? []).map(([level, move]): Learned => [colosseumMove(move), atLevel(level)]),
    ...MOVE_LISTS.flatMap((list) =>
      (entry[list] ?? []).map((move): Learned => [colosseumMove(move), WAYS[list]]),
    ),
  ];
}

/** A way names the generation it comes from only once. */
export const fromGeneration = (learned: readonly Learned[], generation: number): Learned[] =>
  learned.map(([move, how]) => [
    move,
    how.endsWith(")") || how === WAYS.earlier ? how : `${how} (Gen ${generation})`,
  ]);

/** A species' own moves, then those of its earlier forms; each move by the first way found. */
export function learnsetOf(
  species: number,
  parents: ReadonlyMap<number, number>,
  ownMoves: (species: number) => readonly Learned[],
): Learned[] {
  const found = new Map<number, string>();
  for (const [stage, form] of withEarlierForms(parents, species).entries()) {
    for (const [move, how] of ownMoves(form))
      if (!found.has(move)) found.set(move, stage ? EARLIER_FORM : how);
  }
  return [...found];
}
