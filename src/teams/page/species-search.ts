import type { ListedPokemon } from "../battle-data/shapes.ts";
import { nationalOf } from "./set/editing.ts";

/** By a part of its name or of an ability, by its number, or by a type. */
export function findSpecies<Entry extends ListedPokemon>(all: readonly Entry[], text: string): Entry[] {
  const search = text.trim().toLowerCase();
  const number = search.replace(/^#?0*/, "");
  return all.filter(
    (pokemon) =>
      pokemon.name.toLowerCase().includes(search) ||
      String(nationalOf(pokemon)) === number ||
      pokemon.types.some((type) => type.toLowerCase() === search) ||
      pokemon.abilities.some((ability) => ability.toLowerCase().includes(search)),
  );
}
