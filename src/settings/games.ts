/** What the launcher adds to a game; the feature map the page gets keeps this order. */
export const FEATURES = [
  "online",
  "generations",
  "randomizer",
  "widescreen",
  "hdText",
  "hdModels",
  "hdTextures",
  "languagePacks",
  "discordPresence",
  "storyParty",
  "pcBoxes",
  "gbaLink",
  "quickMoves",
  "battleSpeed",
  "fastForward",
  "skipMovies",
  "starters",
  "shiny",
  "shinyStarters",
  "pokemonPacks",
  "pbrAssets",
  "pokedex",
  "jukebox",
  "teamBuilder",
  "gciSaves",
  "tmNames",
  "playAs",
  "customize",
  "partnerPass",
  "moveRelearner",
  "pokeSpots",
  "infiniteTms",
  "expAll",
  "healAfterBattle",
  "skipMovePrompt",
  "cstickMove",
  "coop",
  "shinyOdds",
  "difficulty",
  "battleLighting",
  "shadowAura",
  "pokemonSizes",
  "ecard",
  "mtBattleQuestion",
  "premierBalls",
  "rewards",
  "muteAlarm",
  "soundtrack",
  "storyEditor",
] as const;
export type Feature = (typeof FEATURES)[number];

/**
 * The keys of `GAMES`, and the value saved as `game` in the preferences. A new id must also get an
 * entry in each full `Record<GameId, …>`, such as the one `loadGames` builds.
 */
export type GameId = "colosseum" | "xd";

/**
 * One game's fixed data. Callers get it through `get`, which falls back to Colosseum, or through
 * `identifyDisc`, which returns null for an unknown disc.
 */
export type Game = {
  id: GameId;
  name: string;
  shortName: string;
  title: string;
  /** The North American release, the only one the game is built from. */
  discId: string;
  revision: number;
  /** The other releases by disc id, each with the word a refusal names it by. */
  regions: Readonly<Record<string, string>>;
  executable: string;
  decompFolder: string;
  checkoutFolder: string;
  locationFolder: string;
  /** Shipped data files: the pinned release and the pinned HD texture pack. */
  release: string;
  texturePack: string;
  buildEnv: Readonly<Record<string, string>>;
  needsMainDol: boolean;
  /**
   * Answers `supports` directly; the order the page sees comes from `FEATURES`, not from this set.
   */
  features: ReadonlySet<Feature>;
};

/**
 * Lists what a game lacks rather than what it has, so a name added to `FEATURES` counts as
 * supported by both games until it is excluded here.
 */
const without = (...missing: Feature[]): ReadonlySet<Feature> =>
  new Set(FEATURES.filter((feature) => !missing.includes(feature)));

/**
 * Key order matters: `ids`, `identifyDisc` and the list in `summary` all walk these entries as
 * written, Colosseum first.
 */
export const GAMES: Readonly<Record<GameId, Game>> = {
  colosseum: {
    id: "colosseum",
    name: "Pokémon Colosseum",
    shortName: "Colosseum",
    title: "POKÉMON COLOSSEUM",
    discId: "GC6E01",
    revision: 0,
    regions: { GC6P01: "European", GC6J01: "Japanese" },
    executable: "colosseum",
    decompFolder: "colosseum-decomp",
    checkoutFolder: "game",
    locationFolder: "Colosseum Game",
    release: "game-release.json",
    texturePack: "texture-pack.json",
    buildEnv: {},
    needsMainDol: false,
    features: without("pokeSpots"),
  },
  xd: {
    id: "xd",
    name: "Pokémon XD: Gale of Darkness",
    shortName: "XD",
    title: "POKÉMON XD: GALE OF DARKNESS",
    discId: "GXXE01",
    revision: 0,
    regions: { GXXP01: "European", GXXJ01: "Japanese" },
    executable: "xd",
    decompFolder: "xd-decomp",
    checkoutFolder: "game-xd",
    locationFolder: "XD Game",
    release: "xd-release.json",
    texturePack: "xd-texture-pack.json",
    buildEnv: { TEKO_GAME: "xd" },
    needsMainDol: false,
    features: without(
      "hdModels",
      "pcBoxes",
      "shinyStarters",
      "moveRelearner",
      "cstickMove",
      "ecard",
      "mtBattleQuestion",
      "muteAlarm",
    ),
  },
};

/**
 * Also the game whose fields lie at the top level of the saved preferences. `storedGames` takes
 * out `colosseum` by name while `loadGames` compares with this constant, so changing it alone
 * would make them disagree.
 */
export const DEFAULT: GameId = "colosseum";

export const ids = (): GameId[] => Object.values(GAMES).map((game) => game.id);

/**
 * `Object.hasOwn` rather than `in`, since `in` would accept inherited names such as "constructor"
 * and `get` would then return something that isn't a game.
 */
export const isGameId = (id: unknown): id is GameId => typeof id === "string" && Object.hasOwn(GAMES, id);

/**
 * Never fails: undefined, a number or an unknown string all give Colosseum, so a caller that must
 * tell a bad id apart has to ask `isGameId` first.
 */
export const normalizeId = (id: unknown): GameId => (isGameId(id) ? id : DEFAULT);

export const get = (id?: unknown): Game => GAMES[normalizeId(id)];

/** Why a game lacks what is made from Colosseum's disc. */
export const withoutTeamDisc = (id: GameId, what = "later generations"): string =>
  `${get(id).shortName} doesn't have ${what} without your Pokémon Colosseum disc: choose Colosseum on the Play page and set up its disc.`;

/** Pins from before there were two games name none. */
export const ofSource = (source: { game?: unknown } | null | undefined): Game => get(source?.game);

export const supports = (id: unknown, feature: Feature): boolean => get(id).features.has(feature);

/**
 * Names every feature, with false for the missing ones, so "pokeSpots" is present but false for
 * Colosseum.
 */
export function featureMap(id: unknown): Record<Feature, boolean> {
  const { features } = get(id);
  return Object.fromEntries(FEATURES.map((name) => [name, features.has(name)])) as Record<Feature, boolean>;
}

/**
 * Matches the id exactly, case included, and doesn't look at the revision. "GXXJ01" fails both
 * checks for Colosseum, then is found in XD's `regions` and gives "Japanese"; a null region means
 * the release the game is built from.
 */
export function identifyDisc(discId: string): { game: Game; region: string | null } | null {
  for (const game of Object.values(GAMES)) {
    if (game.discId === discId) return { game, region: null };
    if (Object.hasOwn(game.regions, discId)) return { game, region: game.regions[discId] ?? null };
  }
  return null;
}

/** What the page shows of the games. */
export function summary(id: unknown) {
  // `chosen` is the id after the fallback, so the id, names and features returned agree even when
  // the id passed in is unknown.
  const { name, shortName, title, discId, id: chosen } = get(id);
  const list = Object.values(GAMES).map((game) => ({
    id: game.id,
    name: game.name,
    shortName: game.shortName,
  }));
  return { id: chosen, list, name, shortName, title, discId, features: featureMap(chosen) };
}
