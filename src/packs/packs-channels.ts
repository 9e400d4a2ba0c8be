import { request } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { MadePack } from "./make-pack.ts";

export const packsChannels = {
  "make-pbr-models": request<[], StateRecord>(),
  "make-usum-models": request<[], StateRecord>(),
  "install-model-textures": request<[], StateRecord>(),
  "choose-pbr-disc": request<[], StateRecord>(),
  "choose-usum-rom": request<[], StateRecord>(),
  "pokedex-make-pack": request<[national: number], MadePack>(),
  "open-pokemon-packs": request<[], string>(),
};
