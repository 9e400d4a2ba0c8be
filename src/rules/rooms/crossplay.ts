/**
 * Rooms for both games. Colosseum and XD make each Pokémon only from what their tables have alike, and replace the
 * rest; this is the launcher's copy of that set, so that a player hears beforehand what their party would lose.
 */
import { HIDDEN_ABILITY, nicknameLetter, validSpecies } from "../team-sets.ts";
import { laterSpeciesProblem } from "./generation-problems.ts";
import {
  filledSlots,
  type Names,
  type Naming,
  naming,
  readWire,
  trainingProblems,
  validBall,
} from "./members.ts";
import {
  fairyMove,
  GEN6_MOVES,
  GEN7_HELD_ITEMS,
  gen4Item,
  gen6Item,
  gen6Species,
  gen7Move,
  gen7Species,
  holdable,
  laterMove,
  laterSpecies,
  megaItem,
  ownMove,
  within,
  zItem,
} from "./ranges.ts";

/** What a room's rules add to the set. */
export type CrossOptions = {
  /** The fourth generation's Pokémon, moves and items; the fifth and sixth's; the seventh's Pokémon and moves. */
  later?: boolean;
  gen6?: boolean;
  gen7?: boolean;
  fairy?: boolean;
  gen6Items?: boolean;
  megaItems?: boolean;
  zItems?: boolean;
  gen7Items?: boolean;
  hiddenAbilities?: boolean;
  /** Whether the later generation's data gives a species such an ability. */
  secondAbility?: (species: number) => boolean;
  hiddenAbility?: (species: number) => boolean;
};

/** The species with a second ability in both games' tables. */
const SECOND_ABILITY: readonly number[] = [
  19, 20, 23, 24, 50, 51, 54, 55, 58, 59, 60, 61, 62, 63, 64, 65, 72, 73, 74, 75, 76, 77, 78, 79, 80, 81, 82,
  83, 84, 85, 88, 89, 95, 98, 99, 100, 101, 104, 105, 108, 111, 112, 113, 118, 119, 120, 121, 131, 138, 139,
  140, 141, 142, 143, 161, 162, 163, 164, 165, 166, 167, 168, 170, 171, 175, 176, 177, 178, 183, 184, 185,
  186, 190, 193, 194, 195, 199, 203, 206, 207, 208, 209, 210, 211, 214, 215, 218, 219, 222, 225, 226, 227,
  228, 229, 242, 295, 296, 297, 298, 299, 300, 313, 314, 320, 326, 327, 332, 333, 334, 335, 336, 337, 338,
  350, 351, 352, 355, 363, 367, 368, 381, 382, 383, 384, 386, 392, 393, 394,
];

/** XD's; Colosseum has the first three. */
const isShadowMove = within([355, 374]);

const sharedSpecies = (id: number, { later, gen6, gen7 }: CrossOptions) =>
  validSpecies(id) || (later && laterSpecies(id)) || (gen6 && gen6Species(id)) || (gen7 && gen7Species(id));

/** Here the sixth generation brings its Fairy moves too; a room without the type refuses them elsewhere. */
const sharedMove = (id: number, { later, gen6, gen7, fairy }: CrossOptions) =>
  ownMove(id) ||
  (later && laterMove(id)) ||
  (gen6 && within(GEN6_MOVES)(id)) ||
  (gen7 && gen7Move(id)) ||
  (fairy && fairyMove(id));

const sharedItem = (id: number, options: CrossOptions) =>
  holdable(id) ||
  (options.later && gen4Item(id)) ||
  ((options.gen6 || options.gen6Items) && gen6Item(id)) ||
  (options.megaItems && megaItem(id)) ||
  (options.zItems && zItem(id)) ||
  (options.gen7Items && within(GEN7_HELD_ITEMS)(id));

function hasAbilityIn(slot: number, species: number, options: CrossOptions): boolean {
  if (slot === HIDDEN_ABILITY) return Boolean(options.hiddenAbilities && options.hiddenAbility?.(species));
  if (slot !== 1) return slot === 0;
  const byLaterData = (options.later || options.gen6 || options.gen7) && options.secondAbility;
  return byLaterData ? byLaterData(species) : SECOND_ABILITY.includes(species);
}

function showable(nickname: unknown): boolean {
  const units = (typeof nickname === "string" && nickname.match(/.{4}/gs)) || [];
  return units.every((unit) => /^[0-9a-f]+$/i.test(unit) && nicknameLetter(Number.parseInt(unit, 16)));
}

function* wireProblems(
  species: number,
  given: readonly unknown[],
  name: Naming,
  options: CrossOptions,
): Generator<string> {
  const who = name.species(species);
  const wire = readWire(given);
  for (const [slot, move] of wire.moves.entries()) {
    if (sharedMove(move, options)) {
      if (wire.moves.indexOf(move) < slot) yield `${who} knows ${name.move(move)} twice.`;
    } else if (isShadowMove(move))
      yield `${who} knows a Shadow move (${name.move(move)}): rooms for both games have none.`;
    else yield `${who} knows ${name.move(move)}, which the other game doesn't have.`;
  }
  if (wire.item !== 0 && !sharedItem(wire.item, options)) {
    yield `${who} holds ${name.item(wire.item)}, which the other game doesn't have as a held item.`;
  }
  if (!hasAbilityIn(wire.abilitySlot, species, options)) {
    yield wire.abilitySlot === HIDDEN_ABILITY
      ? `${who} doesn't have that hidden ability in this room.`
      : `${who} has a second ability its species doesn't have.`;
  }
  if (!validBall(wire.ball)) yield `${who} is in a ball the other game doesn't have.`;
  yield* trainingProblems(who, wire, 255);
  if (!showable(wire.nickname)) yield `${who}'s nickname has a letter the games can't show.`;
}

type Entrant = { species: number; wire?: unknown; shadow?: boolean };

/** Why one Pokémon can't battle in a room for both games as it is. */
function memberProblems(
  { species, wire, shadow }: Entrant,
  names?: Names | null,
  options: CrossOptions = {},
): string[] {
  const name = naming(names);
  if (shadow) return [`${name.species(species)} is a Shadow Pokémon: it stays home until it's purified.`];
  if (!sharedSpecies(species, options)) {
    const who = name.species(species);
    return [laterSpeciesProblem(who, species) ?? `${who} isn't a Pokémon both games have.`];
  }
  return Array.isArray(wire) ? [...new Set(wireProblems(species, wire, name, options))] : [];
}

/** The same of a party: its species by slot, and its wire members where there are any. */
export const problems = (
  party: unknown,
  members?: unknown,
  names?: Names | null,
  options?: CrossOptions,
): string[] => [
  ...new Set(filledSlots(party, members).flatMap((slot) => memberProblems(slot, names, options))),
];

/** Splits the party of the player's save into those that can go and those that stay home. */
export function storyMembers<One extends { species: number; shadow?: boolean }>(
  members: readonly One[],
  wireMember: (member: One) => unknown,
  names?: Names | null,
  options?: CrossOptions,
): { kept: One[]; leftOut: { member: One; why: string[] }[] } {
  const judged = members.map((member) => {
    const entrant = { species: member.species, shadow: member.shadow, wire: wireMember(member) };
    return { member, why: memberProblems(entrant, names, options) };
  });
  return {
    kept: judged.filter(({ why }) => !why.length).map(({ member }) => member),
    leftOut: judged.filter(({ why }) => why.length),
  };
}
