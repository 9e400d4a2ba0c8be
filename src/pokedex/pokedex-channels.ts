/*
 * Names the Pokédex's requests and gives each its argument tuple and answer type, so that handlers
 * checked against this table with `satisfies Answers` fail to compile when either side changes
 * alone.
 */
import type { BakedClip } from "../formats/models/model-data.ts";
import { request } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";
import type { LookModel, PokedexList, PosedModel } from "./entries.ts";

export const pokedexChannels = {
  pokedex: request<[], PokedexList>(),
  "pokedex-model": request<[key: string, look: string], LookModel>(),
  "pokedex-clip": request<[key: string, look: string, index: number], BakedClip>(),
  "pokedex-cry": request<[key: string], Uint8Array<ArrayBuffer>>(),
  "pokedex-save-model": request<[key: string, look: string, label: string], string | null>(),
  "doll-model": request<[], PosedModel>(),
  "save-doll-icons": request<[icons: { face: string; body: string }], StateRecord>(),
};
