import { normalize, type RoomRules } from "../formats.ts";
import { banProblems } from "./bans.ts";
import { generationProblems } from "./generation-problems.ts";
import { legalityProblems } from "./legality.ts";
import { filledSlots, type Member, member, type Names, type Naming, naming } from "./members.ts";
import { smogonProblems } from "./smogon-bans.ts";

function* allProblems(rules: RoomRules, party: readonly Member[], name: Naming): Generator<string> {
  if (party.length < rules.size)
    yield `This room plays ${rules.size} Pokémon each: your party has ${party.length}.`;
  yield* generationProblems(rules, party, name);
  if (rules.format === "casual") return;
  yield* banProblems(rules, party, name);
  if (rules.smogonBans) yield* smogonProblems(party, name);
  if (rules.legal) yield* legalityProblems(rules, party, name);
}

/**
 * Why a party can't play under a room's rules, each sentence once; empty when it can. `party` has the species by
 * slot, and `members` the wire members by the same slots where there are any. Brings the learnset tables with it.
 */
export function problems(rules: unknown, party: unknown, members?: unknown, names?: Names | null): string[] {
  const present = filledSlots(party, members).map(({ species, wire }) => member(species, wire));
  return [...new Set(allProblems(normalize(rules), present, naming(names)))];
}
