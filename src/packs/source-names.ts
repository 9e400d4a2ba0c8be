/** What the two sources of models are called, in the main process and on the page. */
export const SOURCE_NAMES = {
  pbr: {
    assets: "Battle Revolution assets",
    file: "Battle Revolution disc",
    models: "Battle Revolution",
  },
  usum: {
    assets: "3DS Pokémon assets",
    file: "3DS Pokémon ROM",
    models: "3DS",
  },
} as const;

export type SourceId = keyof typeof SOURCE_NAMES;
export const SOURCE_IDS = ["pbr", "usum"] as const;
