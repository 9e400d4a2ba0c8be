import { request } from "../main/bridge.ts";

export const teamsChannels = {
  /**
   * The `BuilderData` as JSON: copied into the page piece by piece, it would hold the page up for long. Its generations
   * follow it, each by itself, since all in one text would hold up the launcher.
   */
  "battle-data": request<[], string[]>(),
};
