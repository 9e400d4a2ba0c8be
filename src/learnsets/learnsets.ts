/** What a species could know in each generation, without a disc or a file: the page and the room server ask too. */
import type { LearnsetTable } from "./learnset-table.ts";
import { gen3Learnsets } from "./tables/gen3-learnsets.ts";
import { gen4Learnsets } from "./tables/gen4-learnsets.ts";
import { gen6Learnsets } from "./tables/gen6-learnsets.ts";
import { gen7Learnsets } from "./tables/gen7-learnsets.ts";

export { fairyLearnsets } from "./tables/fairy-learnsets.ts";

/** The table that a generation's battle rules go by. */
export function learnsetsOf(battleRules: number): LearnsetTable {
  if (battleRules >= 7) return gen7Learnsets;
  if (battleRules >= 6) return gen6Learnsets;
  return battleRules >= 4 ? gen4Learnsets : gen3Learnsets;
}

/** Rules before the sixth generation's that turn hidden abilities on take the sixth's. */
export const hasHidden = (battleRules: number, species: number): boolean =>
  learnsetsOf(Math.max(battleRules, 6)).hasHidden(species);
