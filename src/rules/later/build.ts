/** Everything that the later generations' settings ask the game to have, in its own numbers. */
import { load, loadFairy } from "../../generations/data-files.ts";
import type { Generation } from "../../generations/data-types.ts";
import { broughtNumbers, numbersIn } from "../../generations/lookups.ts";
import {
  COLOSSEUM_RULES,
  colosseumAbility,
  looseName,
  nameKey,
  speciesId,
} from "../../generations/numbering.ts";
import { type GenerationSettings, learnsetGeneration, normalize } from "../generations.ts";
import { intoOf, type UsableMove } from "./evolutions.ts";
import { type FairyTypes, fairyTypes, tablesWithFairy, withFairyMoves, withoutFairy } from "./fairy.ts";
import { type GameTables, ownRows, rowLevelUp } from "./game-tables.ts";
import { type GenerationRules, ownRules, rules } from "./generation-rules.ts";
import { fairyMoves, type NewMove, newMoves } from "./new-moves.ts";
import {
  laterStats,
  type OwnSpecies,
  ownSpecies,
  type SpeciesChange,
  speciesChanges,
} from "./own-species.ts";
import { type SpecContext, type SpeciesSpec, speciesSpec, usableAmong } from "./species-spec.ts";

export type LaterSpecies = {
  /**
   * The number of its row in the game, from `speciesId`; `number` is the National or form number,
   * so 700 has the id 726.
   */
  id: number;
  number: number;
  /** Of the file it came from. */
  generation: number;
  spec: SpeciesSpec;
};

export type LaterAbility = [name: string, id: number];

export type Built = {
  /** Null for the game's own rules as they are. */
  rules: GenerationRules | null;
  /**
   * Ascending by id, save that moves brought by the Fairy type alone are appended at the end.
   */
  moves: NewMove[];
  /** The later abilities that the game has under these rules. */
  abilities: LaterAbility[];
  species: LaterSpecies[];
  ownSpecies: OwnSpecies[];
  /** Both only with the Fairy type. */
  types: FairyTypes | null;
  typeNames?: readonly string[];
  speciesChanges: SpeciesChange[];
  mechanics: string[];
  /** The game has the fourth generation's held items. */
  laterItems: boolean;
};

/**
 * Undefined for the game's own third generation, which callers take as nothing to add.
 */
const laterData = (generation: number): Generation | undefined =>
  generation > COLOSSEUM_RULES ? load(generation) : undefined;

/** The generations that the settings draw on, the rules' last so that its rows win. */
function generationsOf(settings: GenerationSettings): Generation[] {
  // The learnset generation counts even when its Pokémon aren't added, so that its moves are there
  // to be learned. With rules 6 and the Pokémon of 4, 6 and 7, the order is 4, 7, 6.
  const others = new Set([...settings.generationPokemon, learnsetGeneration(settings)]);
  others.delete(settings.battleRules);
  return [...[...others].sort((a, b) => a - b), settings.battleRules].flatMap(
    (generation) => laterData(generation) ?? [],
  );
}

function movesOf(tables: GameTables, generations: readonly Generation[]): NewMove[] {
  // A later entry replaces an earlier one with the same id, which is how the order from
  // `generationsOf` decides whose row is used.
  const byId = new Map(generations.flatMap((data) => newMoves(tables, data)).map((move) => [move.id, move]));
  return [...byId.values()].sort((a, b) => a.id - b.id);
}

function abilitiesOf(generations: readonly Generation[]): LaterAbility[] {
  const byId = new Map<number, LaterAbility>();
  for (const data of generations) {
    for (const number of numbersIn(data.newAbilities)) {
      const [ability, id] = [data.abilities[number], colosseumAbility(number)];
      // Here the first name found for an id stays, unlike in `movesOf`; a number without an entry
      // is skipped.
      if (ability && !byId.has(id)) byId.set(id, [ability.name, id]);
    }
  }
  return [...byId.values()];
}

export const byNameKey = (abilities: readonly LaterAbility[]): Map<string, number> =>
  new Map(abilities.map(([name, id]) => [nameKey(name), id]));

/** The game's number of an ability under these rules, or 0. The disc runs some names together ("LIGHTNINGROD"). */
function abilityIds(tables: GameTables, later: readonly LaterAbility[]): (name: string) => number {
  // The disc's abilities come last, so where two loose names match, the game's own number wins.
  const ids = new Map([...later, ...tables.abilities].map(([name, id]) => [looseName(name), id]));
  return (name) => ids.get(looseName(name)) ?? 0;
}

/** One Pokémon of a generation, with or without the Fairy type. */
export function laterSpecies(
  data: Generation,
  number: number,
  context: SpecContext,
  fairy: boolean,
): LaterSpecies {
  const spec = speciesSpec(data, number, context);
  if (fairy) {
    // A Pokémon that the Fairy file doesn't list keeps the types of its generation's file.
    spec.types = loadFairy().species[number] ?? spec.types;
    spec.moves = withFairyMoves(spec.moves, number);
  } else spec.types = withoutFairy(spec.types);
  return { id: speciesId(number), number, generation: data.generation, spec };
}

