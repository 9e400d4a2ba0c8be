import { FIRST_LATER_ITEM } from "../../generations/numbering.ts";
import { EV_TOTAL, FAIRY_MOVES, IV_MAX, MOVE_LAST } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { type PokemonFields, read, write } from "./record.ts";

/** What a game's save may be given, by the player's settings. "Later" is Generation 4, "gen6" 5 and 6. */
export type TradeReceiver = { game: GameId } & Record<`${Era}${"Pokemon" | "Moves" | "Items"}`, boolean>;
type Era = "later" | "gen6" | "gen7";

/** What isn't said isn't taken. */
type Takes = Partial<TradeReceiver>;

type ProblemCode =
  | "egg"
  | "invalid"
  | "shadow"
  | "pack"
  | "later-species"
  | "later-move"
  | "move"
  | "no-moves"
  | "key-item"
  | "later-item"
  | "item";

/** Why a game can't take a Pokémon, in a sentence for the player who offers it. */
export type TradeProblem = { code: ProblemCode; text: string };

/** Each later generation's last species, move and item in Colosseum's numbering. */
const ERAS = [
  { era: "later", name: "Generation 4", species: 519, move: 470, item: 0x289 },
  { era: "gen6", name: "Generation 5 and 6", species: 791, move: 624, item: 0x2eb },
  { era: "gen7", name: "Generation 7", species: 887, move: 745, item: 0x30f },
] as const;

const EGG = 412;
const STORED_EV_MAX = 255;

/** The third generation's items that both games have under one number. */
const SHARED_ITEMS = [
  [1, 51],
  [63, 71],
  [73, 81],
  [83, 86],
  [93, 98],
  [103, 104],
  [106, 111],
  [121, 175],
  [179, 225],
  [254, 258],
  [289, 346],
] as const;

const notTurnedOn = (what: string): string => `The other player's game doesn't have ${what} turned on.`;

const isDamaged = ({ invalid, attest, species, ivs, evs }: PokemonFields): boolean =>
  invalid ||
  attest.includes(0) ||
  species === 0 ||
  species === EGG ||
  ivs.some((iv) => iv > IV_MAX) ||
  evs.some((ev) => ev > STORED_EV_MAX) ||
  evs.reduce((sum, ev) => sum + ev, 0) > EV_TOTAL;

function speciesProblem(species: number, takes: Takes): TradeProblem | null {
  if (species <= 251 || (species >= 277 && species <= EGG)) return null;
  const later = species > EGG ? ERAS.find((era) => species <= era.species) : undefined;
  if (!later) {
    return {
      code: "pack",
      text: "This Pokémon is from a Pokémon pack: each launcher numbers them its own way.",
    };
  }
  if (takes[`${later.era}Pokemon`]) return null;
  return { code: "later-species", text: notTurnedOn(`${later.name} Pokémon`) };
}

function moveProblem(move: number, takes: Takes): TradeProblem | null {
  if (move <= MOVE_LAST) return null;
  const later = ERAS.find((era) => move <= era.move);
  if (later && takes[`${later.era}Moves`]) return null;
  if (!later || FAIRY_MOVES.includes(move)) {
    return { code: "move", text: "This Pokémon knows a move the other player's game doesn't have." };
  }
  return { code: "later-move", text: notTurnedOn(`${later.name} moves`) };
}

function itemProblem(item: number, takes: Takes): TradeProblem | null {
  if (!item || SHARED_ITEMS.some(([first, last]) => item >= first && item <= last)) return null;
  if (item < 0) return { code: "key-item", text: "This Pokémon holds a key item: take it from it first." };
  const later = item >= FIRST_LATER_ITEM ? ERAS.find((era) => item <= era.item) : undefined;
  if (!later) {
    return { code: "item", text: "This Pokémon holds an item the other player's game doesn't have." };
  }
  return takes[`${later.era}Items`] ? null : { code: "later-item", text: notTurnedOn(`${later.name} items`) };
}

/** What keeps a game from taking a Pokémon: the first problem of each code. */
export function problems(pokemon: PokemonFields, takes: Takes): TradeProblem[] {
  const moves = pokemon.moves.filter(({ id, shadow }) => id && !shadow);
  const all: (TradeProblem | null | false)[] = [
    pokemon.egg && { code: "egg", text: "An egg can't be traded." },
    isDamaged(pokemon) && { code: "invalid", text: "This Pokémon's data is damaged." },
    pokemon.shadowNow && { code: "shadow", text: "A Shadow Pokémon can't be traded until it's purified." },
    speciesProblem(pokemon.species, takes),
    ...moves.map(({ id }) => moveProblem(id, takes)),
    !moves.length && { code: "no-moves", text: "This Pokémon knows no moves." },
    itemProblem(pokemon.item, takes),
  ];
  const found = all.filter((problem): problem is TradeProblem => Boolean(problem));
  return found.filter(({ code }, index) => found.findIndex((first) => first.code === code) === index);
}

type Converted = { pokemon: PokemonFields; problems: TradeProblem[]; bytes: Uint8Array | null };

/** A Pokémon of one game as the receiving game keeps it; no bytes when that game can't take it. */
export function convert(game: string, bytes: Uint8Array, receiver: Takes & { game: GameId }): Converted {
  const pokemon = read(game, bytes);
  const found = problems(pokemon, receiver);
  return { pokemon, problems: found, bytes: found.length ? null : write(receiver.game, pokemon) };
}
