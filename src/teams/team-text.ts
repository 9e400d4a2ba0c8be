/** Teams as Pokémon Showdown's text, in and out. */
import { generationOf as cameIn, numberOf } from "../generations/numbering.ts";
import { searchKey } from "../rules/search-key.ts";
import {
  cleanEvs,
  cleanNickname,
  defaultSet,
  genders,
  HIDDEN_POWER,
  HIDDEN_POWER_TYPES,
  hiddenPower,
  hiddenPowerIvs,
  IV_MAX,
  itemGeneration,
  LAST_BALL,
  MOST_FRIENDSHIP,
  NATURES,
  STATS,
  speciesGeneration,
  type TeamSet,
  validSpecies,
} from "../rules/team-sets.ts";
import { wholeWithin } from "../rules/values.ts";
import { MOVE_SLOTS, PARTY_SIZE } from "../saves/layouts.ts";
import type { Named } from "./battle-data/offers.ts";

/** The names of the player's disc, for one generation of party. */
export type NameBook = {
  /**
   * Parsing looks an id up by name in these lists, and formatting looks a name up by id.
   */
  species: readonly Named[];
  /** The forms with stats of their own that only a later generation's party can have. */
  laterForms: readonly Named[];
  moves: readonly Named[];
  items: readonly Named[];
  balls: readonly Named[];
  /**
   * Sets store the slot, not the name, so a slot only means something together with its species.
   */
  abilities(species: number): readonly { slot: number; name: string }[];
  gender(species: number): number;
};

/** Showdown's names, by the game's key, of what the third generation spelled otherwise. */
const RESPELLED = new Map([
  ["faintattack", "Feint Attack"],
  ["hijumpkick", "High Jump Kick"],
  ["vicegrip", "Vise Grip"],
  ["smellingsalt", "Smelling Salts"],
  ["nidoranf", "Nidoran-F"],
  ["nidoranm", "Nidoran-M"],
]);

/**
 * The lookup goes by search key, so the case and spacing of the disc's name don't matter. A name
 * outside the table comes back unchanged.
 */
const showdownName = (name: string): string => RESPELLED.get(searchKey(name)) ?? name;

/**
 * Search keys of each entry, made at its first lookup and kept as long as the entry itself. A name
 * changed after that would still be found by its old keys.
 */
const keysOf = new WeakMap<object, string[]>();

/**
 * Each entry answers to two keys, its own name and Showdown's, so "Faint Attack" and "Feint
 * Attack" find the same move. The whole key must match, and the first entry in the list wins.
 */
function named<Entry extends { name: string }>(list: readonly Entry[], name: string): Entry | undefined {
  const key = searchKey(name);
  return list.find((entry) => {
    if (!keysOf.has(entry)) keysOf.set(entry, [entry.name, showdownName(entry.name)].map(searchKey));
    return keysOf.get(entry)?.includes(key);
  });
}

/**
 * Gives -1 for an unknown name. The position matters to callers: it is the stat's place in a set's
 * values, or the nature's number.
 */
const indexIn = (names: readonly string[], name: string): number =>
  names.findIndex((one) => searchKey(one) === searchKey(name));

/**
 * A blank line starts a new block. Several in a row leave empty blocks, which the last step drops,
 * so each block returned has at least a first line.
 */
function blocksOf(text: string): string[][] {
  const blocks: string[][] = [[]];
  for (const line of text
    .replaceAll("\r", "")
    .split("\n")
    .map((one) => one.trim())) {
    // A title between "===" signs is dropped without ending the block it stands in.
    if (!line) blocks.push([]);
    else if (!(line.startsWith("===") && line.endsWith("==="))) blocks.at(-1)?.push(line);
  }
  return blocks.filter((lines) => lines.length);
}

/**
 * "Sparky (Pikachu) (M) @ Light Ball" is taken apart from its end: first the item, then the
 * gender, then the species in brackets, and what is left is the nickname. Without inner brackets
 * the whole name is the species.
 */
