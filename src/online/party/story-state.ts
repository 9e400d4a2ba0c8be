import { join } from "node:path";
import { fileState } from "../../main/files/files.ts";
import { activeGame, config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { RoomRules } from "../../rules/formats.ts";
import { storyMembers } from "../../rules/rooms/crossplay.ts";
import type { TeamSet } from "../../rules/team-sets.ts";
import { currentSaveDirectory } from "../../saves/cards.ts";
import { cardFileName } from "../../saves/files/card-files.ts";
import { roomRules, SIZES } from "../../settings/online-setup.ts";
import { gameCan, gameIsSetUp } from "./game-build.ts";
import { crossLater, partyNames } from "./party-facts.ts";
import { readStoryParty, type StoryMember, type StoryParty, wireMember } from "./story-party.ts";

/** The chosen game's Story party: whether it can battle, and how the page shows it. */

export type StoryState = {
  error: string | null;
  supported: boolean;
  trainer: string | null;
  leftOut: number;
  packsLeftOut: number;
  /** Why each member stays home that a room for both games wouldn't take. */
  crossLeftOut: string[];
  members: (Pick<StoryMember, "species" | "nickname" | "level" | "shiny"> & {
    /** For the team builder to copy. The gender follows from `genderByte` and the species' ratio. */
    set: Omit<TeamSet, "gender"> & { genderByte: number };
  })[];
};

type Story = { file: string; state: string; party: StoryParty | null; error: string | null };

export const SMALLEST_ROOM = Math.min(...SIZES);

let storyCache: Story | null = null;

/** Asked for every push to the page, so a card that was read is read again only when it has changed. */
export function readStory(): Story {
  const folder = currentSaveDirectory();
  const { id } = activeGame();
  const file = join(folder, cardFileName(id));
  const state = fileState(file);
  if (storyCache?.party && storyCache.file === file && storyCache.state === state) return storyCache;
  try {
    storyCache = { file, state, party: readStoryParty(folder, id), error: null };
  } catch (error) {
    storyCache = { file, state, party: null, error: asError(error).message };
  }
  return storyCache;
}

const takesStory = (): boolean => gameIsSetUp() && gameCan().story;

/** Why the Story party can't battle in a room of `size` each. */
export function storyBlocked(size: number): string | null {
  if (!takesStory())
    return "This version of the game can't battle with your Story party yet. Update it from the Play page.";
  const { party, error } = readStory();
  if (error) return `Your save can't be read: ${error}`;
  if (!party) return "Your Story party is the one in your save. Play and save the game first.";
  const count = party.members.length;
  if (count >= size) return null;
  const sizes = SIZES.filter((each) => each <= count).join(" or ");
  return [
    count < SMALLEST_ROOM
      ? `Your Story party needs at least ${SMALLEST_ROOM} Pokémon that can battle.`
      : `Your Story party has ${count} Pokémon that can battle, so it can only take ${sizes} each.`,
    party.leftOut && "Shadow Pokémon stay home until they're purified.",
    party.packsLeftOut && "Pokémon from Pokémon packs stay home: the other player's game doesn't have them.",
  ]
    .filter(Boolean)
    .join(" ");
}

/** Who goes to a room for both games, and the reasons of each who stays home. */
export function crossStory(members: readonly StoryMember[], rules: RoomRules) {
  const { kept, leftOut } = storyMembers(members, wireMember, partyNames(), crossLater(rules));
  return { kept, reasons: leftOut.map(({ why }) => why) };
}

function shown(member: StoryMember): StoryState["members"][number] {
  const { species, nickname, level, shiny, item, ability, rnd, friendship, ball } = member;
  const set = {
    ...{ species, nickname, item, ability, nature: rnd % 25, genderByte: rnd & 0xff, shiny },
    moves: member.moves.map(([move]) => move).filter(Boolean),
    ...{ evs: [...member.evs], ivs: [...member.ivs], friendship, ball },
  };
  return { species, nickname, level, shiny, set };
}

export function storyState(): StoryState {
  const { party, error } = readStory();
  const members = party?.members ?? [];
  return {
    error,
    supported: takesStory(),
    trainer: party?.trainer ?? null,
    leftOut: party?.leftOut ?? 0,
    packsLeftOut: party?.packsLeftOut ?? 0,
    crossLeftOut: crossStory(members, roomRules(config.online)).reasons.flatMap((why) => why[0] ?? []),
    members: members.map(shown),
  };
}
