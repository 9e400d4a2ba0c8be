import { request } from "../main/bridge.ts";
import type { BuilderData } from "./battle-data/shapes.ts";

export const teamsChannels = {
  "battle-data": request<[], BuilderData>(),
};
