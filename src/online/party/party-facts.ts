import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { discList } from "../../pokedex/disc/kept-disc.ts";
import { partyDisc } from "../../port/team-disc.ts";
import { chosenMechanics, type RoomRules } from "../../rules/formats.ts";
import type { CrossOptions } from "../../rules/rooms/crossplay.ts";
import type { Names } from "../../rules/rooms/members.ts";
import { GENDER, HIDDEN_ABILITY, validSpecies } from "../../rules/team-sets.ts";
import { allFields } from "../../settings/game-fields.ts";
import { loadBattleData } from "../../teams/battle-data/battle-data.ts";
import { generationDex } from "../../teams/battle-data/generation-dex.ts";
import { laterNames } from "../../teams/battle-data/later-offer.ts";
import {
  type BattleData,
  type LaterNames,
  laterOffers,
  type Named,
  type Offer,
  type SpeciesFacts,
} from "../../teams/battle-data/offers.ts";

/** What the checks of a party need from the player's discs. They go on without what can't be read. */

type Facts = {
  discs: string;
  data?: BattleData;
  /** As the Pokédex names them. */
  species: readonly { id: number; name: string }[];
};

let facts: Facts | null = null;

/** Either may be the one that is read. */
const discs = (): string =>
  Object.values(allFields(config))
    .map((fields) => fields?.rom)
    .join("\n");

export const partyFactsAreRead = (): boolean => facts?.discs === discs();

/** Comes before a party is checked. Never fails, and is quick from the second time on. */
export async function readPartyFacts(): Promise<void> {
  const read: Facts = { discs: discs(), species: [] };
  try {
    const disc = partyDisc();
    read.data = await loadBattleData(disc);
    // XD's list ends with two whose numbers are other Pokémon's in a party.
    read.species = (await discList(disc)).filter(({ id }) => validSpecies(id));
    const latest = laterOffers(read.data).at(-1);
    // A form as the page calls it, which checks the same party.
    if (latest) read.species = [...read.species, ...(await generationDex(disc, latest.generation))];
  } catch (error) {
    if (!read.data)
      log(`Team builder: couldn't read genders and abilities from the disc (${asError(error).message}).`);
  }
  facts = read;
}

const speciesOf = (generation: number): Offer["species"] | undefined =>
  (generation >= 4 ? facts?.data?.generations[generation] : facts?.data)?.species;

export function genderRatios(generation: number): (species: number) => number {
  const all = speciesOf(generation);
  return (species) => all?.[species]?.gender ?? GENDER.none;
}

/** The disc's own names win. Each is looked for only once a sentence needs it: most parties have no problem. */
export function partyNames(): Names {
  const sources = (): Offer<SpeciesFacts & { name?: string }>[] => {
    const data = facts?.data;
    return data ? [data, ...laterOffers(data).reverse()] : [];
  };
  // XD alone has none of the later generations' own.
  let names: LaterNames | undefined;
  const later = (list: keyof LaterNames, id: number) => {
    names ??= laterNames();
    return names[list].find((one) => one.id === id)?.name;
  };
  const named = (list: "moves" | "items") => (id: number) =>
    sources()
      .flatMap((source): Named[] => source[list])
      .find((one) => one.id === id)?.name ?? later(list, id);
  return {
    species: (id) =>
      facts?.species.find((one) => one.id === id)?.name ??
      sources()
        .map(({ species }) => species[id]?.name)
        .find(Boolean) ??
      later("species", id),
    move: named("moves"),
    item: named("items"),
  };
}

/** What a room for both games takes beside the games' own, if its rules bring anything. */
export function crossLater(rules: RoomRules): CrossOptions | undefined {
  const { battleRules, fairy } = rules;
  if (battleRules < 4 && !fairy) return undefined;
  const mechanics = chosenMechanics(rules);
  // Only what was read can say that a Pokémon has no such ability.
  const species = speciesOf(Math.max(battleRules, 4));
  const hasSlot = (wanted: number) => (id: number) =>
    !species || (species[id]?.abilities.some(({ slot }) => slot === wanted) ?? false);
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
