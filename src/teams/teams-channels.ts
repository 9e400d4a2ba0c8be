import { request } from "../main/bridge.ts";
import type { BuilderData } from "./battle-data/offers.ts";

export const teamsChannels = {
  "battle-data": request<[], BuilderData>(),
};
