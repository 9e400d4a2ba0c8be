import {
  bestOf,
  changes,
  FORMAT_IDS,
  type FormatId,
  type FormatSettings,
  LEVELS,
  normalize as normalizeRules,
  SIZES as ROOM_SIZES,
  type RoomRules,
} from "../rules/formats.ts";
import type { MechanicChanges } from "../rules/mechanics.ts";
import { GENERATIONS, generationOf, normalizeSet, type TeamSet, validSpecies } from "../rules/team-sets.ts";
import { listOf, oneOf, recordOf, textOf } from "../rules/values.ts";
import { PARTY_SIZE } from "../rules/wire-member.ts";

export { PARTY_SIZE };
export const MAX_PARTIES = 32;
export const NAME_LENGTH = 24;
export const TRAINER_LENGTH = 10;
/** The `selected` value that battles with the story's own party. */
export const STORY = "story";

/** Casual's Pokémon each. */
export const SIZES = ROOM_SIZES.single;

const ID_LENGTH = 40;

export type Party = {
  id: string;
  name: string;
  generation: number;
  /** The species, apart from the sets, for a reader that knows only them. */
  members: number[];
  sets: TeamSet[];
};

type FormatChanges = Partial<Record<FormatId, Partial<FormatSettings>>>;

/** The player's online setup: name, parties, and the room options last used. */
export type OnlineSetup = {
  trainer: string;
  parties: Party[];
  /** A party's id, `STORY`, or null while no party is full. */
  selected: string | null;
  level: number;
  size: number;
  turnTime: number;
  battleTime: number;
  listed: boolean;
  crossplay: boolean;
  crossplayChosen: boolean;
  battleRules: number;
  fairy: boolean;
  mechanics: MechanicChanges;
  format: FormatId;
  /** What the player changed of each competitive format. */
  custom: FormatChanges;
  bestOf: number;
};

const oneSpaced = (value: unknown) => textOf(value).replace(/\s+/g, " ").trim();

/** The game shows a trainer's name in plain letters and digits only. */
export function trainerName(value: unknown): string {
  const plain = oneSpaced(value)
    .slice(0, 64)
    .normalize("NFD")
    .replace(/[^A-Za-z0-9 ]/g, "");
  return plain.trim().slice(0, TRAINER_LENGTH).trim() || "Trainer";
}

export function normalizeParty(input: unknown, index = 0): Party {
  const saved = recordOf(input);
  const generation = generationOf(saved.generation);
  const sets = listOf(saved.sets);
  const kept = listOf(saved.members)
    .map((species, place) => ({ species, set: sets[place] }))
    .filter((pair): pair is { species: number; set: unknown } => validSpecies(pair.species, generation))
    .slice(0, PARTY_SIZE);
  const { id } = saved;
  return {
    id: typeof id === "string" && /^[a-z0-9-]{1,40}$/.test(id) ? id : `party-${index + 1}`,
    name: oneSpaced(saved.name).slice(0, NAME_LENGTH) || `Party ${index + 1}`,
    generation,
    members: kept.map(({ species }) => species),
    sets: kept.map(({ species, set }) => normalizeSet(set, species, generation)),
  };
}

function uniqueId(id: string, taken: ReadonlySet<string>): string {
  let unique = id;
  while (taken.has(unique)) {
    const longer = `${unique}-2`.slice(-ID_LENGTH);
    // Cut to its length, an id can stop changing.
    if (longer === unique) break;
    unique = longer;
  }
  for (let count = 3; taken.has(unique); count++) {
    unique = `${id.slice(0, ID_LENGTH - `-${count}`.length)}-${count}`;
  }
  return unique;
}

function normalizeParties(input: unknown): Party[] {
  const parties: Party[] = [];
  const taken = new Set<string>();
  for (const saved of listOf(input).slice(0, MAX_PARTIES)) {
    const party = normalizeParty(saved, parties.length);
    const id = uniqueId(party.id, taken);
    taken.add(id);
    parties.push({ ...party, id });
  }
  return parties;
}

export function cleanCustom(input: unknown): FormatChanges {
  const saved = recordOf(input);
  const custom: FormatChanges = {};
  for (const format of FORMAT_IDS) {
    if (format === "casual") continue;
    const rules = normalizeRules({ ...recordOf(saved[format]), format });
    const changed = changes(rules).map((key) => [key, rules[key]]);
    if (changed.length > 0) custom[format] = Object.fromEntries(changed);
  }
  return custom;
}

/** The setup as every reader sees it, from whatever was saved or sent; nothing is refused. */
export function normalize(input?: unknown): OnlineSetup {
  const saved = recordOf(input);
  const parties = normalizeParties(saved.parties);
  const full = parties.filter(({ members }) => members.length === PARTY_SIZE);
  const chosen = full.find(({ id }) => id === saved.selected) ?? full[0];
  const { turnTime, battleTime } = normalizeRules({ turnTime: saved.turnTime, battleTime: saved.battleTime });
  const { battleRules, mechanics } = normalizeRules({
    battleRules: saved.battleRules,
    mechanics: saved.mechanics,
  });
  const crossplayChosen = saved.crossplayChosen === true;
  return {
    trainer: trainerName(saved.trainer),
    parties,
    selected: saved.selected === STORY ? STORY : (chosen?.id ?? null),
    level: oneOf(LEVELS, saved.level, 50),
    size: oneOf(SIZES, saved.size, 6),
    turnTime,
    battleTime,
    listed: saved.listed !== false,
    // Setups from before rooms for both games were the default say false without anyone's choice.
    crossplay: !(crossplayChosen && saved.crossplay === false),
    crossplayChosen,
    battleRules,
    fairy: saved.fairy === true,
    mechanics: mechanics ?? {},
    format: oneOf(FORMAT_IDS, saved.format, "casual"),
    custom: cleanCustom(saved.custom),
    bestOf: bestOf(saved.bestOf),
  };
}

/** The rules of a room that this player makes. */
export function roomRules(online: OnlineSetup): RoomRules {
  const { format, level, size, turnTime, battleTime, battleRules, fairy, mechanics } = online;
  const own = format === "casual" ? { level, size, turnTime, battleTime } : online.custom[format];
  return normalizeRules({ ...own, format, battleRules, fairy, mechanics });
}

/** The chosen party of the player's own, when it is full. */
export const selectedParty = ({ parties, selected }: OnlineSetup): Party | null =>
  parties.find(({ id, members }) => id === selected && id !== STORY && members.length === PARTY_SIZE) ?? null;

/** The battle rules that a party of this generation battles under. */
function rulesFor(generation: number): readonly number[] {
  if (generation >= 6) return [6];
  return generation >= 4 ? [4, 6] : GENERATIONS;
}

export function rulesProblem(
  party: Pick<Party, "name" | "generation"> | null,
  battleRules: number,
): string | null {
  if (!party || rulesFor(party.generation).includes(battleRules)) return null;
  return party.generation >= 6
    ? `${party.name} is a Generation 6 party, which battles only under X and Y battle rules.`
    : `${party.name} is a Generation 4 party, which battles only under Diamond and Pearl or X and Y battle rules.`;
}
