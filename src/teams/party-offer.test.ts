/*
 * Checks that a party kept from going down to Generation 3 is told exactly which later generations
 * it has something of.
 */
import { expect, test } from "vitest";
import { defaultSet } from "../rules/team-sets.ts";
import { generationProblem } from "./party-offer.ts";

const GARCHOMP = 471;
const GRENINJA = 684;

// Greninja alone names both 5 and 6, which laterIn lists together; move 700 is what adds the 7 in
// the third row.
test.each([
  ["a Generation 4 Pokémon", [defaultSet(GARCHOMP)], "Generation 4 Pokémon"],
  ["Greninja alone", [defaultSet(GRENINJA)], "Generation 5 and 6 Pokémon"],
  [
    "both, and a later move",
    [defaultSet(GARCHOMP), { ...defaultSet(GRENINJA), moves: [700] }],
    "Generation 4, 5, 6 and 7",
  ],
  ["the game's own", [defaultSet(25)], null],
])("a party with %s is told what a Generation 3 party can't have", (_, sets, words) => {
  const problem = generationProblem(sets, 3);
  if (words) expect(problem).toContain(`Take out its ${words}`);
  else expect(problem).toBeNull();
});