function firstLine(line: string) {
  const parts = line.split(/\s@\s/).map((part) => part.trim());
  // A nickname may hold the sign too. What ends the line without an item is the species or the gender.
  const item = parts.length > 1 && !parts.at(-1)?.endsWith(")") ? parts.pop() : "";
  // Puts back the signs that belong to a nickname: "A @ B (Pikachu)" ends with a bracket, so
  // nothing was taken as its item.
  const who = parts.join(" @ ");
  const gender = /\(([MF])\)$/.exec(who);
  // The gender has to go before the next pattern runs, as both look for brackets at the very end.
  // Without a gender the slice keeps everything.
  const names = who.slice(0, gender?.index).trim();
  const inner = /\(([^()]+)\)$/.exec(names);
  const nickname = inner ? names.slice(0, inner.index).trim() : "";
  return { name: inner?.[1]?.trim() ?? names, nickname, gender: gender?.[1], item };
}

/** With types and stats of their own, from games after the seventh generation. */
const LATER_FORM = /-(Galar|Hisui|Paldea)\b/i;

/** A form that the book doesn't list is read as its species. */
function speciesNamed(dex: NameBook, name: string): Named | undefined {
  const parts = name.split("-");
  // From the longest to the shortest, so that a hyphen of the species' own survives: "Ho-Oh" is
  // found whole, and "Ho-Oh-Some" at the second try. The third is for forms with two hyphens or
  // more.
  const tries = [name, parts.slice(0, -1).join("-"), parts[0] ?? ""];
  return tries.map((one) => (one ? named(dex.species, one) : undefined)).find(Boolean);
}

function speciesProblem(name: string, species: Named | undefined): string {
  // Called for a species that is missing or not valid for the party. Only a need of 4 or 6 gets
  // the message that names a later party.
  const needs = speciesGeneration(species?.id ?? 0);
  if (!species || (needs !== 4 && needs !== 6)) return `${name}: not a Pokémon this game has.`;
  return `${name}: a Generation ${cameIn(numberOf(species.id))} Pokémon, which only a Generation ${needs} party can have.`;
}

/**
 * Stats that aren't named keep their starting value, and one named twice takes the last amount.
 * Parts that don't read as a number and a stat are passed over. Amounts aren't limited here, so
 * each caller does that itself.
 */
function withStats(start: readonly number[], text: string): number[] {
  const values = [...start];
  for (const part of text.split("/")) {
    const [, amount, stat = ""] = /^(\d+)\s+(\S+)$/.exec(part.trim()) ?? [];
    if (indexIn(STATS, stat) >= 0) values[indexIn(STATS, stat)] = Number(amount);
  }
  return values;
}

/** One Pokémon while its lines are read. */
type Reading = {
  set: TeamSet;
  /**
   * The disc's name for the species, not what the player wrote; the problems begin with it.
   */
  name: string;
  dex: NameBook;
  /**
   * The same list for all blocks of one text, added to in place.
   */
  problems: string[];
  /**
   * The type asked for by a Hidden Power line. It is settled only after the last line, since the
   * IVs may come before or after the moves.
   */
  hiddenType?: string;
  gaveIvs?: boolean;
};

/**
 * An item that is unknown or too new leaves the set's item as it was.
 */
function readItem({ set, name, dex, problems }: Reading, text: string, generation: number): void {
  const item = named(dex.items, text);
  const needs = itemGeneration(item?.id ?? 0);
  if (!item) problems.push(`${name}: no held item called ${text}.`);
  else if (needs <= generation) set.item = item.id;
  else
    problems.push(
      `${name}: ${item.name} is a Generation ${needs} item, which only a Generation ${needs} party can hold.`,
    );
}

