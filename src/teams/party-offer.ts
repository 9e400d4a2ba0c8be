/** What a party of one generation can be built from. */
import type { MoveCategory } from "../generations/data-types.ts";
import { COLOSSEUM_RULES, FIRST_FORM } from "../generations/numbering.ts";
import { listing } from "../rules/listing.ts";
import {
  category,
  GENDER,
  generationNeeded,
  generationsIn,
  HIDDEN_ABILITY,
  HIDDEN_POWER,
  type TeamSet,
} from "../rules/team-sets.ts";
import {
  type BattleMove,
  type BuilderData,
  type ByNumber,
  type FairyData,
  type ListedPokemon,
  laterOffers,
  type Offer,
} from "./battle-data/offers.ts";
import type { NameBook } from "./team-text.ts";

/** `formName` is Showdown's for a form: "Raichu-Alola" for Alolan Raichu. */
export type Pickable = ListedPokemon & { formName?: string };

export type PartyOffer = Offer & {
  generation: number;
  pickable: readonly Pickable[];
  /** What it battles under at the least. */
  battleRules: number;
  categoryOf(move: BattleMove): MoveCategory;
  /** From a move to how the species learns it. */
  learnset(species: number): Map<number, string>;
};

/**
 * Under the third generation's rules the type decides, which only Hidden Power changes. From the fourth on each move
 * has its own: the one in `ruled`, or else the one that it names.
 */
export const categoriesUnder =
  (battleRules: number, ruled: ByNumber<MoveCategory> = {}) =>
  ({ id, type, category: own }: BattleMove): MoveCategory => {
    if (battleRules > COLOSSEUM_RULES) return ruled[id] ?? own;
    return id === HIDDEN_POWER ? category(type) : own;
  };

/** From the sixth generation on, moves have their types already. */
const HAS_FAIRY = 6;

const withFairy = (moves: readonly BattleMove[], fairy: FairyData): BattleMove[] => [
  ...moves.map((move) => (fairy.retyped.includes(move.id) ? { ...move, type: "Fairy" } : move)),
  ...fairy.moves,
];

export function partyOffer(
  data: BuilderData,
  discPokemon: readonly ListedPokemon[],
  { generation, battleRules }: { generation: number; battleRules: number },
): PartyOffer {
  const later = data.generations[generation];
  const rules = Math.max(generation, battleRules);
  const { moves, items, species } = later ?? data;
  const pickable = (entry: ListedPokemon): Pickable => ({
    ...entry,
    formName: entry.national >= FIRST_FORM ? later?.species[entry.id]?.name : undefined,
    abilities: later?.species[entry.id]?.abilities.map(({ name }) => name) ?? entry.abilities,
  });
  return {
    generation,
    items,
    species,
    moves: data.fairy && generation < HAS_FAIRY ? withFairy(moves, data.fairy) : moves,
    pickable: discPokemon.length ? [...discPokemon, ...(later?.dex ?? [])].map(pickable) : [],
    battleRules: rules,
    categoryOf: categoriesUnder(rules, later ? {} : data.categories[rules]),
    learnset: (id) => new Map([...(species[id]?.learnset ?? []), ...(data.fairy?.learnsets[id] ?? [])]),
  };
}

/** Holds the later generations' Pokémon and items too, so that a text can be told which party they need. */
export function nameBook(data: BuilderData, offer: PartyOffer): NameBook {
  const later = laterOffers(data);
  const { species, dex = [] } = later.at(-1) ?? {};
  const isForm = ({ national }: ListedPokemon) => national >= FIRST_FORM;
  // A form goes by the data's name, which is Showdown's: "Raichu-Alola", not "Alolan Raichu".
  const named = (one: ListedPokemon) => ({
    id: one.id,
    name: (isForm(one) && species?.[one.id]?.name) || one.name,
  });
  const own = new Set(offer.pickable.map(({ id }) => id));
  return {
    // Without the forms that this party can't have: "Deoxys-Attack" is then its Deoxys.
    species: [...offer.pickable, ...dex.filter((one) => !isForm(one))].map(named),
    laterForms: dex.filter((one) => isForm(one) && !own.has(one.id)).map(named),
    moves: offer.moves,
    items: [...data.items, ...later.flatMap(({ items }) => items)],
    balls: data.balls,
    abilities: (id) => offer.species[id]?.abilities ?? [],
    gender: (id) => offer.species[id]?.gender ?? GENDER.none,
  };
}

/** To write a team with: it may know moves that its party isn't offered any more, as with the Fairy type off. */
export const writingBook = (data: BuilderData, offer: PartyOffer): NameBook => ({
  ...nameBook(data, offer),
  moves: [data, ...laterOffers(data)].flatMap(({ moves }) => moves),
});

/** The later generations that a party has anything of: 5 and 6 came into the game together. */
function laterIn(sets: readonly TeamSet[]): string {
  const needed = generationsIn(sets);
  return listing([4, 5, 6, 7].filter((one) => needed.includes(one === 5 ? 6 : one)));
}

/** Why a party can't go down to a generation; null when it can. */
export function generationProblem(sets: readonly TeamSet[], to: number): string | null {
  const needed = generationNeeded(sets);
  if (to === 3 && needed >= 4)
    return `Take out its Generation ${laterIn(sets)} Pokémon, moves and items first: a Generation 3 party can't have them.`;
  if (to < 7 && needed >= 7)
    return "Take out its Generation 7 Pokémon, moves and items first: only a Generation 7 party can have them.";
  if (to < 6 && (needed >= 6 || sets.some(({ ability }) => ability === HIDDEN_ABILITY)))
    return "Take out its Generation 5 and 6 Pokémon and moves, hidden abilities and Generation 6 items first: only a Generation 6 party can have them.";
  return null;
}
