/** The kinds of work, each with the page's words for it; null where the label says it best. */
export const TASK_WORDS = {
  play: "Game running",
  build: "Setting up your game",
  /** Makes the game ready, with whatever that takes. */
  update: null,
  source: "Downloading setup files",
  tools: "Preparing build tools",
  textures: "Downloading HD textures",
  pbrTextures: "Downloading Battle Revolution HD textures",
  usumTextures: null,
  pbrModels: null,
  usumModels: null,
  measuring: "Checking removable files",
  cleaning: "Freeing up space",
  other: null,
} as const;

export type TaskKind = keyof typeof TASK_WORDS;
