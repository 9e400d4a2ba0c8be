/** How the game's own Pokémon change with a later generation. */
import { load } from "../../generations/data-files.ts";
import {
  type Generation,
  type LevelMove,
  type SpeciesEntry,
  STAT_KEYS,
} from "../../generations/data-types.ts";
import { OWN_LAST } from "../../generations/numbering.ts";
import { LATER_ITEMS } from "../evolution-ways.ts";
import type { GenerationSettings } from "../generations.ts";
import { type EvolutionWay, evolutionOf, intoOf, type UsableMove } from "./evolutions.ts";
import { type GameTables, ownEntries, rowBaseExp, rowStats } from "./game-tables.ts";
import { levelUpMoves } from "./species-spec.ts";

export type OwnSpecies = {
  id: number;
  national: number;
  /** By the game's move numbers. */
  levelUp: readonly LevelMove[];
  /** Those that go after the row's own. */
  evolutions: readonly EvolutionWay[];
};

/** The game's own Feebas evolves by Beauty, which can't be raised in it. */
const NEW_WAY_TO_MILOTIC = "Prism Scale";

type Additions = {
  usable: UsableMove;
  /** The generation whose evolutions they get. */
  evolveData?: Generation;
  /** The game has the fourth generation's held items, so their trades work beside the level that stands in. */
  heldItems: boolean;
};

function newEvolutions(national: number, { usable, evolveData, heldItems }: Additions): EvolutionWay[] {
  if (!evolveData) return [];
  return (evolveData.species[national]?.evolutions ?? []).flatMap((evolution) => {
    const { into, trade } = evolution;
    if (into <= OWN_LAST && trade !== NEW_WAY_TO_MILOTIC) return [];
    const traded = heldItems && Object.values(LATER_ITEMS).some((item) => item === trade);
    const ways = [
      evolutionOf(evolveData, evolution, usable, national),
      traded ? { into: intoOf(into), trade } : null,
    ];
    return ways.filter((way) => way !== null);
  });
}

/** With the level-up moves of `data`. */
export const ownSpecies = (tables: GameTables, data: Generation, additions: Additions): OwnSpecies[] =>
  ownEntries(tables, data).map(({ id, national, entry }) => ({
    id,
    national,
    levelUp: levelUpMoves(entry, additions.usable),
    evolutions: newEvolutions(national, additions),
  }));

export type SpeciesChange = {
  id: number;
  /** In the order of a species row; null where they stay. */
  stats: number[] | null;
  /** The game's number of its hidden ability, or 0. */
  hidden: number;
  /** Base experience, where it changes. */
  exp?: number;
};

/** The generation whose base stats Pokémon have; 0 for each its own. */
function statsGeneration({ mechanics }: Pick<GenerationSettings, "mechanics">): 0 | 6 | 7 {
  if (mechanics.includes("gen7Stats")) return 7;
  return mechanics.includes("gen6Stats") ? 6 : 0;
}

export function laterStats(
  settings: Pick<GenerationSettings, "mechanics">,
  number: number,
): SpeciesEntry | null {
  const generation = statsGeneration(settings);
  return generation ? (load(generation).species[number] ?? null) : null;
}

/** `abilityId` gives the game's number of an ability, and 0 for one it lacks. */
export function speciesChanges(
  tables: GameTables,
  settings: GenerationSettings,
  abilityId: (name: string) => number,
): SpeciesChange[] {
  const restat = statsGeneration(settings);
  const withHidden = settings.mechanics.includes("hiddenAbilities");
  if (!restat && !withHidden) return [];
  const data = load(restat === 7 || settings.battleRules >= 7 ? 7 : 6);
  return ownEntries(tables, data).flatMap(({ id, row, entry }) => {
    const later = STAT_KEYS.map((key) => entry.stats[key]);
    const stats = restat && rowStats(row).some((own, stat) => own !== later[stat]) ? later : null;
    const hidden = withHidden && entry.hidden ? abilityId(entry.hidden) : 0;
    const exp = restat && entry.baseExp !== rowBaseExp(row) ? entry.baseExp : 0;
    return stats || hidden || exp ? [{ id, stats, hidden, ...(exp && { exp }) }] : [];
  });
}
