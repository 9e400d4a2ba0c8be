import { searchKey } from "../../rules/search-key.ts";
import type { ListedPokemon } from "../battle-data/offers.ts";
import type { Pickable } from "../party-offer.ts";
import { nationalOf } from "./set/editing.ts";

/** `words` begin with its name. */
type Searchable = { pokemon: ListedPokemon; words: string[]; number: string; types: string[] };
type Found = { found: ListedPokemon[]; best: number };

let kept: { all: readonly Pickable[]; index: Searchable[]; search?: string; result?: Found } | null = null;

const searchable = (pokemon: Pickable): Searchable => ({
  pokemon,
  words: [pokemon.name, pokemon.formName ?? "", ...pokemon.abilities].map(searchKey),
  number: String(nationalOf(pokemon)),
  types: pokemon.types.map(searchKey),
});

function searchIn(index: readonly Searchable[], typed: string): Found {
  const search = searchKey(typed);
  const wanted = search.replace(/^0+/, "");
  const matches = index.filter(({ words, number, types }) =>
    search
      ? words.some((word) => word.includes(search)) || number === wanted || types.includes(search)
      : !typed,
  );
  const spelled = matches.findIndex(({ words }) => words[0] === search);
  return { found: matches.map(({ pokemon }) => pokemon), best: Math.max(0, spelled) };
}

/**
 * By a part of its name or of an ability, by its number, or by a type. The `best` is the first, unless another's name
 * is spelled out whole: "Mew" is Mew, though Mewtwo stands before it.
 */
export function findSpecies(all: readonly Pickable[], text: string): Found {
  const search = text.trim();
  if (kept?.all !== all) kept = { all, index: all.map(searchable) };
  if (kept.search !== search || !kept.result) {
    kept.search = search;
    kept.result = searchIn(kept.index, search);
  }
  return kept.result;
}
