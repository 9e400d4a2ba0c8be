import { attempt } from "../../main/files/files.ts";
import { config, supports } from "../../main/preferences.ts";
import { hasPackEntries } from "../../packs/folder/read-packs.ts";
import { pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";
import { randomizerCapabilities } from "../../port/capabilities.ts";
import { isPort } from "../../port/checkout.ts";
import { PACKS, plannedRun, runHas } from "../../settings/randomizer.ts";
import type { SettingsWays } from "./availability.ts";

export const hasOwnPackPokemon = (): boolean =>
  config.game === "colosseum" && hasPackEntries(pokemonPacksDirectory());

/** How the player's settings give Pokémon in a new game. */
export function pokedexWays(): SettingsWays {
  const { settings, repo, game } = config;
  const abilities = () => (isPort(repo, game) ? randomizerCapabilities(repo, hasOwnPackPokemon()) : {});
  const randomizes = settings.randomizer && supports("randomizer");
  const run = randomizes ? attempt(() => plannedRun(settings, abilities())) : null;
  const choosesStarters = run !== null && runHas(run, "randomizerStarters");
  const gives = run && (choosesStarters || runHas(run, "randomizerShadow") || runHas(run, "randomizerGifts"));
  return {
    starters: supports("starters") && settings.chooseStarters !== false && !choosesStarters,
    randomizer: gives
      ? {
          generations: run.generations,
          packs: (run.options & PACKS) !== 0,
          noLegendaries: runHas(run, "randomizerNoLegendaries"),
        }
      : null,
  };
}
