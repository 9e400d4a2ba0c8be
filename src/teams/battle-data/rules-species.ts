/*
 * Finds a species' facts by asking the disc's data and the later offers in an order set by the
 * battle rules and by what the receiving game takes. The first that has the species answers, and
 * null means that none does. Generation 3 stands for the disc's data, which is `battle` itself.
 */
import { speciesGeneration } from "../../rules/team-sets.ts";
import type { BattleData, SpeciesFacts } from "./offers.ts";

/** What a game's save takes, as trades have it. */
type Receiver = Partial<Record<"laterMoves" | "gen6Moves" | "gen7Moves" | "hiddenAbilities", boolean>>;

function generationsToAsk(rules: number, takes: Receiver, id: number): number[] {
  const seventh = rules >= 7 || takes.gen7Moves;
  if (speciesGeneration(id) === 7) return [7];
  if (speciesGeneration(id) === 6) return seventh ? [7, 6] : [6];
  if (seventh) return [7, 6, 4, 3];
  if (rules >= 6 || takes.gen6Moves || takes.hiddenAbilities) return [6, 4, 3];
  // With rules 3 and no later moves taken, the order is 3, 4, 6, so the disc's entry wins where
  // there is one.
  return rules >= 4 || takes.laterMoves ? [4, 3, 6] : [3, 4, 6];
}

/** A species' entry as the player's settings play it. */
export function rulesSpecies(
  battle: BattleData,
  rules: number,
  receiver: Receiver | null,
  id: number,
): SpeciesFacts | null {
  const entries = generationsToAsk(rules, receiver ?? {}, id).map(
    (generation) => (generation === 3 ? battle : battle.generations[generation])?.species[id],
  );
  return entries.find(Boolean) ?? null;
}
