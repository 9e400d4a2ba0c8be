/** What a party has of later generations that the room's rules can't play. */
import { hasHidden } from "../../learnsets/learnsets.ts";
import { chosenMechanics, type RoomRules } from "../formats.ts";
import { HIDDEN_ABILITY } from "../team-sets.ts";
import type { Member, Naming } from "./members.ts";
import {
  fairyMove,
  gen4Item,
  gen5Species,
  gen6Item,
  gen6ItemPlays,
  gen6Move,
  gen6Species,
  gen7Item,
  gen7ItemPlays,
  gen7Move,
  gen7Species,
  laterMove,
  laterSpecies,
  zItem,
} from "./ranges.ts";
import { RULES_NAMES } from "./room-words.ts";

type Test = (id: number) => boolean;

/** In the order in which they are told. Later items than the fourth's go by a room's mechanics, not by its rules. */
const CONTENTS: readonly { generation: number; species: Test; move: Test; moves: string; item?: Test }[] = [
  { generation: 6, species: gen6Species, move: gen6Move, moves: "5 or 6" },
  { generation: 7, species: gen7Species, move: gen7Move, moves: "7" },
  { generation: 4, species: laterSpecies, move: laterMove, moves: "4", item: gen4Item },
];

/**
 * These checks go by the mechanics the room has chosen, not by comparing generations. A species
 * without a wire member has item 0 and no moves, so it has nothing to be told here.
 */
function* mechanicProblems(rules: RoomRules, party: readonly Member[], name: Naming): Generator<string> {
  const mechanics = chosenMechanics(rules);
  for (const { species, item, wire } of party) {
    const who = name.species(species);
    if (gen6Item(item) && !gen6ItemPlays(item, mechanics)) {
      yield `${who} holds ${name.item(item)}, a Generation 6 item, which plays only in a room with Gen 6 items.`;
    }
    if (gen7Item(item) && !gen7ItemPlays(item, mechanics)) {
      // Splits as `gen7ItemPlays` does, so that the sentence names the mechanic the item waits
      // for: 748 lies in the Z range, which ends at 759, and 760 needs the Gen 7 items.
      const needed = zItem(item) ? "Z-Moves" : "Gen 7 items";
      yield `${who} holds ${name.item(item)}, a Generation 7 item, which plays only in a room with ${needed}.`;
    }
    // Skips the rest of the loop for this member, so a check that concerns everyone has to stand
    // above it.
    if (wire?.abilitySlot !== HIDDEN_ABILITY) continue;
    if (!mechanics.includes("hiddenAbilities")) {
      yield `${who} has its hidden ability, which plays only in a room with hidden abilities.`;
    } else if (!hasHidden(rules.battleRules, species)) yield `${who} has no hidden ability the game has.`;
  }
  // `gen6Move` leaves the Fairy moves out, so this is where they are refused, whatever the battle
  // rules.
  for (const { species, moves } of rules.fairy ? [] : party) {
    for (const move of moves.filter(fairyMove)) {
      yield `${name.species(species)} knows ${name.move(move)}, a Fairy-type move, which plays only in a room with Gen 6 types.`;
    }
  }
}

const needsRules = (generation: number): string => `which play only under ${RULES_NAMES[generation]}`;

/**
 * The fifth generation's species share the sixth's entry in CONTENTS, so the number is set right
 * here: 675 is told as Generation 5, 676 as Generation 6.
 */
const speciesProblem = (who: string, species: number, generation: number, reason: string): string =>
  `${who} is a Generation ${gen5Species(species) ? 5 : generation} Pokémon, ${reason}.`;

/** For a room whose rules don't bring it; null for a species that none bring. */
export function laterSpeciesProblem(who: string, species: number): string | null {
  const generation = CONTENTS.find((one) => one.species(species))?.generation;
  return generation ? speciesProblem(who, species, generation, needsRules(generation)) : null;
}

/**
 * Undefined means the generation plays. Battle rules come first, so Gen 3 OU is the reason only
 * where they reach far enough: with rules 4, species 413 gets past 4 < 4 and is refused by the
 * format.
 */
function reasonAgainst(generation: number, { battleRules, format }: RoomRules): string | undefined {
  if (battleRules < generation) return needsRules(generation);
  return format === "gen3ou" ? "which Gen 3 OU doesn't have" : undefined;
}

export function* generationProblems(
  rules: RoomRules,
  party: readonly Member[],
  name: Naming,
): Generator<string> {
  yield* mechanicProblems(rules, party, name);
  // The outer loop is over generations, so one member's sentences may lie apart, with other
  // members' between them.
  for (const content of CONTENTS) {
    const reason = reasonAgainst(content.generation, rules);
    if (!reason) continue;
    for (const { species, moves, item } of party) {
      const who = name.species(species);
      if (content.species(species)) yield speciesProblem(who, species, content.generation, reason);
      for (const move of moves.filter(content.move)) {
        yield `${who} knows ${name.move(move)}, a Generation ${content.moves} move, ${reason}.`;
      }
      // Only the fourth generation's entry has an item test; for the others the call gives
      // undefined, their items having been judged by `mechanicProblems`.
      if (content.item?.(item))
        yield `${who} holds ${name.item(item)}, a Generation ${content.generation} item, ${reason}.`;
    }
  }
}
