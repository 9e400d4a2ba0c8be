/*
 * Turns the player's settings into the ways in which a new game could give a Pokémon. The run that
 * a new save would get is planned first and then read for what it hands out. Both steps read the
 * shared config at each call, so the answer follows a changed setting.
 */
import { config, supports } from "../../main/preferences.ts";
import { hasPackEntries } from "../../packs/folder/read-packs.ts";
import { pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";
import { randomizerCapabilities } from "../../port/capabilities.ts";
import { isPort } from "../../port/checkout.ts";
import { hasLater } from "../../port/team-disc.ts";
import { PACKS, plannedRun, type Run, runHas } from "../../settings/randomizer.ts";
import type { SettingsWays } from "./availability.ts";

const hasOwnPackPokemon = (): boolean =>
  config.game === "colosseum" && hasPackEntries(pokemonPacksDirectory());

/** The run that a new save would get with the player's settings. */
export function settingsRun(): Run | null {
  const { settings, repo, game } = config;
  if (!settings.randomizer || !supports("randomizer")) return null;
  const played = hasLater(game) ? settings : { ...settings, generationPokemon: [] };
  return plannedRun(played, isPort(repo, game) ? randomizerCapabilities(repo, hasOwnPackPokemon()) : {});
}

/** How the player's settings give Pokémon in a new game. */
export function pokedexWays(run = settingsRun()): SettingsWays {
  // The default run stands in only for a missing argument; null stays null and means no
  // randomizer. Randomized starters rule out chosen ones, so the two are never offered together.
  const choosesStarters = run !== null && runHas(run, "randomizerStarters");
  // A run that changes none of these three gives no Pokémon, and counts as no randomizer here.
  const gives = run && (choosesStarters || runHas(run, "randomizerShadow") || runHas(run, "randomizerGifts"));
  return {
    starters: supports("starters") && config.settings.chooseStarters !== false && !choosesStarters,
    oneStarter: config.game === "xd",
    randomizer: gives
      ? {
          generations: run.generations,
          packs: (run.options & PACKS) !== 0,
          noLegendaries: runHas(run, "randomizerNoLegendaries"),
        }
      : null,
  };
}
