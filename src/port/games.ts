import { join } from "node:path";
import { isRecord, recordOf } from "../rules/values.ts";
import type { ChosenSource } from "./releases.ts";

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

export type GameId = "colosseum" | "xd";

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
  features: ReadonlySet<Feature>;
};

const without = (...missing: Feature[]): ReadonlySet<Feature> =>
  new Set(FEATURES.filter((feature) => !missing.includes(feature)));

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

export const DEFAULT: GameId = "colosseum";

export const ids = (): GameId[] => Object.values(GAMES).map((game) => game.id);

const isGameId = (id: unknown): id is GameId => typeof id === "string" && Object.hasOwn(GAMES, id);

export const normalizeId = (id: unknown): GameId => (isGameId(id) ? id : DEFAULT);

export const get = (id?: unknown): Game => GAMES[normalizeId(id)];

/** Pins from before there were two games name none. */
export const ofSource = (source: { game?: unknown } | null | undefined): Game => get(source?.game);

export const supports = (id: unknown, feature: Feature): boolean => get(id).features.has(feature);

export function featureMap(id: unknown): Record<Feature, boolean> {
  const { features } = get(id);
  return Object.fromEntries(FEATURES.map((name) => [name, features.has(name)])) as Record<Feature, boolean>;
}

export function identifyDisc(discId: string): { game: Game; region: string | null } | null {
  for (const game of Object.values(GAMES)) {
    if (game.discId === discId) return { game, region: null };
    if (Object.hasOwn(game.regions, discId)) return { game, region: game.regions[discId] ?? null };
  }
  return null;
}

/** What the page shows of the games. */
export function summary(id: unknown) {
  const { name, shortName, title, discId, id: chosen } = get(id);
  const list = Object.values(GAMES).map((game) => ({
    id: game.id,
    name: game.name,
    shortName: game.shortName,
  }));
  return { id: chosen, list, name, shortName, title, discId, features: featureMap(chosen) };
}

export const checkoutPath = (dataFolder: string, id?: unknown): string =>
  join(dataFolder, get(id).checkoutFolder);

/** The game's executable in a checkout. */
export const binaryPath = (root: string, platform: string = process.platform, id?: unknown): string =>
  join(root, "build", `${get(id).executable}${platform === "win32" ? ".exe" : ""}`);

/** The version played before the last update, with what it was built and played with. */
export type PreviousInstall = { repo: string; settings?: Record<string, unknown>; rom?: string };

/** What each game keeps of its own in the preferences. */
export type GameFields = {
  repo: string;
  rom: string;
  installRoot: string | null;
  previousInstall: PreviousInstall | null;
  completedSetup: boolean;
  gameSource: ChosenSource | null;
  steamOffered: boolean;
  steamFixOffered: boolean;
};

export const FIELDS = [
  "repo",
  "rom",
  "installRoot",
  "previousInstall",
  "completedSetup",
  "gameSource",
  "steamOffered",
  "steamFixOffered",
] as const satisfies readonly (keyof GameFields)[];

/**
 * The games' part of the preferences record: the chosen game's fields at the top level, and every
 * game's under `games`, where the chosen game's entry may be older than the top level.
 */
export type GamesRecord = GameFields & { game: GameId; games: Partial<Record<GameId, GameFields>> };

type StoredFields = { [Name in keyof GameFields]: GameFields[Name] | null };

export type FieldOptions = {
  defaultRepo: (id: GameId) => string;
  readSource?: (saved: unknown, id: GameId) => ChosenSource | null;
};

const text = (value: unknown): string | null => (typeof value === "string" ? value : null);

export function readFields(saved: unknown, id: GameId, options: FieldOptions): GameFields {
  const from = recordOf(saved);
  const previous = from.previousInstall;
  return {
    repo: text(from.repo) ?? options.defaultRepo(id),
    rom: text(from.rom) ?? "",
    installRoot: text(from.installRoot),
    previousInstall: isRecord(previous) ? (previous as PreviousInstall) : null,
    completedSetup: Boolean(from.completedSetup),
    gameSource: options.readSource?.(from.gameSource, id) ?? null,
    steamOffered: Boolean(from.steamOffered),
    steamFixOffered: Boolean(from.steamFixOffered),
  };
}

export function pickFields(record: GameFields): GameFields;
export function pickFields(record: Partial<GameFields>): StoredFields;
export function pickFields(record: Partial<GameFields>): StoredFields {
  return Object.fromEntries(FIELDS.map((name) => [name, record[name] ?? null])) as StoredFields;
}

export function loadGames(saved: unknown, options: FieldOptions): GamesRecord {
  const from = recordOf(saved);
  const others = recordOf(from.games);
  const game = normalizeId(from.game);
  const read = (id: GameId) => readFields(id === DEFAULT ? from : others[id], id, options);
  const games: Record<GameId, GameFields> = { colosseum: read("colosseum"), xd: read("xd") };
  return { game, ...games[game], games };
}

/** Every game's fields as they are now. */
export const allFields = (record: GamesRecord): Partial<Record<GameId, GameFields>> => ({
  ...record.games,
  [normalizeId(record.game)]: pickFields(record),
});

/**
 * The preferences as the file holds them: Colosseum's fields always at the top level, where a
 * launcher from before there were two games looks for them.
 */
export function storedGames<R extends GamesRecord>(record: R) {
  const { colosseum, ...others } = allFields(record);
  const games: Partial<Record<GameId, StoredFields>> = {};
  for (const id of ids()) {
    const fields = id === DEFAULT ? undefined : others[id as keyof typeof others];
    if (fields) games[id] = pickFields(fields);
  }
  return { ...record, ...pickFields(colosseum ?? {}), game: normalizeId(record.game), games };
}

export function switchGame<R extends GamesRecord>(record: R, id: unknown, options: FieldOptions): R {
  const next = normalizeId(id);
  const games = allFields(record);
  // From the updated `games`: the chosen game's own entry there may have been stale.
  const fields = games[next];
  return { ...record, ...(fields ? pickFields(fields) : readFields({}, next, options)), game: next, games };
}
