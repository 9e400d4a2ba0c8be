import type { GameId } from "../../src/settings/games.ts";
import { readStoryData } from "../../src/story/disc/read-story.ts";
import { ADDED_SHADOWS, copyOf, type Edits, noEdits } from "../../src/story/edit-rules.ts";
import type { Later, Member, StoryData } from "../../src/story/story-data.ts";
import { fullDisc } from "../index.ts";

/** A world disc's story for a test, in a game that takes everything and has nothing later but what is given. */
export async function worldStory(game: GameId): Promise<(later?: Partial<Later>) => StoryData> {
  const story = readStoryData(await fullDisc(game));
  const none: Later = {
    species: [],
    moves: [],
    items: [],
    shadows: { ok: true, pool: ADDED_SHADOWS[game] },
    prices: { ok: true },
    hidden: { ok: true, on: true },
    abilities: {},
    partial: false,
  };
  return (later = {}) => ({ ...story, later: { ...none, ...later } });
}

/** Edits that hold every team, Shadow Pokémon and shop, each Pokémon with this change. */
export function everythingEdited(
  { trainers, shadows, shops }: StoryData,
  change: Partial<Member> = {},
): Edits {
  const edits = noEdits();
  const changed = (member: Member): Member => ({ ...copyOf(member), ...change });
  for (const { key, team } of trainers)
    edits.trainers[key] = team.map((one) => (one?.shadow ? { shadow: one.shadow } : one && changed(one)));
  for (const { id, member } of Object.values(shadows)) edits.shadows[id] = changed(member);
  for (const { id, items } of shops) edits.shops[id] = [...items];
  return edits;
}
