import { GROWTH_RATES } from "../../src/generations/data-types.ts";
import type { EditTables } from "../../src/saves/editor/edit-values.ts";
import { allMoves, allSpecies, itemsOf } from "../creatures/facts/facts.ts";

/** The discs' own Pokémon, moves and held items as the editor is given them; with `hidden`, each has a hidden ability. */
export function editTables(hidden = false): EditTables {
  return {
    species(id) {
      const found = allSpecies().find((species) => species.id === id);
      if (!found) return null;
      const abilitySlots = [...found.abilities.keys(), ...(hidden ? [2] : [])];
      return { ...found, growthRate: GROWTH_RATES[found.growth]!, abilitySlots };
    },
    move: (id) => allMoves()[id - 1],
    hasItem: (id) => itemsOf("colosseum").some((item) => item.id === id && item.held),
  };
}
