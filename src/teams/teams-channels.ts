import { request } from "../main/bridge.ts";

export const teamsChannels = {
  /** The `BuilderData` as JSON: copied into the page piece by piece, it would hold the page up for long. */
  "battle-data": request<[], string>(),
};
