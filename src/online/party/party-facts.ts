import { attempt } from "../../main/files.ts";
import { log } from "../../main/log.ts";
import { asError } from "../../main/task-error.ts";
import { chosenMechanics, type RoomRules } from "../../rules/formats.ts";
import type { CrossOptions } from "../../rules/rooms/crossplay.ts";
import type { Names } from "../../rules/rooms/members.ts";
import { GENDER, HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import { additions, type GenerationFacts } from "../online-additions.ts";

/** What the checks of a party need from Colosseum's disc. They go on without what can't be read. */

function speciesOf(generation: number, wanted: "genders" | "abilities"): GenerationFacts["species"] {
  try {
    const data = additions.battleData?.();
    return (generation >= 4 ? data?.generations[generation] : data)?.species ?? {};
  } catch (error) {
    log(`Team builder: couldn't read ${wanted} from the disc (${asError(error).message}).`);
    return {};
  }
}

export function genderRatios(generation: number): (species: number) => number {
  const all = speciesOf(generation, "genders");
  return (species) => all[species]?.gender ?? GENDER.none;
}

/** The disc's own names win. Each is looked for only once a sentence needs it: most parties have no problem. */
export function partyNames(): Names {
  const sources = (): GenerationFacts[] => {
    const data = attempt(() => additions.battleData?.());
    return data
      ? [
          data,
          ...Object.values(data.generations)
            .flatMap((later) => later ?? [])
            .reverse(),
        ]
      : [];
  };
  const named = (list: "moves" | "items") => (id: number) =>
    sources()
      .flatMap((source) => source[list])
      .find((one) => one.id === id)?.name;
  return {
    species: (id) =>
      attempt(() => additions.discSpecies?.())?.find((one) => one.id === id)?.name ??
      sources()
        .map(({ species }) => species[id]?.name)
        .find(Boolean),
    move: named("moves"),
    item: named("items"),
  };
}

/** What a room for both games takes under later battle rules. */
export function crossLater(rules: RoomRules): CrossOptions {
  const { battleRules, fairy } = rules;
  const mechanics = chosenMechanics(rules);
  let species: GenerationFacts["species"] | undefined;
  const hasSlot = (wanted: number) => (id: number) => {
    species ??= speciesOf(Math.max(battleRules, 4), "abilities");
    return species[id]?.abilities.some(({ slot }) => slot === wanted) ?? false;
  };
  return {
    later: battleRules >= 4,
    gen6: battleRules >= 6,
    gen7: battleRules === 7,
    fairy,
    gen6Items: mechanics.includes("items"),
    megaItems: mechanics.includes("megaEvolution"),
    zItems: mechanics.includes("zMoves"),
    gen7Items: mechanics.includes("gen7Items"),
    hiddenAbilities: mechanics.includes("hiddenAbilities"),
    secondAbility: hasSlot(1),
    hiddenAbility: hasSlot(HIDDEN_ABILITY),
  };
}
