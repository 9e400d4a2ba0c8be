import { activeGame, config, supports } from "../../main/preferences.ts";
import { STORY, selectedParty } from "../../settings/online-setup.ts";
import { gameCan, gameIsSetUp } from "./game-build.ts";
import { SMALLEST_ROOM, storyBlocked } from "./story-state.ts";

export const SET_UP_FIRST = "Set up the game on the Play page first.";

/** Why the chosen game can do nothing online: battle, watch or play a replay. */
export function gameMissing(): string | null {
  if (!supports("online"))
    return `Online battles aren't in ${activeGame().shortName} yet. Choose Colosseum on the Play page.`;
  return gameIsSetUp() ? null : SET_UP_FIRST;
}

/** Why a room can't be made or joined now. */
export function onlineReadiness(): string | null {
  const missing = gameMissing();
  if (missing) return missing;
  if (!gameCan().online)
    return "This version of the game has no online battles yet. Update it from the Play page.";
  if (config.online.selected === STORY) return storyBlocked(SMALLEST_ROOM);
  if (selectedParty(config.online)) return null;
  return storyBlocked(SMALLEST_ROOM)
    ? "Build a party of six to battle with."
    : "Choose your Story party, or build a party of six.";
}
