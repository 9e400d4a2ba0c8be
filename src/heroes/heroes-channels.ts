/*
 * Declares the names of the hero requests, with the types of what each takes and answers. The
 * handlers stand elsewhere: `characterRequests` answers the import, save and remove ones, and is
 * type-checked against this table.
 */
import { request } from "../main/bridge.ts";
import type { HeroLooks, HeroModel, HeroMotion } from "./customize/answers.ts";
import type { CharacterEntry } from "./import/character.ts";
import type { Looks } from "./looks/looks-record.ts";

/**
 * `roles` is `unknown` on purpose of typing: a handler can't use it as `Roles` before it is
 * checked. For `hero-import-model`, null means that no file was chosen.
 */
export const heroesChannels = {
  "hero-model": request<[id: string, kind: string], HeroModel>(),
  "hero-clip": request<[id: string, motion: string, wesMoves: boolean], HeroMotion>(),
  "hero-save-model": request<[id: string, kind: string], string | null>(),
  "hero-close": request<[], void>(),
  "hero-import-model": request<[], CharacterEntry | null>(),
  "hero-remove-model": request<[id: string], boolean>(),
  "hero-import-roles": request<[id: string, roles: unknown], CharacterEntry>(),
  "hero-import-turn": request<[id: string], void>(),
  "hero-looks": request<[], HeroLooks>(),
  "save-hero-looks": request<[looks: Looks], Looks>(),
  "hero-preset-copy": request<[text: string], true>(),
  "hero-preset-paste": request<[], string>(),
  "hero-preset-save": request<[text: string, name: string], string | null>(),
  "hero-preset-open": request<[], string | null>(),
};
