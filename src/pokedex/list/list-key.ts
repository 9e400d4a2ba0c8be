import { config } from "../../main/preferences.ts";
import { modelSources } from "../../packs/models/sources.ts";
import { normalize } from "../../rules/generations.ts";
import type { Run } from "../../settings/randomizer.ts";
import { pokedexWays } from "./settings-ways.ts";

/** Differs exactly when the list would, but for the player's packs: the page reads it again then. */
export function listKey(run: Run | null, modelsMade: readonly number[]): string {
  const { game, rom, games, settings } = config;
  return JSON.stringify([
    game,
    rom,
    games.colosseum?.rom,
    normalize(settings),
    modelSources(),
    settings.textures,
    pokedexWays(run),
    modelsMade,
  ]);
}