function readMove(reading: Reading, text: string): void {
  const { set, name, dex, problems } = reading;
  // Takes "Hidden Power [Fire]" and "Hidden Power Fire" alike. A bare "Hidden Power" has no type
  // and goes through the lookup by name.
  const type = /^hidden power\s*\[?([a-z]+)\]?$/i.exec(text)?.[1];
  const move = type ? dex.moves.find(({ id }) => id === HIDDEN_POWER) : named(dex.moves, text);
  // An unknown type has index -1 and so gives undefined, which leaves the IVs alone later.
  if (type) reading.hiddenType = HIDDEN_POWER_TYPES[indexIn(HIDDEN_POWER_TYPES, type)];
  // Only an unknown move is reported. A repeated one, or one beyond the last slot, is dropped
  // without a word.
  if (!move) problems.push(`${name}: no move called ${text}.`);
  else if (set.moves.length < MOVE_SLOTS && !set.moves.includes(move.id)) set.moves.push(move.id);
}

/**
 * Labels arrive as search keys, so "EVs" is "evs" here. One without a branch, such as "Level", is
 * ignored.
 */
function readField(reading: Reading, label: string, value: string): void {
  const { set, name, dex, problems } = reading;
  if (label === "ability") {
    const ability = named(dex.abilities(set.species), value);
    if (ability) set.ability = ability.slot;
    else problems.push(`${name} can't have ${value} in this game.`);
  } else if (label === "shiny") set.shiny = /^y/i.test(value);
  else if (label === "happiness" || label === "friendship") {
    // An empty value becomes NaN first, because Number("") is 0 and would count as a friendship of
    // 0.
    set.friendship = wholeWithin(Number(value || Number.NaN), 0, MOST_FRIENDSHIP, MOST_FRIENDSHIP);
  } else if (label === "evs") set.evs = cleanEvs(withStats(cleanEvs([]), value));
  else if (label === "ivs") {
    set.ivs = withStats(set.ivs, value).map((iv) => Math.min(iv, IV_MAX));
    // Keeps parseShowdown from replacing the player's IVs with ones that suit Hidden Power.
    reading.gaveIvs = true;
  } else if (label === "ball" || label === "pokeball") {
    set.ball = wholeWithin(named(dex.balls, value)?.id, 1, LAST_BALL, set.ball);
  }
}

function readLine(reading: Reading, line: string): void {
  const nature = /^(\w+)\s+nature$/i.exec(line)?.[1];
  const [, label, value = ""] = /^([a-z ]+):(.*)$/i.exec(line) ?? [];
  // Moves are told by their dash before the other patterns count. A line that fits none of the
  // four cases is skipped.
  if (line.startsWith("-")) readMove(reading, line.slice(1).trim());
  else if (nature && indexIn(NATURES, nature) >= 0) reading.set.nature = indexIn(NATURES, nature);
  else if (nature) reading.problems.push(`${reading.name}: no nature called ${nature}.`);
  else if (label) readField(reading, searchKey(label), value.trim());
}

/** Far more than a party has. What was copied may be no team at all, but a whole log. */
const MOST_BLOCKS = 40;
const MOST_LINES = 40;

