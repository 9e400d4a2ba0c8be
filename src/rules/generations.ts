import { COLOSSEUM_RULES } from "../generations/numbering.ts";
import { changesFrom, choose, get, type MechanicChanges, preset } from "./mechanics.ts";
import { LATER } from "./team-sets.ts";
import { listOf, numberOf, recordOf } from "./values.ts";

/**
 * The later generations whose rules, moves and Pokémon the launcher can add to the game. Named here and not read from
 * their files, so that one unreadable file can't cost the player their choices.
 */
export const LATER_GENERATIONS: readonly number[] = LATER.map(({ generation }) => generation);

export type GenerationSettings = {
  battleRules: number;
  /** The generations whose Pokémon are added, ascending. */
  generationPokemon: number[];
  /** The mechanics that are on. */
  mechanics: string[];
  /** How they differ from the preset of the rules. */
  mechanicChanges: MechanicChanges;
  /** The generation whose level-up moves the game's own Pokémon learn. */
  learnsets: "auto" | number;
  fairyType: boolean;
};

/** The later generations' settings as every reader sees them, whatever was saved or sent. */
export function normalize(given: unknown): GenerationSettings {
  const input = recordOf(given);
  const asked = numberOf(input.battleRules);
  const battleRules = LATER_GENERATIONS.includes(asked) ? asked : COLOSSEUM_RULES;
  const added = listOf(input.generationPokemon).map(numberOf);

  const saved = Object.entries(recordOf(input.mechanicChanges));
  const changes = new Map(saved.filter(([id, on]) => get(id) && typeof on === "boolean"));
  // The Fairy switch is older than the list of mechanics; turned off, it never took the type from rules that have it.
  if (input.fairyType === true && !changes.has("gen6Types") && !preset(battleRules).includes("gen6Types"))
    changes.set("gen6Types", true);
  const mechanics = choose(battleRules, Object.fromEntries(changes));

  const learnsets = numberOf(input.learnsets);
  return {
    battleRules,
    generationPokemon: LATER_GENERATIONS.filter((generation) => added.includes(generation)),
    mechanics,
    mechanicChanges: changesFrom(battleRules, mechanics),
    learnsets: [COLOSSEUM_RULES, ...LATER_GENERATIONS].includes(learnsets) ? learnsets : "auto",
    fairyType: mechanics.includes("gen6Types"),
  };
}

/** The generations whose Pokémon a generation's rules play online and in the team builder. */
export const pokemonGenerations = (upTo: number): number[] =>
  LATER_GENERATIONS.filter((generation) => generation <= upTo);

/** The generation whose level-up moves Pokémon learn. */
export function learnsetGeneration({
  learnsets,
  battleRules,
  generationPokemon,
}: GenerationSettings): number {
  if (learnsets !== "auto") return learnsets;
  return battleRules >= 6 ? battleRules : Math.max(COLOSSEUM_RULES, ...generationPokemon);
}
