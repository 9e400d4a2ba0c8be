/** Questions to the later generations' data. */
import { load } from "./data-files.ts";
import type { Generation, GenerationFile, MoveCategory, NumberRange } from "./data-types.ts";
import { FIRST_FORM, FIRST_NEW_MOVE, generationOf } from "./numbering.ts";

export const numbersIn = ([first, last]: NumberRange): number[] =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index);

/** The ids of the mechanics that a generation's own rules have. */
export function mechanicList({ mechanics }: Pick<GenerationFile, "mechanics">): string[] {
  if (Array.isArray(mechanics)) return [...mechanics];
  return Object.entries(mechanics).flatMap(([id, on]) => (on === true ? [id] : []));
}

/** The Pokémon and then the forms that a generation brings. */
export function broughtNumbers(data: GenerationFile): number[] {
  const forms = data.gen7Forms ?? data.forms;
  return [...numbersIn(data.newSpecies), ...(forms ? numbersIn(forms) : [])].filter(
    (number) => data.species[number],
  );
}

/** The categories of the game's own moves; none where the generation goes by a move's type. */
export function moveCategories(generation: number): Record<number, MoveCategory> {
  const data = load(generation);
  if (!mechanicList(data).includes("physicalSpecialSplit")) return {};
  const own = Object.entries(data.moves).filter(([number]) => Number(number) < FIRST_NEW_MOVE);
  return Object.fromEntries(own.map(([number, move]) => [number, move.category]));
}

/** The generation file that holds a form; null for any other number. */
export const formFile = (number: number): Generation | null =>
  number >= FIRST_FORM ? load(generationOf(number)) : null;

/** For each species that another evolves into, the lowest-numbered such other. */
export function parentsIn(data: Pick<GenerationFile, "species">): Map<number, number> {
  const parents = new Map<number, number>();
  for (const [number, { evolutions }] of Object.entries(data.species)) {
    for (const { into } of evolutions) if (!parents.has(into)) parents.set(into, Number(number));
  }
  return parents;
}

/** A species, its parent and its parent's parent, as far as it has them. */
export function withEarlierForms(parents: ReadonlyMap<number, number>, number: number): number[] {
  const parent = parents.get(number);
  return [number, parent, parent && parents.get(parent)].filter((stage) => stage !== undefined);
}
