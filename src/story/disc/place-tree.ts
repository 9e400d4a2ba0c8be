/** Where the player meets each trainer, in the order in which the story gets there. */
import type { GameId } from "../../settings/games.ts";
import {
  type Area,
  type Card,
  type Room,
  STORY_GROUP,
  type Stage,
  type Trainer,
  UNUSED_GROUP,
} from "../story-data.ts";
import type { Battle } from "./battles.ts";

/**
 * Indexed by a battle's area number, so the order is fixed: area 3 is Pyrite Town. Numbers past
 * the end fall back to the battle's own place in areaName.
 */
const COLOSSEUM_AREAS = [
  "",
  "Outskirt Stand",
  "Phenac City",
  "Pyrite Town",
  "Agate Village",
  "The Under",
  "Cipher Lab",
  "Mt. Battle",
  "Realgam Tower",
  "Quarn Colosseum",
  "Snagem Hideout",
];
/**
 * The keys are in capitals because placeName looks words up that way. HQ is listed to keep its
 * capitals, as it would otherwise come out as "Hq".
 */
const WORDS = new Map([
  ["REALGAMTWR", "Realgam Tower"],
  ["MT.BTL", "Mt. Battle"],
  ["BLDG", "Building"],
  ["HQ", "HQ"],
]);
/**
 * Looked up with the place exactly as the battle gives it, before placeName changes its letters.
 */
const POKE_SPOTS = new Map([
  ["ROCK", "Rock Poké Spot"],
  ["OASIS", "Oasis Poké Spot"],
  ["CAVE", "Cave Poké Spot"],
]);
/** Ranks: a Colosseum's rooms follow the story's, and places where nobody is new follow all. */
const AFTER_STORY = 100_000;
/**
 * Added to the index of the battle that first names a place. Places that gain no better rank thus
 * come last, still in order of appearance: battle 2 gives 1,000,002.
 */
const UNRANKED = 1_000_000;

/**
 * Turns a disc's place into a title word by word, so "REALGAMTWR 2f" becomes "Realgam Tower 2F".
 * Text without any words gives an empty string, which the callers replace with a fallback.
 */
export function placeName(text: string): string {
  const shown = (word: string, position: number): string => {
    const capitals = word.toUpperCase();
    if (capitals === "OF" && position) return "of";
    if (/^\d+F$/.test(capitals)) return capitals;
    // A letter is raised only at the start or after a dot or hyphen, so that MAYOR'S becomes
    // Mayor's and not Mayor'S.
    return (
      WORDS.get(capitals) ??
      word.toLowerCase().replace(/(?<=^|[.-])\p{L}/gu, (letter) => letter.toUpperCase())
    );
  };
  return text.split(/\s+/).filter(Boolean).map(shown).join(" ");
}

/** Whether `after` is the battle that the game plays in place of `before` once its Shadow Pokémon is snagged. */
export function snagPair({ team: before }: Trainer, { team: after }: Trainer): boolean {
  // Without a Shadow Pokémon nothing can be snagged, so two equal plain teams are no pair.
  if (!before.some((member) => member?.shadow)) return false;
  const kept = before.filter((member) => member && !member.shadow);
  const left = after.filter(Boolean);
  // First form: the others have closed up over the gap, as when species 1, Shadow 12, 3 becomes 1,
  // 3.
  if (
    left.length === kept.length &&
    left.every((member, k) => !member?.shadow && member?.species === kept[k]?.species)
  )
    return true;
  // Second form: everyone keeps their place, and the Shadow's place holds anything but that same
  // Shadow. Two empty places match, as both species are undefined.
  return before.every((member, k) =>
    member?.shadow
      ? after[k]?.shadow !== member.shadow
      : after[k]?.species === member?.species && !after[k]?.shadow,
  );
}

function areaName({ kind, place, area }: Battle, game: GameId): string {
  if (game === "colosseum") return COLOSSEUM_AREAS[area ?? 0] || placeName(place) || "Other battles";
  return (
    POKE_SPOTS.get(place) || placeName(place) || (kind === "challenge" ? "Quarn Colosseum" : "Other battles")
  );
}

function roomName({ kind, place }: Battle, game: GameId): string {
  if (kind === "mountain") return "Mt. Battle's 100 trainers";
  if (game === "xd") return kind === "challenge" ? "Colosseum battles" : "Trainers";
  return placeName(place) || "Battles";
}

type Meeting = { trainer: Trainer; with: string[] };
type Ranked<Part> = { rank: number; parts: Map<string, Part> };

/**
 * Finds or adds a part. `start` counts only when the part is new, so later battles can't reset its
 * rank.
 */
