/*
 * Looks up a species and walks its evolutions both ways to find the family, the branch and the
 * share of growth that a creature's genes are drawn from.
 */
import { Dex, type Species } from "@pkmn/dex";
import { allSpecies } from "../facts/facts.ts";
import type { Kin } from "./genes.ts";

let known: Map<number, Species> | undefined;

function speciesNumbered(national: number): Species {
  // Other formes share a number with the usual one and would replace it in the map.
  known ??= new Map(
    Dex.forGen(7)
      .species.all()
      .filter(({ forme }) => !forme)
      .map((one) => [one.num, one]),
  );
  const species = known.get(national);
  if (!species) throw new Error(`There is no species ${national}.`);
  return species;
}

const named = (name: string): Species => Dex.forGen(7).species.get(name);
/**
 * Counts the longest way onward, leaving out later generations.
 */
const stagesAfter = ({ evos = [] }: Species): number =>
  Math.max(
    0,
    ...evos
      .map(named)
      .filter(({ gen }) => gen <= 7)
      .map((next) => 1 + stagesAfter(next)),
  );

/** What a creature's looks follow from: its types, its family and how far it has grown. Form 0 is its usual one. */
export function kinOf(national: number, form = 0, types?: readonly string[]): Kin {
  const species = speciesNumbered(national);
  const line = [species];
  while (line[0]!.prevo) line.unshift(named(line[0]!.prevo));
  const last = line.length - 1 + stagesAfter(species);
  // Without relatives, strength stands in for growth.
  const alone = species.bst >= 570 ? 1.2 : 0.55;
  // The middle of three stages gets 1/2; the last of two gets 0.85.
  return {
    national,
    form,
    family: line[0]!.num,
    branch: line.reduce((sum, one, i) => sum + Math.max(0, line[i - 1]?.evos?.indexOf(one.name) ?? 0), 0),
    familyTypes: line[0]!.types,
    types: types ?? allSpecies()[national - 1]?.types ?? species.types,
    growth: last ? ((line.length - 1) / last) * (last > 1 ? 1 : 0.85) : alone,
  };
}