/** Never fails: what can't be used is skipped, and told where the player would miss it. */
export function parseShowdown(
  text: string,
  dex: NameBook,
  generation = 3,
): { sets: TeamSet[]; problems: string[] } {
  const sets: TeamSet[] = [];
  const problems: string[] = [];
  for (const [first = "", ...lines] of blocksOf(text).slice(0, MOST_BLOCKS)) {
    const { name, nickname, gender, item } = firstLine(first);
    const species = speciesNamed(dex, name);
    // Species that can't be used are sorted out before the party's size is checked, so they take
    // up no place.
    if (!species || !validSpecies(species.id, generation)) problems.push(speciesProblem(name, species));
    else if (sets.length === PARTY_SIZE) problems.push(`${name}: a party has six Pokémon at most.`);
    else {
      const set = defaultSet(species.id);
      // A nickname that only repeats the species is stored as none.
      set.nickname = searchKey(nickname) === searchKey(species.name) ? "" : cleanNickname(nickname);
      set.gender = genders(dex.gender(species.id)).find((one) => one === gender) ?? "";
      // Looked up by the full name as written, because the species may have been found by a
      // shortened one. Either message is only a notice: the set goes on as the plain species.
      const form = named(dex.laterForms, name);
      if (form)
        problems.push(
          `${name}: only a Generation ${speciesGeneration(form.id)} party can have that form, so it's ${species.name}.`,
        );
      else if (LATER_FORM.test(name))
        problems.push(`${name}: this game doesn't have that form, so it's ${species.name}.`);
      const reading: Reading = { set, name: species.name, dex, problems };
      if (item) readItem(reading, item, generation);
      for (const line of lines.slice(0, MOST_LINES)) readLine(reading, line);
      // IVs from the text win over the type asked for. If the two disagree, the move stays and the
      // check below reports the type that the IVs really give.
      if (reading.hiddenType && !reading.gaveIvs) set.ivs = hiddenPowerIvs(reading.hiddenType) ?? set.ivs;
      const { type } = hiddenPower(set.ivs);
      if (reading.hiddenType && reading.hiddenType !== type)
        problems.push(`${species.name}: with its IVs Hidden Power is ${type}, not ${reading.hiddenType}.`);
      sets.push(set);
    }
  }
  return { sets, problems };
}

/**
 * Only values that differ from the usual one are written: EVs of 252, 0, 0, 0, 0, 4 give two
 * parts. If all are usual the text is empty, and blockOf drops the line.
 */
function statLine(label: string, values: readonly number[], usual: number): string {
  const parts = values.flatMap((value, stat) => (value === usual ? [] : `${value} ${STATS[stat]}`));
  return parts.length ? `${label}: ${parts.join(" / ")}` : "";
}

function blockOf(set: TeamSet, dex: NameBook, level?: number): string {
  const nameIn = (list: readonly Named[], id: number) => list.find((entry) => entry.id === id)?.name;
  const species = nameIn(dex.species, set.species) ?? `#${set.species}`;
  const written = showdownName(species);
  // The nickname is compared with the disc's spelling, while the text gets Showdown's.
  const who = set.nickname && set.nickname !== species ? `${set.nickname} (${written})` : written;
  // Left out where the species has no choice of gender.
  const gender = set.gender && genders(dex.gender(set.species)).length > 1 ? ` (${set.gender})` : "";
  const abilities = dex.abilities(set.species);
  // A slot the species doesn't have is written as its first ability.
  const ability = abilities.find(({ slot }) => slot === set.ability) ?? abilities[0];
  // A move the book lacks gives undefined and so no line. Hidden Power's type isn't stored in the
  // set but worked out from its IVs.
  const moveLine = (id: number) => {
    const name = nameIn(dex.moves, id);
    return (
      name && `- ${id === HIDDEN_POWER ? `Hidden Power [${hiddenPower(set.ivs).type}]` : showdownName(name)}`
    );
  };
  // Parts that don't apply are empty, false or undefined, and the filter removes them before the
  // lines are joined.
  return [
    who + gender + (set.item ? ` @ ${nameIn(dex.items, set.item) ?? ""}` : ""),
    ability && `Ability: ${ability.name}`,
    level && `Level: ${level}`,
    set.shiny && "Shiny: Yes",
    set.friendship !== MOST_FRIENDSHIP && `Happiness: ${set.friendship}`,
    statLine("EVs", set.evs, 0),
    `${NATURES[set.nature]} Nature`,
    statLine("IVs", set.ivs, IV_MAX),
    ...set.moves.map(moveLine),
  ]
    .filter(Boolean)
    .join("\n");
}

/**
 * The empty line between sets is what blocksOf splits on when the text is read again.
 */
export const formatShowdown = (sets: readonly TeamSet[], dex: NameBook, level?: number): string =>
  sets.map((set) => blockOf(set, dex, level)).join("\n\n");
