/*
 * Declares what each request of the Story editor and the randomizer takes and answers, with no
 * handling of its own. The randomizer's handlers are checked against these types, so a changed
 * argument or answer here shows up there as a type error.
 */
import { type Cancelled, request } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { PosedModel } from "../pokedex/entries.ts";
import type { GameId } from "../settings/games.ts";
import type { RandomizerApplied } from "./runs/randomizer-requests.ts";
import type { StoryView } from "./story-data.ts";
import type { EditorState, GameVersions, SentVersions } from "./versions/editor-state.ts";

/**
 * Each key is the request's name and must match its handler's key exactly.
 */
export const storyChannels = {
  "story-editor": request<[], EditorState & { data: StoryView }>(),
  "story-editor-save": request<[entry: SentVersions], GameVersions | null>(),
  "story-editor-export": request<[id: string, game: GameId], { file: string } | Cancelled>(),
  "story-editor-import": request<
    [paths: string[] | null, game: GameId],
    (EditorState & { imported: string[] }) | Cancelled
  >(),
  "story-trainer-model": request<[model: number, game: string], PosedModel | null>(),
  "randomizer-new-seed": request<[], string>(),
  "randomizer-spoilers": request<[], void>(),
  "randomizer-apply-to-save": request<[], StateRecord & { randomizerApplied: RandomizerApplied }>(),
};
