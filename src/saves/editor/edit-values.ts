import { LAST_LEVEL } from "../../rules/experience.ts";
import { rowOf } from "../../rules/form-rows.ts";
import {
  cleanNickname,
  EV_MAX,
  EV_TOTAL,
  genders,
  IV_MAX,
  NATURES,
  type TeamSet,
} from "../../rules/team-sets.ts";
import { recordOf } from "../../rules/values.ts";
import { MOVE_SLOTS } from "../layouts.ts";

/** What the editor can change of a Pokémon, in Colosseum's numbering. A key item's number is negative. */
export type EditValues = Omit<TeamSet, "ball"> & {
  level: number;
  /** Its forced look, or null. */
  variant: number | null;
};

export type EditSpecies = {
  name: string;
  /** Its base stats. */
  stats: readonly number[];
  /** Its chance out of 256 of being female. */
  gender: number;
  growthRate: string;
  /** Of 0, 1 and 2, the hidden one, those that it can have. */
  abilitySlots: readonly number[];
};

/** What the game has with the player's settings, by Colosseum's numbers. */
export type EditTables = {
  species(id: number): EditSpecies | null | undefined;
  move(id: number): { pp: number } | null | undefined;
  hasItem(id: number): boolean;
};

/** What a Shadow Pokémon's record in the save has too, and the game finds it by. */
export const SHADOW_KEEPS = ["species", "nature", "gender", "shiny", "ivs"] as const;

export const UNKNOWN_SPECIES =
  "The game doesn't have that Pokémon with your settings, so it can't be edited.";

const BYTE_MAX = 255;
const STAT_COUNT = 6;

const within = (value: unknown, low: number, high: number): value is number =>
  typeof value === "number" && Number.isInteger(value) && value >= low && value <= high;

const isList = (value: unknown, fits: (item: unknown) => boolean): value is number[] =>
  Array.isArray(value) && [...value].every(fits);

const isStats = (value: unknown, most: number): value is number[] =>
  isList(value, (item) => within(item, 0, most)) && value.length === STAT_COUNT;

const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

type Rule = (value: unknown) => true | string;

function rulesFor(id: number, species: EditSpecies, old: EditValues, tables: EditTables) {
  const isMove = (move: unknown) =>
    within(move, 1, 0xffff) && (old.moves.includes(move) || !!tables.move(move));
  const possible: unknown[] = genders(species.gender);
  return {
    species: () => true,
    nickname: (value) => typeof value === "string" || "A nickname is a text.",
    level: (value) => within(value, 1, LAST_LEVEL) || `The level must be from 1 to ${LAST_LEVEL}.`,
    nature: (value) => within(value, 0, NATURES.length - 1) || "There is no such nature.",
    ability: (value) =>
      species.abilitySlots.some((slot) => slot === value) || `${species.name} can't have that ability.`,
    gender: (value) =>
      (possible.length ? possible.includes(value) : value === "") ||
      `${species.name} can't have that gender.`,
    shiny: (value) => typeof value === "boolean" || "A Pokémon is either Shiny or not.",
    item: (value) =>
      value === 0 ||
      (within(value, 1, 0xffff) && tables.hasItem(value)) ||
      "The game doesn't have that item.",
    friendship: (value) => within(value, 0, BYTE_MAX) || `Friendship must be from 0 to ${BYTE_MAX}.`,
    moves(value) {
      if (!isList(value, isMove)) return "The game doesn't have one of those moves.";
      const fits = within(value.length, 1, MOVE_SLOTS) && new Set(value).size === value.length;
      return fits || "A Pokémon knows one to four different moves.";
    },
    ivs: (value) => isStats(value, IV_MAX) || `Each IV must be from 0 to ${IV_MAX}.`,
    evs: (value) =>
      (isStats(value, BYTE_MAX) &&
        value.every((ev, stat) => ev <= EV_MAX || ev === old.evs[stat]) &&
        value.reduce((sum, ev) => sum + ev) <= EV_TOTAL) ||
      `Each EV must be from 0 to ${EV_MAX}, and all together ${EV_TOTAL} at most.`,
    variant(value) {
      if (value === null) return true;
      if (!within(value, 0, BYTE_MAX)) return "There is no such look.";
      // A save would read it back as that form, with the stats of this one.
      return !rowOf(id, value) || "That form has stats of its own: choose it as the species.";
    },
  } satisfies Record<keyof EditValues, Rule>;
}

/**
 * Of the values that the editor sent, those that differ from the Pokémon's; fails with a sentence for one that it
 * can't have. What it has already is never refused, so an odd Pokémon can be edited and stay odd.
 */
export function checkedChanges(old: EditValues, sent: unknown, tables: EditTables, shadow: boolean) {
  const values = recordOf(sent);
  const { species: id = old.species } = values;
  const species = within(id, 1, 0xffff) && tables.species(id);
  if (!species) throw new Error(UNKNOWN_SPECIES);
  const changes: Record<string, unknown> = {};
  const has: Record<string, unknown> = old;
  for (const [key, rule] of Object.entries<Rule>(rulesFor(id, species, old, tables))) {
    const value = values[key];
    // Another species may not allow what the old one had.
    const anew = id !== old.species && ["ability", "gender", "variant"].includes(key);
    if (value === undefined || (same(value, has[key]) && !anew)) continue;
    const verdict = rule(value);
    if (verdict !== true) throw new Error(verdict);
    changes[key] = key === "nickname" ? cleanNickname(value) : value;
  }
  if (shadow && SHADOW_KEEPS.some((key) => key in changes)) {
    throw new Error(
      "A Shadow Pokémon keeps its species, nature, gender, shininess and IVs until it's purified.",
    );
  }
  return changes as Partial<EditValues>;
}
