/** Colosseum's trainers: one table of them, each with six rows of one table of Pokémon. */
import { marked, u8, u16, u32, view } from "../../formats/bytes.ts";
import { MESSAGES } from "../../formats/disc/game-tables.ts";
import { messagePlace } from "../../formats/disc/messages.ts";
import { type DiscStory, rowKey, STORY_GROUP, TEAM, type Trainer, UNUSED_GROUP } from "../story-data.ts";
import { COLOSSEUM_ROW, colosseumRowMember, colosseumShadowId } from "./rows.ts";
import { isTrainerName, type OpenStory, shownName } from "./tables.ts";

const CLASSES = { at: 0x8f724, count: 41, size: 12, name: 4 };
/**
 * `at`, `count` and `size` place the rows; `class`, `first`, `name` and `model` are byte offsets
 * within one row.
 */
const TRAINERS = { at: 0x91684, count: 820, size: 0x34, class: 3, first: 4, name: 8, model: 0x10 };
const POKEMON = { at: 0x9e5dc, count: 5510 };
/**
 * Trainers below this index are grouped as unused, and their Pokémon don't count as the story's in
 * readShadows.
 */
const FIRST_USED = 10;
/** The impostor's name is nothing but the code for the player's. */
const PLAYER_NAME = "\xff\xff\x2b\0\0";
const LEVEL_GROUPS: Record<number, string> = {
  100: "Colosseum battles (Level 100)",
  50: "Mt. Battle and Colosseum battles (Level 50)",
};

export type Cast = Pick<DiscStory, "trainers" | "shadows" | "raw" | "decks">;

const pokemonRow = (data: Uint8Array, row: number) =>
  view(data, POKEMON.at + row * COLOSSEUM_ROW, COLOSSEUM_ROW);

/**
 * Turns to the raw message only when the decoded text is empty: if the bytes there are the code
 * for the player's name, the trainer is the impostor.
 */
function nameOf({ data, messages }: OpenStory, id: number): string {
  if (messages.get(id) !== "") return shownName(messages.get(id));
  const at = messagePlace(data, MESSAGES, id);
  return at !== null && marked(data, PLAYER_NAME, at) ? "Fein" : "";
}

/**
 * A level group needs every slot filled at that one level: six at 50 match, while a single 51 or
 * an empty slot leaves the team in the story group.
 */
function groupOf(index: number, team: Trainer["team"]): string {
  if (index < FIRST_USED) return UNUSED_GROUP;
  const level = team[0]?.level ?? 0;
  return (team.every((member) => member?.level === level) && LEVEL_GROUPS[level]) || STORY_GROUP;
}

function readTrainer(story: OpenStory, index: number): Trainer | null {
  const { data, messages } = story;
  const row = view(data, TRAINERS.at + index * TRAINERS.size, TRAINERS.size);
  const [name, first, kind] = [
    nameOf(story, u32(row, TRAINERS.name)),
    u16(row, TRAINERS.first),
    u8(row, TRAINERS.class),
  ];
  // With six rows to a team, 5504 is the last `first` that fits in the 5510 rows.
  if (!isTrainerName(name) || first + TEAM > POKEMON.count) return null;
  // Empty slots stay in the array, so that slot k still means row `first + k`.
  const team = Array.from({ length: TEAM }, (_, k) =>
    colosseumRowMember(pokemonRow(data, first + k), first + k),
  );
  if (!team.some(Boolean)) return null;
  return {
    key: `t${index}`,
    deck: 0,
    index,
    first,
    className:
      kind < CLASSES.count
        ? shownName(messages.get(u32(data, CLASSES.at + kind * CLASSES.size + CLASSES.name)))
        : "",
    name,
    group: groupOf(index, team),
    team,
    model: u32(row, TRAINERS.model),
    sharedWith: [],
  };
}

/** A Shadow Pokémon has a row for each battle; the first that the story uses speaks for it. */
function readShadows(data: Uint8Array, trainers: readonly Trainer[]): Cast["shadows"] {
  const used = new Set(
    trainers.flatMap(({ index, team }) => (index < FIRST_USED ? [] : team.map((member) => member?.row))),
  );
  const shadows: Cast["shadows"] = {};
  for (let row = 0; row < POKEMON.count; row++) {
    const bytes = pokemonRow(data, row);
    const id = colosseumShadowId(bytes);
    const member = id ? colosseumRowMember(bytes, row) : null;
    if (!member) continue;
    const shadow = shadows[id] ?? { id, rows: [], member, fixed: null };
    // Say one id has rows 12, 40 and 90, and the story uses the last two: the member starts as row
    // 12's, moves to row 40's and stays there, while `rows` keeps all three.
    if (used.has(row) && !used.has(shadow.member.row)) shadow.member = member;
    shadow.rows.push(row);
    shadows[id] = shadow;
  }
  return shadows;
}

export function readColosseum(story: OpenStory): Cast {
  const trainers = Array.from(
    { length: TRAINERS.count },
    (_, index) => readTrainer(story, index) ?? [],
  ).flat();
  // Trainers share a team when they start at the very same row; teams that merely overlap don't
  // count. The whole cast must be read before `sharedWith` can be filled.
  const byFirst = new Map<number, Trainer[]>();
  for (const trainer of trainers)
    byFirst.set(trainer.first, [...(byFirst.get(trainer.first) ?? []), trainer]);
  for (const trainer of trainers) {
    const others = byFirst.get(trainer.first)?.filter((other) => other !== trainer) ?? [];
    trainer.sharedWith = others.map(({ className, name }) => `${className} ${name}`.trim());
  }
  const shadows = readShadows(story.data, trainers);
  // Empty slots are included, as the row number comes from the slot and not from its member. A row
  // listed twice collapses into one entry of the map.
  const rows = [
    ...trainers.flatMap(({ first, team }) => team.map((_, k) => first + k)),
    ...Object.values(shadows).flatMap((shadow) => shadow.rows),
  ];
  return {
    trainers,
    shadows,
    decks: {},
    raw: new Map(rows.map((row) => [rowKey(0, row), pokemonRow(story.data, row)])),
  };
}