function importedSpecies(settings: GenerationSettings, context: SpecContext): LaterSpecies[] {
  return settings.generationPokemon.map(load).flatMap((data) => {
    // Rules at least as late as the Pokémon's generation need no check of its abilities. Under
    // rules 4, a sixth-generation Pokémon is held to `playsAbility` and keeps just those that the
    // rules play.
    const own = settings.battleRules >= data.generation ? { ...context, playsAbility: () => true } : context;
    return broughtNumbers(data).map((number) => {
      const one = laterSpecies(data, number, own, settings.fairyType);
      const later = laterStats(settings, number);
      // With no later stats the spec keeps its own, and so does its base experience when the later
      // entry has none.
      if (later) one.spec.stats = later.stats;
      if (later?.baseExp) one.spec.baseExp = later.baseExp;
      return one;
    });
  });
}

type Imports = { species: readonly LaterSpecies[]; usable: UsableMove; heldItems: boolean };

/** The game's own Pokémon evolve only into those that are imported. */
function changedOwnSpecies(
  tables: GameTables,
  learnData: Generation,
  { species, usable, heldItems }: Imports,
): OwnSpecies[] {
  // `generationPokemon` is ascending, so the last species belongs to the newest imported
  // generation, whose file supplies the evolutions. With nothing imported this is undefined.
  const evolveData = laterData(species.at(-1)?.generation ?? COLOSSEUM_RULES);
  const imported = new Set(species.map(({ number }) => intoOf(number)));
  return ownSpecies(tables, learnData, { usable, evolveData, heldItems }).map((own) => ({
    ...own,
    evolutions: own.evolutions.filter(({ into }) => typeof into === "number" || imported.has(into)),
  }));
}

function withFairyLearners(tables: GameTables, changed: readonly OwnSpecies[]): OwnSpecies[] {
  // Species that already have changed level-up moves must not be listed twice. The others start
  // from their disc row's moves and gain no evolutions.
  const listed = new Set(changed.map(({ id }) => id));
  const others = ownRows(tables)
    .filter(({ id, national }) => loadFairy().levelUp[national] && !listed.has(id))
    .map(({ id, national, row }) => ({ id, national, levelUp: rowLevelUp(row), evolutions: [] }));
  return [...changed, ...others].map((own) => ({
    ...own,
    levelUp: withFairyMoves(own.levelUp, own.national),
  }));
}

function laterHiddenAbilities(
  settings: GenerationSettings,
  species: readonly LaterSpecies[],
  abilityId: (name: string) => number,
): SpeciesChange[] {
  if (!settings.mechanics.includes("hiddenAbilities")) return [];
  // Hidden abilities are read from the sixth generation's file at the earliest, even under rules 3
  // or 4.
  const [sixth, latest] = [load(6), load(Math.max(6, settings.battleRules))];
  return species.flatMap(({ id, number, generation }) => {
    // A seventh-generation Pokémon is looked up in its own file, which lower rules wouldn't load
    // as `latest`. One that is absent there falls back to the sixth. A hidden ability that these
    // rules don't have gets 0 and so no change.
    const name = ((generation === 7 ? load(7) : latest).species[number] ?? sixth.species[number])?.hidden;
    const hidden = name ? abilityId(name) : 0;
    return hidden ? [{ id, stats: null, hidden }] : [];
  });
}

/** `build` in steps, for whoever has others to answer meanwhile. */
export function* building(discTables: GameTables, input: unknown): Generator<void, Built, void> {
  // Runs at the first `next()`, not at the call, so bad data throws only then.
  const settings = normalize(input);
  const { battleRules, mechanics, fairyType } = settings;
  const tables = fairyType ? tablesWithFairy(discTables) : discTables;
  const laterItems = battleRules >= 4;

  const generations = generationsOf(settings);
  const moves = movesOf(tables, generations);
  // Moves come from each generation drawn on, abilities only from those up to the rules': under
  // rules 4 the sixth generation adds moves but no abilities.
  const abilities = abilitiesOf(generations.filter(({ generation }) => generation <= battleRules));
  const played = byNameKey(abilities);
  const abilityId = abilityIds(tables, abilities);
  yield;

  const usable = usableAmong(moves);
  const learnData = laterData(learnsetGeneration(settings));
  const species = importedSpecies(settings, {
    tables,
    usable,
    learnData,
    playsAbility: (name) => played.has(nameKey(name)),
  });
  yield;

  const own = learnData
    ? changedOwnSpecies(tables, learnData, { species, usable, heldItems: laterItems })
    : [];
  // Moves that a loaded generation already brought are left out, so they aren't listed twice. This
  // has to come before the rules are worked out below, as those give the added moves their
  // categories too.
  if (fairyType) moves.push(...fairyMoves(tables).filter(({ number }) => !usable(number)));
  yield;

  // Undefined under the game's own rules. `ownRules` then gives null for default settings, but a
  // rules object when, say, the physical and special split is on.
  const rulesData = laterData(battleRules);
  return {
    rules: rulesData ? rules(tables, rulesData, moves, mechanics) : ownRules(moves, mechanics),
    moves,
    abilities,
    species,
    ownSpecies: fairyType ? withFairyLearners(tables, own) : own,
    types: fairyType ? fairyTypes(tables) : null,
    ...(fairyType && { typeNames: tables.types }),
    speciesChanges: [
      ...speciesChanges(tables, settings, abilityId),
      ...laterHiddenAbilities(settings, species, abilityId),
    ],
    mechanics,
    laterItems,
  };
}

/** Takes any settings. Throws when a data file can't be read or a hand-written one has a fault. */
export function build(discTables: GameTables, input: unknown): Built {
  // Drains the generator without a pause; the value of the last step, where `done` is true, is the
  // finished build.
  const steps = building(discTables, input);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