function rankedIn<Part>(all: Map<string, Ranked<Part>>, name: string, start: number): Ranked<Part> {
  const found = all.get(name) ?? { rank: start + UNRANKED, parts: new Map() };
  all.set(name, found);
  return found;
}
const inOrder = <Part>(all: Map<string, Ranked<Part>>) => [...all].sort(([, a], [, b]) => a.rank - b.rank);

/**
 * Pairs each meeting with the first later one that is its snagged twin, even when others lie
 * between: a, b, c with a and c a pair gives [a, c], [b].
 */
function stagesOf(meetings: readonly Meeting[]): Stage[] {
  const waiting = [...meetings];
  const stages: Stage[] = [];
  for (let next = waiting.shift(); next; next = waiting.shift()) {
    const { trainer } = next;
    const twin = waiting.findIndex((later) => snagPair(trainer, later.trainer));
    // The splice takes the twin out of the queue, or it would also open a stage of its own.
    const sides = [next, ...(twin < 0 ? [] : waiting.splice(twin, 1))];
    stages.push({ keys: sides.map((side) => side.trainer.key), with: next.with });
  }
  return stages;
}

/**
 * Cards here are one for each trainer and not for each name, so the trainer's key is part of the
 * card's key.
 */
function leftovers(trainers: readonly Trainer[], game: GameId): Area[] {
  const rooms = new Map<string, Room>();
  for (const { key, name, className, group } of trainers) {
    if (group === UNUSED_GROUP) continue;
    const title =
      game === "xd" ? `${group} (not in a battle)` : group === STORY_GROUP ? "Other trainers" : group;
    const room: Room = rooms.get(title) ?? { key: `area:other/${title}`, name: title, cards: [] };
    room.cards.push({ key: `other/${title}/${key}`, name, className, stages: [{ keys: [key], with: [] }] });
    rooms.set(title, room);
  }
  const name = game === "xd" ? "Other trainers" : "Battle Mode and the rest";
  return rooms.size ? [{ key: "area:other", name, other: true, rooms: [...rooms.values()] }] : [];
}

export function placeTrainers(
  trainers: readonly Trainer[],
  battles: readonly Battle[],
  game: GameId,
): Area[] {
  const byKey = new Map(trainers.map((trainer) => [trainer.key, trainer]));
  const areas = new Map<string, Ranked<Ranked<Meeting[]>>>();
  // By name, so that a rematch under another key counts as met before.
  const met = new Set<string>();
  // Kept apart from `met`: somebody seen first in a challenge is still new to the story, and so
  // can still rank an area.
  const metInStory = new Set<string>();
  for (const battle of battles) {
    const { index, kind } = battle;
    // Keys for which no trainer was read drop out here.
    const present = battle.keys.flatMap((key) => byKey.get(key) ?? []);
    const area = rankedIn(areas, areaName(battle, game), index);
    const room = rankedIn(area.parts, roomName(battle, game), index);
    for (const trainer of present) {
      const { name } = trainer;
      // Both ranks must be settled before the name is marked as met below. A challenge with index
      // 0 ranks its room at 100,000, behind each story room, and leaves the area's rank alone.
      if (kind === "story" && !metInStory.has(name)) area.rank = Math.min(area.rank, index);
      if (!met.has(name)) room.rank = Math.min(room.rank, kind === "story" ? index : index + AFTER_STORY);
      met.add(name);
      if (kind === "story") metInStory.add(name);
      const meetings = room.parts.get(name) ?? [];
      const others = present.filter((other) => other !== trainer).map((other) => other.name);
      // The same trainer fought again in this room adds no second meeting.
      if (meetings.every((meeting) => meeting.trainer !== trainer))
        room.parts.set(name, [...meetings, { trainer, with: others }]);
    }
  }

  const cardsOf = (key: string, room: Ranked<Meeting[]>): Card[] =>
    [...room.parts].map(([name, meetings]) => ({
      key: `${key}/${name}`,
      name,
      className: meetings[0]?.trainer.className ?? "",
      stages: stagesOf(meetings),
    }));
  const tree = inOrder(areas).map(
    ([name, area]): Area => ({
      key: `area:${name}`,
      name,
      rooms: inOrder(area.parts).map(([title, room]) => {
        const key = `area:${name}/${title}`;
        return { key, name: title, cards: cardsOf(key, room) };
      }),
    }),
  );
  const placed = new Set(battles.flatMap(({ keys }) => keys));
  return [
    ...tree,
    ...leftovers(
      trainers.filter(({ key }) => !placed.has(key)),
      game,
    ),
  ];
}
