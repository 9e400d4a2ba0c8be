import { chosenMechanics, normalize as normalizeRules } from "../formats.ts";
import { type GenerationSettings, normalize, pokemonGenerations } from "../generations.ts";
import { changesFrom } from "../mechanics.ts";

/**
 * What both games of a room are built with. The Fairy switch goes in as a mechanic: a false `fairyType` alone would
 * leave the type on under rules that bring it.
 */
export function roomSettings(rules: unknown): GenerationSettings {
  const { battleRules } = normalizeRules(rules);
  return normalize({
    battleRules,
    generationPokemon: pokemonGenerations(battleRules),
    mechanicChanges: changesFrom(battleRules, chosenMechanics(rules)),
  });
}
