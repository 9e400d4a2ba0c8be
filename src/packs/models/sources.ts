/** Where each range of Pokémon gets its models from, and where what is made of them lies. */
import { join } from "node:path";
import { numbersIn } from "../../generations/lookups.ts";
import { FIRST_GEN7, generationOf, OWN_LAST } from "../../generations/numbering.ts";
import { dataFolder } from "../../main/folders.ts";
import { activeGame, config, supports } from "../../main/preferences.ts";
import { playsOwnModels } from "../../port/probes.ts";
import { gen4Source } from "../../settings/model-sources.ts";

export type ModelSource = "original" | "pbr" | "3ds" | "substitute";
export type ModelSources = Record<"own" | 4 | 5 | 6 | 7, ModelSource>;

/** The first Pokémon that Battle Revolution lacks. */
export const FIRST_3DS = 494;
const LAST_3DS = 807;
/** The Pokémon that each generation's switch brings. */
const BROUGHT: Readonly<Record<number, readonly [number, number]>> = {
  4: [OWN_LAST + 1, FIRST_3DS - 1],
  6: [FIRST_3DS, FIRST_GEN7 - 1],
  7: [FIRST_GEN7, LAST_3DS],
};

export const pbrWork = (): string => join(dataFolder(), "battle-revolution");
export const usumWork = (): string => join(dataFolder(), "usum-models");
export const pbrModels = (): string => join(pbrWork(), "models");
export const usumModels = (): string => join(usumWork(), "models");
export const itemIconsFolder = (): string => join(usumWork(), "item-icons");
export const dollIconsFolder = (): string => join(dataFolder(), "substitute-doll", activeGame().id);

export const canTakeOwnModels = (root = config.repo): boolean =>
  supports("pbrAssets") && playsOwnModels(root);

/** As they play now, in the chosen game's checkout unless another is given. */
export function modelSources(root = config.repo): ModelSources {
  const { ownModels, gen4Models, laterModels } = config.settings;
  return {
    own: canTakeOwnModels(root) ? ownModels : "original",
    4: gen4Source(gen4Models, config),
    5: laterModels,
    6: laterModels,
    7: laterModels,
  };
}

export function sourceOf(sources: ModelSources, national: number): ModelSource {
  const generation = generationOf(national);
  return generation === 4 || generation === 5 || generation === 6 || generation === 7
    ? sources[generation]
    : sources.own;
}

/** It holds a folder for each National number. */
export function sourceModels(source: ModelSource): string | null {
  if (source === "pbr") return pbrModels();
  return source === "3ds" ? usumModels() : null;
}

export const ownModelsOn = (root?: string): boolean => modelSources(root).own !== "original";

/** The National numbers of the Pokémon that the settings give a source's models. */
export function wantedFrom(source: ModelSource): number[] {
  if (!supports("pbrAssets")) return [];
  const sources = modelSources();
  const ranges = config.settings.generationPokemon.map((generation) => BROUGHT[generation]!);
  return [[1, OWN_LAST] as const, ...ranges]
    .filter(([first]) => sourceOf(sources, first) === source)
    .flatMap(numbersIn);
}

export const usumWanted = (): number[] => wantedFrom("3ds");

export type LooksOptions = {
  /** Without them every Pokémon looks like the one that stands in for it. */
  sources?: ModelSources;
  /** Reads the body pictures' bytes too. */
  listing?: boolean;
};

/** The looks that the settings choose. */
export const modelLooks = (root?: string): LooksOptions =>
  supports("pbrAssets") ? { sources: modelSources(root) } : {};
