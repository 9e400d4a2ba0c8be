/** Whether each Pokémon is one that could be had in the generation of a room's battle rules. */
import { fairyLearnsets, learnsetsOf } from "../../learnsets/learnsets.ts";
import type { RoomRules } from "../formats.ts";
import { type Member, type Naming, trainingProblems, validBall } from "./members.ts";
import { fairyMove, gen6Move, gen7Move, holdable, laterItem, laterMove, ownMove } from "./ranges.ts";

const GENERATION_WORDS: Readonly<Record<number, string>> = {
  3: "third",
  4: "fourth",
  6: "sixth",
  7: "seventh",
};

/** Whether the rules have a move; undefined for a number that is no Pokémon's move under any. */
function rulesHave(move: number, { battleRules, fairy }: RoomRules): boolean | undefined {
  if (ownMove(move)) return true;
  if (fairyMove(move)) return fairy;
  if (laterMove(move)) return battleRules >= 4;
  if (gen6Move(move)) return battleRules >= 6;
  return gen7Move(move) ? battleRules >= 7 : undefined;
}

function* moveProblems(
  rules: RoomRules,
  species: number,
  moves: readonly number[],
  name: Naming,
): Generator<string> {
  const who = name.species(species);
  for (const [slot, move] of moves.entries()) {
    const had = rulesHave(move, rules);
    if (had === undefined) yield `${who} knows a move this game doesn't have as a Pokémon's own (#${move}).`;
    // A later generation's move has been refused as such already.
    if (!had) continue;
    const table = fairyMove(move) && rules.battleRules < 6 ? fairyLearnsets : learnsetsOf(rules.battleRules);
    if (moves.indexOf(move) < slot) yield `${who} knows ${name.move(move)} twice.`;
    else if (!table.learns(species, move)) {
      const where = fairyMove(move)
        ? "generation 6"
        : `the ${GENERATION_WORDS[rules.battleRules]} generation`;
      yield `${who} can't learn ${name.move(move)} in ${where}.`;
    }
  }
}

export function* legalityProblems(
  rules: RoomRules,
  party: readonly Member[],
  name: Naming,
): Generator<string> {
  for (const { species, item, wire } of party) {
    if (!wire) continue;
    const who = name.species(species);
    yield* moveProblems(rules, species, wire.moves, name);
    if (item !== 0 && !holdable(item) && !laterItem(item))
      yield `${who} holds ${name.item(item)}, which a Pokémon can't hold.`;
    yield* trainingProblems(who, wire, rules.battleRules >= 6 ? 252 : 255);
    if (!validBall(wire.ball)) yield `${who} is in a ball the game doesn't have.`;
  }
}
