import type { ListedPokemon } from "../battle-data/shapes.ts";
import { nationalOf } from "./set/editing.ts";

type Searchable = { pokemon: ListedPokemon; words: string; number: string; types: string[] };
type Found = { found: ListedPokemon[]; best: number };

let kept: { all: readonly ListedPokemon[]; index: Searchable[]; search?: string; result?: Found } | null =
  null;

const searchable = (pokemon: ListedPokemon): Searchable => ({
  pokemon,
  words: `${[pokemon.name, ...pokemon.abilities].join("\n").toLowerCase()}\n`,
  number: String(nationalOf(pokemon)),
  types: pokemon.types.map((type) => type.toLowerCase()),
});

function searchIn(index: readonly Searchable[], search: string): Found {
  const wanted = search.replace(/^#?0*/, "");
  const matches = index.filter(
    ({ words, number, types }) => words.includes(search) || number === wanted || types.includes(search),
  );
  const spelled = matches.findIndex(({ words }) => words.startsWith(`${search}\n`));
  return { found: matches.map(({ pokemon }) => pokemon), best: Math.max(0, spelled) };
}

/**
 * By a part of its name or of an ability, by its number, or by a type. The `best` is the first, unless another's name
 * is spelled out whole: "Mew" is Mew, though Mewtwo stands before it.
 */
export function findSpecies(all: readonly ListedPokemon[], text: string): Found {
  const search = text.trim().toLowerCase();
  if (kept?.all !== all) kept = { all, index: all.map(searchable) };
  if (kept.search !== search || !kept.result) {
    kept.search = search;
    kept.result = searchIn(kept.index, search);
  }
  return kept.result;
}
