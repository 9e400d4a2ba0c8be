/** A later generation's Pokémon enter the game as a pack's do: described in the form of a `pokemon.json`. */
import type {
  Generation,
  GenerationFile,
  GrowthRate,
  LevelMove,
  SpeciesEntry,
  Stats,
} from "../../generations/data-types.ts";
import {
  colosseumMove,
  FIRST_NEW_MOVE,
  gameName,
  generationOf,
  nameKey,
  OWN_LAST,
  SAME_ABILITIES,
} from "../../generations/numbering.ts";
import { type EvolutionWay, evolutionOf, stageOf, type UsableMove } from "./evolutions.ts";
import { ALL_LEVEL_MOVES, type GameTables } from "./game-tables.ts";

/** Moves are in the game's numbers. */
export type SpeciesSpec = {
  /** The game's Pokémon whose row it starts from, and which stands in for its looks and cry. */
  base: string;
  name: string;
  /** Its number in the data files, and for a form the National number that its row carries. */
  national: number;
  rowNational?: number;
  description: string;
  types: readonly string[];
  stats: Stats;
  evYield: Stats;
  catchRate?: number;
  baseExp?: number;
  baseFriendship: number;
  growthRate: GrowthRate;
  gender: number | "genderless";
  height?: number;
  weight?: number;
  /** Without any, the row keeps its base's. */
  abilities?: readonly string[];
  moves: readonly LevelMove[];
  tmMoves: readonly number[];
  evolutions: readonly EvolutionWay[];
};

/** By first type and stage. */
const STAND_INS: Readonly<Record<string, readonly [string, string, string]>> = {
  Grass: ["Treecko", "Grovyle", "Sceptile"],
  Fire: ["Torchic", "Combusken", "Blaziken"],
  Water: ["Mudkip", "Marshtomp", "Swampert"],
  Normal: ["Zigzagoon", "Linoone", "Slaking"],
  Electric: ["Electrike", "Manectric", "Manectric"],
  Bug: ["Wurmple", "Dustox", "Beautifly"],
  Flying: ["Taillow", "Swellow", "Swellow"],
  Psychic: ["Ralts", "Kirlia", "Gardevoir"],
  Rock: ["Aron", "Lairon", "Aggron"],
  Ground: ["Trapinch", "Vibrava", "Flygon"],
  Ghost: ["Shuppet", "Banette", "Dusclops"],
  Ice: ["Snorunt", "Glalie", "Glalie"],
  Dragon: ["Bagon", "Shelgon", "Salamence"],
  Dark: ["Poochyena", "Mightyena", "Absol"],
  Steel: ["Beldum", "Metang", "Metagross"],
  Poison: ["Gulpin", "Swalot", "Swalot"],
  Fighting: ["Makuhita", "Hariyama", "Hariyama"],
};

const TACKLE = 33;
/** The game's own moves, and these new ones. */
export function usableAmong(moves: readonly { id: number }[]): UsableMove {
  const played = new Set(moves.map(({ id }) => id));
  return (number) =>
    number < FIRST_NEW_MOVE || played.has(colosseumMove(number)) ? colosseumMove(number) : 0;
}

// Pairs go by index: taking 20,000 of them apart is a good part of a run's first build.
export const levelUpMoves = (entry: SpeciesEntry, usable: UsableMove): LevelMove[] =>
  entry.levelUp
    .map((pair): LevelMove => [Math.max(1, pair[0]), usable(pair[1])])
    .filter((pair) => pair[1])
    .slice(0, ALL_LEVEL_MOVES);

const abilityNumbers = new WeakMap<GenerationFile, Map<string, number>>();

/** An ability's number in a generation's file; 0 when it has none of that name. */
export function abilityNumberIn(data: GenerationFile, name: string): number {
  if (!abilityNumbers.has(data)) {
    abilityNumbers.set(
      data,
      new Map(Object.entries(data.abilities).map(([number, one]) => [one.name, Number(number)])),
    );
  }
  return abilityNumbers.get(data)?.get(name) ?? 0;
}

/** What the game is given beside a Pokémon. */
export type SpecContext = {
  tables: GameTables;
  usable: UsableMove;
  /** Whether the rules play a later ability. */
  playsAbility: (name: string) => boolean;
  /** The generation whose moves Pokémon learn, where it has them. */
  learnData?: GenerationFile;
};

function abilitiesOf(data: Generation, entry: SpeciesEntry, { tables, playsAbility }: SpecContext): string[] {
  const played = entry.abilities.filter((name) => {
    const number = abilityNumberIn(data, name);
    if ((number >= 1 && number <= SAME_ABILITIES) || tables.abilities.has(nameKey(name))) return true;
    return number >= data.newAbilities[0] && playsAbility(name);
  });
  return (
    played.length ? played : entry.abilities.flatMap((name) => data.colosseum.abilities[name] ?? [])
  ).slice(0, 2);
}

function baseOf(data: Generation, number: number, { formOf, gameName: own, types }: SpeciesEntry): string {
  if (formOf && formOf <= OWN_LAST && own) return own;
  return (STAND_INS[types[0]!] ?? STAND_INS.Normal!)[stageOf(data, number) - 1]!;
}

/** The generation must have an entry for the number. */
export function speciesSpec(data: Generation, number: number, context: SpecContext): SpeciesSpec {
  const { usable, learnData } = context;
  const entry = data.species[number]!;
  const { formOf, stats, evYield, catchRate, baseExp, baseFriendship, growthRate, gender, height, weight } =
    entry;
  const learns = learnData?.species[number] ?? entry;
  const moves = levelUpMoves(learns, usable);
  const taught = learns.tm.concat(
    learns.tutor,
    learns.levelUp.map((pair) => pair[1]),
  );
  const abilities = abilitiesOf(data, entry, context);
  return {
    base: baseOf(data, number, entry),
    name: gameName(entry.gameName ?? entry.name),
    national: number,
    description: formOf
      ? `${entry.name}: a form of #${formOf}, ${entry.gameName}.`
      : `Generation ${generationOf(number)}, National Pokédex #${number}.`,
    types: [...new Set(entry.types)],
    stats,
    evYield,
    catchRate: catchRate || undefined,
    baseExp: baseExp || undefined,
    baseFriendship,
    growthRate,
    gender,
    height: height || undefined,
    weight: weight || undefined,
    moves: moves.length ? moves : [[1, TACKLE]],
    tmMoves: [...new Set(taught.map(usable))].filter(Boolean),
    evolutions: entry.evolutions.flatMap((evolution) => evolutionOf(data, evolution, usable, number) ?? []),
    ...(formOf && { rowNational: formOf }),
    ...(abilities.length && { abilities }),
  };
}
