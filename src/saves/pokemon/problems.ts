import { FIRST_LATER_ITEM } from "../../generations/numbering.ts";
import { LAST_LEVEL } from "../../rules/experience.ts";
import { rowOf } from "../../rules/form-rows.ts";
import {
  EV_TOTAL,
  FAIRY_MOVES,
  HIDDEN_ABILITY,
  IV_MAX,
  MOST_FRIENDSHIP,
  MOVE_LAST,
} from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { abilitySlotOf, writeAbilitySlot } from "./ability.ts";
import { isSoundName, textOfUnits } from "./names.ts";
import { type PokemonFields, read, write } from "./record.ts";
import { variantOf, writeVariant } from "./variant.ts";

/** What a game's save may be given, by the player's settings. "Later" is Generation 4, "gen6" 5 and 6. */
export type TradeReceiver = {
  game: GameId;
  hiddenAbilities: boolean;
  /** Why it has none of these, where no setting brings them. */
  lacking?: string;
} & Record<`${Era}${"Pokemon" | "Moves" | "Items"}`, boolean>;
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

/** Why a game can't take a Pokémon, in a sentence for the player who offers it. The one who gets it may have a remedy. */
export type TradeProblem = { code: ProblemCode; text: string; remedy?: string };

/** The same for the player whose game it is. */
export const forReceiver = ({ text, remedy }: { text: string; remedy?: string }): string =>
  remedy ?? text.replace(/^The other player's/, "Your").replace("the other player's", "your");

/** Each later generation's last species, move and item in Colosseum's numbering. */
const ERAS = [
  { era: "later", name: "Generation 4", rules: "Diamond and Pearl", species: 519, move: 470, item: 0x289 },
  { era: "gen6", name: "Generation 5 and 6", rules: "X and Y", species: 791, move: 624, item: 0x2eb },
  { era: "gen7", name: "Generation 7", rules: "Sun and Moon", species: 887, move: 745, item: 0x30f },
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

/** A game has the later moves with the later Pokémon, and the later items with the battle rules. */
const notTurnedOn = ({ lacking }: Takes, what: string, setting = what) => ({
  text: `The other player's game doesn't have ${what}${lacking ? "" : " turned on"}.`,
  remedy: lacking ?? `Turn on ${setting} to take it.`,
});

/** The last that a handheld Pokémon can be in. One that the games don't have is written as a Poké Ball. */
const LAST_HANDHELD_BALL = 26;
const MOST_EXP = 1_640_000;

/** A game uses many of these numbers as places in its tables, and never checks them. */
function isDamaged(pokemon: PokemonFields): boolean {
  const names = [pokemon.otName, pokemon.nickname, pokemon.nicknameOrg].map(textOfUnits);
  const { invalid, species, attest, moves, stats, evs } = pokemon;
  const ranges: [values: number[], least: number, most: number][] = [
    [[pokemon.level], 1, LAST_LEVEL],
    [[pokemon.metLevel], 0, LAST_LEVEL],
    [[pokemon.exp], 0, MOST_EXP],
    [[pokemon.ball], 0, LAST_HANDHELD_BALL],
    [[pokemon.otGender], 0, 2],
    [[pokemon.friendship], 0, MOST_FRIENDSHIP],
    [attest.slice(0, 1), 1, 15],
    [attest.slice(1), 1, 8],
    [moves.map(({ ppUps }) => ppUps), 0, 3],
    [[pokemon.hp, ...stats], 0, 999],
    [pokemon.ranks, 0, 4],
    [pokemon.ivs, 0, IV_MAX],
    [evs, 0, STORED_EV_MAX],
  ];
  return (
    invalid ||
    species === 0 ||
    species === EGG ||
    !names.every(isSoundName) ||
    ranges.some(([values, least, most]) => values.some((value) => value < least || value > most)) ||
    evs.reduce((sum, ev) => sum + ev, 0) > EV_TOTAL
  );
}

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
  return { code: "later-species", ...notTurnedOn(takes, `${later.name} Pokémon`) };
}

function moveProblem(move: number, takes: Takes): TradeProblem | null {
  if (move <= MOVE_LAST) return null;
  const later = ERAS.find((era) => move <= era.move);
  if (later && takes[`${later.era}Moves`]) return null;
  const off = later && notTurnedOn(takes, `${later.name} moves`, `${later.name} Pokémon`);
  if (off && !FAIRY_MOVES.includes(move)) return { code: "later-move", ...off };
  const text = "This Pokémon knows a move the other player's game doesn't have.";
  return { code: "move", text, remedy: off?.remedy };
}

function itemProblem(item: number, takes: Takes): TradeProblem | null {
  if (!item || SHARED_ITEMS.some(([first, last]) => item >= first && item <= last)) return null;
  if (item < 0) return { code: "key-item", text: "This Pokémon holds a key item: take it from it first." };
  const later = item >= FIRST_LATER_ITEM ? ERAS.find((era) => item <= era.item) : undefined;
  if (!later) {
    return { code: "item", text: "This Pokémon holds an item the other player's game doesn't have." };
  }
  if (takes[`${later.era}Items`]) return null;
  return { code: "later-item", ...notTurnedOn(takes, `${later.name} items`, `${later.rules} battle rules`) };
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

/** A Pokémon of one game as the receiving game keeps it; no bytes when that game can't take it. */
export function convert(
  game: GameId,
  bytes: Uint8Array,
  receiver: Takes & { game: GameId },
): { problems: TradeProblem[]; bytes: Uint8Array | null } {
  const pokemon = read(game, bytes);
  const found = problems(pokemon, receiver);
  if (found.length) return { problems: found, bytes: null };
  const made = write(receiver.game, pokemon);
  // Colosseum without hidden abilities would find no ability at all; XD keeps the mark for when they are on.
  const keepsHidden = receiver.game === "xd" || receiver.hiddenAbilities;
  if (keepsHidden && abilitySlotOf(game, bytes) === HIDDEN_ABILITY)
    writeAbilitySlot(receiver.game, made, HIDDEN_ABILITY);
  const look = variantOf(game, bytes);
  // A save would read it back as that form, with the stats of this one.
  if (look !== null && !rowOf(pokemon.species, look)) writeVariant(receiver.game, made, look);
  return { problems: found, bytes: made };
}
