/** The game keeps no time of day and lacks the later items and places, so each later evolution becomes one it can make. */
import type { Evolution, Generation, GenerationFile } from "../../generations/data-types.ts";
import { OWN_LAST } from "../../generations/numbering.ts";
import { gameHasItem } from "../evolution-ways.ts";

/** One of the game's own Pokémon by its National number, or a later one by its number in the data files. */
export type SpeciesReference = number | `generation:${number}`;

/** An evolution as a pack's `pokemon.json` writes it. */
export type EvolutionWay = {
  into: SpeciesReference;
  level?: number;
  gender?: "male" | "female";
  partyType?: string;
  item?: string;
  heldItem?: string;
  friendship?: true;
  knowsType?: string;
  /** By the game's number. */
  knowsMove?: number;
  withPokemon?: SpeciesReference;
  trade?: true | string;
  tradeFor?: SpeciesReference;
};

/** The game's number of a move that it plays; 0 for one it doesn't. */
export type UsableMove = (number: number) => number;

export const intoOf = (number: number): SpeciesReference =>
  number > OWN_LAST ? `generation:${number}` : number;

/** Karrablast and Shelmet evolve only when traded for each other. */
const TRADED_FOR: Readonly<Record<number, number>> = { 588: 616, 616: 588 };

type Origin = { parent: number; level: number };

const origins = new WeakMap<GenerationFile, Map<number, Origin>>();

/** What a species evolves from, and the highest level at which it does. */
function originOf(data: GenerationFile, number: number): Origin | undefined {
  let known = origins.get(data);
  if (!known) {
    known = new Map();
    for (const [parent, { evolutions }] of Object.entries(data.species)) {
      for (const { into, level = 0 } of evolutions) {
        known.set(into, { parent: Number(parent), level: Math.max(level, known.get(into)?.level ?? 0) });
      }
    }
    origins.set(data, known);
  }
  return known.get(number);
}

export function stageOf(data: GenerationFile, number: number): 1 | 2 | 3 {
  const origin = originOf(data, number);
  if (!origin) return 1;
  return originOf(data, origin.parent) ? 3 : 2;
}

/** A level that stands in for an item or a place lies well above the one at which the Pokémon itself evolved. */
function fallbackLevel(data: GenerationFile, from: number, level: number): number {
  const before = originOf(data, from)?.level ?? 0;
  return level && level <= before ? Math.ceil((before + 6) / 5) * 5 : level;
}

type Condition = Omit<EvolutionWay, "into">;

function standInLevel(data: Generation, from: number, level = 0): Condition | null {
  return level ? { level: fallbackLevel(data, from, level) } : null;
}

function itemCondition(
  data: Generation,
  { item, heldItem, trade, gender }: Evolution,
  from: number,
): Condition | null {
  const level = data.colosseum.evolutionItems[item ?? heldItem ?? String(trade)];
  if (level !== undefined) {
    const condition = standInLevel(data, from, level);
    return condition && { ...condition, ...(gender && { gender }) };
  }
  if (item) return { item };
  return heldItem ? null : { trade };
}

function placeCondition(data: Generation, place: string, from: number): Condition | null {
  const standIn = data.colosseum.evolutionPlaces[place];
  if (typeof standIn !== "object") return standInLevel(data, from, standIn);
  if (standIn.item) return { item: standIn.item };
  return standIn.heldItem ? { heldItem: standIn.heldItem } : null;
}

function conditionOf(
  data: Generation,
  evolution: Evolution,
  usable: UsableMove,
  from: number,
): Condition | null {
  const { heldItem, level, gender, partyType, knowsType, knowsMove, withPokemon, trade, place } = evolution;
  if (evolution.other) return null;
  if (heldItem && data.colosseum.evolutionItems[heldItem] === undefined && gameHasItem(heldItem)) {
    return { heldItem, ...(level && { level }) };
  }
  if (level) return { level, ...(gender && { gender }), ...(partyType && { partyType }) };
  if (evolution.friendship) return { friendship: true, ...(knowsType && { knowsType }) };
  if (knowsMove) return usable(knowsMove) ? { knowsMove: usable(knowsMove) } : null;
  if (withPokemon) return { withPokemon: intoOf(withPokemon) };
  if (trade === true) {
    const partner = TRADED_FOR[from];
    return { trade, ...(partner && { tradeFor: intoOf(partner) }) };
  }
  if (evolution.item || heldItem || trade) return itemCondition(data, evolution, from);
  return place ? placeCondition(data, place, from) : null;
}

/** How the game makes an evolution of the Pokémon numbered `from`; null where it can't. */
export function evolutionOf(
  data: Generation,
  evolution: Evolution,
  usable: UsableMove,
  from: number,
): EvolutionWay | null {
  const condition = conditionOf(data, evolution, usable, from);
  return condition && { into: intoOf(evolution.into), ...condition };
}
